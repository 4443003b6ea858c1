// Borders, caption, menu line and scroll bars around a client area.

#include "platform/inner/tree.h"

#include "platform/inner/bar.h"

namespace platform {

namespace {

// Cuts a window's outer rectangle down to its client area, taking off borders, caption, menu bar
// and scroll bars in turn.
constexpr int captionHeight = 18, barSize = 17;

int borderOf(const Window& w)
{
    return w.has(WS_THICKFRAME) ? 4 : w.style & WS_DLGFRAME ? 3 : w.has(WS_BORDER) ? 1 : 0;
}

}

void defaultClientArea(const Window& w, RECT& rect)
{
    if (w.has(WS_MINIMIZE)) {
        rect.right = rect.left;
        rect.bottom = rect.top;
        return;
    }
    const int edge = borderOf(w) + (w.exStyle & WS_EX_CLIENTEDGE ? 2 : 0);
    InflateRect(&rect, -edge, -edge);
    if (w.has(WS_CAPTION))
        rect.top += captionHeight;
    // The bar's height is asked for the width inside the borders, so this stays behind InflateRect
    // and ahead of the vertical scroll bar.
    if (!w.parent && w.number)
        rect.top += BarHeight(w.number, rect.right - rect.left);
    if (w.has(WS_VSCROLL) && rect.right - rect.left >= barSize)
        rect.right -= barSize;
    if (w.has(WS_HSCROLL) && rect.bottom - rect.top > barSize)
        rect.bottom -= barSize;
}

}
