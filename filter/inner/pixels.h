// Pictures as plain rows, for the filter of bitmaps to work on.
#pragma once

#include "base/model/dib.h"

namespace filter {

// The top row comes first in both.
struct Pixels {
    SIZE size;
    std::vector<COLORREF> colors;
};

struct IndexedPicture {
    SIZE size;
    std::vector<COLORREF> table;  // 1 to 256
    std::vector<uint8_t> indexes;
};

// colors.cpp

Result<Pixels> pixelsOf(const DibView& dib);
// At most 256 that stand for them all: just those that are used, when they are no more.
std::vector<COLORREF> bestColorsFor(const Pixels& pixels);
// Each pixel takes the nearest colour.
IndexedPicture withTable(const Pixels& pixels, std::vector<COLORREF> table);

// gif.cpp

enum class Interlaced : bool { No, Yes };
std::vector<std::byte> gifFileOf(const IndexedPicture& picture, Interlaced interlaced);

}
