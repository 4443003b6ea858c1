// Texts and files as printed documents.

#include "ext/shared/inner/textjob.h"

#include "common/guards.h"
#include "platform/choose.h"
#include "platform/codepage.h"
#include "platform/file.h"
#include "platform/font.h"
#include "platform/print.h"

#include <algorithm>
#include <charconv>

using namespace ext;

namespace {

// Prints a text or a file as a document of wrapped lines and starts new pages as they fill.
// TextToPrinter and FileToPrinter go through printDocument, which calls StartDocument, prints with
// printLines and calls EndDocument; a caller can also take these steps itself, with PrintText in
// between. StartDocument has to apply the margins before beginJob, which puts the position at the
// top one. Messages are read after each line, so that a cancelled job stops early.
void applyMargins(TextJob& job, const std::string& line)
{
    if (const std::vector<std::string> inches = itemsOf(line, ','); inches.size() >= 4) {
        const auto pixels = [&](size_t index, int perInch) {
            // A margin over 100 inches, or a text that is no number, counts as 0. The limit also
            // keeps the conversion to int in range.
            constexpr double widest = 100;
            double number = 0;
            std::from_chars(inches[index].data(), inches[index].data() + inches[index].size(), number);
            return std::abs(number) <= widest ? int(number * perInch) : 0;
        };
        const int left = pixels(0, job.perInch.cx), top = pixels(1, job.perInch.cy);
        job.left = left - job.offset.x;
        job.top = top - job.offset.y;
        // The paper is the printable width and an offset on either side. With 4800 pixels, offsets
        // of 100 and margins of an inch at 600 per inch, 4800 + 200 - 600 - 600 = 3800 remain.
        job.width = job.resolution.cx + 2 * job.offset.x - pixels(2, job.perInch.cx) - left;
        job.height = job.resolution.cy + 2 * job.offset.y - pixels(3, job.perInch.cy) - top;
    }
    job.left = std::max(job.left, job.offset.x);
    job.top = std::max(job.top, job.offset.y);
    job.width = std::min(job.width, job.resolution.cx - 2 * job.offset.x);
    job.height = std::min(job.height, job.resolution.cy - 2 * job.offset.y);
}

// Measuring and printing share these flags, or the measured heights would not be those printed.
constexpr uint32_t wrapped = DT_LEFT | DT_WORDBREAK | DT_EXPANDTABS | DT_NOPREFIX;

int heightOf(const TextJob& job, std::string_view text)
{
    RECT measured{0, 0, job.width, 0};
    return DrawText(job.printer, text.data(), int(text.size()), &measured, wrapped | DT_CALCRECT);
}

// Of the whole words that a page has room for; of all, when not even the first fits.
size_t lengthOnOnePage(const TextJob& job, std::string_view line)
{
    std::vector<size_t> ends;
    // The search starts at 1, so a blank in front is no place to cut and no piece comes out empty.
    for (size_t end = 0; (end = line.find(' ', end + 1)) != line.npos;)
        ends.push_back(end);
    // The binary search relies on the height not shrinking as words are added.
    const auto tooLong = std::ranges::partition_point(
        ends, [&](size_t end) { return heightOf(job, line.substr(0, end)) <= job.height; });
    return tooLong == ends.begin() ? line.size() : tooLong[-1];
}

void printLine(TextJob& job, std::string_view line)
{
    if (line.starts_with('\f'))
        return job.newPage();
    // An empty line is as tall as any.
    if (line.empty())
        line = " ";
    while (!line.empty() && !job.cancelled) {
        const int height = heightOf(job, line);
        // At the top of a page the line is printed however high it is, because a new page would
        // give it no more room.
        if (job.position > job.top && job.position + height > job.top + job.height)
            job.newPage();
        const size_t length = height > job.height ? lengthOnOnePage(job, line) : line.size();
        RECT place{job.left, job.position, job.left + job.width, job.top + job.height};
        job.position += DrawText(job.printer, line.data(), int(length), &place, wrapped);
        // The blank at the cut goes too, so that the next page doesn't begin with it.
        line.remove_prefix(std::min(length + 1, line.size()));
    }
}

// A line feed alone ends a line too, as it does in the files of this desktop.
void printLines(TextJob& job, std::string_view text)
{
    while (!text.empty() && !job.cancelled) {
        const size_t end = std::min(text.find_first_of("\r\n"), text.size());
        printLine(job, text.substr(0, end));
        text.remove_prefix(end);
        // In this order "\r\n" counts as one line end, while "\n\n" leaves an empty line between.
        text.remove_prefix(text.starts_with('\r'));
        text.remove_prefix(text.starts_with('\n'));
        PrintAbortProc(job.printer, 0);
    }
}

int printDocument(const char* setup, HWND owner, int showsAbortDialog, const std::function<void(TextJob&)>& print)
{
    if (const int started = StartDocument(owner, setup, 0, showsAbortDialog); started != 1)
        return started == PrintCancelled ? PrintCancelled : PrintNotStarted;
    // Held here because a script may end the job while it prints, and its cancelled flag is still
    // needed below.
    const std::shared_ptr<TextJob> job = openJob;
    print(*job);
    if (EndDocument(owner) != PrintNotEnded)
        return job->cancelled ? PrintCancelled : 1;
    // EndDocument keeps a job that it could not end. Nobody would end this one later, and it would
    // make the next StartDocument answer PrintJobOpen.
    openJob.reset();
    return PrintNotEnded;
}

}

