// A bitmap like the screen's, to draw in.
#pragma once

#include "common/types.h"
#include "platform/draw.h"
#include "platform/image.h"

#include <algorithm>

namespace runtime {

class OffScreen {
public:
    OffScreen(HDC like, SIZE size)
        : context_(CreateCompatibleDC(like)),
          bitmap_(CreateCompatibleBitmap(like, std::max(size.cx, 8), std::max(size.cy, 8)))
    {
        SelectObject(context_, bitmap_);
    }
    ~OffScreen()
    {
        DeleteDC(context_);
        DeleteObject(bitmap_);
    }
    OffScreen(const OffScreen&) = delete;
    OffScreen& operator=(const OffScreen&) = delete;

    explicit operator bool() const { return context_ && bitmap_; }
    HDC context() const { return context_; }

private:
    HDC context_;
    HBITMAP bitmap_;
};

}
