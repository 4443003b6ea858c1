// The last way out for a user who goes on closing windows in vain. Whatever keeps them, asks, or waits, he is rid of
// all that he doesn't trust. Who brings a new one in place of the last is stopped before (`WindowsClosedInARow`). His
// wishes are counted as the desktop tells them, before any window or script has a say. Those of somebody who closes one
// window after the other aren't, nor is a question that he answers with Cancel.

#include "platform/endrequest.h"
#include "platform/inner/attention.h"

namespace platform {
namespace {

using std::chrono::steady_clock;

bool (*endUntrusted)() = [] { return false; };

// The last window that he has closed.
struct {
    decltype(Native::closings) closings;
    steady_clock::time_point when;
} last;
bool isDue = false;

}

void SetWayOut(bool (*end)()) { endUntrusted = end; }

void ForgetClosingInVain()
{
    last = {};
    for (Native* const native : natives())
        native->closings = {};
}

void noteClosingAsked(Native& native)
{
    constexpr std::chrono::seconds longEnoughToRead(5), shortestTrial(3);
    constexpr int patience = 5;
    const auto now = steady_clock::now();
    // Who has read what came in its place may want the next. What stays is closed in vain however slowly he tries.
    const bool hasStayed = std::exchange(native.isUnwanted, true);
    if (native.closings.inARow == 0 || (!hasStayed && now - native.placedAt > longEnoughToRead))
        native.closings = {0, now};
    else if (native.closings.inARow < last.closings.inARow)
        native.closings = last.closings;
    if (++native.closings.inARow >= patience && now - native.closings.since >= shortestTrial)
        isDue = isKeysGuardUp();
    last = {native.closings, now};
}

void noteWindowShown(Native& native)
{
    // One that comes so late is no answer to his last wish, which was granted.
    constexpr std::chrono::seconds longestAnswer(1);
    if (steady_clock::now() - last.when > longestAnswer)
        native.closings = {};
}

bool isWayOutDue() { return isDue; }

bool settleWayOut()
{
    if (!std::exchange(isDue, false))
        return false;
    ForgetClosingInVain();
    return endUntrusted();
}

}
