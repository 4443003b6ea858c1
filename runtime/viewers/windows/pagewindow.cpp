// The window in which a viewer's page shows. It turns what the user does there into events
// of the mouse dispatch, and tells Viewer objects when the focus comes and goes.

#include "runtime/viewers/windowprocs.h"

#include "base/value/simple.h"
#include "generated/scriptmessage.h"
#include "platform/input.h"
#include "platform/transfer.h"
#include "platform/wheel.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/inner/input.h"
#include "runtime/viewers/inner/windows.h"
#include "runtime/viewers/messageloop.h"
#include "runtime/viewers/notices.h"
#include "runtime/viewers/preview.h"

namespace runtime {
namespace {

// The viewer that was active before the last one; it may be gone.
LPARAM activeBefore = 0;

// The object of this viewer is told, and the other window is passed twice: as the object of its
// viewer, or the empty value when it has none, and as its plain handle.
void tellWindowChange(VIEWER& viewer, ScriptMessage message, HWND other)
{
    const HeapSection section(environment.heap);
    tellObject(viewer, viewer.viewerRef, message, {ViewerObjectOfWindow(other), makeValue(KindInteger, other)});
}

void gainFocus(VIEWER& viewer, HWND from)
{
    const HWND client = viewer.hwndClient;
    // While a script runs the current viewer stays, because commands such as SendToSelection act
    // on whichever viewer is current.
    if (!scriptRuns())
        SetCurrentViewer(&viewer);
    // Read and cleared in one step, so it replaces the window that Windows names for this one
    // change of focus only.
    if (const HWND beforeFrame = std::exchange(focusCameFrom, 0))
        from = beforeFrame;
    if (viewer.viewerType == ViewerType::Child && viewer.captionBar != CaptionBar::None && !viewer.tiling.parent)
        SetWindowPos(viewer.hwndFrame, HWND_TOP, 0, 0, 0, 0, SWP_NOMOVE | SWP_NOSIZE | SWP_NOACTIVATE);
    // The current viewer and the stacking order are settled by now, even when page and scripts
    // hear nothing of the change.
    if (state.quitting || from == client || viewer.closing)
        return;
    PageMouseDispatch(viewer, MouseActivate);

    // Coming back to the viewer that was last active, say from a dialog, sends neither LeaveWindow
    // nor EnterWindow.
    if (VIEWER* const before = lastActiveViewer(); before != &viewer && !viewer.closed) {
        // Both records change before a script is told, so a handler that moves the focus again
        // already finds this viewer as the last active one.
        activeBefore = toArg(before);
        setLastActiveViewer(&viewer);
        if (before)
            tellWindowChange(*before, ScriptMessage::LeaveWindow, client);
        // Asked again because the handler of LeaveWindow may have closed this viewer.
        if (!viewer.closed && !viewer.noPageYet)
            tellWindowChange(viewer, ScriptMessage::EnterWindow, from);
    }
    // Posted, not called, so that the present change of focus finishes before giveFocusBack starts
    // the next.
    if (viewer.noKeepFocus)
        PostMessage(mainViewer().hwndClient, ShellGiveFocusBack, client, activeBefore);
}

void loseFocus(VIEWER& viewer, HWND to)
{
    if (to == viewer.hwndClient || to == viewer.hwndFrame || scriptRuns())
        return;
    // Focus that moves between windows of the main frame's thread only stops the mouse dispatch.
    // The page is told when it goes to another thread, or to no window at all.
    if (!to || GetWindowThreadProcessId(to, nullptr) != GetWindowThreadProcessId(state.mainFrame, nullptr))
        tellPageOfFocus(false);
    PageMouseDispatch(viewer, MouseStop);
}

void giveFocusBack(HWND holder, const VIEWER* before)
{
    // The request was posted, so the focus may have moved on since; then it stays where it is.
    if (GetFocus() != holder)
        return;
    // A viewer that doesn't keep the focus is passed over, as it would only post the same request
    // again. The main viewer steps in for it, as it does for one that is gone, hidden or disabled.
    const bool takesIt =
        before && !before->noKeepFocus && IsWindowVisible(before->hwndClient) && IsWindowEnabled(before->hwndClient);
    letUserTypeIn((takesIt ? *before : mainViewer()).hwndClient);
}

// The end of the lock invalidates it again.
void noteInvalid(VIEWER& viewer)
{
    RECT update;
    GetUpdateRect(viewer.hwndClient, &update, false);
    // Copied first, since emplace resets the stored rectangle. UnionRect ignores an empty one, so
    // the first call yields just the update area.
    const RECT before = viewer.pending.invalid.value_or(RECT{});
    UnionRect(&viewer.pending.invalid.emplace(), &before, &update);
}

// The click that closes the viewers which hold the mouse is still told, when it is theirs.
void closeCapturing(VIEWER& viewer, uint32_t message, POINT client)
{
    const SIZE inside = clientSizeOf(viewer.hwndFrame);
    const RECT frame{0, 0, inside.cx, inside.cy};
    if (PtInRect(&frame, client)) {
        const POINT point = pagePointOf(viewer, client);
        STATUS status;
        const Reference object(ObjectAtPoint(&status, point.x, point.y, viewer));
        tellObject(viewer, *object == emptyValue ? viewer.pageRef : *object,
                   message == WM_LBUTTONDOWN ? ScriptMessage::ButtonDown : ScriptMessage::RightButtonDown,
                   {pointValue(point), keyIsDown(VK_SHIFT), keyIsDown(VK_CONTROL)});
    }
    ViewerCapture(viewer, Capture::CloseAll);
}

void mouseMessage(VIEWER& viewer, uint32_t message, WPARAM keys, POINT client)
{
    if (viewer.noPageYet)
        return;
    const bool press = message == WM_LBUTTONDOWN || message == WM_RBUTTONDOWN;
    const bool release = message == WM_LBUTTONUP || message == WM_RBUTTONUP;
    // This comes before the dispatch, so the page doesn't get the closing press a second time.
    // Double clicks count as neither press nor release and go on.
    if (scriptCapture == ScriptCapture::Held && press)
        return closeCapturing(viewer, message, client);
    // The next button message ends this state. A release is dropped, while a press is a new click
    // and goes on to the page.
    if (scriptCapture == ScriptCapture::SwallowRelease && (press || release)) {
        scriptCapture = ScriptCapture::None;
        if (release)
            return;
    }
    PageMouseDispatch(viewer, message, keys, packed(pagePointOf(viewer, client)));
    // The dispatch may have closed the viewer.
    if (message == WM_MOUSEMOVE && !viewer.closed)
        RefreshViewerCursor(viewer);
}

// An empty result hands the message on to the later stages of ZarandClientWndProc; 0 means that it
// was dealt with here.
std::optional<LRESULT> answerInput(const FrameMessage& message, VIEWER& viewer)
{
    const auto [window, number, wParam, lParam] = message;
    POINT point = pointIn(lParam);
    switch (number) {
    case WM_KEYDOWN:
    case WM_KEYUP:
    case WM_CHAR:
    case WM_TIMER:
        PageMouseDispatch(viewer, number, wParam, lParam);
        break;
    case WM_SYSKEYDOWN:
    case WM_SYSKEYUP:
        return state.launched ? 0 : message.byDefault();
    // Windows gives this message screen coordinates, unlike the client coordinates of the other
    // mouse moves.
    case WM_NCMOUSEMOVE:
        ScreenToClient(window, &point);
        mouseMessage(viewer, number, wParam, point);
        break;
    case WM_LBUTTONDOWN:
    case WM_RBUTTONDOWN:
        // Taking the focus can run handlers that close the viewer, and then the press has no page
        // to go to.
        focusPageWindow(viewer);
        if (viewer.closed)
            break;
        [[fallthrough]];
    case WM_MOUSEMOVE:
    case WM_LBUTTONUP:
    case WM_RBUTTONUP:
    case WM_LBUTTONDBLCLK:
    case WM_RBUTTONDBLCLK:
        mouseMessage(viewer, number, wParam, point);
        break;
    default:
        return {};
    }
    return 0;
}

}

LRESULT ZarandClientWndProc(HWND window, uint32_t number, WPARAM wParam, LPARAM lParam)
{
    // As long as proxyKeyDown is zero, the second test keeps WM_NULL, which is zero too, from
    // being pumped as a key.
    if (number == state.messages.proxyKeyDown && number) {
        const MSG key{window, number, wParam, lParam, 0, {}};
        return PumpMessage(&key);
    }
    if (window == mainViewer().hwndClient && state.previewed)
        return PreviewClientWndProc(window, number, wParam, lParam);

    const FrameMessage message{window, number, wParam, lParam};
    VIEWER* const viewer = ViewerFromWindow(window);
    if (!viewer)
        return message.byDefault();
    if (const std::optional<LRESULT> answer = answerInput(message, *viewer))
        return *answer;
    if (const std::optional<LRESULT> answer = answerScriptRequest(message))
        return *answer;

    switch (number) {
    case WM_PAINT:
        if (!isScreenLocked(*viewer)) {
            PaintClient(*viewer);
            return 0;
        }
        // The area has to be noted before the default handling validates it. Without that
        // validation Windows would send WM_PAINT again and again.
        noteInvalid(*viewer);
        break;
    case WM_DESTROY:
        // What was copied here stays on the clipboard without us.
        OleFlushClipboard();
        break;
    case WM_ERASEBKGND:
        // Tells Windows that the background is done, so nothing is wiped before the page is drawn
        // over it.
        return 1;
    case WM_SETFOCUS:
        gainFocus(*viewer, HWND(wParam));
        return 0;
    case WM_KILLFOCUS:
        if (creationNesting)
            return 0;
        loseFocus(*viewer, HWND(wParam));
        break;
    case WM_SETCURSOR:
        if (HWND(wParam) != window || LOWORD(lParam) != HTCLIENT)
            break;
        RefreshViewerCursor(*viewer);
        return 1;
    case ShellGiveFocusBack:
        giveFocusBack(HWND(wParam), viewerIn(lParam));
        return 0;
    case ShellTakeCapture:
        ViewerCapture(*viewer, Capture::Granted);
        return 0;
    case WM_PARENTNOTIFY:
        if (isButtonPress(LOWORD(wParam)))
            return 1;
        break;
    case WM_MOUSEWHEEL:
        // The high word is signed: a turn towards the user arrives as -120, and the minus makes it
        // a positive count.
        if (!(wParam & wheelSideways)
            && scrollTextAt(pagePointOf(*viewer, pointIn(lParam)), -int16_t(HIWORD(wParam)) / wheelLine, *viewer))
            return 0;
    }
    return message.byDefault();
}

}
