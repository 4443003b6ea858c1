// What the data of resources look like. Fonts: base/display/embeddedfonts.h; shared scripts: base/model/scripts.h.
// Scripts of objects have no header; all else begins with a RESDATAHEADER.
//
//     bitmap        a bitmap file; behind its bits there may be a CHROMAKEYINFO
//     icon, cursor  their file
//     menu bar      its definition
//     palette       a PaletteHead and a PALETTEENTRY for each colour
//     clip          the rest of a CLIPDEF
// The bodies lie in base/display/resourcemanager/.
#pragma once

#include "base/model/dib.h"
#include "base/model/resources.h"
#include "common/globalblock.h"

#include <initializer_list>
#include <optional>

namespace base {

struct RESDATAHEADER {
    static constexpr uint16_t oldVersion = 8, currentVersion = 512;
    // Of a bitmap with a chroma key, of menu bars, and of whatever an outside editor has written.
    static constexpr uint16_t extendedVersion = 513;

    Stored<uint16_t> version;
    Stored<ResourceType> type;
    Stored<uint32_t> length;  // of all the data. Written, but never believed.
};
static_assert(liesInPlace<RESDATAHEADER>(8));

struct BitmapFileHeader {
    static constexpr uint16_t bitmapMark = 'B' | 'M' << 8;

    Stored<uint16_t> mark = bitmapMark;
    Stored<uint32_t> fileSize;
    Stored<uint32_t> reserved;
    Stored<uint32_t> bitsOffset;
};
static_assert(liesInPlace<BitmapFileHeader>(14));

struct CHROMAKEYINFO {
    static constexpr uint16_t currentVersion = 256;

    Stored<uint16_t> version = currentVersion;
    uint8_t isUsed : 1 = 0, otherFlags : 7 = 0;
    uint8_t moreFlags = 0;
    Stored<COLORREF> color;  // where the ground shows through
    Stored<uint32_t> reserved;
};
static_assert(liesInPlace<CHROMAKEYINFO>(12));

struct PaletteHead {
    static constexpr uint16_t currentVersion = 0x300;

    Stored<uint16_t> version = currentVersion;
    Stored<uint16_t> count;
};
static_assert(liesInPlace<PaletteHead>(4));

// The source follows, the name of a file or of a device, with its NUL.
struct CLIPDEF {
    RESDATAHEADER header;
    uint8_t unused[2];
    Stored<uint32_t> beginPoint, endPoint;
    Stored<uint16_t> timeFormat, mediaType;
    Stored<uint16_t> isFile;
    uint8_t : 1, searchesHardDisk : 1, searchesCd : 1, backgroundPalette : 1, : 4;
    uint8_t moreFlags;
    Stored<uint16_t> priority;
    uint8_t audio[7];
    uint8_t reserved[8];
};
static_assert(liesInPlace<CLIPDEF>(43));

// These point into the data that they were read from.

struct BitmapData {
    DibView dib;
    std::span<const std::byte> file;  // up to the end of the bits
    std::optional<CHROMAKEYINFO> key;

    // None unless it is in use.
    std::optional<COLORREF> keyColor() const
    {
        return key && key->isUsed ? std::optional(key->color.get()) : std::nullopt;
    }
};

struct SharedScriptData {
    std::span<const std::byte> compiled;
    std::span<const std::byte> source;  // compressed
};

template<class R> std::span<const std::byte> bytesOfRecord(const R& record)
{
    static_assert(alignof(R) == 1, "made of Stored<> fields and bytes");
    return std::as_bytes(std::span(&record, 1));
}

// Null when the bytes are too few.
template<class R> const R* recordIn(std::span<const std::byte> bytes, size_t offset = 0)
{
    static_assert(alignof(R) == 1, "made of Stored<> fields and bytes");
    const bool fits = offset <= bytes.size() && bytes.size() - offset >= sizeof(R);
    return fits ? reinterpret_cast<const R*>(bytes.data() + offset) : nullptr;
}

#pragma GCC visibility push(default)

// What follows the header.
Result<std::span<const std::byte>> resourceBody(std::span<const std::byte> data);
Result<BitmapData> readBitmapFile(std::span<const std::byte> file);
Result<BitmapData> readBitmapData(std::span<const std::byte> data);
// The chroma key that may stand at the beginning of these bytes.
std::optional<CHROMAKEYINFO> findChromaKey(std::span<const std::byte> behindBits);
Result<SharedScriptData> readSharedScriptData(std::span<const std::byte> data);

using ByteParts = std::initializer_list<std::span<const std::byte>>;
Result<GlobalBlock> joinInBlock(ByteParts parts);
// The same behind a header.
Result<GlobalBlock> makeResourceData(ResourceType type, ByteParts parts,
                                     uint16_t version = RESDATAHEADER::currentVersion);
Result<GlobalBlock> makeBitmapData(const DibView& dib, const std::optional<CHROMAKEYINFO>& key);

#pragma GCC visibility pop

}
