// The items and pop-ups of a bar: their names, their records, and how they are found.

#include "runtime/viewers/menubar.h"

#include "platform/letters.h"
#include "platform/menu.h"
#include "platform/text.h"
#include "runtime/viewers/inner/menus.h"
#include "util/names.h"

namespace runtime {
namespace {

// Walks the menu tree of Windows and ties its entries to the bar's records, which hold an item
// under its id and a pop-up under its handle. The finders hand a test to findPlace and get back a
// MenuPlace, a menu handle with a position. A place asks Windows anew at each call, so it means
// another entry once one before it is inserted or deleted. Adding here makes only the record,
// while deleting removes record and entry together.
constexpr size_t mostPopups = 64, longestName = 260;

enum class Depth { ThisMenu, AllBelow };

template<class Test> std::optional<MenuPlace> findPlace(HMENU menu, Depth depth, const Test& isWanted)
{
    // The comparison must stay signed: GetMenuItemCount gives -1 for a handle that is no menu, and
    // the loop then ends at once. A pop-up is tested before what lies below it, so the first match
    // in reading order wins.
    for (MenuPlace place{menu}; int(place.position) < GetMenuItemCount(menu); place.position++) {
        if (isWanted(place))
            return place;
        if (const auto below =
                depth == Depth::AllBelow && place.popup() ? findPlace(place.popup(), depth, isWanted) : std::nullopt)
            return below;
    }
    return {};
}

bool isItem(MenuPlace place) { return !place.popup() && !(place.flags() & MF_SEPARATOR); }
bool isPopup(MenuPlace place) { return place.popup() != 0; }

bool isSameName(std::string_view text, std::string_view name) { return lstrcmpi(MakeMenuItemName(text), name) == 0; }

bool hasCommand(MENUBAR& bar, MenuPlace place, std::string_view name)
{
    const MENUITEMREC* const record = findMenuItemRecord(bar, place);
    return record && isSameName(record->name, name);
}

std::optional<MenuPlace> findNamed(MENUBAR& bar, HMENU menu, Depth depth, bool isOfKind(MenuPlace),
                                   std::string_view text)
{
    // A text without a letter, such as "12", leaves an empty name, which would match every caption
    // that is cleaned to nothing as well.
    const std::string name = MakeMenuItemName(text);
    if (name.empty())
        return {};
    // Names in records go first, over the whole depth: an item far down whose record has the name
    // beats an earlier one that only shows it as its caption.
    if (const auto found = findPlace(menu, depth, [&](MenuPlace p) { return isOfKind(p) && hasCommand(bar, p, name); }))
        return found;
    return findPlace(menu, depth, [&](MenuPlace p) { return isOfKind(p) && isSameName(p.caption(), name); });
}

MENUITEMREC makeRecord(SymSelector names, std::string name, std::string help)
{
    // The lookup has to come before the name is moved away. A name that the table does not know
    // gets 0.
    const uint32_t number = SymLookupNumber(names, name.c_str());
    return {std::move(name), std::move(help), number & SYM_FOUND ? LOWORD(number) : uint16_t{0}};
}

void forget(MENUBAR& bar, MenuPlace place)
{
    if (const HMENU popup = place.popup()) {
        for (MenuPlace inner{popup}; int(inner.position) < GetMenuItemCount(popup); inner.position++)
            forget(bar, inner);
        bar.popups.erase(popup);
    } else {
        bar.items.erase(place.id());
        std::erase_if(bar.keys, [&](const auto& key) { return key.second == place.id(); });
    }
}

}

uint16_t MenuPlace::id() const { return uint16_t(GetMenuItemID(menu, int(position))); }

HMENU MenuPlace::popup() const { return GetSubMenu(menu, int(position)); }

uint32_t MenuPlace::flags() const
{
    const uint32_t state = GetMenuState(menu, position, MF_BYPOSITION);
    // For a pop-up, GetMenuState puts the number of entries into the high byte. With 8 entries
    // that would be 0x0800, which reads as MF_SEPARATOR.
    return popup() ? LOBYTE(state) : state;
}

std::string MenuPlace::caption() const { return GetMenuString(menu, position, MF_BYPOSITION); }

bool MenuPlace::setCaption(const std::string& text) const
{
    // ModifyMenu sets the whole entry anew, so the flags and the id go in again with the text;
    // else a gray or checked item would lose its state.
    return ModifyMenu(menu, position, MF_BYPOSITION | flags(), popup() ? popup() : id(), text.c_str());
}

// Keeps letters and underscores, and digits and apostrophes after the first of these; a tab ends
// the name. "&Open...\tCtrl+O" becomes "Open", and "2nd Page" becomes "ndPage". Double-byte
// characters are taken whole, so the name can pass the limit by one byte.
std::string MakeMenuItemName(std::string_view caption)
{
    std::string name;
    for (size_t at = 0; at < caption.size() && name.size() < longestName; at++) {
        const char character = caption[at];
        const uint8_t kind = CharacterOf(character).flags;
        if (IsDBCSLeadByte(uint8_t(character)))
            name += caption.substr(at++, 2);
        else if (kind & CharacterInfo::Letter || character == '_')
            name += character;
        else if (name.empty())
            continue;
        else if (kind & CharacterInfo::Decimal || character == '\'')
            name += character;
        else if (character == '\t')
            break;
    }
    return name;
}

uint16_t addMenuItem(MENUBAR& bar, std::string name, std::string help)
{
    // Round and round, so that the number of an item that has gone is not soon used again.
    for (int tried = firstMenuItemId; tried <= lastMenuItemId; tried++) {
        const uint16_t id = bar.lastItemId == lastMenuItemId ? firstMenuItemId : uint16_t(bar.lastItemId + 1);
        bar.lastItemId = id;
        if (id != exitInPlaceId && !bar.items.contains(id)) {
            bar.items[id] = makeRecord(SYM_MESSAGES, std::move(name), std::move(help));
            return id;
        }
    }
    // Every number is taken. No record was made, and 0 tells the caller so.
    return 0;
}

bool AddPopupEntry(MENUBAR& bar, HMENU popup, std::string name, std::string help)
{
    if (bar.popups.size() >= mostPopups)
        return false;
    bar.popups[popup] = makeRecord(SYM_MENUS, std::move(name), std::move(help));
    return true;
}

void deleteMenuEntry(MENUBAR& bar, MenuPlace place)
{
    // The records go first, since the ids inside a pop-up are read from its menu, which DeleteMenu
    // destroys.
    forget(bar, place);
    DeleteMenu(place.menu, place.position, MF_BYPOSITION);
}

// Null for an entry without a record. The pointer leads into the bar's own table and is good only
// until that record is erased.
MENUITEMREC* findMenuItemRecord(MENUBAR& bar, MenuPlace place)
{
    const auto recordIn = [](auto& records, auto key) {
        const auto found = records.find(key);
        return found == records.end() ? nullptr : &found->second;
    };
    return place.popup() ? recordIn(bar.popups, place.popup()) : recordIn(bar.items, place.id());
}

bool hasHelpMenu(const MENUBAR& bar)
{
    return std::ranges::any_of(bar.popups, [](const auto& popup) { return isSameName(popup.second.name, "help"); });
}

std::optional<MenuPlace> findMenuItem(MENUBAR& bar, HMENU menu, std::string_view name)
{
    return findNamed(bar, menu, Depth::AllBelow, isItem, name);
}

std::optional<MenuPlace> findPopup(MENUBAR& bar, HMENU menu, std::string_view name)
{
    return findNamed(bar, menu, Depth::ThisMenu, isPopup, name);
}

std::optional<MenuPlace> findMenuItemOfCommand(MENUBAR& bar, ScriptMessage command)
{
    return findPlace(bar.menu, Depth::AllBelow, [&](MenuPlace place) {
        const MENUITEMREC* const record = isItem(place) ? findMenuItemRecord(bar, place) : nullptr;
        return record && record->symbol == uint16_t(command);
    });
}

std::optional<MenuPlace> findMenuItemById(HMENU menu, uint16_t id)
{
    return findPlace(menu, Depth::AllBelow, [&](MenuPlace place) { return isItem(place) && place.id() == id; });
}

std::optional<MenuPlace> findPlaceOfPopup(HMENU menu, HMENU popup)
{
    return findPlace(menu, Depth::AllBelow, [&](MenuPlace place) { return place.popup() == popup; });
}

}
