// Colours in texts and as texts.
#pragma once

#include "base/value/value.h"

#include <string>

namespace base {

constexpr size_t colorTableSize = 64;

// Hue, lightness and saturation; red, green and blue.
std::string hlsText(COLORREF color);
std::string rgbText(COLORREF color);
// With error 8027, or 8144 for the empty text.
int readHls(ENVPACKET*, COLORREF* out, VALUE text);
int readRgb(ENVPACKET*, COLORREF* out, VALUE text);

// One colour in each of 64 lines. Error 8216.
std::string colorTableText(const COLORREF* colors);
int readColorTable(ENVPACKET*, COLORREF* out, VALUE text);

}
