// The print job of scripts. The viewer takes no mouse while it lasts.

#include "runtime/printing/spooler.h"

#include "common/guards.h"
#include "runtime/printing/inner/printjob.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/viewer.h"

#include <algorithm>

namespace runtime {
namespace {

struct ScriptJob {
    explicit ScriptJob(VIEWER& viewer) : mouse(viewer) {}

    MouseSetAside mouse;
    bool hasSheets = false, hasFoundNothing = false;
};
// Not destroyed by exit(), which no viewer outlasts.
auto& job = *new std::optional<ScriptJob>;

Status mayPrint()
{
    if (!job)
        return Status::PrintingCancelled;
    // A condition or a timer that prints would put its sheets into the middle of another.
    return jobIsAmidSheets() ? Status::NotInitialised : Status::Ok;
}

}

// The focus stays where it is: whoever prints while he types goes on behind his last letter. So does a press or a move
// of the focus whose handler prints.
MouseSetAside::MouseSetAside(VIEWER& viewer)
    : viewer_(&viewer), before_(std::exchange(viewer.editMode, ViewerMode::None))
{
}

MouseSetAside::~MouseSetAside()
{
    if (!FindViewerSlot(viewer_) || viewer_->closed || viewer_->editMode == before_)
        return;
    viewer_->editMode = before_;
    // A page that scripts have gone to meanwhile has no tracking yet.
    if (viewer_->mouse.state == MouseTracking::State::Start)
        PageMouseDispatch(*viewer_, MouseStart);
}

SpoolerState StartScriptSpooler()
{
    // A timer may print while another script does.
    if (jobIsActive())
        return SpoolerState::FailedToStart;
    std::unique_ptr<PrinterDevice> printer = OpenPrinterDC(PrinterDevice::Use::Printing);
    if (!printer)
        return SpoolerState::NoJob;
    job.emplace(currentViewer());
    const SettingsInUse own;
    if (PrintJobStart(std::move(printer), currentViewer().hwndFrame))
        return SpoolerState::Open;
    job.reset();
    return SpoolerState::FailedToStart;
}

void EndScriptSpooler()
{
    if (!job)
        return;
    PrintJobEnd();
    const bool isEmpty = job->hasFoundNothing && !job->hasSheets;
    job.reset();
    // The reader may have given a name for the file, and would look for it.
    if (isEmpty && environment.suspend)
        RuntimeMessageBox(RuntimeText::NoPagesMatch, MB_ICONEXCLAMATION);
}

Result<void> PrintFromScript(uint16_t pages)
{
    TRY(mayPrint());
    const VIEWER& viewer = currentViewer();
    const SettingsInUse own;
    const Result<std::unique_ptr<ClonedView>> view = PreparePrinting();
    if (!view) {
        raiseError(SeverityNumber, ScriptError::SpoolerFailed);
        return view.status();
    }
    const PageRange plain = settings.printsPages() ? PageRange::FromTo : PageRange::Background;
    const Replaced range(settings.range(), settings.condition.empty() ? plain : PageRange::Where);
    // A report of all pages is one of the whole background.
    const int count = pageCount(), first = !settings.printsPages() && pages == count ? 0 : viewer.pageIndex;
    const Replaced<uint32_t> current(settings.currentPageId, viewer.pageQuery);
    const Replaced<uint16_t> from(settings.firstPage, first), to(settings.lastPage, std::min(count, first + pages) - 1);
    const Status printed = pages ? PrintJobPages(**view, pages) : Status::Ok;
    if (job)
        (printed == Status::NotFound ? job->hasFoundNothing : job->hasSheets) = true;
    return printed == Status::NotFound ? Status::Ok : printed;
}

Result<void> EjectScriptPage()
{
    TRY(mayPrint());
    return ejectSheet();
}

}
