// popupMenu(): one menu of a resource pops up on the page, and the script learns what was
// chosen. No message is sent for it.

#include "runtime/language/inner/menupaths.h"

#include "base/store/objectvalues.h"
#include "base/value/simple.h"
#include "base/value/stack.h"
#include "common/guards.h"
#include "pcode/routinecalls.h"
#include "platform/endrequest.h"
#include "platform/menu.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/patience.h"
#include "runtime/shared/state.h"
#include "runtime/shared/viewer.h"

namespace runtime {
namespace {

constexpr const char* ownerClass = "VLKPOPMENUVL90";

HMENU popupOf(MENUBAR& bar, std::string_view name)
{
    if (!name.empty()) {
        const std::optional<MenuPlace> place = NamedMenu{currentViewer(), bar, bar.menu}.popup(name);
        return place ? place->popup() : 0;
    }
    // Without a name the first entry with a pop-up is taken. GetSubMenu gives null for plain
    // items, which are passed over.
    for (int position = 0; position < GetMenuItemCount(bar.menu); position++)
        if (const HMENU popup = GetSubMenu(bar.menu, position))
            return popup;
    raiseError(SeverityValue, ScriptError::NotFound, emptyValue);
    return 0;
}

// In pixels of the page window.
std::optional<POINT> shownPoint(const VIEWER& viewer, POINT onPage)
{
    const POINT point = clientPointOf(viewer, onPage);
    RECT client;
    GetClientRect(viewer.hwndClient, &client);
    // PtInRect leaves out the right and bottom edges: in a client area 640 wide, x = 639 passes
    // and 640 is refused. The error below carries the page position, not the pixels.
    if (PtInRect(&client, point))
        return point;
    if (VALUE value; VALUEnewPOINT(&environment, &value, onPage.x, onPage.y))
        raiseError(SeverityValue, ScriptError::ValueOutOfRange, value);
    return {};
}

// The menu has an owner of its own, so that the frame doesn't take the choice for one of its bar's.
std::optional<uint16_t> track(VIEWER& viewer, HMENU popup, POINT at)
{
    // Both statics are set up on the first call only, so the class is registered once.
    static const WNDCLASS description{.style = CS_DBLCLKS, .lpfnWndProc = DefWindowProc, .lpszClassName = ownerClass};
    [[maybe_unused]] static const ATOM registered = RegisterClass(&description);
    const HWND owner =
        CreateWindowEx(0, ownerClass, "", WS_CHILD, at.x, at.y, 0, 0, viewer.hwndClient, 0, state.module, nullptr);
    if (!owner) {
        raiseError(SeverityValue, Status::NoInstanceMemory, emptyValue);
        return {};
    }
    const AtExit destroy([&] { DestroyWindow(owner); });
    // TrackPopupMenu wants screen coordinates, while the child window was placed in those of the
    // client area, so the conversion comes between the two.
    ClientToScreen(viewer.hwndClient, &at);
    PageMouseDispatch(viewer, MouseStop);
    TrackPopupMenu(popup, TPM_LEFTALIGN | TPM_RIGHTBUTTON, at.x, at.y, 0, owner, nullptr);
    MSG chosen;
    // TrackPopupMenu has posted the choice to the owner by the time it returns, so a look into the
    // queue is enough. It must come before the owner is destroyed, as the message goes with the
    // window.
    const bool hasChosen = PeekMessage(&chosen, owner, WM_COMMAND, WM_COMMAND, PM_REMOVE);
    if (!hasChosen)
        CountClosedPopUp();
    // The viewer may have been closed while the menu was up.
    if (!viewer.closed)
        PageMouseDispatch(viewer, MouseActivate);
    return hasChosen ? std::optional(LOWORD(chosen.wParam)) : std::nullopt;
}

VALUE namesOf(MENUBAR& bar, MenuPlace item)
{
    VALUE list, caption, command;
    // The chain stops at the first failure, so a script gets both names or the empty value, not
    // half a list. The command goes in first, then the caption.
    const bool made = VALUEnewSTACK(&environment, &list, 0)
        && newString(&environment, &caption, MakeMenuItemName(item.caption()))
        && newString(&environment, &command, findMenuItemRecord(bar, item)->name)
        && STACKpushOne(&environment, list, command) && STACKpushOne(&environment, list, caption);
    return made ? list : emptyValue;
}

VALUE popupMenu(std::string_view name, VALUE value, POINT position)
{
    const RESREF resource = resourceOfValue(&environment, value);
    if (resource.type != ResourceType::Menu) {
        raiseError(SeverityValue, ScriptError::NotAResource, value);
        return emptyValue;
    }
    // Has to live until namesOf is done: popup belongs to its menu, and the item's record is
    // looked up in it.
    MENUBAR bar;
    bar.source = {resource.id, resource.book};
    const HMENU popup = LoadMenuBarResource(bar) ? popupOf(bar, name) : 0;
    // Each step runs only if the one before gave something; otherwise the answer ends up empty.
    // mayHoldUp is asked before shownPoint, so its refusal isn't followed by an error about the
    // position.
    const std::optional<POINT> point = popup && mayHoldUp() ? shownPoint(currentViewer(), position) : std::nullopt;
    const std::optional<uint16_t> id = point ? track(currentViewer(), popup, *point) : std::nullopt;
    const std::optional<MenuPlace> item = id ? findMenuItemById(popup, *id) : std::nullopt;
    return item ? namesOf(bar, *item) : emptyValue;
}

}

BUILTIN(PopupMenu, popupMenu)

}
