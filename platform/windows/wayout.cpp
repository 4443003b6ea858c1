// The last way out for a user who goes on closing windows, though none the fewer are left: whatever opens the next one, asks,
// or waits, he is rid of all that he doesn't trust. His wishes are counted as the desktop tells them, before any window or
// script has a say. Those of somebody whose windows do go aren't, nor is a question that he answers with Cancel.

#include "platform/endrequest.h"
#include "platform/inner/attention.h"

#include <algorithm>
#include <limits>

namespace platform {
namespace {

using std::chrono::steady_clock;

bool (*endUntrusted)() = [] { return false; };

struct {
    steady_clock::time_point began, last;
    long fewestShown = std::numeric_limits<long>::max();
    int inVain = 0;
} closing;
bool isDue = false;

bool isShown(const Native* native) { return native->isVisible() && native->type() != Qt::ToolTip; }

}

void SetWayOut(bool (*end)()) { endUntrusted = end; }

void ForgetClosingInVain()
{
    closing = {};
    for (Native* const native : natives())
        native->closings = 0;
}

void noteClosingAsked(Native& native)
{
    constexpr std::chrono::seconds longestPause(5), shortestTrial(3);
    constexpr int patience = 4, longestPatience = 8;
    const auto now = steady_clock::now();
    const long shown = std::ranges::count_if(natives(), isShown);
    const bool hasPaused = now - std::exchange(closing.last, now) > longestPause;
    // Who reads one window after the other has each go. What stays is closed in vain however slowly he tries.
    const bool hasStayed = std::exchange(native.isUnwanted, true);
    if ((hasPaused && !hasStayed) || shown < closing.fewestShown)
        closing = {now, now, shown, 0};
    else if (++closing.inVain >= patience && now - closing.began >= shortestTrial)
        isDue = isKeysGuardUp();
    // Whatever else comes and goes meanwhile.
    native.closings++;
    int ofThoseThatStay = 0;
    for (const Native* const other : natives())
        ofThoseThatStay += isShown(other) ? other->closings : 0;
    isDue |= ofThoseThatStay >= longestPatience && isKeysGuardUp();
}

void noteWindowShown()
{
    // One that comes so late is no answer to his last wish, which was granted.
    constexpr std::chrono::seconds longestAnswer(1);
    if (steady_clock::now() - closing.last > longestAnswer
        && std::ranges::count_if(natives(), isShown) <= closing.fewestShown)
        closing = {};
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
