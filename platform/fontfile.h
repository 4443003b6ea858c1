// The files behind installed fonts, for those who take a font along.
#pragma once

#include "platform/font.h"

#include <span>
#include <vector>

namespace platform {

#pragma GCC visibility push(default)

// A whole font file with the outlines that this face is drawn with in this style. Empty for an unknown face,
// and for one that is neither TrueType nor OpenType.
std::vector<std::byte> GetFontData(const LOGFONT& font);
// The font of a file that a stranger has made. It has only these names, and draws only what asks for that family; if
// this begins with one of these marks, it is in no list, either. It draws without delay; some kilobytes can describe
// each letter so that it takes hours: then empty, and for a while after too many of them.
constexpr char firstFamilyMark = '\x0E', lastFamilyMark = '\x1F';
std::vector<std::byte> GetHarmlessFont(std::span<const std::byte> fontFile, const std::string& family,
                                       const std::string& style);

#pragma GCC visibility pop

}
