// Where the copies of a backdrop's picture lie on the page.
#pragma once

#include "common/types.h"

#include <vector>

namespace base {

enum class BackdropStyle : uint16_t {
    None,
    Center,
    Stretch,
    Tiled,
    TileCenter,
    CheckeredOne,
    CheckeredTwo,
    CheckeredThree,
    CheckeredFour,
};

// Those that meet the area, row by row. All in the same units.
std::vector<RECT> backdropTiles(BackdropStyle style, SIZE page, SIZE tile, const RECT& area);

}
