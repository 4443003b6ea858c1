// Windows that are no rectangles.
#pragma once

#include "platform/types.h"

namespace platform {

#pragma GCC visibility push(default)

// The window ends in a shadow at its right and bottom, which begins that far from its corners: what lies below shows
// there. Asked for again with each size. No depth: it is a rectangle.
bool LeaveOutShadowCorners(HWND window, int depth, int inset);

#pragma GCC visibility pop

}
