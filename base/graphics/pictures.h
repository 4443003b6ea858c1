// What the files of pictures share, and stages with them.
#pragma once

#include "base/model/dib.h"
#include "base/model/picturedata.h"
#include "base/model/stylemaps.h"

namespace base {

class Walk;

// Scripts and records have the same numbers: rectangle, none, shadowed, raised, inset.
inline constexpr StylePair pictureBorders[] = {{0, 0}, {1, 1}, {3, 3}, {4, 4}, {5, 5}};

// PictureRecord::format
constexpr uint16_t bitmapFormat = 0, metafileFormat = 3;

// A bitmap picture's bits, and the view of them with its header.
struct LoadedDib {
    std::vector<std::byte> bits;
    DibView view;
};
Result<LoadedDib> loadDib(OP picture);
// A new one, of a metafile picture's data.
Result<HMETAFILE> loadMetafile(OP picture);

// As they come, packed or not; the record's sizes are the caller's business. A failure leaves the old ones.
Status replaceStoredBytes(OP picture, std::span<const std::byte> bytes);
// It becomes a bitmap picture of the bitmap's size, wherever its bounds lie. A failure changes nothing.
Status givePictureDib(OP picture, const DibView& dib);

Status convertToBitmap(OP picture);
// The data of a bitmap resource.
Result<HGLOBAL> makeBitmapData(OP picture);

Status walkPicture(const Walk& walk);

}
