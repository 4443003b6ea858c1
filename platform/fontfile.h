// The files behind installed fonts, for those who take a font along.
#pragma once

#include "platform/font.h"

#include <string>
#include <vector>

namespace platform {

#pragma GCC visibility push(default)

// A whole font file with the outlines that this face is drawn with in this style. Empty for an unknown face,
// and for one that is neither TrueType nor OpenType.
std::vector<std::byte> GetFontData(const LOGFONT& font);
// Whether its letters are drawn without delay. One of some kilobytes can describe each so that it takes seconds.
bool IsFontQuick(const char* fontFile);
// The families of all faces in a font file, in each language that names them.
std::vector<std::string> GetFontFamilies(const char* fontFile);

#pragma GCC visibility pop

}
