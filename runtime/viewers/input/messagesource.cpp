// Where the main loop and the loop of a press get their messages, and what the runtime does
// while there are none. Scripts depend on the order of that.
//
// Whatever is made up here may run a script that asks for the next of its kind, without end. So
// all that waits from the user comes between two of them.

#include "runtime/shared/mouse.h"

#include "common/guards.h"
#include "platform/input.h"
#include "platform/process.h"
#include "runtime/machine/bridge.h"
#include "runtime/machine/monitor.h"
#include "runtime/machine/protected.h"
#include "runtime/shared/endingscripts.h"
#include "runtime/shared/state.h"
#include "runtime/viewers/geometry.h"
#include "runtime/viewers/inner/input.h"
#include "runtime/viewers/inner/windows.h"
#include "runtime/viewers/needs.h"
#include "util/break.h"

namespace runtime {
namespace {

bool syncRequested = false;
// The page window that the pointer was last seen in.
HWND underPointer = 0;
// From a tick until the next real message.
std::optional<uint32_t> runsBeforeTick;
// When the rest before the next tick began.
std::optional<uint32_t> restsSince;
bool waiting = false;

MSG madeUp(HWND window, uint32_t number, WPARAM wParam = 0, LPARAM lParam = 0)
{
    return {window, number, wParam, lParam, 0, {}};
}

POINT pointerOnScreen()
{
    POINT point;
    GetCursorPos(&point);
    return point;
}

WPARAM mouseKeys()
{
    constexpr std::pair<int, uint32_t> keys[] = {{VK_LBUTTON, MK_LBUTTON},
                                                 {VK_RBUTTON, MK_RBUTTON},
                                                 {VK_SHIFT, MK_SHIFT},
                                                 {VK_CONTROL, MK_CONTROL},
                                                 {VK_MBUTTON, MK_MBUTTON}};
    WPARAM down = 0;
    for (const auto& [key, bit] : keys)
        down |= GetKeyState(key) < 0 ? bit : 0;
    return down;
}

// Over that viewer's page, or with null over any.
bool MakeSyntheticMouseMove(MSG* message, const VIEWER* viewer)
{
    if (!std::exchange(syncRequested, false))
        return false;
    POINT point = pointerOnScreen();
    const HWND window = WindowFromPoint(point);
    if (!IsClientWindow(window) || (viewer && window != viewer->hwndClient))
        return false;
    ScreenToClient(window, &point);
    *message = madeUp(window, WM_MOUSEMOVE, mouseKeys(), packed(point));
    return true;
}

// From one page window straight into another.
void followPointer(const MSG& message)
{
    if (message.hwnd == underPointer || message.message < WM_MOUSEFIRST || message.message > WM_MOUSELAST
        || !IsClientWindow(message.hwnd))
        return;
    if (const HWND left = std::exchange(underPointer, message.hwnd); IsWindow(left))
        SendMessage(left, WM_NCMOUSEMOVE, 0, packed(pointerOnScreen()));
}

// A window hears nothing when the pointer leaves it, so somebody has to look.
bool pointerHasLeft(MSG* message)
{
    if (!underPointer)
        return false;
    const POINT point = pointerOnScreen();
    const HWND window = WindowFromPoint(point);
    if (window == underPointer)
        return false;
    const HWND left = std::exchange(underPointer, IsClientWindow(window) ? window : 0);
    *message = madeUp(left, WM_NCMOUSEMOVE, 0, packed(point));
    return IsWindow(left);
}

void tidyUp()
{
    constexpr uint32_t growthBetweenCollections = 32768;
    returnToUser();
    if (environment.frame == 0) {
        if (environment.heap->globalGrowth > growthBetweenCollections)
            CollectRuntimeGarbage();
        while (taskWindowsAreDisabled())
            EnableTaskWindows(0, true);
        ReleaseClosedViewers();
        KeepWayBack();
        getReadyForClips();
    }
    VIEWER& main = mainViewer();
    if (main.wasShown && main.state == ViewerState::Normal && !isScreenLocked(main)
        && std::exchange(main.pending.clientSize, {}))
        ViewerRelayout(main);
}

bool runDeferred(DeferredQueue queue)
{
    if (!deferredCalls(queue))
        return false;
    runOneDeferred(queue);
    return true;
}

// Scripts have run in here too, put off or sent by other programs. What they have asked for is
// done between two messages.
bool callerHasWork()
{
    uint16_t cursor = 0;
    const bool locked = !state.quitting && !scriptRuns() && (state.lockScreen || NextViewer(&cursor, ViewersToUnlock));
    return locked || syncRequested || (state.exitRequested && !scriptRuns());
}

bool wantsTick(const VIEWER& viewer)
{
    const HWND active = GetActiveWindow();
    return viewer.ticksWanted && active && (active == viewer.hwndFrame || IsChild(active, viewer.hwndFrame));
}

// Only a script can bring a handler of Idle about. Until one runs, a page without any needs no ticks.
bool tickWasUnheard() { return runsBeforeTick == scriptRunsEnded(); }

// Messages don't wait for the tick, and however many come, it doesn't wait longer.
uint32_t restBeforeTick()
{
    // Handlers of Idle are made for machines on which no sleep is shorter. A processor that wakes more often costs
    // power.
    constexpr int shortestSleep = 10;
    const uint32_t delay = state.idleDelay > 0 ? uint32_t(std::max<int>(state.idleDelay, shortestSleep)) : 0;
    const uint32_t now = GetTickCount();
    if (!restsSince)
        restsSince = now;
    return delay - std::min(delay, now - *restsSince);
}

// Which both Shift keys end.
bool isAnyAtWork() { return scriptRuns() || isUntrustedWaiting; }

void waitForMessage()
{
    const Replaced waits(waiting, true);
    letBreakThreadRest(!isAnyAtWork());
    WaitMessage();
    letBreakThreadRest(false);
}

}

void RequestMouseSync() { syncRequested = true; }

int IdlePeekMessage(MSG* message)
{
    static bool mayMakeMove = true;
    if (mayMakeMove && MakeSyntheticMouseMove(message, nullptr)) {
        mayMakeMove = false;
        followPointer(*message);
        return 1;
    }
    for (;;) {
        // They end what is at work when they are seen. What comes next may be a capital letter, or a game.
        if (!isAnyAtWork())
            forgetBreak();
        clearUpAfterStopped();
        for (size_t calls = deferredCalls(DeferredQueue::BeforeNextMessage); calls > 0; calls--)
            runOneDeferred(DeferredQueue::BeforeNextMessage);
        if (PeekMessage(message, 0, 0, 0, PM_REMOVE)) {
            runsBeforeTick.reset();
            followPointer(*message);
            return message->message != WM_QUIT;
        }
        mayMakeMove = true;
        if (pointerHasLeft(message))
            return 1;
        tidyUp();
        if (runDeferred(DeferredQueue::Idle) || (environment.frame == 0 && runDeferred(DeferredQueue::TopLevel)))
            continue;
        if (callerHasWork()) {
            *message = {};
            return 1;
        }
        if (deferredCalls(DeferredQueue::BeforeNextMessage))
            continue;
        if (!wantsTick(currentViewer()) || tickWasUnheard())
            waitForMessage();
        else if (const uint32_t rest = restBeforeTick())
            SleepUntilMessage(rest);
        else
            break;
    }
    if (currentViewer().firstIdleSent && environment.frame == 0 && !isMonitored())
        runsBeforeTick = scriptRunsEnded();
    *message = madeUp(currentViewer().hwndClient, WM_TIMER);
    restsSince.reset();
    if (state.idleDelay == 0)
        Sleep(0);
    return 1;
}

void returnToUser()
{
    // An object that is edited in place may pass a key back amid a script.
    if (!scriptRuns())
        SetCurrentViewer(lastActiveViewer());
}

void wakeMainLoop()
{
    if (std::exchange(waiting, false))
        PostMessage(state.mainFrame, WM_NULL, 0, 0);
}

void forgetPointer()
{
    underPointer = 0;
    syncRequested = false;
}

bool TrackPeekMessage(MSG* message, VIEWER& viewer)
{
    // Without it a held button would take a whole processor.
    constexpr uint32_t pauseMilliseconds = 4;
    if (PeekMessage(message, viewer.hwndClient, 0, 0, PM_REMOVE)) {
        if (message->message != WM_PAINT)
            return true;
        DispatchMessage(message);  // else it would come again and again until the release
    }
    // A game goes on while the mouse is held.
    if (MSG timer; PeekMessage(&timer, 0, WM_TIMER, WM_TIMER, PM_REMOVE))
        DispatchMessage(&timer);
    Sleep(pauseMilliseconds);
    // A move repeats ButtonStillDown.
    if (viewer.ticksWanted && viewer.mouse.state == MouseTracking::State::ButtonTrack)
        RequestMouseSync();
    if (MakeSyntheticMouseMove(message, &viewer))
        return true;
    *message = madeUp(GetFocus(), WM_TIMER);
    return viewer.ticksWanted && !viewer.closed;
}

}
