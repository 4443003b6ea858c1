// What the windows show and start of menus: the menu line of a frame, and the
// system menu of a caption that the layer draws.
#pragma once

#include "platform/types.h"

namespace platform {

#pragma GCC visibility push(default)

// 0 without items.
int BarHeight(HMENU menu, int width);
void DrawBar(HWND frame, HDC context, RECT place);
// Which of its menus lies at that point. -1: none.
int MenuInBarAt(HWND frame, POINT screen);
// These run the menu to its end. False when there was none to run.
bool BarPress(HWND frame, POINT screen);
bool BarKey(HWND frame, uint16_t letters);  // the typed one and above it that of its key; 0: Alt or F10 alone
bool SystemMenu(HWND window);

#pragma GCC visibility pop

}
