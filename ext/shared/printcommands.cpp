// The commands with which a script prints a report line by line, in columns. Their lengths are page units.

#include "ext/shared/inner/textjob.h"

#include "ext/shared/pointtexts.h"
#include "platform/choose.h"
#include "platform/font.h"
#include "platform/print.h"
#include "platform/settings.h"
#include "platform/text.h"
#include "util/runtimewindow.h"

#include <algorithm>
#include <utility>

using namespace ext;

namespace {

// Carries out the text commands of a script that prints a report. PrinterCommand parts the first
// word from its argument, opens or ends the one job itself and finds the other commands in a table
// of functions that work on the open job. SETCOLUMNS fills a shared list of columns, SETMARGINS
// shifts it, and PRINTLINE lays the tab-separated fields of a line into it, so a line needs
// columns before it can show. Lengths arrive in twips and are kept in the printer's pixels.
constexpr int twipsPerInch = 1440;

// A decimal column takes two entries, the second aligned left, and they meet at the decimal point.
struct Column {
    enum class Align { Left, Right, Centre, Decimal };  // a decimal one is followed by that of its fraction

    Align align;
    int left, right;
};

// In the order of Column::Align.
constexpr std::pair<const char*, uint32_t> alignments[] = {
    {"LEFT", DT_LEFT}, {"RIGHT", DT_RIGHT}, {"CENTER", DT_CENTER}, {"DECIMAL", DT_RIGHT}};

std::vector<Column> columns;  // they outlive the job
char decimalSeparator = '.';

bool isWord(const std::string& text, const char* word) { return lstrcmpi(text.c_str(), word) == 0; }

// Ignores what follows the number, so "12pt" gives 12. The 16-bit range keeps the later product of
// twips and pixels per inch within an int.
std::optional<int> numberIn(const std::string& text)
{
    if (text.find_first_of("0123456789+-") != 0)
        return std::nullopt;
    return int(std::clamp<long>(std::strtol(text.c_str(), nullptr, 10), INT16_MIN, INT16_MAX));
}

// Answers the line's height. An empty text is drawn as a blank so that it has one too.
int drawLine(const TextJob& job, std::string_view text, RECT place, uint32_t format)
{
    return DrawText(job.printer, text.empty() ? " " : text.data(), std::max(int(text.size()), 1), &place,
                    format | DT_SINGLELINE | DT_NOPREFIX);
}

int open(const std::string& setup)
{
    enum Line { name, orientation, firstText, secondText, lineCount };
    if (openJob)
        return PrintJobOpen;
    const std::vector<std::string> lines = setupLines(setup.c_str(), lineCount);
    const PrinterEntry printer = PrinterEntry::current();
    if (!lines[orientation].empty() && printer.name.empty())
        return 0;
    PRINTDLG request;
    request.Flags = PD_RETURNDEFAULT;
    if (!PrintDlg(&request))
        return PrintNoPrinter;
    if (isWord(lines[orientation], "LANDSCAPE"))
        request.settings.dmOrientation = DMORIENT_LANDSCAPE;
    const HDC context = CreateDC(printer.driver.c_str(), printer.name.c_str(), printer.port.c_str(), &request.settings);
    if (!context)
        return PrintNoPrinter;
    decimalSeparator = GetProfileString("intl", "sDecimal", ".")[0];
    const bool shows = !lines[firstText].empty() || !lines[secondText].empty();
    return beginJob(std::make_shared<TextJob>(context), lines[name], findRuntimeWindows().main,
                    shows ? AbortDialog::Shown : AbortDialog::Hidden);
}

int tell(TextJob& job, const std::string& what)
{
    if (isWord(what, "PRINTHEIGHT"))
        return job.height * twipsPerInch / job.perInch.cy;
    if (isWord(what, "PRINTWIDTH"))
        return job.width * twipsPerInch / job.perInch.cx;
    if (!isWord(what, "PRINTLINES"))
        return PrintBadArgument;
    const int line = drawLine(job, "TEST", {}, DT_CALCRECT);
    // Half a line is held back: 1000 pixels and lines of 100 give (1000 - 50) / 100 = 9.
    return line ? (job.height - line / 2) / line : 0;
}

// Answers how many lines still fit.
int printLine(TextJob& job, const std::string& line)
{
    int height = 0;
    const auto draw = [&](const Column& column, std::string_view text) {
        height = drawLine(job, text, {column.left, job.position, column.right, job.top + job.height},
                          alignments[size_t(column.align)].second);
    };
    // A copy, because PrintAbortProc below reads messages, and a script that runs then may change
    // the columns.
    const std::vector<Column> listed = columns;
    // The <= lets an empty line, or an empty field after the last tab, through once. After the
    // last field, from is size() + 1, which ends the loop.
    for (size_t i = 0, from = 0; i < listed.size() && from <= line.size() && !job.cancelled; i++) {
        const std::string_view field = std::string_view(line).substr(from, line.find('\t', from) - from);
        from += field.size() + 1;
        if (field.starts_with('\f')) {
            job.newPage();
            // newPage has put the position at the top, so no height may be added to it. The rest
            // of the line is dropped.
            height = 0;
            break;
        }
        const bool isDecimal = listed[i].align == Column::Align::Decimal;
        // "12.50" is cut at 2: "12" ends at the point and ".50" starts there. Without a separator
        // the whole field goes into the first entry, and i skips the second.
        const size_t cut = isDecimal ? field.find(decimalSeparator) : field.npos;
        draw(listed[i], field.substr(0, cut));
        i += isDecimal;
        if (cut != field.npos)
            draw(listed[i], field.substr(cut));
        PrintAbortProc(job.printer, 0);
    }
    job.position += height;
    return height ? (job.height - height / 2 - job.position) / height : 0;
}

// Those before a mistake are taken.
int setColumns(TextJob& job, const std::string& descriptions)
{
    const std::vector<std::string> items = itemsOf(descriptions, ',');
    const auto pixels = [&](int twips) { return twips * job.perInch.cx / twipsPerInch; };
    size_t at = 0;
    // Past the end it gives an empty text, which the checks below refuse, so a description that is
    // cut short counts as a mistake.
    const auto next = [&] { return at < items.size() ? items[at++] : ""; };
    columns.clear();
    for (int left = job.left; at < items.size();) {
        const std::optional<int> width = numberIn(next()), gap = numberIn(next());
        // The capture takes the word once. A next() in the lambda's body would use up an item for
        // each row.
        const auto alignment =
            std::ranges::find_if(alignments, [word = next()](auto row) { return isWord(word, row.first); });
        if (!width || !gap || alignment == std::end(alignments))
            return PrintBadArgument;
        const Column column{Column::Align(alignment - alignments), left, left + pixels(*width)};
        if (column.align == Column::Align::Decimal) {
            const std::optional<int> fraction = numberIn(next());
            if (!fraction || *fraction >= *width)
                return PrintBadArgument;
            // With left 0, 600 pixels per inch, width 1440 and fraction 360, right is 600 and the
            // point 450: the entries run from 0 to 450 and from 450 to 600.
            const int point = column.right - pixels(*fraction);
            columns.insert(columns.end(), {{column.align, left, point}, {Column::Align::Left, point, column.right}});
        } else {
            columns.push_back(column);
        }
        left = column.right + pixels(*gap);
    }
    return 1;
}

int setFont(TextJob& job, const std::string& description)
{
    enum Item { face, points, styles, itemCount };
    std::vector<std::string> items = itemsOf(description, ',');
    items.resize(itemCount);
    job.setFont(items[face], numberIn(items[points]).value_or(TextJob::usualPoints), items[styles], ' ');
    return items[face].empty() ? PrintBadArgument : 1;
}

int setMargins(TextJob& job, const std::string& numbers)
{
    RECT margins;
    if (!RectFromString(&margins, numbers.c_str()))
        return PrintBadArgument;
    const auto pixels = [](int twips, int perInch) { return int(int64_t{twips} * perInch / twipsPerInch); };
    // Margins count from the paper's edge but coordinates from the printable area, so the offset
    // comes off. The old left edge is kept to move the columns by the difference.
    const int before = std::exchange(job.left, pixels(margins.left, job.perInch.cx) - job.offset.x);
    job.top = pixels(margins.top, job.perInch.cy) - job.offset.y;
    job.width = 2 * job.offset.x + job.resolution.cx - pixels(margins.right, job.perInch.cx) - job.left;
    job.height = 2 * job.offset.y + job.resolution.cy - pixels(margins.bottom, job.perInch.cy) - job.top;
    for (Column& column : columns) {
        column.left += job.left - before;
        column.right += job.left - before;
    }
    return 1;
}

// Those that work on the open job.
constexpr struct {
    const char* word;
    bool needsArgument;
    int (*run)(TextJob& job, const std::string& argument);
} commands[] = {
    {"INFO", true, tell},
    {"PRINTLINE", false, printLine},
    {"NEWPAGE", false, [](TextJob& job, const std::string&) { return printLine(job, "\f"); }},
    {"SETCOLUMNS", true, setColumns},
    {"SETFONT", true, setFont},
    {"SETMARGINS", true, setMargins},
};

}

int PrinterCommand(const char* text)
{
    const std::string_view line = withoutLeadingBlanks(text ? text : "");
    const std::string word(line.substr(0, line.find(' '))),
        argument(line.substr(std::min(word.size() + 1, line.size())));
    if (isWord(word, "OPEN"))
        return open(argument);
    if (isWord(word, "CLOSE") || isWord(word, "ABORT"))
        return EndDocument(0);
    for (const auto& command : commands) {
        // A missing argument ends in PrintBadArgument, even when there is no job.
        if (!isWord(word, command.word) || (command.needsArgument && argument.empty()))
            continue;
        // Keeps the job alive while the command runs, since messages read meanwhile may end it and
        // empty openJob.
        const std::shared_ptr<TextJob> job = openJob;
        return job ? command.run(*job, argument) : PrintNeedsJob;
    }
    return PrintBadArgument;
}
