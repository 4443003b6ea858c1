// What draw contexts and the caches of pens and brushes know of each other.
#pragma once

#include "common/types.h"

namespace base {

// Not shared: the caller's to delete.
HPEN makeStylePen(int style, int widthPixels, COLORREF colour);

// Whatever style or pattern they were locked with; other indexes are passed over.
void releasePen(uint16_t index);
void releasePattern(uint16_t index);

// Grey, where the output is a printer that isn't to get colours.
COLORREF forOutput(COLORREF colour);

}
