// Print jobs. The printer reads the program's messages between two sheets only, when nothing
// of printing is selected or locked.

#include "runtime/services/inner/printjob.h"

#include "base/store/undo.h"
#include "common/guards.h"
#include "platform/input.h"
#include "runtime/services/dialogs.h"
#include "runtime/services/inner/dialogs.h"
#include "runtime/services/inner/printreport.h"
#include "runtime/services/preview.h"
#include "runtime/shell/filenames.h"
#include "runtime/shell/state.h"
#include "runtime/shell/statusbar.h"
#include "runtime/shell/storecalls.h"
#include "runtime/shell/viewer.h"
#include "runtime/shell/viewerwindows.h"
#include "util/language.h"

namespace printing {

namespace {

// Runs a print job from StartDoc to EndDoc or AbortDoc. PrintJob::start disables the program's
// windows and puts up the cancel dialog; printSelection then prepares, draws and ends one sheet
// after another; the destructor closes the document and enables the windows again. The dialog and
// the cancelled flag belong to the whole module, since the callbacks of Windows receive no job.
// Failure is kept in the job, and once set it refuses further sheets.
constexpr int abortTemplate = 701;

HWND abortDialog = 0;  // for as long as a job lasts
bool cancelled = false;

intptr_t AbortDialogProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM)
{
    if (message == WM_INITDIALOG)
        SetFocus(dialog);
    else if (message == WM_COMMAND && LOWORD(wParam) == IDCANCEL)
        cancelled = true;
    else
        return 0;
    return 1;
}

bool PrintAbortProc(HDC, int)
{
    // Without this the click on Cancel would not arrive while the spooler works, as the dialog
    // shares the program's message queue.
    ReadMessagesWhilePrinting(abortDialog, cancelled);
    return !cancelled;
}

void ReportSpoolerError(int answer)
{
    if (answer == SP_OUTOFMEMORY)
        services::complain(ScriptError::NoMemory);
    else if (answer == SP_OUTOFDISK)
        services::complain(ScriptError::NoDiskForSpooling);
    else if (answer < 0 && answer != SP_USERABORT && answer != SP_APPABORT)
        services::complain(Status::PrintingFailed);
}

std::unique_ptr<Printout> printoutOf(std::unique_ptr<PageSelection> selection, const Paper& paper)
{
    if (settings.printsPages())
        return std::make_unique<PagePrintout>(std::move(selection));
    ReportSheetGeometry(paper);
    return std::make_unique<ReportPrintout>(std::move(selection));
}

}

std::unique_ptr<PrintJob> PrintJob::start(std::unique_ptr<Printer> printer, HWND owner)
{
    if (isActive())
        return nullptr;
    const HDC context = printer->context();
    // Pages printed as one bitmap need a device that can copy bits, so this is settled before a
    // document is opened.
    if (settings.printsPages() && settings.pageBitmap && !(GetDeviceCaps(context, RASTERCAPS) & RC_BITBLT)) {
        RuntimeMessageBox(RuntimeText::PrinterHasNoBitmaps, MB_ICONEXCLAMATION);
        return nullptr;
    }
    const Replaced busy(shell::state.busy, true);
    // First, since it may ask for the name of a file.
    const std::string name = CharUpper(std::string_view(SplitPath(mainViewer().title).name));
    const DOCINFO document{name.c_str()};
    const int started = [&] {
        // StartDoc can open a dialog of its own, so it runs as a modal one does.
        const services::ModalScope modal(owner);
        return StartDoc(context, &document);
    }();
    ReportSpoolerError(started);
    if (started < 0 || !EnableTaskWindows(0, false))
        return nullptr;
    abortDialog = CreateDialogParam(GetRuntimeLocalizedDLL(), abortTemplate, owner, AbortDialogProc, 0);
    if (!abortDialog) {
        EnableTaskWindows(0, true);
        return nullptr;
    }
    UpdateWindow(abortDialog);
    SetAbortProc(context, PrintAbortProc);
    return std::unique_ptr<PrintJob>(new PrintJob(std::move(printer)));
}

bool PrintJob::isActive() { return abortDialog != 0; }

