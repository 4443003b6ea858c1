// Where a window lies on the screen and on the pixels of its top-level window.
#pragma once

#include "platform/inner/surface.h"

class QWindow;

namespace platform {

struct Layout {
    HWND top = 0;
    RECT window, client;  // on the screen
    Region visible;       // on the surface
};

#pragma GCC visibility push(default)

// Native window of its top-level window; null unless that is shown.
QWindow* NativeOf(HWND window);

#pragma GCC visibility pop

}
