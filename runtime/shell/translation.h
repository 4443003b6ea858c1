// Window messages that scripts have asked to get as messages of their own.
#pragma once

#include "common/types.h"

#pragma GCC visibility push(default)

// ShellTranslated and ShellTranslated32: runs the handler, and answers what the window is to answer.
LRESULT RunTranslatedMessage(uint32_t message, WPARAM wParam, LPARAM lParam);
// What the window would have done if nobody had asked for its messages. The numbers are a script's, and no pointers.
LRESULT CallPreviousWindowProc(HWND window, uint32_t message, uint32_t wParam, uint32_t lParam);

#pragma GCC visibility pop
