// The menu line of a frame.

#include "platform/inner/bar.h"

#include "platform/inner/menu.h"
#include "platform/inner/tree.h"

namespace platform {

int BarHeight(HMENU handle, int width)
{
    const std::shared_ptr<Menu> menu = menuOf(handle);
    return menu ? layOutBar(*menu, width).size.cy : 0;
}

void DrawBar(HWND frame, HDC context, RECT place)
{
    if (const std::shared_ptr<Menu> menu = menuOf(GetMenu(frame)))
        drawBarItems(context, *menu, place, selectedInBar(frame));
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
