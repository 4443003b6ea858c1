// The dialogs for opening and saving a file, with the system's help.
#pragma once

#include "common/types.h"
#include "platform/choose.h"

#pragma GCC visibility push(default)

// As GetOpenFileName and GetSaveFileName.
bool BRIS_GetOpenFileName(OPENFILENAME* request);
bool BRIS_GetSaveFileName(OPENFILENAME* request);
// The hook for those that need none of their own.
intptr_t DefHelpHook32(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam);

#pragma GCC visibility pop
