// The print job of scripts. The viewer takes no mouse while it lasts.

#include "runtime/services/spooler.h"

#include "common/guards.h"
#include "runtime/services/inner/printjob.h"
#include "runtime/services/printsettings.h"
#include "runtime/shell/viewer.h"

#include <algorithm>

using namespace printing;

namespace {

// Keeps one print job open across several script commands. StartScriptSpooler sets the mouse aside
// and starts the job, PrintFromScript and EjectScriptPage add sheets, and EndScriptSpooler closes
// both. Without a job the two printing calls answer NotInitialised.
std::unique_ptr<PrintJob> job;
std::optional<MouseSetAside> mouse;

}

MouseSetAside::MouseSetAside(VIEWER& viewer)
    : viewer_(&viewer), before_(viewer.editMode), refused_(SetViewerMode(viewer, ViewerMode::None) == refusesToLeave)
{
}

MouseSetAside::~MouseSetAside()
{
    // The viewer may have been closed during the job, so its slot is looked up before the pointer
    // is followed.
    if (FindViewerSlot(viewer_) && !viewer_->closed && viewer_->editMode != before_)
        SetViewerMode(*viewer_, before_);
}

SpoolerState StartScriptSpooler()
{
    std::unique_ptr<Printer> printer = Printer::open(Printer::Use::Printing);
    if (!printer)
        return SpoolerState::NoJob;
    // When a script of the page refuses, no job is started, and the mouse is given back below.
    if (mouse.emplace(currentViewer()))
        job = PrintJob::start(std::move(printer), currentViewer().hwndFrame);
    if (job)
        return SpoolerState::Open;
    mouse.reset();
    return SpoolerState::FailedToStart;
}

void EndScriptSpooler()
{
    // The job ends first, so the viewer still ignores the mouse while the document is closed.
    job.reset();
    mouse.reset();
}

void PrintFromScript(STATUS* status, uint16_t pages)
{
    answer(status, [&]() -> Result<void> {
        if (!job)
            return Status::NotInitialised;
        const VIEWER& viewer = currentViewer();
        LoadPrintSettings(viewer.bookRef);
        const PageRange plain = settings.printsPages() ? PageRange::FromTo : PageRange::Background;
        const Replaced range(settings.range(), settings.condition.empty() ? plain : PageRange::Where);
        // A report of all pages is one of the whole background.
        const int count = pageCount(), first = !settings.printsPages() && pages == count ? 0 : viewer.pageIndex;
        settings.currentPageId = viewer.pageQuery;
        settings.firstPage = uint16_t(first);
        // Page indexes count from 0 and the last is included: of 10 pages, 5 from index 7 become 7
        // to 9.
        settings.lastPage = uint16_t(std::min(count, first + pages) - 1);
        const Status printed = pages ? job->printSelection(pages) : Status::Ok;
        // A condition that matches no page is no error for a script.
        return printed == Status::NotFound ? Status::Ok : printed;
    });
}

void EjectScriptPage(STATUS* status)
{
    answer(status, []() -> Result<void> { return job ? job->ejectSheet() : Status::NotInitialised; });
}
