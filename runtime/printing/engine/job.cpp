// Print jobs. The program's messages are read only between sheets, cells and rows, when nothing
// of printing is selected or locked.

#include "runtime/printing/inner/printjob.h"

#include "common/guards.h"
#include "generated/scripterror.h"
#include "pcode/property.h"
#include "platform/attention.h"
#include "platform/input.h"
#include "runtime/dialogs/procedures.h"
#include "runtime/printing/printreport.h"
#include "runtime/printing/spooler.h"
#include "runtime/shared/endingscripts.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/filenames.h"
#include "runtime/shared/references.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"
#include "runtime/viewers/modaldialogs.h"
#include "runtime/viewers/statusbar.h"
#include "runtime/viewers/viewerwindows.h"
#include "util/language.h"

namespace runtime {
namespace {

// Takes a print job from the printer's context to the end of its document; job holds the state of
// the only one there can be. PrintJobStart opens the document and the box with the Cancel button,
// PrintJobPages draws sheets until the selection runs out or something stops it, and PrintJobEnd
// finishes or aborts the document and must follow each successful start. PrintJob runs the three
// in that order. Cancelling sets job.aborted, which PrintAbortProc reports while drawing and which
// later steps turn into a status.
constexpr int abortTemplate = 701;
constexpr size_t longestCaption = 260;

// A printer here is what makes a job active. aborted and failed stay set until the job ends, and
// either one makes PrintJobEnd throw the document away.
struct PrintJobState {
    std::unique_ptr<PrinterDevice> printer;  // for as long as a job lasts
    HWND abortDialog = 0, focus = 0;         // where the keys were before
    bool aborted = false, failed = false, amidSheets = false;
} job;

void ReportSpoolerError(int answer)
{
    // Cancelling, by the user or through the abort procedure, is negative too but gets no message.
    if (answer == SP_OUTOFMEMORY)
        tellPrintFailure(ScriptError::NoMemory);
    else if (answer == SP_OUTOFDISK)
        tellPrintFailure(ScriptError::NoDiskForSpooling);
    else if (answer < 0 && answer != SP_USERABORT && answer != SP_APPABORT)
        tellPrintFailure(Status::PrintingFailed);
}

std::unique_ptr<Printout> printoutOf(std::unique_ptr<PageSelection> selection, const Paper& paper)
{
    if (settings.printsPages())
        return std::make_unique<PagePrintout>(std::move(selection));
    ReportSheetGeometry(paper);
    return std::make_unique<ReportPrintout>(std::move(selection));
}

// Answers for the whole job and not just this call: after an earlier failure even a good answer
// gives Failed, and cancelling goes before failure.
Status checked(int spoolerAnswer)
{
    ReportSpoolerError(spoolerAnswer);
    job.failed |= spoolerAnswer < 0;
    return job.aborted ? Status::PrintingCancelled : job.failed ? Status::Failed : Status::Ok;
}

void cancel()
{
    job.aborted = true;
    endUntrustedScripts();
    // Who is between two sheets of its own job may never come to the next one.
    if (!job.amidSheets)
        EndScriptSpooler();
}

// What the printer's queue and the readers of a PDF call it.
std::string documentName()
{
    const VALUE book = currentViewer().bookRef;
    char caption[longestCaption + 1] = "";
    if (quietlyGet(book, Property::CaptionText, caption, sizeof caption) && *caption)
        return caption;
    const std::string path = bookPathOf(book), name = SplitPath(path).name;
    // Cuts at the last point only, so "a.b.c" gives "a.b"; a name without a point stays whole.
    return path.empty() ? runtimeText(RuntimeText::Untitled) : name.substr(0, name.rfind('.'));
}

HWND makeAbortDialog(HWND owner)
{
    return CreateDialogParam(GetRuntimeLocalizedDLL(), abortTemplate, owner, AbortDialogProc, 0);
}

void ShowPrintedSheetStatus(int number)
{
    SetStatusText(mainViewer(), runtimeText(RuntimeText::PrintedSheet, {number}).c_str());
}

// False: none is left.
Result<bool> PrintSheet(Printout& printout, Sheet sheet)
{
    // Asked before StartPage, so that the end of the selection does not leave a blank sheet.
    TRY_SET(const bool follows, printout.prepareSheet());
    if (!follows)
        return false;
    if (StartPage(sheet.device) < 0)
        return Status::Failed;
    // NotFound must not get out of here, since to the callers it means that no page matched. A
    // return at this point leaves the page open; the job then counts as failed or aborted and ends
    // in AbortDoc.
    if (const Status drawn = printout.draw(sheet); drawn != Status::Ok)
        return drawn == Status::NotFound ? Status::PrintingFailed : drawn;
    TRY(checked(EndPage(sheet.device)));
    return true;
}

Status printSheets(CDBID view, int mostPages)
{
    const Paper& paper = job.printer->paper();
    TRY_SET(auto selection, BeginPageSelection(mostPages));
    const std::unique_ptr<Printout> printout = printoutOf(std::move(selection), paper);
    Sheet sheet{job.printer->context(), paper, {0, 0, paper.pixels.cx, paper.pixels.cy}, OutputMode::Printer, view};
    // The context starts at the first printable pixel, so the area moves back to cover the whole
    // paper: with an edge of 50 pixels at the left it begins at -50.
    OffsetRect(&sheet.area, -paper.printablePixels.left, -paper.printablePixels.top);
    for (;; sheet.number++) {
        TRY_SET(const bool printed, PrintSheet(*printout, sheet));
        // Nothing for the first sheet means that no page matched; later it is just the end.
        if (!printed)
            return sheet.number == 1 ? Status::NotFound : Status::Ok;
        if (state.previewed)
            ShowPrintedSheetStatus(sheet.number);
    }
}

}

void PrintJob(HWND owner)
{
    std::unique_ptr<PrinterDevice> printer = OpenPrinterDC(PrinterDevice::Use::Printing);
    if (!printer)
        return;
    const Result<std::unique_ptr<ClonedView>> view = PreparePrinting();
    if (!view || !PrintJobStart(std::move(printer), owner))
        return;
    const Status printed = PrintJobPages(**view);
    PrintJobEnd();
    // Told only after PrintJobEnd, when the box is gone and the windows are enabled again.
    if (printed == Status::NotFound)
        RuntimeMessageBox(RuntimeText::NoPagesMatch, MB_ICONEXCLAMATION);
}

// Takes over the printer. After true the caller owes a PrintJobEnd; after false there is no new
// job to end.
bool PrintJobStart(std::unique_ptr<PrinterDevice> printer, HWND owner)
{
    if (jobIsActive())
        return false;
    const HDC context = printer->context();
    // Pages sent as bitmaps need a device that can take them, which is tested before a document is
    // opened.
    if (settings.printsPages() && settings.pageBitmap && !(GetDeviceCaps(context, RASTERCAPS) & RC_BITBLT)) {
        RuntimeMessageBox(RuntimeText::PrinterHasNoBitmaps, MB_ICONEXCLAMATION);
        return false;
    }
    const Replaced busy(state.busy, true);
    // First, since it may ask for the name of a file.
    const std::string name = documentName();
    const DOCINFO document{.lpszDocName = name.c_str()};
    const int started = [&] {
        const ModalScope modal(owner);
        // If the windows cannot be set aside, this counts as cancelled by the user, which
        // ReportSpoolerError passes over in silence.
        return modal ? StartDoc(context, &document) : SP_USERABORT;
    }();
    ReportSpoolerError(started);
    const HWND focus = FocusOnReturn();
    // No ModalScope for the whole job: that would take its script to another viewer when it is cancelled.
    if (started < 0 || jobIsActive() || !EnableTaskWindows(0, false))
        return false;
    const HWND dialog = makeAbortDialog(owner);
    if (!dialog) {
        // From here on a failure must enable the windows again, as there is no PrintJobEnd to do
        // it.
        EnableTaskWindows(0, true);
        return false;
    }
    job = {std::move(printer), dialog, focus};
    state.printing = true;
    UpdateWindow(dialog);
    SetAbortProc(context, PrintAbortProc);
    return true;
}

Status PrintJobPages(const ClonedView& view, int mostPages)
{
    if (job.failed)
        return Status::Failed;
    const Replaced amid(job.amidSheets, true);
    // The flag above is up for as long as the sheets are drawn, so that cancel leaves the script's
    // spooler alone.
    const Status status = printSheets(*view, mostPages);
    // He has ended a drawing: by a press on Cancel that is still to be heard, or as he ends all that keeps him waiting.
    if (status == Status::Cancelled && PrintAbortProc(job.printer->context(), 0))
        cancel();
    if (job.aborted)
        return Status::PrintingCancelled;
    // That no page matched is no failure: the job can go on and end in the normal way.
    job.failed = status != Status::Ok && status != Status::NotFound;
    if (job.failed && status != Status::Failed)
        tellPrintFailure(Status::PrintingFailed);
    return status;
}

Status ejectSheet()
{
    const Replaced amid(job.amidSheets, true);
    // After a failure nothing more is sent to the printer.
    return job.failed ? Status::Failed : checked(Escape(job.printer->context(), NEWFRAME, 0, nullptr, nullptr));
}

// Needs an active job, since it uses job.printer without a test.
void PrintJobEnd()
{
    const int ended = [] {
        const Replaced amid(job.amidSheets, true);  // the user may cancel until the spooler has it all
        const HDC context = job.printer->context();
        // PrintAbortProc goes first, as it reads the waiting messages: a late press on Cancel
        // still leads to AbortDoc.
        return (PrintAbortProc(context, 0) && !job.failed ? EndDoc : AbortDoc)(context);
    }();
    // job must be empty before the box is destroyed, or AbortDialogProc would answer WM_DESTROY
    // with a new box. ending keeps the printer until the function returns.
    const PrintJobState ending = std::exchange(job, {});
    state.printing = false;
    // Enabled before the box goes, so that one of these windows can become the active one in its
    // place.
    EnableTaskWindows(0, true);
    DestroyWindow(ending.abortDialog);
    letUserTypeIn(ending.focus);
    ReportSpoolerError(ended);
}

void tellPrintFailure(ErrorCode code)
{
    if (scriptRuns() && !environment.suspend)
        raiseError(SeverityNumber, code);
    else
        complain(TextNumber(code.number));
}

bool jobIsActive() { return job.printer != nullptr; }

bool jobIsAmidSheets() { return job.amidSheets; }

// A preview is tested first and so reads no messages. For a printer each call reads them, and may
// run other code of the program.
bool userCancels(const Sheet& sheet) { return !sheet.isPreview() && !PrintAbortProc(sheet.device, 0); }

intptr_t AbortDialogProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM)
{
    if (message == WM_INITDIALOG)
        SetFocus(dialog);
    else if (message == WM_COMMAND && LOWORD(wParam) == IDCANCEL)
        cancel();
    else if (message == WM_DESTROY && jobIsActive())
        job.abortDialog = makeAbortDialog(0);  // a script has closed the box's owner
    else
        return 0;
    return 1;
}

// False makes GDI stop, as it expects of an abort procedure. Messages are read before the flag is
// looked at, so a press on Cancel counts at once. Neither parameter is used.
bool PrintAbortProc(HDC, int)
{
    ReadMessagesWhilePrinting(job.abortDialog, job.aborted);
    return !job.aborted;
}

}
