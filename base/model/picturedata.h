// Making pictures, the data that the book keeps of them, and the bitmaps and
// metafiles through which they are shown. picture.h has their record.
//
// The data are a bitmap's bits or a metafile's bytes, packed where that is shorter.
// The header block holds a DibHeader and the colours, whatever the kind.
// The bodies lie in base/graphics/pictures/.
#pragma once

#include "base/model/picture.h"
#include "common/result.h"

#include <functional>
#include <span>
#include <vector>

namespace platform {
struct METAFILEPICT;
}

namespace base {

enum class PackData : bool { No, Yes };

// The data are the taker's.
using PictureFormatTaker = std::function<void(uint32_t format, HANDLE data)>;

#pragma GCC visibility push(default)

// As NewPaintObject: initialised records without an id and in no list, which are yet to be prepared.
// The sources stay the caller's.
Result<OH> NewPictureFromMetaFilePict(OP layer, const METAFILEPICT* source);
Result<OH> newPaintObjectFromBitmap(OP layer, HBITMAP bitmap);

// In place of the data that it has. A failure leaves those.
Status PictureStoreData(OP picture, std::span<const std::byte> data, PackData pack);
// Unpacked; WrongResourceType when there are none, or they aren't what the record says.
Result<std::vector<std::byte>> loadPictureData(OP picture);
// As the book holds them: packed, if the record says so.
Result<std::vector<std::byte>> loadStoredPictureData(OP picture);
// All of its header block; empty without one.
std::span<std::byte> headerBlockOfPicture(OP picture);
// With the bitmap or metafile that shows them. The header block stays.
void PictureFreeData(OP picture);

// Takes PrepareOptions. Only a metafile is loaded at once.
Status PictureRebuildGDI(OP picture, uint16_t options);
// What shows a bitmap, for drawing it.
Status ensurePictureBitmaps(OP picture);
void PictureReleaseGDI(OP picture);
int64_t bytesOfImage(SIZE pixels);
// A new bitmap like the one that shows it, with the pixels of the chroma key.
Result<HBITMAP> PictureBitmapCopy(OP picture);
// A metafile that is not prepared for display offers nothing.
Status offerPictureFormats(OP picture, const PictureFormatTaker& taker);

#pragma GCC visibility pop

}
