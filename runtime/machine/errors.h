// What becomes of a script error.
#pragma once

#include "runtime/shared/environment.h"

namespace runtime {

struct ErrorSituation {
    uint16_t severity = 0;
    uint16_t code = 0;
    bool handedOver = false;  // an earlier one is being dealt with
    bool suspend = false;     // settings of scripts, see Environment
    bool suspendStackFull = false;
    bool mediaSuspend = false;
    bool scriptRuns = false;  // above the loop that waits for the user
    bool showNow = false;     // for native code, which goes on afterwards
};

enum class ErrorOutcome {
    Nothing,
    Unwind,    // silently
    HandOver,  // the script goes on, and the caller ends what it does
    Record,    // in sysError; the script goes on
    Show,      // and go on
    ShowAndUnwind,
};

// For what the environment holds for all scripts. Damaged code may have freed the old value.
void replaceKept(VALUE& kept, VALUE value);

// The message of the pending error moves to where scripts read it.
void recordError();
// The same by native code that goes on although scripts have failed: nothing is pending any more.
void settleError();

// The store's statuses about media, and what devices report under numbers of their own.
bool isMediaError(uint16_t code);
ErrorOutcome outcomeOf(const ErrorSituation& error);

// An error that is a fault of mathematics in a function, by its name.
enum class MathFaultKind { Domain = 1, Singularity, Overflow, Underflow, TotalLoss, PartialLoss };
void raiseMathError(MathFaultKind kind, const char* function, double first, double second);

#pragma GCC visibility push(default)

// Start and end of running scripts: the heap, the machine, errors. False: no memory.
bool InitScriptRuntime();
void ShutdownScriptRuntime();

// Tells the user of the pending error, unless scripts keep it to themselves. Returns when the script may go on.
void ReportScriptError();
// Out of what runs, to the innermost protected call.
void AbortToCurrentRecord();
// When the outermost one has ended: lets go of what only its scripts held.
void EndOutermostRun();

#pragma GCC visibility pop

}
