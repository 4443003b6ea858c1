// The save that writes a book anew, densely and with what a reader needs first in front.
#pragma once

#include "base/objfile/objfile.h"

#pragma GCC visibility push(default)

// The bytes that the front part would have, for each of the three types of cache file.
int ObjEstimateSaveSize(STATUS* status, ObjFile file, HWND progress, uint32_t* sizes);

#pragma GCC visibility pop
