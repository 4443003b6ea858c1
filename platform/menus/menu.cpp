// What menus hold, and the menus of frames.
//
// A pop-up may hang in two menus. When one of them is destroyed, the other keeps
// an item whose pop-up is gone.

#include "platform/inner/menu.h"

#include "platform/inner/handle.h"
#include "platform/inner/wide.h"
#include "platform/letters.h"
#include "platform/text.h"
#include "platform/window.h"

#include <cstring>

namespace platform {
namespace {

// Keeps menus in one table and carries out the menu calls on them. A call names an item by command
// number or by position; find turns that into a Place, through which the caller reads or changes
// the item. Command numbers are sought in the pop-ups too, so the Place may lie in a deeper menu
// than the one named. Items hold their pop-ups by handle only, so walks look each handle up again
// and pass over one that is gone.
constexpr uint32_t missing = 0xFFFFFFFF;
constexpr uint32_t ERROR_MENU_ITEM_NOT_FOUND = 1456;
constexpr uint32_t states = MF_GRAYED | MF_DISABLED | MF_CHECKED;
// What an item stores of the flags it is given; MF_BYPOSITION only concerns the call and is
// dropped.
constexpr uint32_t kept = states | MF_POPUP | MF_MENUBARBREAK | MF_MENUBREAK | MF_SEPARATOR;
// Walks go down level by level; a file may bring menus of any depth.
constexpr int deepest = 32;

Table<Menu, Kind::Menu>& menus() { return Table<Menu, Kind::Menu>::lasting(); }

// Shares ownership, so the menu outlives its removal from the table while a Place is held. The
// index holds only until items are inserted or erased, and item() needs a Place that tests true.
struct Place {
    std::shared_ptr<Menu> menu;
    size_t index = 0;

    explicit operator bool() const { return menu != nullptr; }
    MenuItem& item() const { return menu->items[index]; }
};

// Searches depth first, in the order of the items, and the first match wins. Only the low 16 bits
// count, as in makeItem: 0x10005 finds item 5. Separators and the titles of pop-ups never match.
Place findCommand(HMENU handle, uint32_t number, int depth)
{
    const std::shared_ptr<Menu> menu = menuOf(handle);
    if (!menu || depth > deepest)
        return {};
    for (size_t i = 0; i < menu->items.size(); i++) {
        const MenuItem& item = menu->items[i];
        if (item.isPopup()) {
            if (Place inside = findCommand(item.popup, number, depth + 1))
                return inside;
        } else if (item.number == uint16_t(number) && !item.isSeparator()) {
            return {menu, i};
        }
    }
    return {};
}

Place find(HMENU handle, uint32_t item, uint32_t flags)
{
    const std::shared_ptr<Menu> menu = menuOf(handle);
    Place result;
    if (!menu)
        SetLastError(ERROR_INVALID_HANDLE);
    else if (!(flags & MF_BYPOSITION))
        result = findCommand(handle, item, 0);
    else if (item < menu->items.size())
        result = {menu, item};
    // An unknown handle has set its own error above; this one is for a menu that lacks the item.
    if (menu && !result)
        SetLastError(ERROR_MENU_ITEM_NOT_FOUND);
    return result;
}

// Levels that hang below the menu; above the limit when it holds the other one.
int depthOf(HMENU handle, HMENU unwanted, int depth = 0)
{
    const std::shared_ptr<Menu> menu = menuOf(handle);
    if (!menu || depth > deepest)
        return depth;
    // Meeting the unwanted menu counts as too deep, so makeItem refuses with one test both a
    // pop-up that holds the menu named and one with too many levels.
    if (handle == unwanted)
        return deepest + 1;
    int result = depth;
    for (const MenuItem& item : menu->items)
        if (item.isPopup())
            result = std::max(result, depthOf(item.popup, unwanted, depth + 1));
    return result;
}

std::optional<MenuItem> makeItem(HMENU into, uint32_t flags, uintptr_t number, const char* text)
{
    MenuItem item{flags & kept, 0, 0, text && !(flags & MF_SEPARATOR) ? text : ""};
    if (!item.isPopup()) {
        item.number = uint16_t(number);
        return item;
    }
    // With MF_POPUP the number is the handle of the pop-up, which must exist already.
    item.popup = HMENU(number);
    if (!menuOf(item.popup) || depthOf(item.popup, into) > deepest) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return std::nullopt;
    }
    return item;
}

void destroy(HMENU handle, int depth)
{
    // The menu leaves the table before its pop-ups are visited, so one that hangs here twice is
    // not found the second time. The pointer keeps the items alive for the loop.
    const std::shared_ptr<Menu> menu = menus().remove(handle);
    if (!menu || depth > deepest)
        return;
    for (const MenuItem& item : menu->items)
        if (item.isPopup())
            destroy(item.popup, depth + 1);
}

// The letter behind a single "&"; 0: none.
char markedLetter(const std::string& label)
{
    // A "&" at the very end marks nothing. The inner ++i steps over the second of a pair: in
    // "A&&B&C" the pair is skipped and C is the letter.
    for (size_t i = 0; i + 1 < label.size(); i++)
        if (label[i] == '&' && label[++i] != '&')
            return AltLetter(label[i]);
    return 0;
}

uint32_t setState(HMENU menu, uint32_t item, uint32_t flags, uint32_t which)
{
    const Place place = find(menu, item, flags);
    if (!place)
        return missing;
    uint32_t& now = place.item().flags;
    const uint32_t before = now & which;
    // Only the bits in which change: unchecking a grey item leaves it grey. The caller gets the
    // earlier bits, or missing when there is no such item.
    now = (now & ~which) | (flags & which);
    return before;
}

}

