// The style and size of a font as scripts hold them: a list of words, and points.
#pragma once

#include "base/model/fonts.h"

namespace runtime {

#pragma GCC visibility push(default)

// noValue: see the script error.
VALUE listOfFontStyle(uint8_t style);
// Bits that have no word stay. False: see the script error.
bool fontStyleFromList(uint8_t* style, VALUE list);

// More don't fit into a font's 16 bits.
constexpr uint16_t mostPoints = 1638;
uint16_t pointsOf(const FDESC& font);
int16_t fontSizeOfPoints(uint16_t points);

#pragma GCC visibility pop

}
