// The list of viewers, and which of them is current.
//
// A slot is never moved, so a walk survives viewers that come and go under it. The list
// owns every record in it but the main viewer's.

#include "runtime/shared/viewer.h"

#include "base/model/store.h"
#include "platform/input.h"
#include "runtime/machine/bridge.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/state.h"
#include "runtime/viewers/inner/input.h"
#include "runtime/viewers/inner/windows.h"
#include "runtime/viewers/viewerprops.h"
#include "util/units.h"

namespace runtime {
namespace {

VIEWER mainRecord;
VIEWER* current = &mainRecord;
VIEWER* lastActive = nullptr;
std::vector<VIEWER*> slots;  // null: free
int closedCount = 0;

bool passes(const VIEWER& viewer, uint16_t filter)
{
    const auto unless = [&](ViewerFilter flag, bool holds) { return !(filter & flag) || holds; };
    const bool visible = filter & (ViewersVisible | ViewersHidden) && IsWindowVisible(viewer.hwndFrame);
    return viewer.closed == bool(filter & ViewersClosed) && unless(ViewersVisible, visible)
        && unless(ViewersHidden, !visible) && unless(ViewersNotAlwaysReader, !viewer.alwaysReader)
        && unless(ViewersNotFailedPassword, !viewer.failedAuthorPassword)
        && unless(ViewersButMain, !isMainViewer(viewer)) && unless(ViewersWithStatusBar, viewer.statusBar.window)
        && unless(ViewersWithTiles, !viewer.tiling.tiles.empty())
        && unless(ViewersHiddenByDeactivate, viewer.hiddenByDeactivate) && unless(ViewersNotLocked, !viewer.lockScreen)
        && unless(ViewersToUnlock, viewer.lockScreen || !viewer.upToDate)
        && unless(ViewersCapturing, viewer.captureFlag);
}

void release(VIEWER* viewer)
{
    RemoveViewer(*viewer);
    if (current == viewer)
        SetCurrentViewer(nullptr);
    releaseReferences(*viewer);
    releaseViewerCursor(*viewer);
    delete viewer;
}

}

VIEWER& mainViewer() { return mainRecord; }

VIEWER& currentViewer() { return *current; }

VIEWER* lastActiveViewer() { return lastActive; }

void setLastActiveViewer(VIEWER* viewer) { lastActive = viewer; }

int SetCurrentViewer(VIEWER* viewer)
{
    const VIEWER* const before = std::exchange(current, viewer ? viewer : &mainRecord);
    environment.instance = current->instance;
    environment.currentBook = current->bookRef;
    environment.currentBackground = current->bkgndRef;
    environment.currentPage = current->pageRef;
    environment.currentViewer = environment.targetWindow = current->viewerRef;
    if (current != before && current->caret.hasExtent() && GetFocus() == current->hwndClient)
        restoreCaret(*current);
    return 1;
}

int SetCurrentViewerByVALUE(VALUE viewer)
{
    if (VIEWER* const open = ViewerFromVALUE(viewer))
        return SetCurrentViewer(open);
    raiseError(SeverityValue, ScriptError::WindowNotOpen, viewer);
    return 0;
}

int returnToViewer(VALUE viewer) { return SetCurrentViewer(ViewerFromVALUE(viewer)); }

void ViewerSetBkgndMode(VIEWER& viewer, bool onPage) { viewer.onPage = onPage; }

void AddViewer(VIEWER& viewer)
{
    if (const auto free = std::ranges::find(slots, nullptr); free != slots.end())
        *free = &viewer;
    else
        slots.push_back(&viewer);
}

bool RemoveViewer(VIEWER& viewer)
{
    const uint16_t slot = FindViewerSlot(&viewer);
    if (slot)
        slots[slot - 1] = nullptr;
    return slot != 0;
}

uint16_t FindViewerSlot(const VIEWER* viewer)
{
    const auto found = std::ranges::find(slots, viewer);
    return !viewer || found == slots.end() ? 0 : uint16_t(found - slots.begin() + 1);
}

VIEWER* NextViewer(uint16_t* cursor, uint16_t filter)
{
    while (*cursor < slots.size())
        if (VIEWER* const viewer = slots[(*cursor)++]; viewer && passes(*viewer, filter))
            return viewer;
    return nullptr;
}

VIEWER* ViewerFromWindow(HWND window)
{
    const auto owns = [&](const VIEWER* viewer) {
        return viewer && (viewer->hwndFrame == window || viewer->hwndClient == window);
    };
    if (!window)
        return nullptr;
    if (owns(&mainRecord))
        return IsWindow(window) ? &mainRecord : nullptr;
    const auto found = std::ranges::find_if(slots, owns);
    return found == slots.end() ? nullptr : *found;
}

VIEWER* ViewerForLater(HWND window, VALUE listener)
{
    if (VIEWER* const viewer = ViewerFromWindow(window))
        return viewer;
    for (const uint16_t filter : {ViewersVisible, ViewersHidden})
        for (VIEWER& viewer : Viewers(filter))
            if (CdbSameVALUEP(viewer.bookRef, listener, Same::Book))
                return &viewer;
    return nullptr;
}

VIEWER* ViewerFromVALUE(VALUE viewer)
{
    if (kindOf(viewer) == KindGraphic && !HeapValueToCdbValue(environment.heap, viewer, &viewer))
        return nullptr;
    if (kindOf(viewer) != KindCdbGraphic)
        return nullptr;
    for (VIEWER& open : Viewers())
        if (open.viewerRef == viewer)
            return &open;
    return nullptr;
}

bool IsClientWindow(HWND window)
{
    const VIEWER* const viewer = ViewerFromWindow(window);
    return viewer && viewer->hwndClient == window;
}

void ReleaseClosedViewers()
{
    if (std::exchange(closedCount, 0))
        for (VIEWER& viewer : Viewers(ViewersClosed))
            release(&viewer);
}

bool OtherViewerShowsBook(const VIEWER& viewer)
{
    for (const VIEWER& other : Viewers())
        if (&other != &viewer && other.bookRef == viewer.bookRef && other.bookEntered && !other.noPageYet)
            return true;
    return false;
}

void UpdateOtherViewers(const VIEWER* except)
{
    if (isEndingScreenLock())
        return;
    for (const VIEWER& viewer : Viewers(ViewersVisible))
        if (&viewer != except)
            UpdateWindow(viewer.hwndClient);
}

void UnlockAllViewers()
{
    for (VIEWER& viewer : Viewers())
        ViewerUnlockScreen(viewer);
}

void UnlockPendingViewers()
{
    for (VIEWER& viewer : Viewers(ViewersToUnlock))
        ViewerUnlockScreen(viewer);
}

void UnlockMainAndViewers()
{
    ViewerUnlockScreen(mainRecord);
    for (VIEWER& viewer : Viewers(ViewersNotLocked | ViewersButMain))
        ViewerUnlockScreen(viewer);
}

bool scriptRuns() { return environment.frame != environment.idleLevel; }

bool isScreenLocked(const VIEWER& viewer) { return state.lockScreen || viewer.lockScreen; }

POINT pagePointOf(const VIEWER& viewer, POINT client)
{
    return ClientToPage(client.x, client.y, viewer.scrollX, viewer.scrollY, viewer.magnification);
}

POINT clientPointOf(const VIEWER& viewer, POINT page)
{
    return PageToClient(page.x, page.y, viewer.scrollX, viewer.scrollY, viewer.magnification);
}

POINT pointerOnPage(const VIEWER& viewer)
{
    POINT point;
    GetCursorPos(&point);
    ScreenToClient(viewer.hwndClient, &point);
    return pagePointOf(viewer, point);
}

void markClosed(VIEWER& viewer)
{
    viewer.closed = true;
    closedCount++;
    for (VIEWER* const tile : std::exchange(viewer.tiling.tiles, {}))
        tile->tiling.parent = nullptr;
    if (lastActive == &viewer)
        lastActive = nullptr;
}

void releaseReferences(VIEWER& viewer)
{
    for (VALUE* reference : {&viewer.mouse.hit.objectRef, &viewer.focusRef, &viewer.pageRef, &viewer.bkgndRef,
                             &viewer.viewerRef, &viewer.bookRef})
        CdbDerefVALUE(std::exchange(*reference, noValue));
}

VIEWER* viewerIn(LPARAM parameter)
{
    VIEWER* const viewer = pointerIn<VIEWER>(parameter);
    return FindViewerSlot(viewer) ? viewer : nullptr;
}

}
