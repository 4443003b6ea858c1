// How long the user bears scripts that he doesn't trust.

#include "runtime/shared/patience.h"

#include "base/model/viewer.h"
#include "platform/attention.h"
#include "platform/endrequest.h"
#include "runtime/machine/inner/calls.h"
#include "runtime/shared/errorbox.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/visit.h"

namespace runtime {
namespace {

bool hasClosedSeveral()
{
    constexpr int patience = 3;
    return WindowsClosedInARow() >= patience;
}

void endUnwantedScripts()
{
    endUntrustedScripts();
    sendNothingAgain();
}

}

bool sessionEnds = false, mayScriptsFromAfarBegin = true;

bool mayHoldUp()
{
    if (!(hasClosedSeveral() || sessionEnds) || !isForUntrustedScript())
        return true;
    CountClosedWindow();  // as long as it goes on trying
    endUnwantedScripts();
    return false;
}

void noteClosedByUser()
{
    CountClosedWindow();
    if (hasClosedSeveral())
        endUnwantedScripts();
}

bool mayChangeState(ViewerState wanted)
{
    // A window that goes as soon as the user has brought it back can't be closed. One that fills the screen now and
    // then takes what he types in other programs, or in his own book.
    return !mayUntrustedScriptsRun()
        || (!IsUserElsewhere() && !isUserWithOthers() && (wanted == ViewerState::Normal || MayIntrude()));
}

void stopUntrustedScripts()
{
    endUnwantedScripts();
    endAllWithNextMessage();
}

bool mustScriptEnd(bool isFromAfar)
{
    return IsBreakAsked(environment.breakByte->load(std::memory_order_relaxed),
                        isFromAfar || environment.secureMode ? BreakBy::KeysOrClosing : BreakBy::Keys);
}

void endByUser(bool isFromAfar)
{
    // Who has only closed a window may read on: what else the book has started stays. Not looked at again: that would take the
    // wish from all the others that wait for each other.
    const bool isByKeys = environment.breakByte->load(std::memory_order_relaxed) != BreakMayBeAsked;
    if (isByKeys && (isFromAfar || environment.secureMode))
        stopUntrustedScripts();
    ResetScriptError();
    raiseError(SeverityAbort, ScriptError::None);
    stopRun();
}

void endIfUserWants()
{
    if (const bool isFromAfar = isScriptFromAfar(); mustScriptEnd(isFromAfar))
        endByUser(isFromAfar);
}

}
