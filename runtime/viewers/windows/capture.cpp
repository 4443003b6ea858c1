// Viewers that hold the mouse while they show. They behave as pop-up menus do: the next
// click or key, wherever it goes, closes them.

#include "runtime/viewers/viewerwindows.h"

#include "platform/input.h"
#include "runtime/shared/state.h"
#include "runtime/viewers/inner/windows.h"
#include "runtime/viewers/viewerprops.h"

namespace runtime {

// Gives the mouse to a viewer that captures it and returns it to its earlier holder, all through
// ViewerCapture. Take only flags the viewer and posts ShellTakeCapture; SetCapture follows in
// Granted, provided scriptCapture is still Held by then. GiveUp passes the mouse to another
// capturing viewer if there is one, while CloseAll closes them all.
ScriptCapture scriptCapture = ScriptCapture::None;

namespace {

HWND capturedBefore = 0;
int retries = 0;

void handCaptureBack()
{
    // Emptied before use, so a window gets the capture back once at most; it may have been
    // destroyed meanwhile.
    if (const HWND before = std::exchange(capturedBefore, 0); IsWindow(before))
        SetCapture(before);
}

// By a posted message: the press that showed the viewer still has the mouse.
void take(VIEWER& viewer)
{
    viewer.captureFlag = true;
    if (std::exchange(scriptCapture, ScriptCapture::Held) != ScriptCapture::Held)
        PostMessage(viewer.hwndClient, ShellTakeCapture, 0, 0);
}

void granted(VIEWER& viewer)
{
    constexpr int mostRetries = 50;
    if (scriptCapture != ScriptCapture::Held)
        return;
    const HWND holder = GetCapture();
    const bool hiddenHolder = scriptRuns() && holder && !IsWindowVisible(holder);
    // A hidden holder during a script is given time to let go: the first 50 grants post themselves
    // again, the 51st takes the mouse and doesn't remember that holder.
    if (hiddenHolder && retries++ < mostRetries) {
        PostMessage(viewer.hwndClient, ShellTakeCapture, 0, 0);
        return;
    }
    retries = 0;
    SetCapture(viewer.hwndClient);
    capturedBefore = hiddenHolder ? 0 : holder;
}

void giveUp(VIEWER& viewer)
{
    viewer.captureFlag = false;
    if (GetCapture() == viewer.hwndClient)
        ReleaseCapture();
    uint16_t cursor = 0;
    if (const VIEWER* const other = NextViewer(&cursor, ViewersCapturing)) {
        scriptCapture = ScriptCapture::Held;
        SetCapture(other->hwndClient);
    } else {
        scriptCapture = ScriptCapture::None;
        handCaptureBack();
    }
}

void closeAll(ScriptCapture next)
{
    ReleaseCapture();
    // Set before the viewers close: if closing hides a frame, WM_SHOWWINDOW calls GiveUp only
    // while this is Held.
    scriptCapture = next;
    for (VIEWER& viewer : Viewers(ViewersCapturing)) {
        viewer.captureFlag = false;
        ViewerSend(nullptr, viewer.viewerRef, ViewerOperation::Close);
    }
    handCaptureBack();
}

}

void ViewerCapture(VIEWER& viewer, Capture operation)
{
    switch (operation) {
    case Capture::Take:
        return take(viewer);
    case Capture::GiveUp:
        return giveUp(viewer);
    case Capture::CloseAll:
        return closeAll(ScriptCapture::SwallowRelease);
    case Capture::Granted:
        return granted(viewer);
    }
}

}
