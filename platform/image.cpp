// Bitmaps, palettes, cursors and icons.

#include "platform/inner/image.h"

namespace platform {

// Gives no bitmap, the arrow and an empty picture whatever the handle; only defaultPalette has a
// size, 20.
std::shared_ptr<Bitmap> BitmapOf(HBITMAP)
{
    return nullptr;
}

QCursor ShapeOf(HCURSOR)
{
    return QCursor(Qt::ArrowCursor);
}

QImage PictureOf(HICON)
{
    return QImage();
}

int PaletteSize(HPALETTE palette)
{
    return palette == defaultPalette ? 20 : 0;
}

}
