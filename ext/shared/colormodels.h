// Between red, green and blue, and hue, lightness and saturation. All of it in whole numbers: books compare
// the results with numbers that they have stored.
#pragma once

#include "common/types.h"

#pragma GCC visibility push(default)

namespace ext {

struct Hls {
    static constexpr int full = 1020;

    int degrees = 0;
    int lightness = 0, saturation = 0;  // up to `full`
};

Hls hlsOf(COLORREF colour);
COLORREF rgbOf(Hls colour);

}

#pragma GCC visibility pop
