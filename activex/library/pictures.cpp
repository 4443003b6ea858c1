// Pictures for controls. All that is read here comes from a book, and is checked against its bytes.

#include "activex/inner/pictures.h"

#include "base/model/dib.h"
#include "base/model/resourcedata.h"
#include "common/globalblock.h"
#include "platform/image.h"
#include "platform/window.h"

#include <climits>
#include <cstring>

namespace activex {
namespace {

using Bytes = std::span<const std::byte>;

struct IconDirectory {
    Stored<uint16_t> reserved, type, count;
};
struct IconEntry {
    uint8_t width, height, colors, reserved;
    Stored<uint16_t> planes, bitCount;
    Stored<uint32_t> size, offset;  // in the file
};
static_assert(liesInPlace<IconDirectory>(6) && liesInPlace<IconEntry>(16));

Bytes behind(Bytes bytes, size_t count) { return bytes.subspan(std::min(count, bytes.size())); }

std::span<const IconEntry> entriesOf(Bytes icon)
{
    const Bytes file = behind(icon, sizeof(RESDATAHEADER)), entries = behind(file, sizeof(IconDirectory));
    const size_t count = entries.empty() ? 0 : reinterpret_cast<const IconDirectory*>(file.data())->count.get();
    return {reinterpret_cast<const IconEntry*>(entries.data()),
            count * sizeof(IconEntry) <= entries.size() ? count : 0};
}

Result<DibView> readBitmap(Bytes bitmap)
{
    return readDib(behind(bitmap, sizeof(RESDATAHEADER) + sizeof(BitmapFileHeader)));
}

// The top row first, each in 16 bits. Only for the usual widths; other icons are opaque.
std::vector<std::byte> maskOf(Bytes rows, SIZE size)
{
    const size_t stored = dibRowBytes(size.cx, 1), kept = size_t(size.cx + 15) / 16 * 2, height = size_t(size.cy);
    std::vector<std::byte> mask(kept * height);
    if (size.cx != 16 && size.cx != 32 && size.cx != 64)
        return mask;
    if (rows.size() < stored * height)
        return {};
    for (size_t y = 0; y < height; ++y)
        std::memcpy(&mask[y * kept], &rows[(height - 1 - y) * stored], kept);
    return mask;
}

}

std::optional<uint16_t> ChooseIconImage(Bytes icon, IconSize size)
{
    // The screen has many colours: that is written as 0, and counts as 16 where none is right.
    constexpr int manyColors = 0, usualColors = 16, smallSide = 16;
    const bool isSmall = size == IconSize::Small;
    const int width = isSmall ? smallSide : GetSystemMetrics(SM_CXICON),
              height = isSmall ? smallSide : GetSystemMetrics(SM_CYICON);
    std::optional<uint16_t> best;
    int bestScore = INT_MAX;
    const std::span<const IconEntry> entries = entriesOf(icon);
    for (uint16_t i = 0; i < entries.size(); ++i) {
        const IconEntry& entry = entries[i];
        if (isSmall && (entry.width > smallSide || entry.height > smallSide))
            continue;
        if (entry.colors == manyColors && (isSmall || (entry.width == width && entry.height == height)))
            return i;
        const int score =
            std::abs(entry.colors - usualColors) + std::abs(entry.height - height) + std::abs(entry.width - width);
        if (score < bestScore) {
            best = i;
            bestScore = score;
        }
    }
    return best;
}

HICON MakeIconFromBlob(Bytes icon)
{
    const std::optional<uint16_t> chosen = ChooseIconImage(icon, IconSize::Normal);
    const Bytes stored =
        chosen ? behind(behind(icon, sizeof(RESDATAHEADER)), entriesOf(icon)[*chosen].offset) : Bytes();
    if (stored.size() < sizeof(DibHeader))
        return 0;
    // The header counts the rows of the mask too.
    std::vector<std::byte> image(stored.begin(), stored.end());
    auto& header = *reinterpret_cast<DibHeader*>(image.data());
    header.height = header.height / 2;
    header.imageSize = 0;
    const Result<DibView> dib = readDib(image);
    if (!dib)
        return 0;
    const size_t maskAt =
        size_t(dib->bits.data() - image.data()) + dibRowBytes(dib->size.cx, dib->bitCount) * size_t(dib->size.cy);
    const std::vector<std::byte> mask = maskOf(behind(image, maskAt), dib->size);
    const Result<HBITMAP> colors = mask.empty() ? Status::BadResource : CreateDDBFromDIB(*dib, dib->size);
    if (!colors)
        return 0;
    const ICONINFO parts = {.hbmMask = CreateBitmap(dib->size.cx, dib->size.cy, 1, 1, mask.data()),
                            .hbmColor = *colors};
    const HICON made = CreateIconIndirect(&parts);
    DeleteObject(parts.hbmMask);
    DeleteObject(parts.hbmColor);
    return made;
}

HICON makeIconOfFile(Bytes file)
{
    std::vector<std::byte> icon(sizeof(RESDATAHEADER));
    icon.insert(icon.end(), file.begin(), file.end());
    return MakeIconFromBlob(icon);
}

HBITMAP MakeBitmapFromBlob(Bytes bitmap)
{
    const Result<DibView> dib = readBitmap(bitmap);
    const Result<HBITMAP> made = dib ? CreateDDBFromDIB(*dib, dib->size) : dib.status();
    return made ? *made : 0;
}

HPALETTE MakePaletteFromBlob(Bytes bitmap)
{
    const Result<DibView> dib = readBitmap(bitmap);
    if (!dib || dib->colors.empty())
        return 0;
    std::vector<PALETTEENTRY> entries;
    for (const COLORREF color : dib->colors)
        entries.push_back({GetRValue(color), GetGValue(color), GetBValue(color)});
    return CreatePalette(entries);
}

HBITMAP loadBitmapFile(const std::string& file)
{
    const GlobalBlock picture(ReadPictureFile(file));
    const Result<DibView> dib = readDib(picture.bytes());
    const Result<HBITMAP> bitmap = dib ? CreateDDBFromDIB(*dib, dib->size) : dib.status();
    return bitmap ? *bitmap : 0;
}

}