int StartDocument(HWND owner, const char* setup, int choosesPrinter, int showsAbortDialog)
{
    enum Line { name, face, styles, points, margins, lineCount };
    if (openJob)
        return PrintJobOpen;
    PRINTDLG request;
    request.hwndOwner = owner;
    request.Flags =
        PD_RETURNDC | (choosesPrinter ? PD_NOPAGENUMS | PD_NOSELECTION | PD_HIDEPRINTTOFILE : PD_RETURNDEFAULT);
    // PrintDlg also fails when the user cancels the choice.
    if (!PrintDlg(&request))
        return PrintNoPrinter;
    const auto job = std::make_shared<TextJob>(request.hDC);
    const std::vector<std::string> lines = setupLines(setup, lineCount);
    job->setFont(lines[face], lines[points].empty() ? TextJob::usualPoints : int16_t(std::atol(lines[points].c_str())),
                 lines[styles], ',');
    applyMargins(*job, lines[margins]);
    return beginJob(job, lines[name], owner, showsAbortDialog ? AbortDialog::Shown : AbortDialog::None);
}

double PrintText(const char* text)
{
    const std::shared_ptr<TextJob> job = openJob;
    if (!job)
        return 0;
    printLines(*job, text ? text : "");
    return double(job->position) / job->perInch.cy;
}

int TextToPrinter(const char* text, const char* setup, HWND owner, int showsAbortDialog)
{
    if (!text || !*text)
        return PrintBadArgument;
    // Scripts run meanwhile, and the text is theirs.
    return printDocument(setup, owner, showsAbortDialog,
                         [copy = std::string(text)](TextJob& job) { printLines(job, copy); });
}

int FileToPrinter(const char* name, const char* setup, HWND owner, int showsAbortDialog)
{
    if (!name || !*name)
        return PrintBadArgument;
    const HANDLE file = CreateFile(name, GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE, OPEN_EXISTING);
    if (file == INVALID_HANDLE_VALUE)
        return PrintNoFile;
    const AtExit close([&] { CloseHandle(file); });
    std::string bytes(size_t(std::max<int64_t>(GetFileSize(file), 0)), 0);
    uint32_t read = 0;
    const bool failed = !ReadFile(file, bytes.data(), uint32_t(bytes.size()), &read);
    const std::string text = InCodePage(std::string_view(bytes).substr(0, read));
    return printDocument(setup, owner, showsAbortDialog, [&](TextJob& job) {
        // The document has begun by now, so a failed read cancels it: printLines prints nothing,
        // and the answer is PrintCancelled.
        job.cancelled |= failed;
        printLines(job, text);
    });
}
