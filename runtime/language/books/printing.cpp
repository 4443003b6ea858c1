// The print job of scripts. There is one at a time. Once it has failed or been cancelled, its
// "print" statements do nothing, so that the script comes to its "end spooler".

#include "runtime/printing/spooler.h"

#include "common/guards.h"
#include "pcode/property.h"
#include "pcode/routinecalls.h"
#include "runtime/books/navigation.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"
#include "runtime/viewers/needs.h"

namespace runtime {
namespace {

SpoolerState job = SpoolerState::NoJob;
VALUE pageBeforeJob = noValue;  // counted
HWND windowOfJob = 0;           // of the viewer that showed it

void refuseOutsideJob() { raiseError(SeverityNumber, ScriptError::PrintOutsideSpooler); }

void startSpooler()
{
    if (job != SpoolerState::NoJob) {
        raiseError(SeverityNumber, ScriptError::NestedSpooler);
        return;
    }
    if (!mayPrint())
        return;
    Reference page(CdbRefVALUE(environment.currentPage));
    const SpoolerState started = StartScriptSpooler();
    if (started != SpoolerState::Open && started != SpoolerState::FailedToStart) {
        refuseOutsideJob();
        return;
    }
    job = started;
    pageBeforeJob = page.release();
    windowOfJob = currentViewer().hwndFrame;
}

void endSpooler()
{
    if (job == SpoolerState::NoJob) {
        refuseOutsideJob();
        return;
    }
    const Reference page(std::exchange(pageBeforeJob, noValue));
    const HWND window = windowOfJob;  // another job may begin while this one ends
    if (std::exchange(job, SpoolerState::NoJob) == SpoolerState::FailedToStart)
        return;
    EndScriptSpooler();
    const Replaced busy(state.busy, true);
    // Scripts may have closed it, or have left the job while another one was current.
    if (VIEWER* const viewer = ViewerFromWindow(window); viewer && viewer->pageRef != *page)
        ViewerGoToObject(*page, *viewer);
}

void inJob(auto print)
{
    const Status status = job == SpoolerState::Open ? print() : Status::Ok;
    if (job == SpoolerState::NoJob || status == Status::NotInitialised)
        refuseOutsideJob();
    else if (status == Status::PrintingCancelled)
        job = SpoolerState::Cancelled;
}

void printPages(uint16_t pages)
{
    inJob([&] { return PrintFromScript(pages).status(); });
}

void printAll()
{
    if (const std::optional<ARG> pages = storeGet(environment.currentBook, Property::PageCount))
        printPages(uint16_t(*pages));
}

void printEject()
{
    inJob([] { return EjectScriptPage().status(); });
}

}

BUILTIN(StartSpooler, startSpooler)
BUILTIN(EndSpooler, endSpooler)
BUILTIN(PrintPages, printPages)
BUILTIN(PrintAll, printAll)
BUILTIN(PrintEject, printEject)

void endAbandonedPrintJob()
{
    if (job != SpoolerState::NoJob)
        endSpooler();
}

}
