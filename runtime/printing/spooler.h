// Print jobs that scripts open and fill: "start spooler ... print ... end spooler". And what others must know of any
// job.
#pragma once

#include "common/result.h"
#include "common/types.h"

namespace runtime {

enum class SpoolerState : uint16_t { NoJob = 2, Open = 3, FailedToStart = 4, Cancelled = 5 };

#pragma GCC visibility push(default)

// NoJob: there is no printer.
SpoolerState StartScriptSpooler();
// Nothing is left to do when the user has cancelled it.
void EndScriptSpooler();
// From the current page on. NotInitialised without a printer, PrintingCancelled by the user.
Result<void> PrintFromScript(uint16_t pages);
Result<void> EjectScriptPage();

// Of any job. Scripts run meanwhile too: conditions, and those of timers.
bool jobIsAmidSheets();

#pragma GCC visibility pop

}
