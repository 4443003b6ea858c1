// Between the numbers of a time format and time itself.
#pragma once

#include "media/times.h"
#include "platform/media/player.h"

#include <optional>

namespace media {

struct TimeScale {
    // Frames begin between two microseconds, and the lengths of blocks of sound are rounded.
    static constexpr platform::MediaTime rounding{50};

    TimeFormat format = TimeFormat::Milliseconds;
    double framesPerSecond = 0;  // 0 without video

    bool isUsable() const;
    // Rounded down. noMediaTime: it doesn't fit.
    uint32_t numberOf(platform::MediaTime time) const;
    platform::MediaTime timeOf(uint32_t number) const;
};

}
