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

Video::Video(Stream stream) : stream_(std::move(stream)), shown_(stream_.seek(0us)), next_(stream_.next()) {}

Video::~Video()
{
    DeleteDC(context_);
    DeleteObject(bitmap_);
}

SIZE Video::size() const { return shown_ ? SIZE{shown_.data->width, shown_.data->height} : SIZE(); }

bool Video::goTo(MediaTime time)
{
    constexpr MediaTime rounding = 500us, farEnoughToJump = 3s;
    time += rounding;
    const MediaTime before = shown_.begin;
    if ((time < shown_.begin && shown_.begin > rounding) || (next_ && time > next_.begin + farEnoughToJump)) {
        // Short of it: where a file leaves frames out, the one before goes on showing.
        if (Frame found = stream_.seek(std::max<MediaTime>(time - 1s, 0us)))
            shown_ = std::move(found);
        next_ = stream_.next();
    }
    while (next_ && next_.begin <= time)
        shown_ = std::exchange(next_, stream_.next());
    isConverted_ = isConverted_ && shown_.begin == before;
    return shown_.begin != before;
}

bool Video::ensureBitmap(SIZE size)
{
    // The converter writes whole groups of pixels.
    constexpr int group = 32;
    if (bitmap_ && size == bitmapSize_)
        return true;
    const HBITMAP larger = CreateBitmap((size.cx / group + 2) * group, size.cy + 1, 1, 32, nullptr);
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
    scaler_.reset(sws_getCachedContext(scaler_.release(), frame.width, frame.height, format, size.cx, size.cy,
                                       AV_PIX_FMT_BGRA, SWS_BILINEAR, nullptr, nullptr, nullptr));
    if (!scaler_)
        return 0;
    Surface& surface = *ContextOf(context_)->surface;
    uint8_t* const planes[4] = {reinterpret_cast<uint8_t*>(surface.row(0))};
    const int strides[4] = {surface.width * int(sizeof(uint32_t))};
    sws_scale(scaler_.get(), frame.data, frame.linesize, 0, frame.height, planes, strides);
    if (av_pix_fmt_desc_get(format)->flags & (AV_PIX_FMT_FLAG_ALPHA | AV_PIX_FMT_FLAG_PAL))
        for (uint32_t& pixel : surface.bits)
            pixel |= 0xFF000000;
    isConverted_ = true;
    return context_;
}

}
