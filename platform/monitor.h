// The monitors of the desktop. Places on all of them count from one corner, which need not be that of the first.
#pragma once

#include "platform/types.h"

namespace platform {

#pragma GCC visibility push(default)

// Where the middle of a visible window is; for any other the first monitor.
RECT MonitorOf(HWND window);
// What the panels of the desktop leave free of the monitor where its middle is.
RECT WorkAreaOf(HWND window);

#pragma GCC visibility pop

}
