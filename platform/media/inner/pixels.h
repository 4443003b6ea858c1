// Decoded frames as pixels: in any size, in their own colours, and upright.
#pragma once

#include "platform/inner/surface.h"
#include "platform/media/inner/stream.h"

namespace platform {

SIZE turned(SIZE size, int quarterTurns);

class PixelMaker {
public:
    explicit PixelMaker(int quarterTurns) : quarterTurns_(quarterTurns) {}

    // The surface is somewhat larger than the picture, which lies at its corner. It has a fine one for scaled screens.
    // Takes a spare one if it has the size. Null without memory.
    std::shared_ptr<Surface> make(const AVFrame& frame, SIZE size, std::shared_ptr<Surface> spare);

private:
    bool fill(Surface& surface, const AVFrame& frame, SIZE size, DecoderPart<SwsContext>& scaler);

    const int quarterTurns_;
    DecoderPart<SwsContext> scaler_, fineScaler_;
    std::vector<uint32_t> lying_;  // before it is turned
};

}
