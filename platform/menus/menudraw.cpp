// The look of menus: where their items lie, and how they are drawn.

#include "platform/inner/menu.h"

#include "platform/inner/control.h"

#include "common/guards.h"

namespace platform {
namespace {

constexpr int barLine = 20, barMargin = 7;
constexpr int edge = 3;  // around a pop-up
constexpr int checkRoom = 19, arrowRoom = 17, keyGap = 14, columnGap = 5;
constexpr int rowMargin = 3, separatorHeight = 9;

HFONT menuFont() { return GetStockObject(DEFAULT_GUI_FONT); }

// What an item needs is measured once: a changed text makes a new item.
void measure(const Menu& menu)
{
    const auto isNew = [](const MenuItem& item) { return item.labelWidth < 0; };
    if (std::none_of(menu.items.begin(), menu.items.end(), isNew))
        return;
    const HDC dc = GetDC(0);
    const HFONT before = SelectObject(dc, menuFont());
    for (const MenuItem& item : menu.items) {
        item.labelWidth = textSize(dc, item.label(), DT_SINGLELINE).cx;
        item.keyWidth = item.keyText().empty() ? 0 : textSize(dc, item.keyText(), DT_SINGLELINE | DT_NOPREFIX).cx;
    }
    SelectObject(dc, before);
    ReleaseDC(0, dc);
}

int letterHeight()
{
    static const int height = [] {
        const HDC dc = GetDC(0);
        const HFONT before = SelectObject(dc, menuFont());
        TEXTMETRIC metrics;
        GetTextMetrics(dc, &metrics);
        SelectObject(dc, before);
        ReleaseDC(0, dc);
        return int(metrics.tmHeight);
    }();
    return height;
}

int inkOf(bool enabled, bool selected)
{
    // The usual grey is as dark as the ground of a selected item.
    if (selected)
        return enabled ? COLOR_HIGHLIGHTTEXT : COLOR_BTNSHADOW;
    return enabled ? COLOR_MENUTEXT : COLOR_GRAYTEXT;
}

void drawText(HDC dc, RECT r, const std::string& text, uint32_t format, bool enabled, bool selected)
{
    // Only on the plain ground grey letters are engraved.
    SetTextColor(dc, GetSysColor(inkOf(enabled, selected)));
    drawLabel(dc, r, text, format | DT_SINGLELINE | DT_VCENTER, enabled || selected);
}

void drawCheck(HDC dc, int x, int y, int colour)
{
    constexpr int rows[] = {2, 3, 4, 3, 2, 1, 0};
    for (int i = 0; i < int(std::size(rows)); i++)
        fill(dc, {x + i, y + rows[i], x + i + 1, y + rows[i] + 3}, colour);
}

void drawRightArrow(HDC dc, int x, int y, int colour)
{
    for (int i = 0; i < 4; i++)
        fill(dc, {x + i, y + i, x + i + 1, y + 7 - i}, colour);
}

void drawRow(HDC dc, const MenuItem& item, RECT r, bool selected)
{
    const int middle = (r.top + r.bottom) / 2;
    if (item.isSeparator()) {
        fill(dc, {r.left + 1, middle - 1, r.right - 1, middle}, COLOR_BTNSHADOW);
        fill(dc, {r.left + 1, middle, r.right - 1, middle + 1}, COLOR_BTNHIGHLIGHT);
        return;
    }
    if (selected)
        fill(dc, r, COLOR_HIGHLIGHT);
    const bool enabled = item.isEnabled();
    const int colour = inkOf(enabled, selected);
    if (item.flags & MF_CHECKED)
        drawCheck(dc, r.left + 6, middle - 4, colour);
    if (item.isPopup())
        drawRightArrow(dc, r.right - 10, middle - 4, colour);
    drawText(dc, {r.left + checkRoom, r.top, r.right, r.bottom}, item.label(), 0, enabled, selected);
    if (item.keyWidth)
        drawText(dc, {r.right - arrowRoom - item.keyColumn, r.top, r.right, r.bottom}, item.keyText(), DT_NOPREFIX,
                 enabled, selected);
}

}

MenuLayout layOutBar(const Menu& menu, int width)
{
    measure(menu);
    MenuLayout result;
    int x = 0, y = 0;
    for (const MenuItem& item : menu.items) {
        const int wide = item.labelWidth + 2 * barMargin;
        if (x > 0 && (x + wide > width || item.flags & (MF_MENUBREAK | MF_MENUBARBREAK))) {
            x = 0;
            y += barLine;
        }
        result.items.push_back({x, y, x + wide, y + barLine - 1});
        x += wide;
    }
    result.size = {width, menu.items.empty() ? 0 : y + barLine};
    return result;
}

MenuLayout layOutPopup(const Menu& menu, int mostHeight)
{
    measure(menu);
    const int row = letterHeight() + 2 * rowMargin;
    MenuLayout result;
    int x = edge, lowest = edge;
    for (size_t i = 0; i < menu.items.size();) {
        // One column: down to a break or the end of the screen.
        size_t end = i;
        int y = edge, label = 0, key = 0;
        for (; end < menu.items.size(); end++) {
            const MenuItem& item = menu.items[end];
            const int height = item.isSeparator() ? separatorHeight : row;
            if (end > i && (item.flags & (MF_MENUBREAK | MF_MENUBARBREAK) || y + height + edge > mostHeight))
                break;
            result.items.push_back({x, y, x, y + height});
            y += height;
            label = std::max(label, item.labelWidth);
            key = std::max(key, item.keyWidth);
        }
        const int width = checkRoom + label + (key ? keyGap + key : 0) + arrowRoom;
        for (; i < end; i++) {
            result.items[i].right = x + width;
            menu.items[i].keyColumn = key;
        }
        lowest = std::max(lowest, y);
        x += width + (end < menu.items.size() ? columnGap : 0);
    }
    result.size = {x + edge, lowest + edge};
    return result;
}

void drawBarItems(HDC dc, const Menu& menu, RECT place, int selected)
{
    const HFONT before = SelectObject(dc, menuFont());
    fill(dc, place, COLOR_MENU);
    const MenuLayout layout = layOutBar(menu, place.right - place.left);
    for (size_t i = 0; i < menu.items.size(); i++) {
        RECT r = layout.items[i];
        OffsetRect(&r, place.left, place.top);
        const bool isSelected = int(i) == selected;
        if (isSelected)
            fill(dc, r, COLOR_HIGHLIGHT);
        r.left += barMargin;
        drawText(dc, r, menu.items[i].label(), 0, menu.items[i].isEnabled(), isSelected);
    }
    SelectObject(dc, before);
}

void drawPopup(HDC dc, const Menu& menu, const MenuLayout& layout, int selected)
{
    const HFONT before = SelectObject(dc, menuFont());
    const RECT inner =
        drawEdge(dc, drawEdge(dc, {0, 0, layout.size.cx, layout.size.cy}, COLOR_3DLIGHT, COLOR_3DDKSHADOW),
                 COLOR_BTNHIGHLIGHT, COLOR_BTNSHADOW);
    fill(dc, inner, COLOR_MENU);
    for (size_t i = 0; i < std::min(menu.items.size(), layout.items.size()); i++) {
        const RECT& r = layout.items[i];
        if (i > 0 && menu.items[i].flags & MF_MENUBARBREAK) {
            fill(dc, {r.left - 3, inner.top + 1, r.left - 2, inner.bottom - 1}, COLOR_BTNSHADOW);
            fill(dc, {r.left - 2, inner.top + 1, r.left - 1, inner.bottom - 1}, COLOR_BTNHIGHLIGHT);
        }
        drawRow(dc, menu.items[i], r, int(i) == selected);
    }
    SelectObject(dc, before);
}

}
