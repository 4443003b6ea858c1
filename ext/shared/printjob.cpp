// The beginning and the end of a job that prints plain text, and the dialog that cancels it.

#include "ext/shared/inner/textjob.h"

#include "platform/control.h"
#include "platform/font.h"
#include "platform/input.h"
#include "platform/monitor.h"
#include "platform/print.h"
#include "util/language.h"

#include <algorithm>
#include <utility>

namespace ext {

// Never destroyed: a job that a book leaves open would outlive the windows and contexts that it holds.
std::shared_ptr<TextJob>& openJob = *new std::shared_ptr<TextJob>;

namespace {

constexpr const char* printersOwnFace = "Courier New";

SIZE capsOf(HDC printer, int across, int down)
{
    return {GetDeviceCaps(printer, across), GetDeviceCaps(printer, down)};
}

int startDocument(TextJob& job, const std::string& name, HWND owner, AbortDialog dialog)
{
    // The abort procedure has to be in place before StartDoc. It finds the job through openJob,
    // which beginJob has set by then.
    if (SetAbortProc(job.printer, PrintAbortProc) <= 0)
        return PrintNoAbortProcedure;
    const std::string shortName = name.substr(0, TextJob::longestName);
    // If the user has cancelled meanwhile, that is the answer, whichever call failed.
    const auto failed = [&](PrintFailure reason) { return job.cancelled ? PrintCancelled : reason; };
    if (const DOCINFO document{shortName.c_str()}; StartDoc(job.printer, &document) <= 0)
        return failed(PrintNotStarted);
    if (dialog != AbortDialog::None)
        job.dialog = CreateDialogParam(GetRuntimeLocalizedDLL(), "PRINTDLG", owner, PrintAbortDlg, 0);
    if (dialog == AbortDialog::Hidden)
        SetActiveWindow(owner);
    if (dialog == AbortDialog::Shown) {
        ShowWindow(job.dialog, SW_SHOW);
        // EnableWindow answers whether the window was disabled before. An owner is noted just when
        // this call has disabled it, so that closeDialog doesn't enable one that was disabled
        // already.
        job.disabledOwner = IsWindow(owner) && !EnableWindow(owner, false) ? owner : 0;
    }
    job.position = job.top;
    return StartPage(job.printer) > 0 ? 1 : failed(PrintNoFirstPage);
}

}

TextJob::TextJob(HDC context)
    : printer(context), resolution(capsOf(context, HORZRES, VERTRES)), perInch(capsOf(context, LOGPIXELSX, LOGPIXELSY))
{
    Escape(printer, GETPRINTINGOFFSET, 0, nullptr, &offset);
    // By default an inch at the left and half an inch at the top, from the paper's edge. At 600
    // pixels per inch and offsets of 100, left is 500 and top 200.
    left = perInch.cx - offset.x;
    top = perInch.cy / 2 - offset.y;
    width = resolution.cx - perInch.cx * 3 / 2;
    height = resolution.cy - perInch.cy;
    SetBkMode(printer, TRANSPARENT);
    setFont("", 0, "", 0);
}

TextJob::~TextJob()
{
    closeDialog();
    // The font is still selected into the context and can't be deleted until that has gone.
    DeleteDC(printer);
    DeleteObject(font);
}

// Without a face it takes the printer's own at the usual size and ignores points and styles. Of
// each style word the first letter counts, in either case.
void TextJob::setFont(const std::string& face, int points, std::string_view styles, char separator)
{
    constexpr uint32_t strokePrecision = 3, strokeClipping = 2, draftQuality = 1;
    constexpr int pointsPerInch = 72;
    const bool own = face.empty();
    const std::vector<std::string> words = itemsOf(own ? "" : styles, separator);
    const auto has = [&](char letter) {
        return std::ranges::any_of(words,
                                   [&](const std::string& word) { return std::toupper(uint8_t(word[0])) == letter; });
    };
    // A negative height asks for that of the characters, not of their cells: 10 points at 600
    // pixels per inch give -83.
    const HFONT made =
        CreateFont(-MulDiv(own ? usualPoints : points, perInch.cy, pointsPerInch), 0, 0, 0,
                   has('B') ? FW_BOLD : FW_NORMAL, has('I'), has('U'), has('S'), ANSI_CHARSET, strokePrecision,
                   strokeClipping, draftQuality, 0, own ? printersOwnFace : face.c_str());
    // Selected first, because the old font can't be deleted while the context uses it.
    SelectObject(printer, made);
    DeleteObject(std::exchange(font, made));
}

void TextJob::newPage()
{
    if (EndPage(printer) <= 0 || StartPage(printer) <= 0)
        cancelled = true;
    position = top;
}

void TextJob::closeDialog()
{
    // The owner comes first: if the dialog went while it was disabled, another program's window
    // could become the active one. The exchanges make a second call, as from the destructor after
    // EndDocument, do nothing.
    if (disabledOwner)
        EnableWindow(std::exchange(disabledOwner, 0), true);
    if (dialog)
        DestroyWindow(std::exchange(dialog, 0));
}

int beginJob(std::shared_ptr<TextJob> job, const std::string& name, HWND owner, AbortDialog dialog)
{
    openJob = job;
    const int answer = startDocument(*job, name, owner, dialog);
    if (answer != 1)
        openJob.reset();
    return answer;
}

std::string_view withoutLeadingBlanks(std::string_view text)
{
    return text.substr(std::min(text.find_first_not_of(" \t\n"), text.size()));
}

// Empty items between separators are kept, but a last separator adds none: "a,,b" gives three
// items, "a," one.
std::vector<std::string> itemsOf(std::string_view text, char separator)
{
    std::vector<std::string> items;
    while (!text.empty()) {
        const size_t end = std::min(text.find(separator), text.size());
        items.emplace_back(withoutLeadingBlanks(text.substr(0, end)));
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return items;
}

std::vector<std::string> setupLines(const char* setup, size_t count)
{
    // A line feed after the "\r" goes as a leading blank. The resize gives callers an entry for
    // each line that they ask for.
    std::vector<std::string> lines = itemsOf(setup ? setup : "", '\r');
    lines.resize(count);
    return lines;
}

}

using ext::openJob;

int EndDocument(HWND)
{
    const auto job = openJob;
    if (!job)
        return 0;
    if (!job->cancelled)
        EndPage(job->printer);
    // The flag is read again because the user may have cancelled during EndPage.
    const bool ended = (job->cancelled ? AbortDoc : EndDoc)(job->printer) > 0;
    job->closeDialog();
    // After a failure there is nothing left to keep, and the next end succeeds.
    job->cancelled |= !ended;
    // Messages may have ended this job and begun another meanwhile, which has to stay.
    if (ended && openJob == job)
        openJob.reset();
    return ended ? 1 : PrintNotEnded;
}

// Serves the system while it prints, and the printing loops, which call it to let messages
// through. The flag is read after the messages, so a click on the dialog counts at once.
bool PrintAbortProc(HDC, int)
{
    const auto job = openJob;
    if (job)
        ReadMessagesWhilePrinting(job->dialog, job->cancelled);
    return job && !job->cancelled;
}

intptr_t PrintAbortDlg(HWND dialog, uint32_t message, WPARAM, LPARAM)
{
    if (message == WM_INITDIALOG) {
        const RECT screen = MonitorOf(GetWindow(dialog, GW_OWNER));
        RECT place;
        GetWindowRect(dialog, &place);
        SetWindowPos(dialog, 0, (screen.left + screen.right - (place.right - place.left)) / 2,
                     screen.top + (screen.bottom - screen.top - (place.bottom - place.top)) / 3, 0, 0,
                     SWP_NOSIZE | SWP_NOZORDER | SWP_NOACTIVATE);
    }
    // Just sets the flag. The printing loops stop at it, and the dialog stays until closeDialog.
    if (message == WM_COMMAND && openJob)
        openJob->cancelled = true;
    // The focus goes to the only button.
    return message == WM_INITDIALOG || message == WM_COMMAND;
}
