// The way of an event to a viewer's state of tracking, and the loop that follows a press.
//
// Scripts run inside a dispatch and may read messages themselves, so dispatches nest. Only
// the outermost one loops. While a press is being handled, what belongs to it waits and is
// replayed afterwards, and other events of its viewer are dropped: a handler of ButtonDown
// always ends before ButtonUp begins. The user works on in other viewers meanwhile.

#include "runtime/shared/mouse.h"

#include "base/model/store.h"
#include "common/guards.h"
#include "platform/endrequest.h"
#include "platform/input.h"
#include "runtime/shared/endingscripts.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/reach.h"
#include "runtime/viewers/inner/input.h"
#include "runtime/viewers/inner/windows.h"
#include "runtime/viewers/statusbar.h"
#include "runtime/viewers/viewerprops.h"

#include <deque>

namespace runtime {
namespace {

int nesting = 0;
bool captureHeld = false;
STATUS* currentStatus = nullptr;
ViewerMode globalMode = ViewerMode::Reader;

// While its handler runs.
struct PendingPress {
    const VIEWER& viewer;
    uint32_t code;         // 0: forgotten
    uint32_t last = code;  // of the press and what is held back; 0: another press was dropped since
    std::deque<InputEvent> heldBack = {};
    PendingPress* const outer = innermost;

    static PendingPress* innermost;

