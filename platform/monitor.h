// The monitors of the desktop. Places on all of them count from one corner, which need not be that of the first.
#pragma once

#include "platform/types.h"

namespace platform {

#pragma GCC visibility push(default)

// Where the middle of a visible window is; for any other the first monitor.
RECT MonitorOf(HWND window);

#pragma GCC visibility pop

}
