// Stored images: ready-made pictures of a page or background that a book keeps,
// so that the layer can be shown without drawing its objects. A layer lists them
// in its user property ":IMAGELIST", one for each format of display.
#pragma once

#include "common/types.h"

enum class StoredImage : uint8_t { OutOfDate, None, Usable };

#pragma GCC visibility push(default)

// Copies the layer's image to the corner of a level image. False: it has none that
// is up to date, of this size and for this screen.
bool LevelImageFromStored(STATUS* status, HDC image, OP layer, SIZE pixels);

// For a page of that many pixels, and the stamp that its background has now.
StoredImage ImageListCheck(OP layer, int width, int height, uint32_t stamp);
// With keepData the huge data stay: they belong to another book.
void ImageListDiscard(OP layer, int keepData);
// A new global block that describes the images; the answer is their number.
int ImageListCopy(STATUS* status, OP layer, HGLOBAL* block);

#pragma GCC visibility pop
