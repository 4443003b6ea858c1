// The scaler does the colours and the size at once. A film that was taken on its side is turned afterwards.

#include "platform/media/inner/pixels.h"

#include "platform/memory.h"
#include "platform/screenscale.h"

extern "C" {
#include <libavutil/frame.h>
#include <libavutil/pixdesc.h>
#include <libswscale/swscale.h>
}

namespace platform {
namespace {

// The scaler writes whole groups of pixels, also behind the last row.
constexpr size_t rowOf(SIZE size)
{
    // At least 33 pixels are to spare: a width of 100 gives (3 + 2) * 32 = 160.
    constexpr size_t group = 32;
    return (size_t(size.cx) / group + 2) * group;
}

void copyTurned(std::span<const uint32_t> lying, SIZE size, int quarterTurns, Surface& upright)
{
    const size_t row = rowOf(size);
    for (int y = 0; y < size.cy; ++y)
        for (int x = 0; x < size.cx; ++x) {
            const int right = size.cx - 1 - x, below = size.cy - 1 - y;
            // The size is that of the lying picture. Of one 4 wide and 3 high, the corner (0, 0)
            // goes to (2, 0) with one quarter turn, the top right of a picture 3 wide and 4 high.
            // With three it goes to (0, 3), the bottom left.
            const POINT place = quarterTurns == 1 ? POINT{below, x}
                : quarterTurns == 2               ? POINT{right, below}
                                                  : POINT{y, right};
            upright.row(place.y)[place.x] = lying[size_t(y) * row + size_t(x)];
        }
}

// High definition has its own mixture of red, green and blue. Not all files name theirs.
void setColors(SwsContext& scaler, const AVFrame& frame)
{
    constexpr int highestUsual = 576;
    const int mixture = frame.colorspace != AVCOL_SPC_UNSPECIFIED ? frame.colorspace
        : frame.height > highestUsual                             ? SWS_CS_ITU709
                                                                  : SWS_CS_ITU601;
    int *former = nullptr, *toRgb = nullptr, isFull = 0, toFull = 0, brightness = 0, contrast = 0, saturation = 0;
    // The present settings are read first and handed back, so that only the mixture and the range
    // of the source change. A file may use the full range without its pixel format telling so,
    // hence the second test.
    if (sws_getColorspaceDetails(&scaler, &former, &isFull, &toRgb, &toFull, &brightness, &contrast, &saturation) >= 0)
        sws_setColorspaceDetails(&scaler, sws_getCoefficients(mixture), isFull || frame.color_range == AVCOL_RANGE_JPEG,
                                 toRgb, toFull, brightness, contrast, saturation);
}

std::shared_ptr<Surface> surfaceOf(int width, int height, std::shared_ptr<Surface> spare)
{
    // Only an exact match will do, as the width of the surface is also the length of its rows.
    if (spare && spare->width == width && spare->height == height)
        return spare;
    return IsMemoryShort() ? nullptr : MakeSurface(width, height, false);
}

}

// Applied twice it gives the first size again, so it leads from upright to lying as well as back.
SIZE turned(SIZE size, int quarterTurns) { return quarterTurns % 2 ? SIZE{size.cy, size.cx} : size; }

std::shared_ptr<Surface> PixelMaker::make(const AVFrame& frame, SIZE size, std::shared_ptr<Surface> spare)
{
    const int scale = ScreenScale();
    // Taken before the spare is moved away below.
    const std::shared_ptr<Surface> spareFine = spare ? spare->fine : nullptr;
    const std::shared_ptr<Surface> made = surfaceOf(int(rowOf(size)), size.cy + 1, std::move(spare));
    if (!made || !fill(*made, frame, size, scaler_))
        return nullptr;
    // At scale 2 a picture of 100 by 50 has a surface of 160 by 51 and a fine one of 320 by 102.
    // The scaler needs 256 by 101 for 200 by 100, so its surplus fits there too.
    made->fine = scale > 1 ? surfaceOf(made->width * scale, made->height * scale, spareFine) : nullptr;
    if (made->fine) {
        made->fine->scale = scale;
        // With a scaler for each size, neither has to be set up anew for every frame.
        fill(*made->fine, frame, {size.cx * scale, size.cy * scale}, fineScaler_);
    }
    return made;
}

bool PixelMaker::fill(Surface& surface, const AVFrame& frame, SIZE size, DecoderPart<SwsContext>& scaler)
{
    const auto format = AVPixelFormat(frame.format);
    const SIZE lying = turned(size, quarterTurns_);
    // The call keeps the old scaler if everything matches, or else frees it, so the pointer must
    // give it up first. The size is the lying one, because turning comes after scaling.
    scaler.reset(sws_getCachedContext(scaler.release(), frame.width, frame.height, format, lying.cx, lying.cy,
                                      AV_PIX_FMT_BGRA, SWS_BILINEAR, nullptr, nullptr, nullptr));
    if (!scaler)
        return false;
    setColors(*scaler, frame);
    // Stays empty for an upright film, which is scaled straight into the surface.
    lying_.resize(quarterTurns_ ? rowOf(lying) * (size_t(lying.cy) + 1) : 0);
    uint8_t* const planes[4] = {reinterpret_cast<uint8_t*>(quarterTurns_ ? lying_.data() : surface.bits.data())};
    const int strides[4] = {int((quarterTurns_ ? rowOf(lying) : size_t(surface.width)) * sizeof(uint32_t))};
    sws_scale(scaler.get(), frame.data, frame.linesize, 0, frame.height, planes, strides);
    if (quarterTurns_)
        copyTurned(lying_, lying, quarterTurns_, surface);
    // Such formats can bring transparent pixels along. The top byte is made full, so that the
    // frame covers what is behind it.
    if (av_pix_fmt_desc_get(format)->flags & (AV_PIX_FMT_FLAG_ALPHA | AV_PIX_FMT_FLAG_PAL))
        for (uint32_t& pixel : surface.bits)
            pixel |= 0xFF000000;
    return true;
}

}
