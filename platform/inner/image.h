// Bitmaps, cursors and icons as the areas of the layer hand them to each other.
#pragma once

#include "platform/inner/surface.h"

#include <QCursor>

namespace platform {

struct Bitmap {
    std::shared_ptr<Surface> surface;
    HDC selectedIn = 0;             // at most one context at a time
};

#pragma GCC visibility push(default)

std::shared_ptr<Bitmap> BitmapOf(HBITMAP bitmap);
QCursor ShapeOf(HCURSOR cursor);
QImage PictureOf(HICON icon);       // with alpha

#pragma GCC visibility pop

}
