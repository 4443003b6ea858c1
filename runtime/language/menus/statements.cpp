// Scripts add to the current viewer's menu bar, take from it, gray and check what it holds,
// and restore it. Only the running bar changes, never the book. Positions count from 1.

#include "runtime/language/inner/menupaths.h"

#include "pcode/routinecalls.h"
#include "platform/menu.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/viewer.h"
#include "runtime/viewers/menus.h"

namespace runtime {
namespace {

using Text = std::string_view;

constexpr int longestCaption = 60, lastMenuPosition = 60, mostItems = 255, itemsInColumn = 25;

void fail(ScriptError error) { raiseError(SeverityValue, error, emptyValue); }

bool isShortEnough(Text name)
{
    if (name.size() <= longestCaption)
        return true;
    // The view need not end in a zero, but the formatter is given a C string, hence the copy.
    const std::string text(name);
    raiseError(SeverityValue, ScriptError::AnyText,
               CDBformatPLErr(&environment, ScriptError::MenuNameTooLong, {longestCaption, text.c_str()}));
    return false;
}

std::string commandOf(Text name, Text caption) { return MakeMenuItemName(name.empty() ? caption : name); }

int positionOfNewMenu(const NamedMenu& parent, int wanted)
{
    const int count = GetMenuItemCount(parent.menu);
    // In a bar of 5 whose last is Help, wanted 3 gives 3, while 0 or 9 gives 5 and Help moves to
    // 6. Without Help, or in a pop-up, 0 gives 6.
    if (wanted > 0 && wanted <= count)
        return wanted;
    // Help stays the last.
    return parent.isBar() && hasHelpMenu(parent.bar) ? count : count + 1;
}

void addMenu(Text help, uint16_t level, uint16_t wanted, VALUE path, Text name, Text caption)
{
    const std::optional<NamedMenu> parent = findMenu(currentViewer(), level, path);
    if (!parent)
        return;
    if (caption.empty())
        return raiseMenuError(ScriptError::BadMenuName, caption);
    const int position = positionOfNewMenu(*parent, wanted);
    // Place 60 is still allowed, 61 is refused.
    if (position > lastMenuPosition)
        return fail(ScriptError::TooManyMenus);
    // The last check before CreatePopupMenu: up to here a return has nothing to clean up.
    if (!isShortEnough(caption))
        return;

    // Position 1 of the script is place 0 of the menu.
    const MenuPlace place{parent->menu, uint32_t(position - 1)};
    const HMENU popup = CreatePopupMenu();
    // Until it is inserted the pop-up belongs to no menu, so a failure must destroy it here.
    // Afterwards the parent owns it.
    if (!InsertMenu(place.menu, place.position, MF_BYPOSITION | MF_POPUP, popup, std::string(caption).c_str())) {
        DestroyMenu(popup);
        return fail(ScriptError::NoMemoryForMenu);
    }
    // The entry takes the command name and the help text. If it can't be added, the menu just
    // inserted is taken out again.
    if (!AddPopupEntry(parent->bar, popup, commandOf(name, caption), std::string(help.substr(0, longestMenuText)))) {
        deleteMenuEntry(parent->bar, place);
        return fail(ScriptError::TooManyMenus);
    }
    parent->changed();
}

// Without a caption it is a separator.
void addItem(Text help, uint16_t level, uint16_t wanted, VALUE path, Text name, Text caption)
{
    const std::optional<NamedMenu> parent = findMenu(currentViewer(), level, path);
    if (!parent)
        return;
    const int count = GetMenuItemCount(parent->menu);
    // Separators count too. With 254 entries one more fits, with 255 none.
    if (count >= mostItems)
        return fail(ScriptError::TooManyMenus);
    const bool isSeparator = caption.empty();
    // The name is checked as well, since the command is made from it when there is one.
    if (!isSeparator && (!isShortEnough(caption) || !isShortEnough(name)))
        return;
    // Comes before InsertMenu, which needs the number by which the item will be known. 0 means
    // that none was given.
    const uint16_t id = addMenuItem(parent->bar, isSeparator ? "" : commandOf(name, caption),
                                    std::string(help.substr(0, longestMenuText)));
    if (!id)
        return fail(ScriptError::NoMemoryForMenu);

    // Position 0, or one greater than the count, appends. An appended 26th item finds count 25 and
    // begins a second column, the 51st a third; one inserted between others doesn't.
    const bool appends = wanted == 0 || wanted > count;
    const bool beginsColumn = appends && count > 0 && count % itemsInColumn == 0;
    InsertMenu(parent->menu, uint32_t(appends ? count : wanted - 1),
               MF_BYPOSITION | (isSeparator ? MF_SEPARATOR : 0) | (beginsColumn ? MF_MENUBARBREAK : 0), id,
               std::string(caption).c_str());
    parent->changed();
}

using Finder = std::optional<MenuPlace> (NamedMenu::*)(Text) const;
// Template arguments for remove and setState. Both finders raise the error for a missing entry, so
// their callers just return.
constexpr Finder item = &NamedMenu::item, popup = &NamedMenu::popup;

template<Finder find> void remove(uint16_t level, VALUE path, Text name)
{
    const std::optional<NamedMenu> parent = findMenu(currentViewer(), level, path);
    const std::optional<MenuPlace> place = parent ? (*parent.*find)(name) : std::nullopt;
    if (!place)
        return;
    // It may be the one that is about to open.
    if (place->popup() && isEnteringMenu())
        return fail(ScriptError::CannotExecuteCommand);
    deleteMenuEntry(parent->bar, *place);
    parent->changed();
}

void removeSeparator(uint16_t level, VALUE path, uint16_t number)
{
    const std::optional<NamedMenu> parent = findMenu(currentViewer(), level, path);
    if (!parent)
        return;
    int seen = 0;
    // Only separators raise seen: for Open, separator, Save, separator, number 2 takes the entry
    // at place 3. Number 0 matches none and ends in NotFound.
    for (MenuPlace place{parent->menu}; int(place.position) < GetMenuItemCount(place.menu); place.position++)
        if (place.flags() & MF_SEPARATOR && ++seen == number) {
            deleteMenuEntry(parent->bar, place);
            // Leaves at once, as the places behind the deleted entry have moved up.
            return parent->changed();
        }
    fail(ScriptError::NotFound);
}

template<Finder find, auto setter, uint32_t state> void setState(uint16_t level, VALUE path, Text name)
{
    const std::optional<NamedMenu> parent = findMenu(currentViewer(), level, path);
    const std::optional<MenuPlace> place = parent ? (*parent.*find)(name) : std::nullopt;
    if (place) {
        // EnableMenuItem and CheckMenuItem both take these arguments. MF_BYPOSITION is needed
        // because they would otherwise read the place as an item's command id.
        setter(place->menu, place->position, MF_BYPOSITION | state);
        parent->changed();
    }
}

void restoreMenuBar(uint16_t level)
{
    const std::optional<NamedMenu> named = findMenu(currentViewer(), level, emptyValue);
    // changed() isn't used here, because it would mark the bar that has just been restored as
    // edited.
    if (named && RestoreMenuBar(named->bar) && &named->bar == GetMenuBar(named->viewer))
        ShowMenuBar(named->viewer);
}

}

BUILTIN(AddMenu, addMenu)
BUILTIN(AddMenuItem, addItem)
BUILTIN(RemoveMenu, remove<popup>)
BUILTIN(RemoveMenuItem, remove<item>)
BUILTIN(RemoveMenuSeparator, removeSeparator)
BUILTIN(EnableMenu, (setState<popup, EnableMenuItem, MF_ENABLED>))
BUILTIN(DisableMenu, (setState<popup, EnableMenuItem, MF_GRAYED | MF_DISABLED>))
BUILTIN(EnableMenuItem, (setState<item, EnableMenuItem, MF_ENABLED>))
BUILTIN(DisableMenuItem, (setState<item, EnableMenuItem, MF_GRAYED>))
BUILTIN(CheckMenuItem, (setState<item, CheckMenuItem, MF_CHECKED>))
BUILTIN(UncheckMenuItem, (setState<item, CheckMenuItem, MF_UNCHECKED>))
BUILTIN(RestoreMenuBar, restoreMenuBar)

}
