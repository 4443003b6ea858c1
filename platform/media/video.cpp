// The frames of a file as pixels. Frames that are passed over are decoded, but never converted.

#include "platform/media/inner/stream.h"

#include "platform/image.h"
#include "platform/inner/surface.h"
#include "platform/memory.h"

extern "C" {
#include <libavutil/frame.h>
#include <libavutil/pixdesc.h>
#include <libswscale/swscale.h>
}

#include <utility>

using namespace std::chrono_literals;

namespace platform {
namespace {

// The scaler writes whole groups of pixels, also behind the last row.
constexpr size_t rowOf(SIZE size)
{
    constexpr size_t group = 32;
    return (size_t(size.cx) / group + 2) * group;
}
constexpr size_t pixelsOf(SIZE size) { return rowOf(size) * (size_t(size.cy) + 1); }

SIZE turned(SIZE size, int quarterTurns) { return quarterTurns % 2 ? SIZE{size.cy, size.cx} : size; }

void copyTurned(std::span<const uint32_t> lying, SIZE size, int quarterTurns, std::span<uint32_t> upright)
{
    const size_t row = rowOf(size), uprightRow = rowOf(turned(size, quarterTurns));
    for (int y = 0; y < size.cy; ++y)
        for (int x = 0; x < size.cx; ++x) {
            const int right = size.cx - 1 - x, below = size.cy - 1 - y;
            const POINT place = quarterTurns == 1 ? POINT{below, x}
                : quarterTurns == 2               ? POINT{right, below}
                                                  : POINT{y, right};
            upright[size_t(place.y) * uprightRow + size_t(place.x)] = lying[size_t(y) * row + size_t(x)];
        }
}

}

Video::Video(Stream stream) : stream_(std::move(stream)), shown_(stream_.seek(0us)), next_(stream_.next()) {}

Video::~Video()
{
    DeleteDC(context_);
    DeleteObject(bitmap_);
}

SIZE Video::size() const
{
    if (!shown_)
        return {};
    const int width = int(std::lround(shown_.data->width * stream_.pixelAspect()));
    return turned({std::max(width, 1), shown_.data->height}, stream_.quarterTurns());
}

bool Video::goTo(MediaTime time, const WorkLimit& limit)
{
    constexpr MediaTime rounding = 500us, farEnoughToJump = 3s;
    time += rounding;
    const MediaTime before = shown_.begin, reached = std::max(std::exchange(asked_, time), next_.begin);
    if ((time < shown_.begin && shown_.begin > rounding) || (next_ && time > reached + farEnoughToJump)) {
        // Short of it: where a file leaves frames out, the one before goes on showing.
        if (Frame found = stream_.seek(std::max<MediaTime>(time - 1s, 0us), limit))
            shown_ = std::move(found);
        next_ = stream_.next();
    }
    while (next_ && next_.begin <= time && !limit.isOver())
        shown_ = std::exchange(next_, stream_.next());
    isDrawn_ = isDrawn_ && shown_.begin == before;
    return shown_.begin != before;
}

bool Video::ensureBitmap(SIZE size)
{
    if (bitmap_ && size == bitmapSize_)
        return true;
    if (IsMemoryShort())
        return false;
    const HBITMAP larger = CreateBitmap(int(rowOf(size)), size.cy + 1, 1, 32, nullptr);
    if (!context_)
        context_ = CreateCompatibleDC(0);
    if (!larger || !SelectObject(context_, larger))
        return DeleteObject(larger), false;
    DeleteObject(std::exchange(bitmap_, larger));
    bitmapSize_ = size;
    isDrawn_ = false;
    return true;
}

HDC Video::picture(SIZE size)
{
    if (!shown_ || size.cx <= 0 || size.cy <= 0 || !ensureBitmap(size))
        return 0;
    if (isDrawn_)
        return context_;
    const AVFrame& frame = *shown_.data;
    const auto format = AVPixelFormat(frame.format);
    const int turns = stream_.quarterTurns();
    const SIZE lying = turned(size, turns);
    scaler_.reset(sws_getCachedContext(scaler_.release(), frame.width, frame.height, format, lying.cx, lying.cy,
                                       AV_PIX_FMT_BGRA, SWS_BILINEAR, nullptr, nullptr, nullptr));
    if (!scaler_)
        return 0;
    const std::span<uint32_t> pixels = ContextOf(context_)->surface->bits;
    std::vector<uint32_t> toTurn(turns ? pixelsOf(lying) : 0);
    uint8_t* const planes[4] = {reinterpret_cast<uint8_t*>(turns ? toTurn.data() : pixels.data())};
    const int strides[4] = {int(rowOf(lying) * sizeof(uint32_t))};
    sws_scale(scaler_.get(), frame.data, frame.linesize, 0, frame.height, planes, strides);
    if (turns)
        copyTurned(toTurn, lying, turns, pixels);
    if (av_pix_fmt_desc_get(format)->flags & (AV_PIX_FMT_FLAG_ALPHA | AV_PIX_FMT_FLAG_PAL))
        for (uint32_t& pixel : pixels)
            pixel |= 0xFF000000;
    isDrawn_ = true;
    return context_;
}

}
