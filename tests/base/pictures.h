// Bitmaps and metafiles to put on a page.
#pragma once

#include "base/display/dibforms.h"
#include "base/model/picture.h"
#include "base/model/resourcedata.h"
#include "base/model/selection.h"
#include "base/tables/objectclass.h"
#include "tests/base/book.h"
#include "tests/platform/metafiles.h"

constexpr COLORREF testKey = RGB(255, 0, 255), testInk = RGB(0, 110, 200);

// A disc, of several shades where the depth has them, on the key colour. Its top row is all ink.
inline std::vector<std::byte> testDib(int bitCount, int side)
{
    DibHeader header;
    header.width = header.height = side;
    header.bitCount = uint16_t(bitCount);
    // Up to 8 bits, the pixels follow a palette of 4-byte entries: 16 entries or 64 bytes at 4
    // bits, none at 24.
    const size_t colours = bitCount <= 8 ? size_t{1} << bitCount : 0, bitsAt = sizeof header + 4 * colours;
    std::vector<std::byte> dib(bitsAt + dibRowBytes(side, bitCount) * size_t(side));
    std::memcpy(dib.data(), &header, sizeof header);
    // Writes blue, green and red, three bytes, so a depth without a palette needs at least three
    // bytes to the pixel. The steps of 60 go into the lowest byte of a COLORREF, which is red: 0,
    // 60, 120 or 180, with no carry into green.
    const auto put = [&](size_t at, size_t shade) {
        const COLORREF colour = shade ? testInk + COLORREF(shade - 1) % 4 * 60 : testKey;
        dib[at] = std::byte(GetBValue(colour)), dib[at + 1] = std::byte(GetGValue(colour));
        dib[at + 2] = std::byte(GetRValue(colour));
    };
    for (size_t i = 0; i < colours; i++)
        put(sizeof header + 4 * i, i);
    for (int y = 0; y < side; y++) {
        for (int x = 0; x < side; x++) {
            // Distances from the middle are doubled to stay whole numbers, and so are compared
            // with side squared and not with a quarter of it.
            const int dx = 2 * x - side, dy = 2 * y - side, bit = x * bitCount;
            // Rows are stored from the bottom up, so the last one is the top. Elsewhere in the
            // disc the shade grows by quarters of the width: with side 8, x = 5 gives 1 + 20 / 8 =
            // 3.
            const int shade = y == side - 1       ? 1
                : dx * dx + dy * dy > side * side ? 0
                : bitCount == 1                   ? 1
                                                  : 1 + x * 4 / side;
            const size_t at = bitsAt + size_t(y) * dibRowBytes(side, bitCount) + size_t(bit / 8);
            if (colours)
                dib[at] |= std::byte(shade << (8 - bitCount - bit % 8));
            else
                put(at, size_t(shade));
        }
    }
    return dib;
}

// On the layer that is shown, at its corner; the answer is the id.
inline Result<uint32_t> tryPlacePicture(const TestBook& book, const GRAPHICIMPORT& source)
{
    const OBJATTRS attributes = TestBook::plainAttributes();
    TRY(ask(CdbSendSelect, book.instance, SelectCommand::PlacePicture, toArg(&source), toArg(&attributes)));
    // Relies on the command leaving the new picture as the first of the selection.
    return scriptedOf(selectedObjects(&book.thread()).front()).id.get();
}

inline Result<uint32_t> tryPlaceBitmap(const TestBook& book, std::span<const std::byte> dib)
{
    TRY_SET(const GlobalBlock block, joinInBlock({dib}));
    return tryPlacePicture(book, {.kind = GRAPHICIMPORT::Kind::Bitmap, .frame = {}, .bitmap = block.handle()});
}

// 100 by 50 pixels.
inline Result<uint32_t> tryPlaceDrawing(const TestBook& book, const TestMetafile& drawing = TestMetafile::drawing())
{
    // 200 units at 192 to the inch are 100 pixels at 96 to the inch.
    const GRAPHICIMPORT source{.metafile = drawing.make(), .frame = {0, 0, 200, 100}, .unitsPerInch = 192};
    const Result<uint32_t> id = tryPlacePicture(book, source);
    // The result is kept first, so that the metafile is deleted whether or not the placing worked.
    DeleteMetaFile(source.metafile);
    return id;
}

inline Reference newPaintObject(const TestBook& book, int bitCount, int side)
{
    return book.object(ObjectClass::PaintObject, must(tryPlaceBitmap(book, testDib(bitCount, side))));
}

inline Reference newPicture(const TestBook& book, const TestMetafile& drawing = TestMetafile::drawing())
{
    return book.object(ObjectClass::Picture, must(tryPlaceDrawing(book, drawing)));
}
