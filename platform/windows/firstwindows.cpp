// The user has started the program and waits for its main window, which may come up anywhere. So may dialogs and
// windows of his own books before it, and the first of a stranger's.
//
// When one of these goes, the desktop passes the keys on to another program, where he hasn't gone. The next window
// takes them back from there, if it comes soon.

#include "platform/inner/attention.h"
#include "platform/inner/dialog.h"
#include "platform/inner/xserver.h"

namespace platform {
namespace {

enum class Awaited { FirstWindow, MainWindow, Nothing } awaited = Awaited::FirstWindow;

using Clock = std::chrono::steady_clock;
Clock::time_point keysDueUntil;  // to the next window

}

HWND mainWindow = 0;
void SetMainWindow(HWND window) { mainWindow = window; }

void noteUserStarts() { keysDueUntil = Clock::now() + std::chrono::seconds(5); }

bool isStarting() { return Clock::now() < keysDueUntil; }

void noteKeysCome() { keysDueUntil = {}; }

void noteKeysGo(const Native& native)
{
    if (awaited != Awaited::Nothing && nativeOf(desktopFocus()) == &native)
        keysDueUntil = Clock::now() + std::chrono::seconds(3);
}

bool isMainWindowAwaited() { return awaited != Awaited::Nothing; }

bool isAwaited(const Window& w)
{
    const Window* const owner = ownWindow(w.owner);
    return (isMainWindowAwaited() && w.id == mainWindow)
        || (awaited == Awaited::FirstWindow && !(owner && owner->has(WS_VISIBLE)));
}

void noteAwaitedComes(const Window& w)
{
    if (w.id == mainWindow)
        awaited = Awaited::Nothing;
    else if (!isDialog(w.id) && !isAtOwnWork())
        awaited = Awaited::MainWindow;
}

}
