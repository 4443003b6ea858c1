// The files behind installed fonts, for those who take a font along.
#pragma once

#include "platform/font.h"

#include <vector>

namespace platform {

#pragma GCC visibility push(default)

// A whole font file with the outlines that this face is drawn with in this style. Empty for an unknown face,
// and for one that is neither TrueType nor OpenType.
std::vector<std::byte> GetFontData(const LOGFONT& font);

#pragma GCC visibility pop

}
