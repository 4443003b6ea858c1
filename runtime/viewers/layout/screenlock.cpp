// The screen lock: while a script changes a page, the user is to see only what comes of it.
// The store stops drawing, changes of the window are noted, and the end of the lock carries
// them out in one order, whatever the order was in which they were asked for.

#include "runtime/viewers/viewerprops.h"

#include "base/display/paint.h"
#include "base/display/view.h"
#include "base/model/store.h"
#include "common/guards.h"
#include "platform/input.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/geometry.h"
#include "runtime/viewers/inner/layout.h"
#include "runtime/viewers/menus.h"
#include "runtime/viewers/notices.h"
#include "runtime/viewers/statusbar.h"

namespace runtime {
namespace {

// True while noted changes are carried out. CentreViewerOn asks it and then leaves the painting to
// the end of the unlocking.
bool ending = false;

// Empties the note before its change is carried out, so that whatever the change itself notes is
// not wiped out afterwards.
template<class T> T take(T& noted) { return std::exchange(noted, {}); }

void applyPending(VIEWER& viewer, bool noRedraw)
{
    const Replaced guard(ending, true);
    PendingChanges& pending = viewer.pending;
    // Another state shows the window, whatever was asked for later.
    const auto visibility = take(pending.visibility);
    if (const auto invalid = take(pending.invalid))
        InvalidateRect(viewer.hwndClient, &*invalid, false);
    if (take(pending.mat))
        InvalidateRect(viewer.hwndFrame, nullptr, false);
    if (const auto parent = take(pending.parent))
        SetViewerParent(viewer, *parent);
    if (const auto styles = take(pending.styles))
        applyStyles(viewer, *styles);
    if (const auto state = take(pending.state))
        SetViewerState(viewer, *state, true);
    // Before the size, in which it counts.
    if (!noRedraw && viewer.menuRec)
        ApplyDeferredMenuBar(viewer);
    if (!noRedraw && viewer.barsStale && (viewer.statusBar.window || viewer.readerStatusBar))
        StatusBarRefresh(viewer, statusBarSetting);
    ApplyDeferredGeometry(viewer);
    // Last, so a window that is to appear already has its parent, styles and size.
    if (visibility)
        setVisible(viewer, visibility->visible, visibility->options);
}

void redraw(const VIEWER& viewer)
{
    STATUS status = 0;
    // Without a page there is nothing to bring up to date, and the status stays at its initial 0.
    if (!viewer.noPageYet)
        CdbSyncScreens(&status, viewer.instance);
    succeeded(status);
    if (scriptRuns())
        UpdateOtherViewers(nullptr);
    else
        UpdateWindow(viewer.hwndClient);
}

}

bool ViewerLockScreen(VIEWER& viewer, ScreenLock kind)
{
    // The caller learns whether painting was already held, and so whether the lock is its own to
    // end. Painting is held once, however many locks are asked for.
    const bool wasLocked = ZaCdbDisplayState(viewer.instance, DISPLAY_GET) & DISPLAY_PAINTING_HELD;
    if (!wasLocked)
        ZaCdbDisplayState(viewer.instance, DISPLAY_SET | DISPLAY_PAINTING_HELD);
    if (kind == ScreenLock::Temporary)
        viewer.upToDate = false;
    else
        viewer.lockScreen = true;
    return wasLocked;
}

void ViewerUnlockScreen(VIEWER& viewer, bool noRedraw)
{
    viewer.lockScreen = false;
    viewer.upToDate = true;
    // The lock has to be off before applyPending runs: canResize refuses while isScreenLocked
    // holds, and SetViewerClientSize would only note the size again.
    ZaCdbDisplayState(viewer.instance, DISPLAY_CLEAR | DISPLAY_PAINTING_HELD);
    if (!IsWindow(viewer.hwndFrame))
        return;
    applyPending(viewer, noRedraw);
    // Carrying out the changes can close the viewer, and then nothing is left to paint.
    if (viewer.closed)
        return;

    if (noRedraw) {
        // Without a redraw the store isn't asked to catch up; the whole page window is painted
        // instead.
        InvalidateRect(viewer.hwndClient, nullptr, false);
        UpdateWindow(viewer.hwndClient);
    } else {
        redraw(viewer);
    }
    // With noRedraw, applyPending has passed over the status bar, so it is brought up to date
    // here.
    if (viewer.barsStale && (viewer.statusBar.window || viewer.readerStatusBar)) {
        StatusBarRefresh(viewer, statusBarSetting);
        StatusBarRefreshPage(viewer);
    }
    // Caret and focus rectangle belong to the window that has the keys. Painting has gone over
    // them, so they are drawn again last.
    if (noRedraw || GetFocus() != viewer.hwndClient)
        return;
    if (viewer.caret.shown)
        restoreCaret(viewer);
    else
        restoreFocusRectangle(viewer);
}

void endScriptLocks()
{
    if (state.quitting || scriptRuns())
        return;
    // The general lock is cleared before the viewers are unlocked. Without one, only those with
    // something pending have their turn.
    if (std::exchange(state.lockScreen, false))
        UnlockAllViewers();
    else
        UnlockPendingViewers();
}

bool isEndingScreenLock() { return ending; }

void ApplyDeferredGeometry(VIEWER& viewer)
{
    // An iconic frame has no useful size. Everything stays noted until it is restored.
    if (IsIconic(viewer.hwndFrame))
        return;
    PendingChanges& pending = viewer.pending;
    // Before position and size: SetViewerClientSize drops a noted frame size and takes the noted
    // position along.
    if (pending.clientSize)
        SetViewerClientSize(viewer, SIZE(*pending.clientSize), viewer.centred);
    if (pending.position || pending.size) {
        // Keeps the wish to be centred across SetViewerGeometry, because the last step still asks
        // for it.
        const Replaced stillCentred(viewer.centred, viewer.centred);
        SetViewerGeometry(viewer, pending.position, pending.size, true);
    }
    // Before the plain layout, which it includes. When it succeeds in laying out, pending.layout
    // is cleared and the work isn't done twice.
    if (pending.relayout)
        ViewerRelayout(viewer);
    if (pending.layout)
        ViewerSyncLayout(viewer);
    // Only now is the final size of the frame known. If SetViewerClientSize has centred it
    // already, the mark is gone.
    if (viewer.centred && canResize(viewer))
        SetViewerGeometry(viewer, CentredPosition(viewer, sizeOf(frameRectOf(viewer))), {});
}

}
