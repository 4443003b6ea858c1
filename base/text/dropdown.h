// The procedures of the window that drops down from a combo box, and of the control in it.
#pragma once

#include "common/types.h"

namespace base {

#pragma GCC visibility push(default)

LRESULT ComboWndProc(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam);
LRESULT ComboLBoxWndProc(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam);

#pragma GCC visibility pop

}
