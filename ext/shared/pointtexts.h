// Points and rectangles as scripts write them: numbers with commas between them.
#pragma once

#include "util/resultblocks.h"

#pragma GCC visibility push(default)

OSSTRING32 StringFromPoint(int x, int y);
OSSTRING32 StringFromRect(int left, int top, int right, int bottom);

// 1, or 0 when the text doesn't hold just two (four) items that aren't blank; the first beeps then, unless the
// text is empty. An item that is no number counts as 0.
int PointFromString(POINT* point, const char* text);
int RectFromString(RECT* rect, const char* text);

#pragma GCC visibility pop
