// Showing and hiding frames, for scripts and on the runtime's own account.

#include "runtime/viewers/viewerwindows.h"

#include "common/guards.h"
#include "pcode/property.h"
#include "platform/attention.h"
#include "platform/input.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/inner/windows.h"
#include "runtime/viewers/viewerprops.h"
#include "util/runtimewindow.h"

#include <vector>

namespace runtime {
namespace {

void showInState(HWND frame, ViewerState wanted, bool activate)
{
    if (wanted == ViewerState::Minimized || wanted == ViewerState::LockMinimized) {
        ShowWindow(frame, activate ? SW_SHOWMINIMIZED : SW_SHOWMINNOACTIVE);
    } else if (wanted != ViewerState::Maximized) {
        ShowWindow(frame, activate ? SW_SHOWNORMAL : SW_SHOWNOACTIVATE);
    } else {
        // Maximising always activates.
        const HWND active = GetActiveWindow();
        ShowWindow(frame, SW_SHOWMAXIMIZED);
        if (!activate && IsWindow(active)) {
            SetActiveWindow(active);
            BringWindowToTop(active);
        }
    }
}

}

void ViewerShowActivate(VIEWER& viewer, ShowFrame how)
{
    const HWND frame = viewer.hwndFrame;
    const bool activate = how == ShowFrame::ShowAndActivate;
    viewer.pending.visibility.reset();
    // A child viewer shows in front of the others, and of the films on the page.
    if (how != ShowFrame::Hide && GetWindowLong(frame, GWL_STYLE) & WS_CHILD && !IsWindowVisible(frame))
        BringWindowToTop(frame);
    if (how == ShowFrame::Hide) {
        viewer.hiddenByDeactivate = false;
        ShowWindow(frame, SW_HIDE);
    } else if (const std::optional<ViewerState> wanted = std::exchange(viewer.pending.state, {})) {
        showInState(frame, *wanted, activate);
    } else {
        ShowWindow(frame, activate ? SW_SHOW : SW_SHOWNA);
    }
    if (state.launched && state.hostWindow && GetParent(frame) == state.hostWindow)
        InvalidateRect(state.hostWindow, nullptr, true);
}

void closeNoteOf(const VIEWER& viewer)
{
    static const uint32_t pageTurned = RegisterWindowMessage(pageTurnedMessage);
    if (const HWND holder = GetCapture())
        SendMessage(holder, pageTurned, viewer.hwndFrame, 0);
}

void HideViewersOnDeactivate(bool activated)
{
    static bool underWay = false;
    if (underWay)
        return;
    const Replaced guard(underWay, true);
    if (activated) {
        for (VIEWER& viewer : Viewers(ViewersHiddenByDeactivate)) {
            ShowWindow(viewer.hwndFrame,
                       IsIconic(viewer.hwndFrame) || IsZoomed(viewer.hwndFrame) ? SW_SHOWNA : SW_SHOWNOACTIVATE);
            viewer.hiddenByDeactivate = false;
        }
        return;
    }
    // When he comes back to a field they would take what he types there.
    if (ComesUpWithKeys())
        return;
    // Children go with what they lie in.
    std::vector<VIEWER*> hiding;
    bool hasWayBack = IsWindowVisible(state.mainFrame);
    for (VIEWER& viewer : Viewers(ViewersVisible | ViewersButMain)) {
        if (!(GetWindowLong(viewer.hwndFrame, GWL_STYLE) & WS_POPUP))
            continue;
        if (!viewer.shownModal && storeGet(viewer.viewerRef, Property::HideOnDeactivate).value_or(0))
            hiding.push_back(&viewer);
        else
            hasWayBack = true;
    }
    // It is by a window that stays that the user comes back to the others.
    if (!hasWayBack)
        return;
    for (VIEWER* const viewer : hiding) {
        viewer->hiddenByDeactivate = true;
        ShowWindow(viewer->hwndFrame, SW_HIDE);
    }
}

void KeepWayBack()
{
    if (Viewers(ViewersHiddenByDeactivate).begin() != nullptr && Viewers(ViewersVisible).begin() == nullptr)
        HideViewersOnDeactivate(true);
}

}
