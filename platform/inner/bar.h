// The menu line of a frame: made by the menus, drawn and worked by the windows.
#pragma once

#include "platform/types.h"

namespace platform {

#pragma GCC visibility push(default)

int BarHeight(HMENU menu, int width);
void DrawBar(HWND frame, HDC context, RECT place);
bool BarPress(HWND frame, POINT screen);
bool BarKey(HWND frame, uint32_t key);

#pragma GCC visibility pop

}
