// Pictures of pages, backgrounds and objects.
#pragma once

#include "common/result.h"
#include "common/types.h"
#include "platform/draw.h"

namespace runtime {

class OwnedBitmap {
public:
    explicit OwnedBitmap(HBITMAP bitmap) : bitmap_(bitmap) {}
    OwnedBitmap(OwnedBitmap&& other) noexcept : bitmap_(std::exchange(other.bitmap_, 0)) {}
    ~OwnedBitmap() { DeleteObject(bitmap_); }

    HBITMAP handle() const { return bitmap_; }

private:
    HBITMAP bitmap_;
};

// Of a page, a background, an object, or a list of objects of one layer. With a size other than 0,0 the picture lies
// in the middle of that many pixels, made smaller if need be. Nothing: see the script error.
std::optional<OwnedBitmap> makeThumbnail(VALUE subject, SIZE size, COLORREF ground);

}