std::shared_ptr<Menu> menuOf(HMENU menu) { return menus().get(menu); }

// Looks for marked letters first; only if none fits do the first letters of items without a mark
// count. The position is the first match at or after from, and isOnly turns false when the same
// pass finds another, so that the caller can select without choosing.
Found findByLetter(const Menu& menu, char letter, int from)
{
    letter = AltLetter(letter);
    const int count = int(menu.items.size());
    for (const bool marked : {true, false}) {
        Found found;
        for (int i = 0; i < count; i++) {
            // Wraps round: with 5 items and from 3 the order is 3, 4, 0, 1, 2. An empty menu never
            // gets here, so count is not 0.
            const int position = (std::max(from, 0) + i) % count;
            const MenuItem& item = menu.items[size_t(position)];
            const char mark = markedLetter(item.label());
            const bool matches =
                marked ? mark == letter : !mark && !item.text.empty() && AltLetter(item.text[0]) == letter;
            if (!matches || item.isSeparator())
                continue;
            if (found.position >= 0)
                found.isOnly = false;
            else
                found.position = position;
        }
        if (found.position >= 0)
            return found;
    }
    return {};
}

HMENU CreateMenu() { return menus().add(std::make_shared<Menu>()); }

HMENU CreatePopupMenu() { return CreateMenu(); }

bool DestroyMenu(HMENU menu)
{
    if (!IsMenu(menu)) {
        SetLastError(ERROR_INVALID_HANDLE);
        return false;
    }
    destroy(menu, 0);
    return true;
}

bool IsMenu(HMENU menu) { return menuOf(menu) != nullptr; }

bool AppendMenu(HMENU menu, uint32_t flags, uintptr_t number, const char* text)
{
    // As a position, missing lies beyond the last item, and InsertMenu cuts it down to the end.
    return InsertMenu(menu, missing, flags | MF_BYPOSITION, number, text);
}

bool InsertMenu(HMENU menu, uint32_t item, uint32_t flags, uintptr_t number, const char* text)
{
    Place before{menuOf(menu), 0};
    if (!before) {
        SetLastError(ERROR_INVALID_HANDLE);
        return false;
    }
    // Made before the menu is touched, so a refused pop-up leaves everything as it was.
    const std::optional<MenuItem> made = makeItem(menu, flags, number, text);
    if (!made)
        return false;
    if (!(flags & MF_BYPOSITION)) {
        before = find(menu, item, flags);
        if (!before)
            return false;
    } else {
        before.index = std::min(size_t(item), before.menu->items.size());
    }
    before.menu->items.insert(before.menu->items.begin() + ptrdiff_t(before.index), *made);
    return true;
}

bool ModifyMenu(HMENU menu, uint32_t item, uint32_t flags, uintptr_t number, const char* text)
{
    const Place place = find(menu, item, flags);
    if (!place)
        return false;
    std::optional<MenuItem> made = makeItem(menu, flags, number, text);
    if (!made)
        return false;
    // The old states are added to the new ones: this call can grey or check an item, but taking
    // that away is for EnableMenuItem and CheckMenuItem.
    made->flags |= place.item().flags & states;
    const HMENU before = std::exchange(place.item(), *made).popup;
    // The replaced pop-up goes, unless the new item has the same one and would be left with a dead
    // handle.
    if (before && before != made->popup)
        destroy(before, 0);
    return true;
}

