// The dialog in which the user picks the file of an extension.
#pragma once

#include "common/types.h"
#include "util/help.h"

#pragma GCC visibility push(default)

// 0: he has chosen none.
int COMMONDLGinstallClass(HWND owner, char* path, uint32_t size);

#pragma GCC visibility pop
