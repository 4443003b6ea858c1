// One more mode for SetStretchBltMode.
#pragma once

#include "platform/draw.h"

#include <cstdlib>

namespace platform {

// Colours are blended, so that a small picture of a page still looks like it.
constexpr int HALFTONE = 4;

// In which a photo looks best. It mostly has ten times as many pixels as there is room for.
inline int stretchModeForPhotos(SIZE room, SIZE photo)
{
    const bool shrinks = std::abs(room.cx) < std::abs(photo.cx) || std::abs(room.cy) < std::abs(photo.cy);
    return shrinks ? HALFTONE : COLORONCOLOR;
}

}
