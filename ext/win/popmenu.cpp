// A menu out of a text. Its items are lines, or when it has only one line, what commas part:
//
//     (empty)    a separator
//     {Recent    a submenu, up to the item "}"
//     |Name      in a new column, behind a line; "\Name" without one
//     (Name      grayed
//     *Name      checked
//
// Marks stand in this order; a doubled one is the character itself. An item's number is its place in the text,
// whatever the items before it are.

#include "ext/win/win.h"

#include "common/guards.h"
#include "ext/shared/lists.h"
#include "platform/draw.h"
#include "platform/endrequest.h"
#include "platform/input.h"
#include "platform/menu.h"
#include "util/scriptresults.h"

namespace {

enum Code { NoMenu = -2, NoWindow = -8, ArgumentMissing = -13, BadPoint = -14 };

constexpr const char* ownerClass = "VLKDLLPOPMENU";
constexpr size_t longestItem = 128, deepestSubmenu = 64;

std::vector<std::string_view> menuItemsOf(std::string_view text)
{
    std::vector<std::string_view> items = ext::partsOf(text, text.find('\r') == text.npos ? "," : "\r");
    for (std::string_view& item : items)
        item = item.substr(&item != items.data() && item.starts_with('\n'), longestItem);
    if (items.back().empty())
        items.pop_back();
    return items;
}

// Answers their flags.
uint32_t takeMarks(std::string_view& item)
{
    constexpr std::pair<char, uint32_t> marks[] = {
        {'|', MF_MENUBARBREAK}, {'\\', MF_MENUBREAK}, {'(', MF_GRAYED}, {'*', MF_CHECKED}};
    uint32_t flags = MF_STRING;
    for (const auto& [mark, flag] : marks) {
        if (!item.starts_with(mark) || (flag == MF_MENUBREAK && flags & MF_MENUBARBREAK))
            continue;
        item.remove_prefix(1);
        if (item.starts_with(mark))
            break;
        flags |= flag;
    }
    return flags;
}

bool fill(HMENU menu, std::string_view text)
{
    std::vector<HMENU> open{menu};
    uintptr_t number = 0;
    for (std::string_view item : menuItemsOf(text)) {
        number++;
        if (item.starts_with('}')) {
            open.pop_back();
            if (open.empty())
                break;
            continue;
        }
        const HMENU parent = open.back();
        const bool isHeader = item.starts_with('{');
        uint32_t flags = item.empty() ? MF_SEPARATOR : isHeader ? MF_POPUP : MF_STRING;
        if (isHeader && (open.size() > deepestSubmenu || !open.emplace_back(CreatePopupMenu())))
            return false;
        item.remove_prefix(isHeader);
        flags |= takeMarks(item);
        if (!AppendMenu(parent, flags, isHeader ? open.back() : number, std::string(item).c_str()))
            return false;
    }
    return true;
}

// The choice comes as a command, which must not reach the book's window.
HWND makeOwner(HWND parent)
{
    [[maybe_unused]] static const ATOM registered = [] {
        const WNDCLASS description{.style = CS_DBLCLKS, .lpfnWndProc = DefWindowProc, .lpszClassName = ownerClass};
        return RegisterClass(&description);
    }();
    return CreateWindowEx(0, ownerClass, "", WS_CHILD, 0, 0, 0, 0, parent, 0, 0, nullptr);
}

int choose(HWND parent, POINT place, std::string_view items, const RECT* keptFree)
{
    const HWND owner = makeOwner(parent);
    if (!owner)
        return NoWindow;
    const HMENU menu = CreatePopupMenu();
    const AtExit tidy([&] {
        DestroyWindow(owner);
        DestroyMenu(menu);
    });
    if (!menu || !fill(menu, items))
        return NoMenu;
    TrackPopupMenu(menu, TPM_RIGHTBUTTON, place.x, place.y, 0, owner, keptFree);
    if (MSG choice; PeekMessage(&choice, owner, WM_COMMAND, WM_COMMAND, PM_REMOVE | PM_NOYIELD))
        return LOWORD(choice.wParam);
    CountClosedPopUp();
    return 0;
}

}

int PopMenu(HWND window, const char* origin, int16_t factor, const char* position, const char* items,
            const char* keptFree)
{
    if (!IsWindow(window) || orEmpty(origin).empty() || orEmpty(position).empty() || orEmpty(items).empty())
        return ArgumentMissing;
    POINT place, corner;
    if (!PointFromString(&place, position) || !PointFromString(&corner, origin))
        return BadPoint;

    const auto onScreen = [&](POINT page) {
        const auto magnified = [&](int64_t pixels) {
            return int(std::clamp<int64_t>(factor * pixels, INT16_MIN, INT16_MAX));
        };
        POINT point{magnified(xPixelsFromUnits(page.x) - xPixelsFromUnits(corner.x)),
                    magnified(yPixelsFromUnits(page.y) - yPixelsFromUnits(corner.y))};
        ClientToScreen(window, &point);
        return point;
    };
    RECT area;
    const bool hasArea = RectFromString(&area, keptFree);
    const POINT from = onScreen({area.left, area.top}), to = onScreen({area.right, area.bottom});
    area = {from.x, from.y, to.x, to.y};
    return choose(window, onScreen(place), items, hasArea ? &area : nullptr);
}
