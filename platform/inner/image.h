// Bitmaps, cursors and icons as the areas of the layer hand them to each other.
#pragma once

#include "platform/inner/surface.h"

#include <QCursor>

#include <span>

namespace platform {

struct Section;

struct Bitmap {
    std::shared_ptr<Surface> surface;
    HDC selectedIn = 0;                // at most one context at a time
    std::shared_ptr<Section> section;  // rows that the program reads, or null
};

// Handles that no table gives out: the palette of a context that has no other, and
// the one monochrome pixel that a memory context begins with.
constexpr HPALETTE defaultPalette = 0x140;
constexpr HBITMAP emptyBitmap = 0x141;

#pragma GCC visibility push(default)

std::shared_ptr<Bitmap> BitmapOf(HBITMAP bitmap);
QCursor ShapeOf(HCURSOR cursor);
QImage PictureOf(HICON icon);       // with alpha
int PaletteSize(HPALETTE palette);  // entries; 0 for a dead handle

#pragma GCC visibility pop

// Of a PNG file what tells its pixels. Empty when it is cut short.
QByteArray pictureOfPng(const QByteArray& data);
// Null for any other file, and for one that is cut short.
QImage imageOfPcx(std::span<const uint8_t> file);
// What is larger isn't read.
constexpr int mostPictureMegabytes = 256;
constexpr bool isSmallPicture(int64_t width, int64_t height)
{
    return width * height * 4 <= int64_t{mostPictureMegabytes} << 20;
}
// A cursor or icon of a module, made once; 0 with the last error set.
HICON iconOfResource(HMODULE module, HRSRC resource);

}
