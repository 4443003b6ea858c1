// The frames of a file as pixels. Frames that are passed over are decoded, but never converted.

#include "platform/media/inner/stream.h"

#include "platform/image.h"
#include "platform/inner/surface.h"

extern "C" {
#include <libavutil/frame.h>
#include <libavutil/pixdesc.h>
#include <libswscale/swscale.h>
}

using namespace std::chrono_literals;

namespace platform {
namespace {

// The scaler writes whole groups of pixels.
constexpr int roomFor(int width)
{
    constexpr int group = 32;
    return (width / group + 2) * group;
}

SIZE turned(SIZE size, int quarterTurns) { return quarterTurns % 2 ? SIZE{size.cy, size.cx} : size; }

void copyTurned(std::span<const uint32_t> lying, SIZE size, int quarterTurns, Surface& upright)
{
    for (int y = 0; y < size.cy; ++y)
        for (int x = 0; x < size.cx; ++x) {
            const int right = size.cx - 1 - x, below = size.cy - 1 - y;
            const POINT place = quarterTurns == 1 ? POINT{below, x}
                : quarterTurns == 2               ? POINT{right, below}
                                                  : POINT{y, right};
            upright.row(place.y)[place.x] = lying[size_t(y) * size_t(roomFor(size.cx)) + size_t(x)];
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
    isConverted_ = isConverted_ && shown_.begin == before;
    return shown_.begin != before;
}

bool Video::ensureBitmap(SIZE size)
{
    if (bitmap_ && size == bitmapSize_)
        return true;
    if (stream_.isMemoryShort())
        return false;
    const HBITMAP larger = CreateBitmap(roomFor(size.cx), size.cy + 1, 1, 32, nullptr);
    if (!context_)
        context_ = CreateCompatibleDC(0);
    if (!larger || !SelectObject(context_, larger))
        return DeleteObject(larger), false;
    DeleteObject(std::exchange(bitmap_, larger));
    bitmapSize_ = size;
    isConverted_ = false;
    return true;
}

HDC Video::picture(SIZE size)
{
    if (!shown_ || size.cx <= 0 || size.cy <= 0 || !ensureBitmap(size))
        return 0;
    if (isConverted_)
        return context_;
    const AVFrame& frame = *shown_.data;
    const auto format = AVPixelFormat(frame.format);
    const int turns = stream_.quarterTurns();
    const SIZE lying = turned(size, turns);
    scaler_.reset(sws_getCachedContext(scaler_.release(), frame.width, frame.height, format, lying.cx, lying.cy,
                                       AV_PIX_FMT_BGRA, SWS_BILINEAR, nullptr, nullptr, nullptr));
    if (!scaler_)
        return 0;
    Surface& surface = *ContextOf(context_)->surface;
    std::vector<uint32_t> toTurn(turns ? size_t(roomFor(lying.cx)) * size_t(lying.cy + 1) : 0);
    uint8_t* const planes[4] = {reinterpret_cast<uint8_t*>(turns ? toTurn.data() : surface.row(0))};
    const int strides[4] = {roomFor(lying.cx) * int(sizeof(uint32_t))};
    sws_scale(scaler_.get(), frame.data, frame.linesize, 0, frame.height, planes, strides);
    if (turns)
        copyTurned(toTurn, lying, turns, surface);
    if (av_pix_fmt_desc_get(format)->flags & (AV_PIX_FMT_FLAG_ALPHA | AV_PIX_FMT_FLAG_PAL))
        for (uint32_t& pixel : surface.bits)
            pixel |= 0xFF000000;
    isConverted_ = true;
    return context_;
}

}
