// Window messages that scripts have asked to get as messages of their own. There are two kinds side by
// side: the classic one of old books, with one handler for a message and six arguments of 16 bits, and
// today's, with any number of handlers and four arguments of 32 bits.
#pragma once

#include "common/types.h"
#include "platform/window.h"

namespace runtime {

#pragma GCC visibility push(default)

LRESULT xdllTransWinProc(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam);

// What would have happened to the message if the running handler hadn't asked for it. The numbers are a
// script's, and no pointers.
LRESULT PassOnWindowMessage(HWND window, uint32_t message, uint32_t wParam, uint32_t lParam);

// Of today's kind those of one window, for 0 of all; of the classic kind always all.
void RemoveAllTranslations(HWND window);
// At the end: also where somebody has put his own procedure in front of ours.
void RestoreAllWindowProcs();

#pragma GCC visibility pop

}
