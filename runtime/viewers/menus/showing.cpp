// Which menu a viewer's frame shows: its bar, none, or the one that it shares with an
// object that is edited in place.

#include "runtime/viewers/menus.h"

#include "platform/menu.h"
#include "runtime/shared/state.h"
#include "runtime/viewers/inner/menus.h"
#include "runtime/viewers/viewerwindows.h"

namespace runtime {
namespace {

// Positions in the bar and in its File menu.
constexpr int fileMenu = 0, goMenu = 3;
constexpr uint32_t exitItemPosition = 8;

void attach(VIEWER& viewer, MENUBAR& bar)
{
    bar.showPending = false;
    if (&bar == viewer.menuRec)
        ShowViewerMenuBar(viewer);
    else
        SetMenu(viewer.hwndFrame, shownMenuOf(&bar));
}

}

void ShowMenuBar(VIEWER& viewer)
{
    MENUBAR* const bar = GetMenuBar(viewer);
    if (!bar)
        return;
    // A viewer's own lock doesn't hold the preview.
    if (bar == viewer.menuRec ? isScreenLocked(viewer) : state.lockScreen)
        deferMenuBar(bar);
    else
        attach(viewer, *bar);
}

void SetMenuBarVisible(VIEWER& viewer, bool show)
{
    if (MENUBAR* const bar = GetMenuBar(viewer))
        bar->hidden = !show;
    ShowMenuBar(viewer);
}

HMENU shownMenuOf(const MENUBAR* bar)
{
    if (!bar || bar->hidden)
        return 0;
    if (bar->inPlaceMenu)
        return bar->inPlaceMenu;
    return GetMenuItemCount(bar->menu) > 0 ? bar->menu : 0;
}

void deferMenuBar(MENUBAR* bar) { bar->showPending = true; }

void ApplyDeferredMenuBar(VIEWER& viewer)
{
    if (MENUBAR* const bar = GetMenuBar(viewer); bar && bar->showPending)
        attach(viewer, *bar);
}

bool InsertInPlaceMenus(VIEWER& viewer, HMENU shared, ExitItem exitItem)
{
    const MENUBAR* const bar = viewer.menuRec;
    const HMENU file = bar && !bar->inPlaceMenu ? GetSubMenu(bar->menu, fileMenu) : 0;
    if (!file)
        return false;
    if (exitItem == ExitItem::With && !findMenuItemById(file, exitInPlaceId))
        InsertMenu(file, exitItemPosition, MF_BYPOSITION, exitInPlaceId, "Ex&it Extension Edit Mode");
    InsertMenu(shared, 0, MF_BYPOSITION | MF_POPUP, file, "&File");
    if (const HMENU go = GetSubMenu(bar->menu, goMenu))
        InsertMenu(shared, 1, MF_BYPOSITION | MF_POPUP, go, "&Go");
    return true;
}

void SetInPlaceMenu(VIEWER& viewer, HMENU shared)
{
    if (!viewer.menuRec)
        return;
    viewer.menuRec->inPlaceMenu = shared;
    attach(viewer, *viewer.menuRec);
}

void RemoveInPlaceMenus(VIEWER& viewer, HMENU shared, ExitItem exitItem)
{
    const MENUBAR* const bar = viewer.menuRec;
    if (!bar)
        return;
    if (exitItem == ExitItem::With)
        DeleteMenu(GetSubMenu(bar->menu, fileMenu), exitInPlaceId, MF_BYCOMMAND);
    for (int position = GetMenuItemCount(shared); position-- > 0;)
        if (bar->popups.contains(GetSubMenu(shared, position)))
            RemoveMenu(shared, uint32_t(position), MF_BYPOSITION);
    if (bar->inPlaceMenu)
        SetInPlaceMenu(viewer, 0);
}

}
