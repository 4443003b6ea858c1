// The palettes that viewers share with displays of bitmaps. Callers come through util/late.h, which
// takes a library only when it has all of these.
#pragma once

#include "util/resultblocks.h"

#pragma GCC visibility push(default)

// Adds the colours that the first palette lacks, as far as 256 allow. These answer 1 or 0.
int vlkPalAppend(HPALETTE palette, HPALETTE colors);
int vlkPalIsEqual(HPALETTE one, HPALETTE other);
int vlkPalDelete(HPALETTE palette);

// There are no displays of bitmaps: none has colours to add or needs to repaint, no command and no
// alias is known, and their scroll control is not available.
int vlkBitmapPalAppend(HPALETTE palette, HWND window);
int vlkBitmapPalNotify(HWND window, uint32_t changed);
OSSTRING32 vlkGraphicFX(const char* command, ARG first, ARG second);
uint32_t vlkGetGraphicID(const char* alias);
int MSFRegisterMScroll(HMODULE instance, uint32_t word);

#pragma GCC visibility pop
