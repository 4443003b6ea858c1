// The texts of captures and analyses.
#pragma once

#include <cstdint>
#include <string>

namespace capture {

std::u16string wideOf(std::string_view utf8);
std::string utf8OfSystemText(std::string_view text);
std::string systemTextOf(std::string_view utf8);

// Whether a style, which is decimal, has all bits of the mask.
bool StyleHas(std::string_view style, uint32_t mask);

// For what the user sees. Whoever reads an analysis takes one byte for a character: nearly all but
// letters and digits becomes a reference to its code in page 1252, and what has none a blank.
std::string escaped(std::string_view text);
// For all other texts: only what would break the file. Entities stay.
std::string wellFormed(std::string_view text);

}
