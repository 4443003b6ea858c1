// A note in a small window of its own, a bold title over a text, which goes at the next click or key.
//
// The position is the window's top left corner, in page units of the viewer in which the script runs. Title and text
// may be null.
#pragma once

#include "util/resultblocks.h"

#pragma GCC visibility push(default)

// 1, or 0 when it can't be shown. The second returns when the window has gone.
int PopText(const char* title, const char* text, const char* position);
int ModalPopText(const char* title, const char* text, const char* position);
// Where it would lie, in page units; -1.
OSSTRING32 PopTextGetBounds(const char* title, const char* text, const char* position);

LRESULT PopTextProc(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam);

#pragma GCC visibility pop
