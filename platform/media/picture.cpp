// Frames as contexts.

#include "platform/media/inner/picture.h"

#include "platform/image.h"
#include "platform/inner/surface.h"

namespace platform {

// Keeps one bitmap selected into one context and draws a frame into it once, however often it is
// shown. show() draws again only after forget() or once ensureBitmap() has changed the size. A
// draw that fails leaves isDrawn_ false, so the next call tries again.
FramePicture::~FramePicture()
{
    // The context goes first, since a bitmap can't be deleted while it is selected.
    DeleteDC(context_);
    DeleteObject(bitmap_);
}

HDC FramePicture::show(SIZE size, const Draw& draw)
{
    if (size.cx <= 0 || size.cy <= 0 || !ensureBitmap(size))
        return 0;
    isDrawn_ = isDrawn_ || draw(ContextOf(context_)->surface->bits);
    return isDrawn_ ? context_ : 0;
}

bool FramePicture::ensureBitmap(SIZE size)
{
    if (bitmap_ && size == size_)
        return true;
    if (IsMemoryShort(whose_))
        return false;
    const HBITMAP larger = CreateBitmap(int(rowOf(size)), size.cy + 1, 1, 32, nullptr);
    if (!context_)
        context_ = CreateCompatibleDC(0);
    if (!larger || !SelectObject(context_, larger))
        return DeleteObject(larger), false;
    // The former bitmap is free to go only now that the larger one has taken its place in the
    // context.
    DeleteObject(std::exchange(bitmap_, larger));
    size_ = size;
    isDrawn_ = false;
    return true;
}

}
