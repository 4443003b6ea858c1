// The menu line of a frame.

#include "platform/inner/bar.h"

#include "platform/inner/look.h"
#include "platform/inner/menu.h"

#include <algorithm>

namespace platform {

// Measures, hits and draws a frame's menu line. The layout is made anew from the menu for each
// question, and the highlight comes from the menu loop that is running on the frame. An empty
// barPlace() means that there is no line to hit or draw.
int BarHeight(HMENU handle, int width)
{
    const std::shared_ptr<Menu> menu = menuOf(handle);
    return menu ? layOutBar(*menu, width).size.cy : 0;
}

int MenuInBarAt(HWND frame, POINT screen)
{
    const Window* const w = ownWindow(frame);
    const std::shared_ptr<Menu> menu = w ? menuOf(GetMenu(frame)) : nullptr;
    const RECT bar = menu ? barPlace(*w) : RECT{};
    if (IsRectEmpty(&bar))
        return -1;
    // The layout starts at 0, 0, so the frame's corner, its shift and the line's place are taken
    // off.
    const POINT at{screen.x - w->rect.left - w->shift.x - bar.left, screen.y - w->rect.top - w->shift.y - bar.top};
    const MenuLayout layout = layOutBar(*menu, bar.right - bar.left);
    const auto there = std::ranges::find_if(layout.items, [&](const RECT& item) { return PtInRect(&item, at); });
    return there == layout.items.end() ? -1 : int(there - layout.items.begin());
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
    // A hidden frame gets the empty rectangle too, and nothing is drawn.
    const RECT place = w && w->has(WS_VISIBLE) ? barPlace(*w) : RECT{};
    if (IsRectEmpty(&place))
        return;
    const HDC context = makeContext(*w, false, nullptr);
    DrawBar(frame, context, place);
    ReleaseDC(frame, context);
}

}
