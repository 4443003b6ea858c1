// Windows that are no rectangles.
#pragma once

#include "platform/types.h"

namespace platform {

#pragma GCC visibility push(default)

// What of a window shows what lies below it, from its corner on, until this is called again. No region: nothing.
bool LeaveOut(HWND window, HRGN region);

#pragma GCC visibility pop

}
