// Pictures as files, resources and the clipboard hold them: a header, a colour table and rows
// of bits. They come from outside, so all work on them begins with a DibView.
// The bodies lie in base/display/bitmaps/.
#pragma once

#include "base/model/picture.h"
#include "common/result.h"
#include "common/stored.h"
#include "common/types.h"
#include "platform/draw.h"

#include <optional>
#include <span>
#include <vector>

namespace base {

// The usual header; longer ones begin like it.
struct DibHeader {
    Stored<uint32_t> size = 40;
    Stored<int32_t> width, height;  // a negative height: the top row comes first
    Stored<uint16_t> planes = 1, bitCount;
    Stored<uint32_t> compression, imageSize;
    Stored<int32_t> perMeterX, perMeterY;
    Stored<uint32_t> colorsUsed, colorsImportant;
};
static_assert(liesInPlace<DibHeader>(40));

// A picture that is not empty, not beyond all measure, and whose parts are all there. It points into
// the bytes that it was read from.
struct DibView {
    SIZE size;
    uint16_t bitCount = 0;
    bool isTopDown = false;
    bool isRunLengthEncoded = false;
    uint32_t headerSize = 0;
    std::vector<COLORREF> colors;
    std::span<const std::byte> info;  // header, masks and colour table
    std::span<const std::byte> bits;
};

constexpr size_t dibRowBytes(int width, int bitCount) { return (size_t(width) * size_t(bitCount) + 31) / 32 * 4; }

#pragma GCC visibility push(default)

// BadResource, or EmptyPicture. In the first the bits follow the colour table.
Result<DibView> readDib(std::span<const std::byte> packed);
Result<DibView> readDibApart(std::span<const std::byte> info, std::span<const std::byte> bits);

// The colour table, or for a picture without one the 216 colours of the cube. Answers how many were copied.
uint32_t DIBGetColors(const DibView& dib, std::span<COLORREF> colors);

// These answer new bitmaps. The size is in pixels: the picture is stretched to it.
Result<HBITMAP> CreateDDBFromDIB(const DibView& dib, SIZE size);
// 1 where the bitmap has that colour.
Result<HBITMAP> BitmapToMono(HBITMAP bitmap, COLORREF background);
// The image turns black where the mask is 1.
Status BitmapClearMasked(HBITMAP mask, HBITMAP image);

// All three in one. Without a key there is no mask.
Result<MaskedBitmap> makeMaskedBitmap(const DibView& dib, SIZE size, std::optional<COLORREF> chromaKey);
void deleteBitmaps(const MaskedBitmap& picture);

// A part of a picture from its upper left corner on, into a rectangle of the device. Where the mask
// is 1 the ground stays; the operation puts the image onto what the mask has left.
Status drawMaskedBitmap(HDC hdc, const RECT& to, const MaskedBitmap& picture, SIZE part,
                        uint32_t imageOperation = SRCPAINT);
// A new one that looks like it.
Result<HBITMAP> makeStretchedBitmap(HBITMAP bitmap, SIZE size);

#pragma GCC visibility pop

}
