// What is noted of the fonts that the platform has.
#pragma once

#include "common/types.h"
#include "platform/font.h"

namespace base {

#pragma GCC visibility push(default)

// For EnumFontFamilies: the FDESC gets pitch, family, character set and Scalable of the first font.
int EnumFontFaceFunc(const ENUMLOGFONT* font, const TEXTMETRIC* metrics, uint32_t type, LPARAM description);

#pragma GCC visibility pop

}
