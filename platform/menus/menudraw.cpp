// The look of menus: where their items lie, and how they are drawn.

#include "platform/inner/menu.h"

#include "platform/inner/control.h"
#include "platform/inner/filenames.h"
#include "platform/inner/look.h"
#include "platform/inner/wide.h"

#include <QApplication>

namespace platform {
namespace {

// Lays out and draws menu bars and pop-ups with the Qt style. sizeOf measures an item and keeps
// the result in it; the two layouts place these sizes as rectangles, one for each item and in the
// same order. Drawing passes each item's option, state and rectangle to the style. The bar is laid
// out anew whenever it is drawn, while a pop-up is drawn from a layout made earlier, which has
// also left the width of the key column in its items.
constexpr int edge = 3, columnGap = 5;  // of a pop-up

const QFontMetrics& metrics()
{
    // Built at the first call and not at program start, since Qt fonts need the application
    // object.
    static const QFontMetrics all(desktopQtFont());
    return all;
}

QStyleOptionMenuItem optionOf(const MenuItem& item)
{
    QStyleOptionMenuItem option;
    option.menuItemType = item.isSeparator() ? QStyleOptionMenuItem::Separator
        : item.isPopup()                     ? QStyleOptionMenuItem::SubMenu
                                             : QStyleOptionMenuItem::Normal;
    option.checked = item.flags & MF_CHECKED;
    option.checkType = option.checked ? QStyleOptionMenuItem::NonExclusive : QStyleOptionMenuItem::NotCheckable;
    option.text = WithTrueNames(item.text);
    option.font = desktopQtFont();
    option.fontMetrics = metrics();
    // Set by layOutPopup, so a pop-up must be laid out before its items are drawn.
    option.reservedShortcutWidth = item.keyColumn;
    // Grey letters are engraved in this colour, which is seen on dark ground only.
    option.palette.setColor(QPalette::Light, option.palette.color(QPalette::Base));
    return option;
}

// Measured once: a changed text makes a new item.
SIZE sizeOf(const MenuItem& item, QStyle::ContentsType kind)
{
    // A width of 0 means not measured yet. The size is stored even though the item is const.
    if (item.size.cx == 0) {
        const QStyleOptionMenuItem option = optionOf(item);
        const QString label = WithTrueNames(item.label());
        // Only the label counts here, without the "&" of its marked letter; layOutPopup adds the
        // room for the keys.
        const QSize inside = option.fontMetrics.size(Qt::TextSingleLine | Qt::TextShowMnemonic, label);
        const QSize whole = QApplication::style()->sizeFromContents(kind, &option, inside);
        item.size = {whole.width(), whole.height()};
    }
    return item.size;
}

QStyle::State stateOf(const MenuItem& item, bool selected)
{
    return (item.isEnabled() ? QStyle::State_Enabled : QStyle::State_None)
        | (selected ? QStyle::State_Selected | QStyle::State_Sunken : QStyle::State_None);
}

}

MenuLayout layOutBar(const Menu& menu, int width)
{
    MenuLayout result;
    int x = 0, y = 0, line = 0;
    for (const MenuItem& item : menu.items) {
        const SIZE size = sizeOf(item, QStyle::CT_MenuBarItem);
        // With a width of 100 and three items of 40 by 20, the third would reach 120, so it starts
        // the next line at y 20 and the bar becomes 40 high. The test of x keeps an item wider
        // than the bar from leaving an empty line above it.
        if (x > 0 && (x + size.cx > width || item.flags & (MF_MENUBREAK | MF_MENUBARBREAK))) {
            x = 0;
            y += line;
        }
        line = size.cy;
        result.items.push_back({x, y, x + size.cx, y + line});
        x += size.cx;
    }
    result.size = {width, y + line};
    return result;
}

MenuLayout layOutPopup(const Menu& menu, int mostHeight)
{
    MenuLayout result;
    int x = edge, lowest = edge;
    for (size_t i = 0; i < menu.items.size();) {
        // One column: down to a break or the end of the screen.
        size_t end = i;
        int y = edge, width = 0, key = 0;
        for (; end < menu.items.size(); end++) {
            const MenuItem& item = menu.items[end];
            const SIZE size = sizeOf(item, QStyle::CT_MenuItem);
            // Each column takes at least one item, however high, or the outer loop would never
            // end. With a limit of 100 and items 20 high, four reach y 83; the fifth would need
            // 106 with the edge and starts a new column.
            if (end > i && (item.flags & (MF_MENUBREAK | MF_MENUBARBREAK) || y + size.cy + edge > mostHeight))
                break;
            // The right side is filled in below, when the widest item of the column is known.
            result.items.push_back({x, y, x, y + size.cy});
            y += size.cy;
            width = std::max(width, int(size.cx));
            key = std::max(key, metrics().horizontalAdvance(QString::fromStdU16String(Wide(item.keyText()))));
        }
        for (; i < end; i++) {
            // All items of a column end at the same x: from 3, with a width of 80 and keys of 30,
            // that is 113, and the next column starts at 118.
            result.items[i].right = x + width + key;
            menu.items[i].keyColumn = key;
        }
        lowest = std::max(lowest, y);
        x += width + key + (end < menu.items.size() ? columnGap : 0);
    }
    result.size = {x + edge, lowest + edge};
    return result;
}

void drawBarItems(HDC dc, const Menu& menu, RECT place, int selected, Window& frame)
{
    drawPart(dc, QStyle::CE_MenuBarEmptyArea, QStyleOptionMenuItem(), place, QStyle::State_Enabled);
    const MenuLayout layout = layOutBar(menu, place.right - place.left);
    for (size_t i = 0; i < menu.items.size(); i++) {
        RECT r = layout.items[i];
        // The layout starts at 0, 0; the bar lies somewhere in the frame.
        OffsetRect(&r, place.left, place.top);
        const MenuItem& item = menu.items[i];
        QStyleOptionMenuItem option = optionOf(item);
        if (isLit(frame, HTMENU, int(i)) && item.isEnabled())
            option.palette.setColor(QPalette::Window, option.palette.color(QPalette::Midlight));
        drawPart(dc, QStyle::CE_MenuBarItem, std::move(option), r, stateOf(item, int(i) == selected));
    }
    // Drawn last, as it covers the lowest pixel row of the bar.
    fill(dc, {place.left, place.bottom - 1, place.right, place.bottom}, COLOR_3DLIGHT);
}

void drawPopup(HDC dc, const Menu& menu, const MenuLayout& layout, int selected)
{
    const RECT all = {0, 0, layout.size.cx, layout.size.cy};
    drawPart(dc, QStyle::PE_PanelMenu, QStyleOptionMenuItem(), all, QStyle::State_Enabled);
    FrameRect(dc, &all, GetSysColorBrush(COLOR_BTNSHADOW));
    // The menu may have gained or lost items since the layout was made, so the shorter list sets
    // the end.
    for (size_t i = 0; i < std::min(menu.items.size(), layout.items.size()); i++) {
        const RECT& r = layout.items[i];
        const MenuItem& item = menu.items[i];
        const int middle = (r.top + r.bottom) / 2;
        // The line takes the middle pixel of the five in columnGap. MF_MENUBREAK starts a column
        // without a line.
        if (i > 0 && item.flags & MF_MENUBARBREAK)
            fill(dc, {r.left - 3, edge, r.left - 2, all.bottom - edge}, COLOR_3DLIGHT);
        if (int(i) == selected && !item.isEnabled())  // the arrow keys stop there, too
            FrameRect(dc, &r, GetSysColorBrush(COLOR_BTNSHADOW));
        if (item.isSeparator())
            fill(dc, {r.left + edge, middle, r.right - edge, middle + 1}, COLOR_3DLIGHT);
        else
            drawPart(dc, QStyle::CE_MenuItem, optionOf(item), r, stateOf(item, int(i) == selected));
    }
}

}
