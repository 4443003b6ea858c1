// Print jobs that scripts open and fill: "start spooler ... print ... end spooler".
#pragma once

#include "common/types.h"

enum class SpoolerState : uint16_t { NoJob = 2, Open = 3, FailedToStart = 4, Cancelled = 5 };

#pragma GCC visibility push(default)

// NoJob: there is no printer.
SpoolerState StartScriptSpooler();
void EndScriptSpooler();
// From the current page on. NotInitialised without a printer, PrintingCancelled by the user.
void PrintFromScript(STATUS* status, uint16_t pages);
void EjectScriptPage(STATUS* status);

#pragma GCC visibility pop
