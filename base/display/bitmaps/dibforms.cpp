// From one form of a picture's header to another, and what a header says of its size.

#include "base/display/dibforms.h"

#include "base/display/bitmaps.h"
#include "base/model/resourcedata.h"
#include "common/records.h"
#include "platform/image.h"

namespace base {
namespace {

using Bytes = std::span<const std::byte>;

constexpr size_t maskBytes = 12;

bool isCore(const void* header) { return loadNumber<uint32_t>(header) == sizeof(BITMAPCOREHEADER); }

// 2, 16 or 256; deeper pictures have no table unless their header counts one.
uint32_t colorsOfDepth(int bits) { return bits == 1 || bits == 4 || bits == 8 ? 1u << bits : 0; }

}

// Reads the header unchecked, so the caller must have all of it in memory.
uint32_t DIBNumColors(const void* header)
{
    if (isCore(header))
        return colorsOfDepth(
            loadNumber<uint16_t>(static_cast<const std::byte*>(header) + offsetof(BITMAPCOREHEADER, bcBitCount)));
    const auto& info = *static_cast<const DibHeader*>(header);
    return info.colorsUsed ? info.colorsUsed.get() : colorsOfDepth(info.bitCount);
}

// Counts in the plain form, whatever form the header has: a core header with 256 colours gives 40
// + 1024 = 1064, though it takes only 12 + 768 itself.
uint32_t DIBHeaderSize(const void* header)
{
    const bool hasMasks = !isCore(header) && static_cast<const DibHeader*>(header)->compression == BI_BITFIELDS;
    return uint32_t(sizeof(DibHeader) + (hasMasks ? maskBytes : DIBNumColors(header) * sizeof(RGBQUAD)));
}

Result<DibView> readDibOrFile(Bytes bytes)
{
    // Tried as a file first. If that fails for whatever reason, the caller gets the result of
    // readDib.
    const Result<BitmapData> file = readBitmapFile(bytes);
    return file ? file->dib : readDib(bytes);
}

std::vector<std::byte> plainDibInfo(const DibView& dib)
{
    // A core header has other fields in other places, so a new one is filled from the view.
    DibHeader header = isCore(dib.info.data()) ? DibHeader() : *reinterpret_cast<const DibHeader*>(dib.info.data());
    const bool hasMasks = header.compression == BI_BITFIELDS;
    header.size = uint32_t(sizeof header);
    header.width = dib.size.cx;
    // The sign carries the order of the rows, which the view keeps apart.
    header.height = dib.isTopDown ? -dib.size.cy : dib.size.cy;
    header.bitCount = dib.bitCount;
    header.imageSize = uint32_t(dib.bits.size());
    header.colorsUsed = hasMasks ? 0 : uint32_t(dib.colors.size());

    const Bytes own = std::as_bytes(std::span(&header, 1));
    std::vector<std::byte> info(own.begin(), own.end());
    // Longer headers have their masks in the same place.
    if (hasMasks)
        std::ranges::copy(dib.info.subspan(sizeof header, std::min(maskBytes, dib.info.size() - sizeof header)),
                          std::back_inserter(info));
    for (const COLORREF color : std::span(dib.colors).first(header.colorsUsed))
        info.insert(
            info.end(),
            {std::byte(GetBValue(color)), std::byte(GetGValue(color)), std::byte(GetRValue(color)), std::byte(0)});
    // Adds zeros where a header slightly longer than the plain one had no room for all three
    // masks: one of 44 bytes gives only 4 of the 12.
    info.resize(DIBHeaderSize(&header));
    return info;
}

Result<std::vector<std::byte>> packedDibOf(HBITMAP bitmap)
{
    BITMAP description;
    if (GetObjectType(bitmap) != OBJ_BITMAP || !GetObject(bitmap, sizeof description, &description))
        return Status::NoDrawingMemory;
    DibHeader header;
    header.width = description.bmWidth;
    header.height = description.bmHeight;
    // One bit stays one bit, with a table of two colours; all else becomes 24 bits without a
    // table.
    header.bitCount = uint16_t(description.bmBitsPixel == 1 ? 1 : 24);
    const size_t bitsAt = DIBHeaderSize(&header);
    std::vector<std::byte> packed(bitsAt + dibRowBytes(header.width, header.bitCount) * size_t(header.height));
    // GetDIBits reads the wanted form from here and writes the colours behind it, so the header
    // must be in place before the call. The positive height asks for rows from the bottom up.
    std::memcpy(packed.data(), &header, sizeof header);
    const HDC any = CreateCompatibleDC(0);
    const int rows = GetDIBits(any, bitmap, 0, uint32_t(header.height), &packed[bitsAt], packed.data(), DIB_RGB_COLORS);
    // Deleted before the result is looked at, so that both ways out free it.
    DeleteDC(any);
    if (rows == 0)
        return Status::NoDrawingMemory;
    return packed;
}

}
