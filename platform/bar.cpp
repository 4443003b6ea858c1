// The menu line of a frame.

#include "platform/inner/bar.h"

namespace platform {

int BarHeight(HMENU, int)
{
    return 0;
}

void DrawBar(HWND, HDC, RECT) {}

bool BarPress(HWND, POINT)
{
    return false;
}

bool BarKey(HWND, uint32_t)
{
    return false;
}

}
