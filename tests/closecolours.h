// Whether two pixels (0xFFrrggbb) look alike. A smooth edge comes out a little different where it is drawn in parts.
#pragma once

#include <cstdint>
#include <cstdlib>

inline bool areClose(uint32_t one, uint32_t other)
{
    constexpr int unseen = 40;
    for (int shift = 0; shift < 24; shift += 8)
        if (std::abs(int(one >> shift & 0xFF) - int(other >> shift & 0xFF)) > unseen)
            return false;
    return true;
}
