// Scroll bars, for the files of the window area.
#pragma once

#include "platform/inner/tree.h"
#include "platform/wheel.h"

namespace platform {

// The bar: SB_HORZ, SB_VERT or SB_CTL, the window itself. From the context's origin on.
void drawScrollBar(HDC dc, Window& w, int bar);
// Follows the mouse from a press until its release.
void trackScrollBar(Window& w, int bar, POINT screen);
// Of the mouse wheel, over this window: SB_VERT or SB_HORZ.
void turnWheel(Window& w, int distance, int bar);
// Of a bar of the styles, from the window's corner on.
RECT scrollPlace(const Window& w, int bar);
void registerScrollBar();

}
