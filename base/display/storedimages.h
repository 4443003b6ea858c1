// Stored images: ready-made pictures of a page or background that a book keeps,
// so that the layer can be shown without drawing its objects. A layer lists them
// in its user property ":IMAGELIST", one for each format of display.
#pragma once

#include "common/result.h"
#include "common/types.h"

namespace base {

class Walk;

enum class StoredImage : uint8_t { OutOfDate, None, Usable };

// What ImageListCopy tells of each.
struct IMAGEINFO {
    int32_t perInchAcross = 0, perInchDown = 0;
    int16_t planes = 0, bitsPerPixel = 0, width = 0, height = 0;
    int32_t unpackedLength = 0, packedLength = 0;
    uint8_t day = 0, month = 0;
    uint16_t year = 0;
    uint8_t hour = 0, minute = 0, second = 0;
    char text[9] = {};
};
static_assert(sizeof(IMAGEINFO) == 40);

// An answer of 0 ends the work with Status::Cancelled.
using ImageProgress = int (*)(ARG data, uint32_t total, uint32_t done);

#pragma GCC visibility push(default)

// Of the page that the instance shows, or its background. Without `store` its images are discarded.
void CdbImageStore(STATUS* status, uint16_t instance, int background, int store, ImageProgress progress, ARG data);

// Copies the layer's image to the corner of a level image. False: it has none that
// is up to date, of this size and for this screen.
Result<bool> LevelImageFromStored(HDC image, OP layer, SIZE pixels);

// Of the images that are made now: it changes with the background, and with what all layers of the book show, like
// its pictures and fonts, and how its hotwords look in the current view.
uint32_t imageStamp(OP background);
// For a page of that many pixels, and the stamp of now.
StoredImage ImageListCheck(OP layer, int width, int height, uint32_t stamp);
// With keepData the huge data stay: they belong to another book.
void ImageListDiscard(OP layer, int keepData);
// A new global block that describes the images; the answer is their number.
Result<int> ImageListCopy(OP layer, HGLOBAL* block);
// The step of a layer's walk through them, in all its modes.
Status walkImageList(const Walk& walk);

#pragma GCC visibility pop

}