    void forget()
    {
        code = 0;
        heldBack.clear();
    }
};

PendingPress* PendingPress::innermost = nullptr;

PendingPress* pendingPressIn(const VIEWER& viewer)
{
    PendingPress* press = PendingPress::innermost;
    while (press && (!press->code || &press->viewer != &viewer))
        press = press->outer;
    return press;
}

bool resetsPress(uint32_t code)
{
    return code == MouseLeaveAll || code == MouseStop || code == MouseRefreshFocus || code == MouseDropFocus;
}

// The release of a press, or the second click after a first one.
bool follows(uint32_t before, uint32_t code)
{
    const bool isSecond = code == WM_LBUTTONDBLCLK || code == WM_RBUTTONDBLCLK;
    return releaseOf(before) ? code == releaseOf(before) : isSecond && before == releaseOf(code);
}

// A press of the mouse or of a key. Escape only closes what has come up, Shift and the like do nothing by themselves,
// and a key that is held was meant for what showed before.
bool isUsersWish(const InputEvent& event)
{
    constexpr LPARAM wasDown = 1 << 30;
    constexpr WPARAM others[] = {VK_ESCAPE, VK_SHIFT, VK_CONTROL, VK_MENU, VK_CAPITAL, VK_NUMLOCK, VK_SCROLL};
    return releaseOf(event.code) || event.code == WM_MENUCHAR
        || (event.code == WM_KEYDOWN && !(event.lParam & wasDown) && !std::ranges::count(others, event.wParam));
}

// The user's is anything with a button or a key.
Cause causeOf(uint32_t code)
{
    const bool isHisAct = (code >= WM_KEYFIRST && code <= WM_KEYLAST) || (code > WM_MOUSEMOVE && code <= WM_MOUSELAST);
    return isHisAct ? Cause::User : code == WM_TIMER ? Cause::Time : Cause::Program;
}

bool handle(const InputEvent& event, VIEWER& viewer)
{
    if (viewer.mouse.state == MouseTracking::State::None) {
        if (event.code == MouseStop)
            return false;
        viewer.mouse.state = MouseTracking::State::Start;
        runState({MouseStart}, viewer);
        if (event.code == MouseStart || event.code == MouseActivate)
            return false;
    }
    return DragFilter(event, viewer);
}

// A dialog that a handler shows gets the release, without which the press would never end.
bool handleUpToLostRelease(const InputEvent& event, VIEWER& viewer)
{
    const PendingPress* const pending = pendingPressIn(viewer);
    const bool right = releaseOf(pending ? pending->code : viewer.mouse.press) == WM_RBUTTONUP;
    const auto isDown = [&] { return GetKeyState(right ? VK_RBUTTON : VK_LBUTTON) < 0; };
    const bool wasDown = isDown();
    const bool held = handle(event, viewer);
    if (!held || !wasDown || isDown() || (pending && !pending->heldBack.empty()) || viewer.closed)
        return held;
    return handle({right ? WM_RBUTTONUP : WM_LBUTTONUP, 0, packed(pointerOnPage(viewer))}, viewer);
}

bool MouseStateDispatch(STATUS* status, const InputEvent& event, VIEWER& viewer)
{
    if (event.code == WM_MOUSEMOVE && viewer.statusBar.window && viewer.statusBar.showPosition)
        ShowPointerPosition(viewer, event.point());
    *status = 0;
    if (PendingPress* const pending = pendingPressIn(viewer)) {
        if (!resetsPress(event.code)) {
            if (follows(pending->last, event.code)) {
                pending->last = event.code;
                pending->heldBack.push_back(event);
            } else if (releaseOf(event.code)) {
                pending->last = 0;
            }
            return true;
        }
        pending->forget();
    }

    const Replaced innermost(currentStatus, status);
    if (isUsersWish(event))
        noteWishOfUser();
    const AnsweringUser answering(causeOf(event.code));
    if (!releaseOf(event.code))
        return handleUpToLostRelease(event, viewer);
    PendingPress press{viewer, event.code};
    const Replaced pending(PendingPress::innermost, &press);
    bool held = handleUpToLostRelease(event, viewer);
    while (!press.heldBack.empty() && !*status && !viewer.closed) {
        const InputEvent next = press.heldBack.front();
        press.heldBack.pop_front();
        // The handler of a click may wait for another one.
        if (press.heldBack.empty() && !releaseOf(next.code))
            press.forget();
        held = handleUpToLostRelease(next, viewer);
    }
    return held;
}

// The user closes a window, or ends all scripts of a guest's.
bool wantsEnd()
{
    if (MSG command; PeekMessage(&command, 0, WM_SYSCOMMAND, WM_SYSCOMMAND, PM_NOREMOVE))
        return true;
    if (!environment.isGuests || !UserWantsBreak())
        return false;
    stopUntrustedScripts();
    return true;
}

// Nothing when the press was ended from outside meanwhile.
std::optional<InputEvent> nextEvent(VIEWER& viewer)
{
    const uint16_t generation = viewer.mouse.generation;
    const bool left = GetKeyState(VK_LBUTTON) < 0, right = GetKeyState(VK_RBUTTON) < 0;
    MSG message;
    bool found = false;
    while (!found) {
        // Only a drag goes on without a button.
        if (!left && !right && wantsEnd())
            return InputEvent{WM_KEYDOWN, VK_ESCAPE, 0};
        endScriptLocks();
        found = !viewer.closed && TrackPeekMessage(&message, viewer);
        if (viewer.closed || viewer.mouse.generation != generation)
            return {};
        // Timers and requests may have shown a dialog, which took the release.
        const uint32_t released = left && GetKeyState(VK_LBUTTON) >= 0 ? WM_LBUTTONUP
            : right && GetKeyState(VK_RBUTTON) >= 0                    ? WM_RBUTTONUP
                                                                       : 0;
        if (released && message.message != released)
            return InputEvent{released, 0, packed(pointerOnPage(viewer))};
    }
    if (message.message >= WM_MOUSEFIRST && message.message <= WM_MOUSELAST)
        message.lParam = packed(pagePointOf(viewer, pointIn(message.lParam)));
    return InputEvent{message.message, message.wParam, message.lParam};
}

}

void noteWishOfUser()
{
    ForgetClosedWindows();
    ForgetClosing();
    noteActOfUser();
}

uint16_t PageMouseDispatch(VIEWER& viewer, uint32_t code, WPARAM wParam, LPARAM lParam)
{
    const Replaced nested(nesting, nesting + 1);
    STATUS status = 0;
    if (code == MouseStart || code == MouseActivate)
        forgetPointer();

    for (std::optional event = InputEvent{code, wParam, lParam}; event; event = nextEvent(viewer)) {
        const bool tracks = (viewer.editMode == ViewerMode::Reader || viewer.alwaysReader) && !viewer.closed;
        if (!tracks || !MouseStateDispatch(&status, *event, viewer) || status || viewer.closed)
            break;
        // An event that was only held back says nothing about who should have the mouse.
        if (nesting > 1 && pendingPressIn(viewer))
            return 1;
        captureHeld = true;
        if (GetCapture() != viewer.hwndClient)
            SetCapture(viewer.hwndClient);
        if (nesting > 1)
            return 1;
    }
    releaseTrackingCapture();
    // What lay below a window that has gone while it was clicked gets nothing of the click.
    if (viewer.closed && releaseOf(code) && scriptCapture == ScriptCapture::None
        && GetKeyState(releaseOf(code) == WM_RBUTTONUP ? VK_RBUTTON : VK_LBUTTON) < 0)
        scriptCapture = ScriptCapture::SwallowRelease;
    return 0;
}

uint16_t SetViewerMode(VIEWER& viewer, ViewerMode mode)
{
    const uint16_t answer = PageMouseDispatch(viewer, MouseLeaveAll);
    viewer.editMode = mode;
    if (mode == ViewerMode::Reader)
        PageMouseDispatch(viewer, MouseStart);
    return answer;
}

uint16_t SetGlobalMode(ViewerMode mode, bool activeOnly)
{
    if (mode != ViewerMode::Reader)
        return 0;
    globalMode = mode;
    VIEWER* const withActiveWindow = activeOnly ? ViewerFromWindow(GetActiveWindow()) : nullptr;
    VIEWER& active = withActiveWindow ? *withActiveWindow : currentViewer();
    for (VIEWER& viewer : Viewers()) {
        if (&viewer == &active)
            continue;
        if (!viewer.alwaysReader || viewer.editMode != mode)
            SetViewerMode(viewer, mode);
        PageMouseDispatch(viewer, MouseStop);
    }
    return active.closed ? 0 : SetViewerMode(active, mode);
}

void InitViewerTracking(VIEWER& viewer)
{
    CdbDerefVALUE(std::exchange(viewer.mouse, {}).hit.objectRef);
    viewer.editMode = ViewerMode::None;
    viewer.ticksWanted = false;
    viewer.caret = {};
    initViewerCursor(viewer);
    if (!isMainViewer(viewer))
        SetViewerMode(viewer, viewer.alwaysReader ? ViewerMode::Reader : globalMode);
}

bool failTracking()
{
    if (currentStatus)
        *currentStatus = STATUS(Status::Failed);
    return false;
}

void releaseTrackingCapture()
{
    if (std::exchange(captureHeld, false))
        ReleaseCapture();
}

void forgetPendingPresses()
{
    for (PendingPress* press = PendingPress::innermost; press; press = press->outer)
        press->forget();
}

}
