// Each open call is marked with whom it is to end, for the loop asks no more than that before it goes on (endIfLeft).
// What the user wants meanwhile stands in a flag that another thread writes (util/break.h).

#include "runtime/shared/endingscripts.h"

#include "common/guards.h"
#include "platform/control.h"
#include "platform/endrequest.h"
#include "platform/input.h"
#include "runtime/machine/errors.h"
#include "runtime/machine/inner/calls.h"
#include "runtime/shared/errorbox.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/viewer.h"

#include <algorithm>

namespace runtime {
namespace {

bool mustClearUp = false;   // the user has stopped a guest's scripts
int looksWithBothKeys = 0;  // in a row, while a script's question is open
constexpr int enoughLooks = 3;

// Of what runs in the newest call.
bool isEnded(const Code& code) { return &code != &ownCode && topCall->ends; }

uint8_t breakFlag() { return environment.breakByte->load(std::memory_order_relaxed); }

bool areBothShiftKeysHeld() { return GetAsyncKeyState(VK_LSHIFT) < 0 && GetAsyncKeyState(VK_RSHIFT) < 0; }

// Whoever has written the book looks for the loop that has no end.
void tellWhichHasEnded()
{
    constexpr RuntimeText scriptStopped{7053};
    if (!areBothShiftKeysHeld() || environment.severity)
        return;
    // It stands before the next round, and not behind what it has done last.
    const Replaced standing(environment.position, environment.position + 1);
    if (const std::vector<ScriptPlace> places = placesOfScripts(); !places.empty())
        RuntimeMessageBox(scriptStopped, MB_ICONASTERISK, {places.front().words.c_str()});
}

[[noreturn]] void endWithPlace()
{
    if (!environment.isGuests)
        tellWhichHasEnded();
    endByUser();
}

}

void endUntrustedScripts()
{
    if (environment.isGuests)
        endRunningScripts();
}

void endRunningScripts()
{
    for (Call* call = topCall; call > calls; --call) {
        call->ends = true;
        call->leads = false;
    }
}

bool isRunningScriptLeft()
{
    const Code* const code = runningCode == &ownCode ? topCall->code : runningCode;  // the system does it for a script
    return topCall > calls && !topCall->leads && isEnded(*code);
}

void letRunningScriptFinish() { topCall->leads = true; }

void endIfLeft(const Code& running)
{
    if (isEnded(running))
        AbortToCurrentRecord();
}

void stopUntrustedScripts()
{
    endUntrustedScripts();
    sendNothingAgain();
    mustClearUp = true;
}

void clearUpAfterStopped()
{
    if (std::exchange(mustClearUp, false))
        endWhatScriptsHaveStarted();
}

void endByUser()
{
    // Who has only closed a window may read on: what else the book has started stays. Not looked at again: that would
    // take the wish from all the others that wait for each other.
    const bool isByKeys = breakFlag() != BreakMayBeAsked;
    if (isByKeys && environment.isGuests)
        stopUntrustedScripts();
    ResetScriptError();
    raiseError(SeverityAbort, ScriptError::None);
    stopRun();
}

void endIfUserWants()
{
    const uint8_t flag = breakFlag();
    const bool endsByClosing = environment.isGuests;
    const auto patience = endsByClosing ? std::optional(patienceWithClosing) : std::nullopt;
    if (flag
        && (flag != BreakMayBeAsked || (endsByClosing && hasUserLeftForLong())
            || UserWantsBreak(patience, isUserLeaving()))) {  // the last: it may lower the flag
        endWithPlace();
    }
}

void closeWithBothShiftKeys(HWND question)
{
    // Who answers in capitals holds both for a moment.
    constexpr uint32_t betweenLooks = 200;
    looksWithBothKeys = 0;
    if (!scriptRuns())
        return;
    SetTimer(question, 1, betweenLooks, [](HWND dialog, uint32_t, uintptr_t, uint32_t) {
        looksWithBothKeys = areBothShiftKeysHeld() ? looksWithBothKeys + 1 : 0;
        if (looksWithBothKeys >= enoughLooks && IsWindowEnabled(dialog))
            EndDialog(dialog, 0);
    });
}

void endIfQuestionWasStopped()
{
    if (std::exchange(looksWithBothKeys, 0) >= enoughLooks)
        endWithPlace();
}

void hearLogout()
{
    if (environment.isGuests)
        HearSession();
}

}
