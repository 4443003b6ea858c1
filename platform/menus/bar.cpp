// The menu line of a frame.

#include "platform/inner/bar.h"

#include "platform/inner/look.h"
#include "platform/inner/menu.h"

namespace platform {

std::vector<BarMenu> menusInBar(const Window& w)
{
    const std::shared_ptr<Menu> menu = menuOf(GetMenu(w.id));
    const RECT bar = barPlace(w);
    std::vector<BarMenu> menus;
    if (!menu || IsRectEmpty(&bar))
        return menus;
    const MenuLayout layout = layOutBar(*menu, bar.right - bar.left);
    for (size_t i = 0; i < menu->items.size(); i++) {
        menus.push_back({layout.items[i], menu->items[i].text});
        OffsetRect(&menus.back().place, bar.left, bar.top);
    }
    return menus;
}

int BarHeight(HMENU handle, int width)
{
    const std::shared_ptr<Menu> menu = menuOf(handle);
    return menu ? layOutBar(*menu, width).size.cy : 0;
}

void DrawBar(HWND frame, HDC context, RECT place)
{
    const DesktopColours colours(true);
    if (const std::shared_ptr<Menu> menu = menuOf(GetMenu(frame)))
        drawBarItems(context, *menu, place, selectedInBar(frame), *ownWindow(frame));
}

void drawBarNow(HWND frame)
{
    Window* const w = ownWindow(frame);
    const RECT place = w && w->has(WS_VISIBLE) ? barPlace(*w) : RECT{};
    if (IsRectEmpty(&place))
        return;
    const HDC context = makeContext(*w, false, nullptr);
    DrawBar(frame, context, place);
    ReleaseDC(frame, context);
}

}
