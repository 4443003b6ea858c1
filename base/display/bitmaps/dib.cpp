// The one check of a picture's header, colour table and bits.

#include "base/model/dib.h"

#include "base/model/resourcedata.h"
#include "platform/image.h"

namespace base {
namespace {

using Bytes = std::span<const std::byte>;

// The older, shorter header. Its sides are unsigned, so it can't say by a negative height that
// rows run from the top.
struct CoreHeader {
    Stored<uint32_t> size;
    Stored<uint16_t> width, height, planes, bitCount;
};
static_assert(liesInPlace<CoreHeader>(12));

constexpr int64_t longestSide = 32767, mostPixels = 64 << 20;
constexpr size_t maskBytes = 12;
constexpr uint32_t mostColors = 256, cubeSide = 6;

// The size in the first field decides the form. Of a longer header only the common start is
// copied, but its size is kept, as readInfo finds the colours by it.
Result<DibHeader> headerIn(Bytes info)
{
    const auto* const core = recordIn<CoreHeader>(info);
    if (core && core->size == sizeof *core) {
        DibHeader header;
        header.size = core->size;
        header.width = core->width.get();
        header.height = core->height.get();
        header.planes = core->planes;
        header.bitCount = core->bitCount;
        return header;
    }
    const auto* const header = recordIn<DibHeader>(info);
    if (!header || header->size < sizeof *header)
        return Status::BadResource;
    return *header;
}

bool isKnownForm(const DibHeader& header)
{
    const int bits = header.bitCount;
    switch (header.compression) {
    case BI_RGB:
        return bits == 1 || bits == 4 || bits == 8 || bits == 16 || bits == 24 || bits == 32;
    case BI_RLE8:
        // Run-length rows go from the bottom up only, so a height of 0 or less is refused here.
        return bits == 8 && header.height > 0;
    case BI_RLE4:
        return bits == 4 && header.height > 0;
    case BI_BITFIELDS:
        return bits == 16 || bits == 32;
    default:
        return false;
    }
}

// All but the bits, and how many bytes they have.
Result<std::pair<DibView, size_t>> readInfo(Bytes info)
{
    TRY_SET(const DibHeader header, headerIn(info));
    // In 64 bits, since the lowest 32-bit height has no positive counterpart.
    const int64_t width = header.width, height = std::abs(int64_t{header.height});
    if (header.planes != 1 || !isKnownForm(header) || width < 0 || width > longestSide || height > longestSide
        || width * height > mostPixels || header.colorsUsed > mostColors)
        return Status::BadResource;
    if (width == 0 || height == 0)
        return Status::EmptyPicture;

    // A count in the header goes before the depth: 8 bits with 16 colours used have 16 entries,
    // with 0 they have 256, and 24 bits with 0 have none.
    const size_t count = header.colorsUsed ? header.colorsUsed.get() : header.bitCount <= 8 ? 1u << header.bitCount : 0;
    const size_t colorBytes = header.size == sizeof(CoreHeader) ? sizeof(RGBTRIPLE) : sizeof(RGBQUAD);
    // Only the plain header has its masks behind it; in a longer one they are part of the header.
    const bool masksFollow = header.compression == BI_BITFIELDS && header.size == sizeof header;
    const size_t table = size_t{header.size} + (masksFollow ? maskBytes : 0);
    if (info.size() < table + count * colorBytes)
        return Status::BadResource;

    DibView dib;
    dib.size = {LONG(width), LONG(height)};
    dib.bitCount = header.bitCount;
    dib.isTopDown = header.height < 0;
    dib.isRunLengthEncoded = header.compression == BI_RLE8 || header.compression == BI_RLE4;
    dib.headerSize = header.size;
    dib.info = info.first(table + count * colorBytes);
    // Entries are stored blue, green, red; a fourth byte is passed over.
    for (size_t at = table; at < dib.info.size(); at += colorBytes)
        dib.colors.push_back(RGB(uint8_t(info[at + 2]), uint8_t(info[at + 1]), uint8_t(info[at])));
    // The length of run-length data can't be worked out from the sides, so the header must tell
    // it. For other forms imageSize is ignored.
    const size_t bytes =
        dib.isRunLengthEncoded ? header.imageSize.get() : dibRowBytes(dib.size.cx, dib.bitCount) * size_t(height);
    return std::pair(std::move(dib), bytes);
}

// Refuses run-length data whose header gives no length, and cuts off what lies behind the bits.
// The view points into the caller's bytes, which must outlive it.
Result<DibView> withBits(DibView dib, size_t bytes, Bytes bits)
{
    if (bytes == 0 || bits.size() < bytes)
        return Status::BadResource;
    dib.bits = bits.first(bytes);
    return dib;
}

}

Result<DibView> readDib(Bytes packed)
{
    TRY_SET(const auto info, readInfo(packed));
    // The bits begin right behind the colour table, where info ends.
    return withBits(info.first, info.second, packed.subspan(info.first.info.size()));
}

Result<DibView> readDibApart(Bytes header, Bytes bits)
{
    TRY_SET(const auto info, readInfo(header));
    return withBits(info.first, info.second, bits);
}

// Fills colors as far as it reaches and returns how many were set. A picture without a table gets
// a cube of 216 colours with steps of 51: number 47 is 1, 1, 5 and so RGB(51, 51, 255).
uint32_t DIBGetColors(const DibView& dib, std::span<COLORREF> colors)
{
    const size_t all = dib.colors.empty() ? cubeSide * cubeSide * cubeSide : dib.colors.size();
    const auto count = uint32_t(std::min(all, colors.size()));
    const auto level = [](uint32_t step) { return uint8_t(step % cubeSide * 255 / (cubeSide - 1)); };
    for (uint32_t i = 0; i < count; i++)
        colors[i] =
            dib.colors.empty() ? RGB(level(i / cubeSide / cubeSide), level(i / cubeSide), level(i)) : dib.colors[i];
    return count;
}

}