PrintJob::~PrintJob()
{
    // Chosen before the flag is reset below: a cancelled or failed job throws its document away.
    const int ended = (cancelled || failed_ ? AbortDoc : EndDoc)(printer_->context());
    {
        const Replaced busy(shell::state.busy, true);
        // The windows are enabled before the dialog goes. Otherwise Windows would find none of
        // them fit to activate and could bring another program to the front.
        EnableTaskWindows(0, true);
        DestroyWindow(std::exchange(abortDialog, 0));
        SetFocus(currentViewer().hwndClient);
    }
    // The flag outlives the job, so without this the next one would start out cancelled.
    cancelled = false;
    ReportSpoolerError(ended);
    saveChangedSettings();
}

Status PrintJob::printSelection(int mostPages)
{
    if (failed_)
        return Status::Failed;
    const Status status = [&] {
        TRY(ask(ZaCdbSendUndo, currentViewer().instance, UndoCommand::Discard));
        const ClonedView view(PreviewNotifyProc);
        if (!view)
            return Status::NoMemory;
        TRY_SET(auto selection, PageSelection::begin(mostPages));
        forgetDateAndTime();
        return printSheets(*printoutOf(std::move(selection), printer_->paper()), *view);
    }();
    // Cancelling goes before any other status, since it can surface as a failed sheet or as an
    // empty selection.
    if (cancelled)
        return Status::PrintingCancelled;
    // A selection that matches nothing leaves the job usable; any other failure makes the
    // destructor abort the document.
    failed_ = status != Status::Ok && status != Status::NotFound;
    // Status::Failed gets no message here, so that a spooler error which checked() has reported is
    // not shown twice.
    if (failed_ && status != Status::Failed)
        services::complain(Status::PrintingFailed);
    return status;
}

Status PrintJob::printSheets(Printout& printout, CDBID view)
{
    const Paper& paper = printer_->paper();
    Sheet sheet{printer_->context(), paper, {0, 0, paper.pixels.cx, paper.pixels.cy}, OutputMode::Printer, view};
    // The device counts from the corner of the printable area, not of the paper. With 50 pixels
    // unprintable at the left and a width of 2550, the area runs from -50 to 2500.
    OffsetRect(&sheet.area, -paper.printablePixels.left, -paper.printablePixels.top);
    for (;; sheet.number++) {
        TRY_SET(const bool follows, printout.prepareSheet());
        // Running out on the first sheet means that nothing was printed; later it is the normal
        // end.
        if (!follows || cancelled)
            return sheet.number == 1 ? Status::NotFound : Status::Ok;
        if (StartPage(sheet.device) < 0)
            return Status::Failed;
        // NotFound is kept for an empty selection, so a drawing that reports it is turned into a
        // failure.
        if (const Status drawn = printout.draw(sheet); drawn != Status::Ok)
            return drawn == Status::NotFound ? Status::PrintingFailed : drawn;
        TRY(checked(EndPage(sheet.device)));
        if (shell::state.previewing)
            SetStatusText(mainViewer(), runtimeText(RuntimeText::PrintedSheet, {sheet.number}).c_str());
    }
}

Status PrintJob::ejectSheet()
{
    return failed_ ? Status::Failed : checked(Escape(printer_->context(), NEWFRAME, 0, nullptr, nullptr));
}

Status PrintJob::checked(int spoolerAnswer)
{
    ReportSpoolerError(spoolerAnswer);
    // Never cleared, so one bad answer marks the whole job.
    failed_ |= spoolerAnswer < 0;
    return cancelled ? Status::PrintingCancelled : failed_ ? Status::Failed : Status::Ok;
}

bool jobIsCancelled() { return cancelled; }

void printNow(HWND owner)
{
    std::unique_ptr<Printer> printer = Printer::open(Printer::Use::Printing);
    std::unique_ptr<PrintJob> job = printer ? PrintJob::start(std::move(printer), owner) : nullptr;
    const bool nothingMatches = job && job->printSelection() == Status::NotFound;
    // The job must end before the message, as the program's windows are disabled until then.
    job.reset();
    if (nothingMatches)
        RuntimeMessageBox(RuntimeText::NoPagesMatch, MB_ICONEXCLAMATION);
}

}
