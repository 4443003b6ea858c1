// Pictures for extensions: dithering, masks, and icons and cursors of their files.
//
// A header has its colour table behind it. Whoever passes headers and bits vouches for their
// size. A status is left alone unless the function fails; the answer is 1 while it is 0.
#pragma once

#include "common/types.h"

#pragma GCC visibility push(default)

// The 216 colours of a cube of six steps, as RGBQUADs: red counts 36, green 6 and blue 1.
void CopyDithered8BitPalette32(void* colours, int count);
// Of 8 bits, as large as the source, with those colours.
void CreateDitheredHeader_8Bit(void* info, const void* sourceHeader);
// From 8 or 24 bits to such a picture's.
int PatternDither_8Bit(STATUS* status, const void* sourceHeader, const void* sourceBits, void* bits);

// A whole picture of one bit, which is 1 where the source has the colour. Its bits come cleared.
int CreateDIBMask(STATUS* status, const void* sourceHeader, void* mask, const void* sourceBits, COLORREF colour);
// A whole copy in which the colour is black.
int CreateMaskedDIB(STATUS* status, const void* sourceHeader, void* copy, const void* sourceBits, COLORREF colour);
// A new block with a whole picture in the palette's nearest colours, or 0.
HGLOBAL DIB24toDIB8_32(const void* sourceHeader, const void* sourceBits, HPALETTE palette);

// The block holds the data of a resource: 8 bytes, then the file. A cursor must have the system's size.
HICON IconCreate32(HMODULE module, HGLOBAL data);
HCURSOR CursorCreate32(HMODULE module, HGLOBAL data);

#pragma GCC visibility pop
