// The picture that shows while the library loads.
#pragma once

#include "common/types.h"

namespace start {

// In the middle of the screen, painted at once. 0: the module has no picture.
HWND showSplash(const char* className, HMODULE instance, HMODULE pictureModule);

}
