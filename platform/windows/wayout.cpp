// The last way out of a window that scripts keep whom the user doesn't trust. His first wish to close it goes its usual
// way, in which they may ask him something. If they still keep it two seconds later, the next one ends the program.

#include "platform/endrequest.h"
#include "platform/inner/native.h"

namespace platform {
namespace {

using std::chrono::steady_clock;

HWND (*keptWindow)() = [] { return HWND(0); };
bool (*endProgram)() = [] { return false; };

std::optional<steady_clock::time_point> firstWish;
bool isDue = false;

}

void SetWayOut(HWND (*window)(), bool (*end)())
{
    keptWindow = window;
    endProgram = end;
}

void ForgetClosing() { firstWish.reset(); }

void noteClosingAsked(const Native& native)
{
    if (native.top == keptWindow())
        NoteWishToEnd();
}

void NoteWishToEnd()
{
    constexpr std::chrono::seconds patience(2);
    const auto now = steady_clock::now();
    if (!firstWish)
        firstWish = now;
    isDue = now - *firstWish >= patience;
}

bool isWayOutDue() { return isDue; }

bool settleWayOut() { return std::exchange(isDue, false) && endProgram(); }

}
