// The frames of all viewers but the main one. A frame makes its viewer's record when it is
// created and closes it when it is destroyed; in between it behaves as the main frame does.

#include "runtime/viewers/windowprocs.h"

#include "base/display/view.h"
#include "base/store/inplace.h"
#include "common/guards.h"
#include "platform/endrequest.h"
#include "runtime/shared/endingscripts.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/geometry.h"
#include "runtime/viewers/inner/windows.h"
#include "runtime/viewers/inplaceframe.h"
#include "runtime/viewers/leaving.h"
#include "runtime/viewers/needs.h"
#include "runtime/viewers/viewerprops.h"

#include <memory>

namespace runtime {
namespace {

// Ties the record of a viewer to the life of its frame. WM_CREATE builds the record with its child
// windows and adds it to the viewers, where the window procedure looks it up for later messages.
// WM_DESTROY takes it apart step by step, and scripts may run in between and enter the procedure
// again. What is not handled here goes to the dispatch shared with other frames.
constexpr HMENU verticalBarId = 1777, horizontalBarId = 2777, pageWindowId = 56;

LRESULT create(HWND window, const CREATESTRUCT& creation)
{
    // These are the last argument of CreateWindowEx, so they must be a ViewerCreation that lives
    // until that call returns.
    const auto& asked = *static_cast<const ViewerCreation*>(creation.lpCreateParams);
    // Owned here until AddViewer takes it over, so a failure below frees it.
    auto viewer = std::make_unique<VIEWER>();
    viewer->hwndFrame = window;
    viewer->instance = asked.instance;
    viewer->inheritWord = asked.inheritWord;
    viewer->viewerRef = CdbRefVALUE(asked.viewerObject);
    applySettings(*viewer, asked.settings);
    if (!makeFrameChildren(*viewer, {creation.cx, creation.cy}, verticalBarId, horizontalBarId)) {
        releaseReferences(*viewer);
        STATUS status;
        // The instance came from the creator but ends here, who must not destroy it again. The -1
        // makes the system destroy the window and CreateWindowEx return null.
        CdbDestroyInstance(&status, asked.instance);
        return -1;
    }
    AddViewer(*viewer.release());
    ZaCdbDisplayState(asked.instance, (state.hotwordsShown ? DISPLAY_SET : DISPLAY_CLEAR) | DISPLAY_HOTWORDS_SHOWN, 0);
    return 0;
}

void destroy(VIEWER& viewer)
{
    // Set first, so that whatever runs during the steps below can see it.
    viewer.closing = true;
    if (viewer.captureFlag)
        ViewerCapture(viewer, Capture::GiveUp);
    if (InstGetActiveSiteObject(viewer.instance).valueOr(nullptr))
        SendMessage(viewer.hwndClient, WM_SHOWWINDOW, false, 0);
    if (&viewer == lastActiveViewer())
        SendMessage(state.mainFrame, ShellLeaveWindow, GetParent(viewer.hwndFrame), toArg(&viewer));
    UntileViewer(viewer);
    ViewerCloseBook(viewer, TellWindow::Yes);
    // Its scripts may have destroyed the frame once more.
    if (viewer.closed)
        return;

    // Everything above may come back into this function. What follows releases things and must
    // happen once.
    markClosed(viewer);
    ResetViewerResources(viewer);
    DestroyInPlaceFrame(viewer.instance);
    STATUS ignored;
    // The record holds zero before the store starts to destroy the instance. The in-place frame
    // needed the number, so it went first.
    CdbDestroyInstance(&ignored, std::exchange(viewer.instance, 0));
    // The script that has closed its own window goes on in the main one.
    if (&viewer == &currentViewer())
        SetCurrentViewer(nullptr);
    ResetScriptError();
    RequestMouseSync();
    // Only the handles are cleared. The record itself is not freed here.
    viewer.hwndFrame = viewer.hwndClient = viewer.statusBar.window = 0;
}

}

bool makeFrameChildren(VIEWER& viewer, SIZE frame, HMENU verticalId, HMENU horizontalId)
{
    const auto child = [&](const char* kind, uint32_t style, POINT at, SIZE size, HMENU id) {
        return CreateWindowEx(0, kind, nullptr, WS_CHILD | WS_CLIPSIBLINGS | style, at.x, at.y, size.cx, size.cy,
                              viewer.hwndFrame, id, state.module, nullptr);
    };
    // Their borders lie on those of the frame.
    const SIZE bars = state.display.scrollBars;
    // With a frame of 400 by 300 and bars of 16, this one starts at 385,-1 and is 286 high; the
    // other starts at -1,285 and is 386 wide. They meet at 385,285 and overlap the frame's edge by
    // one pixel.
    viewer.vScroll =
        child("SCROLLBAR", SBS_VERT, {frame.cx - bars.cx + 1, -1}, {bars.cx, frame.cy - bars.cy + 2}, verticalId);
    viewer.hScroll =
        child("SCROLLBAR", SBS_HORZ, {-1, frame.cy - bars.cy + 1}, {frame.cx - bars.cx + 2, bars.cy}, horizontalId);
    // It has no size yet, and the scroll bars are still hidden, since only this child gets
    // WS_VISIBLE.
    viewer.hwndClient = child(clientClass, WS_VISIBLE | WS_CLIPCHILDREN, {}, {}, pageWindowId);
    // The store is told of the client window only once all three exist. After a failure, windows
    // already made go with their parent frame.
    if (viewer.vScroll && viewer.hScroll && viewer.hwndClient
        && ask(CdbRegisterInstWindow, viewer.instance, viewer.hwndClient, viewer.viewerRef)
        && CreateInPlaceFrame(viewer.instance))
        return true;
    RuntimeMessageBox(RuntimeText::MemoryTooLow, MB_ICONEXCLAMATION);
    return false;
}

void closeForUser(const VIEWER& viewer)
{
    const OnBehalf user(OnBehalf::OfUser);              // a script may be reading these messages
    const ReaderLeaving leaving(environment.isGuests);  // whose scripts must not keep him
    CountClosedWindow();
    // The viewer may be gone when this returns, so nothing after it may touch the record.
    ViewerSend(nullptr, viewer.viewerRef, ViewerOperation::Close);
    clearUpAfterStopped();  // that script would go on
}

LRESULT ZarandChildWndProc(HWND window, uint32_t number, WPARAM wParam, LPARAM lParam)
{
    if (number == WM_CREATE)
        return create(window, *pointerIn<const CREATESTRUCT>(lParam));
    const FrameMessage message{window, number, wParam, lParam};
    VIEWER* const viewer = ViewerFromWindow(window);
    // Some messages arrive before WM_CREATE has made the record, and WM_NCDESTROY after it is
    // closed.
    if (!viewer)
        return dispatchFrameMessage(message, nullptr);

    switch (number) {
    case WM_DESTROY:
        destroy(*viewer);
        return 0;
    case WM_KILLFOCUS:
        if (isForeignWindow(HWND(wParam)))
            tellPageOfFocus(false);
        return 0;
    case WM_MOUSEACTIVATE:
        // Activates the frame and still lets the click through to the page.
        return MA_ACTIVATE;
    case WM_SYSCOMMAND:
        if (systemCommandIn(wParam) != SC_CLOSE)
            break;
        // If the command has closed a film, the viewer stays open.
        if (!closesFilm(window))
            closeForUser(*viewer);
        return 0;
    case WM_PARENTNOTIFY:
        if (isButtonPress(LOWORD(wParam)))
            return lParam;
        break;
    case ShellCallBack: {
        const auto* const request = pointerIn<const CallBackRequest>(lParam);
        return request ? answerStoreCallBack(*request, *viewer) : 0;
    }
    }
    return dispatchFrameMessage(message, viewer);
}

}