// Takes out the item alone; its pop-up lives on and can be hung elsewhere. DeleteMenu destroys it
// as well.
bool RemoveMenu(HMENU menu, uint32_t item, uint32_t flags)
{
    const Place place = find(menu, item, flags);
    if (place)
        place.menu->items.erase(place.menu->items.begin() + ptrdiff_t(place.index));
    return bool(place);
}

bool DeleteMenu(HMENU menu, uint32_t item, uint32_t flags)
{
    const Place place = find(menu, item, flags);
    // Read before the item is erased, as afterwards the same index means the next item or none.
    const HMENU popup = place ? place.item().popup : 0;
    if (!RemoveMenu(menu, item, flags))
        return false;
    if (popup)
        destroy(popup, 0);
    return true;
}

uint32_t CheckMenuItem(HMENU menu, uint32_t item, uint32_t flags) { return setState(menu, item, flags, MF_CHECKED); }

int EnableMenuItem(HMENU menu, uint32_t item, uint32_t flags)
{
    return int(setState(menu, item, flags, MF_GRAYED | MF_DISABLED));
}

uint32_t GetMenuState(HMENU menu, uint32_t item, uint32_t flags)
{
    const Place place = find(menu, item, flags);
    if (!place)
        return missing;
    const MenuItem& found = place.item();
    // A pop-up has its flags in the low byte and its item count in the next: grey with 3 items
    // gives 0x0311. If the pop-up is gone, the count of -1 becomes 0xFF.
    return found.isPopup() ? (found.flags & 0xFF) | uint32_t(uint8_t(GetMenuItemCount(found.popup))) << 8 : found.flags;
}

std::string GetMenuString(HMENU menu, uint32_t item, uint32_t flags)
{
    const Place place = find(menu, item, flags);
    return place ? place.item().text : "";
}

int GetMenuString(HMENU menu, uint32_t item, char* buffer, int size, uint32_t flags)
{
    const std::string text = GetMenuString(menu, item, flags);
    // Without a buffer the answer is the length of the text; with a size of 0 or less nothing is
    // written.
    return !buffer ? int(text.size()) : size > 0 ? CopyText(buffer, size_t(size), text) : 0;
}

int GetMenuItemCount(HMENU handle)
{
    const std::shared_ptr<Menu> menu = menuOf(handle);
    return menu ? int(menu->items.size()) : -1;
}

uint32_t GetMenuItemID(HMENU menu, int position)
{
    // A negative position turns into a huge unsigned one, which find refuses like any other past
    // the end.
    const Place place = find(menu, uint32_t(position), MF_BYPOSITION);
    return place && !place.item().isPopup() ? place.item().number : missing;
}

HMENU GetSubMenu(HMENU menu, int position)
{
    const Place place = find(menu, uint32_t(position), MF_BYPOSITION);
    return place ? place.item().popup : 0;
}

bool SetMenu(HWND window, HMENU menu)
{
    // A child window is refused because the menu is stored under GWL_ID, where a child has its own
    // number. Menu 0 is allowed and takes the menu off.
    if (!IsWindow(window) || GetWindowLong(window, GWL_STYLE) & WS_CHILD || (menu && !IsMenu(menu))) {
        SetLastError(IsWindow(window) ? ERROR_INVALID_PARAMETER : ERROR_INVALID_WINDOW_HANDLE);
        return false;
    }
    SetWindowLong(window, GWL_ID, menu);
    return DrawMenuBar(window);
}

HMENU GetMenu(HWND window)
{
    if (!IsWindow(window) || GetWindowLong(window, GWL_STYLE) & WS_CHILD)
        return 0;
    const auto menu = HMENU(GetWindowLong(window, GWL_ID));
    // The window keeps the handle of a destroyed menu, which therefore reads as none.
    return IsMenu(menu) ? menu : 0;
}

bool DrawMenuBar(HWND window)
{
    // The line may need another height now.
    return SetWindowPos(window, 0, 0, 0, 0, 0,
                        SWP_NOMOVE | SWP_NOSIZE | SWP_NOZORDER | SWP_NOACTIVATE | SWP_FRAMECHANGED);
}

}
