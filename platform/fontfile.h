// The files behind installed fonts, for those who take a font along.
#pragma once

#include "platform/font.h"

#include <span>
#include <string>
#include <vector>

namespace platform {

#pragma GCC visibility push(default)

// A whole font file with the outlines that this face is drawn with in this style. Empty for an unknown face,
// and for one that is neither TrueType nor OpenType.
std::vector<std::byte> GetFontData(const LOGFONT& font);
// The font of a file, so that its letters are drawn without delay. Some kilobytes can describe each so that it takes seconds:
// then empty.
std::vector<std::byte> GetQuickFont(std::span<const std::byte> fontFile);
// The families of all faces in a font file, in each language that names them.
std::vector<std::string> GetFontFamilies(const char* fontFile);

#pragma GCC visibility pop

}
