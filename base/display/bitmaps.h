// Drawing pictures: those that programs hold as a header and rows of bits, and
// those that are resources of a book. Rectangles are in page units.
#pragma once

#include "common/result.h"
#include "common/types.h"

namespace base {

struct DRAWPASS;
struct RESSLOT;

// No: a picture that is larger than its rectangle is cut.
enum class Stretch : bool { No, Yes };

#pragma GCC visibility push(default)

// The entries of the colour table behind a bitmap's header, and the bytes of both.
uint32_t DIBNumColors(const void* header);
uint32_t DIBHeaderSize(const void* header);

// The size is that of the whole picture.
Result<void> DIBStretchToDC(HDC hdc, const void* header, const void* bits, Stretch stretch, SIZE size, const RECT* rect,
                            uint32_t operation);
// Leaves out the pixels of one colour.
Result<void> DrawDIBTransparent(HDC hdc, const void* header, const void* bits, Stretch stretch, SIZE size,
                                const RECT* rect, COLORREF colour);

// A bitmap, icon or cursor that the slot has locked. With a pass, an icon stays within the rectangle.
void DrawResource(HDC hdc, const RESSLOT* slot, const RECT* rect, Stretch stretch, const DRAWPASS* pass);

#pragma GCC visibility pop

}
