// Viewers and dialogs that must be dealt with before all other windows of the reader.

#include "runtime/viewers/viewerwindows.h"

#include "common/guards.h"
#include "platform/endrequest.h"
#include "platform/input.h"
#include "platform/monitor.h"
#include "platform/process.h"
#include "runtime/machine/protected.h"
#include "runtime/shared/endingscripts.h"
#include "runtime/shared/errorbox.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/state.h"
#include "runtime/viewers/inner/input.h"
#include "runtime/viewers/inner/windows.h"
#include "runtime/viewers/leaving.h"
#include "runtime/viewers/messageloop.h"
#include "runtime/viewers/modaldialogs.h"
#include "runtime/viewers/needs.h"
#include "runtime/viewers/viewerprops.h"
#include "util/break.h"
#include "util/help.h"

namespace runtime {
namespace {

struct DisabledLevel {
    HWND except = 0;
    std::vector<HWND> windows;
};

std::vector<DisabledLevel> levels;
HWND modalFrame = 0;

bool staysOnTop(HWND window) { return GetWindowLong(window, GWL_EXSTYLE) & WS_EX_TOPMOST; }

void stayOnTop(HWND window, bool on)
{
    SetWindowPos(window, on ? HWND_TOPMOST : HWND_NOTOPMOST, 0, 0, 0, 0, SWP_NOMOVE | SWP_NOSIZE | SWP_NOACTIVATE);
}

bool liesInSight(const VIEWER& viewer)
{
    const RECT screen = MonitorOf(viewer.hwndFrame);
    RECT frame, seen;
    GetWindowRect(viewer.hwndFrame, &frame);
    IntersectRect(&seen, &frame, &screen);
    const SIZE size = sizeOf(seen);
    return size.cx >= leastToSee.cx && size.cy >= leastToSee.cy;
}

// Nobody can end what he doesn't see.
bool mayBeginToWait(const VIEWER& viewer) { return !IsIconic(viewer.hwndFrame) && liesInSight(viewer); }

// What he has minimised himself he finds again.
bool mayWaitOn(const VIEWER& viewer) { return IsIconic(viewer.hwndFrame) || liesInSight(viewer); }

void runWhileShown(VIEWER& viewer)
{
    const Replaced waitsHere(environment.idleLevel, environment.frame);
    const Replaced modal(viewer.shownModal, true);
    forgetPendingPresses();
    const bool isUntrusted = isScriptUntrusted();
    const AtExit goesOn([outer = isUntrustedWaiting.exchange(isUntrusted)] { isUntrustedWaiting = outer; });
    // Who minimises the book hasn't answered.
    const auto isShown = [&] { return IsWindowVisible(viewer.hwndFrame) || IsGoneWithOwner(viewer.hwndFrame); };
    while (!viewer.closed && isShown() && (!isUntrusted || mayWaitOn(viewer))) {
        // One after the other would keep the user for ever. No script runs meanwhile that both Shift keys could stop.
        if (isUntrusted && UserWantsBreak()) {
            stopUntrustedScripts();
            ViewerShowActivate(viewer, ShowFrame::Hide);
            break;
        }
        // A Quit button in here: once the user agrees, the window gives way to the script that waits for it. His
        // answers hold until the main loop carries them out; in a book's last window he has given them already.
        if (state.exitRequested && (readerLeavesSince || (state.exitRequested = ZaCdbQueryMultiSave(MultiSave::All)))) {
            ViewerShowActivate(viewer, ShowFrame::Hide);
            break;
        }
        PumpMessage();
    }
}

}

void RunViewerModal(VIEWER& viewer, uint16_t mode)
{
    constexpr uint16_t waits = 2;
    if (isMainViewer(viewer)) {
        raiseError(SeverityNumber, ScriptError::NotOnMainWindow);
        return;
    }
    UpdateWindow(viewer.hwndClient);
    if (mode != waits || (isScriptUntrusted() && !mayBeginToWait(viewer)))
        return;

    const HWND frame = viewer.hwndFrame, parent = GetParent(frame), outer = std::exchange(modalFrame, frame);
    EnableTaskWindows(frame, false);
    EnableWindow(frame, true);
    // A disabled window above it would hide what everybody waits for.
    const bool raised = !staysOnTop(frame) && std::ranges::any_of(levels.back().windows, staysOnTop);
    if (raised)
        stayOnTop(frame, true);
    const AtExit end([&] {
        if (raised && IsWindow(frame))
            stayOnTop(frame, false);
        modalFrame = outer;
        EnableTaskWindows(frame, true);
        if (IsWindow(outer)) {
            EnableWindow(outer, true);
            SetActiveWindow(GetTopLevelWindow(outer));  // he types on where he was in it
        } else if (!outer) {
            EnableWindow(parent ? parent : state.mainFrame, true);
        }
    });
    runWhileShown(viewer);
}

bool EnableTaskWindows(HWND except, bool enable)
{
    if (!enable) {
        questionsAsked++;
        DisabledLevel level{GetTopLevelWindow(except), {}};
        EnumThreadWindows(GetCurrentThreadId(), EachTaskWindow, LPARAM(&level));
        levels.push_back(level);
        const Replaced makingRoom(state.makingRoom, true);
        for (const HWND window : level.windows)
            EnableWindow(window, false);
    } else if (!levels.empty()) {
        const DisabledLevel level = std::move(levels.back());
        levels.pop_back();
        for (const HWND window : level.windows)
            EnableWindow(window, true);
    }
    return true;
}

bool EachTaskWindow(HWND window, LPARAM level)
{
    auto& collected = *reinterpret_cast<DisabledLevel*>(level);
    const VIEWER* const viewer = ViewerFromWindow(window);
    // Also one that comes back with the user from another program.
    const bool isThere = IsWindowVisible(window) || (viewer && viewer->hiddenByDeactivate);
    if (window != collected.except && IsWindowEnabled(window) && isThere && !IsHtmlHelpWindow(window))
        collected.windows.push_back(window);
    return true;
}

HWND GetDialogOwnerWindow()
{
    const VIEWER* const active = lastActiveViewer();
    if (!active || !IsWindowVisible(active->hwndFrame))
        return IsWindowVisible(state.mainFrame) ? state.mainFrame : 0;
    return GetTopLevelWindow(active->hwndFrame);
}

bool waitsForDialog(const VIEWER& viewer)
{
    return !IsWindowEnabled(viewer.hwndFrame) && (taskWindowsAreDisabled() || isMessageBoxOpen());
}

bool taskWindowsAreDisabled() { return !levels.empty(); }

}
