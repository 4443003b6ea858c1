// Reading and making the data of resources.

#include "base/model/resourcedata.h"

#include "base/model/handlercache.h"
#include "base/model/scripts.h"

namespace base {
namespace {

using Bytes = std::span<const std::byte>;

// Allocates once for all parts and copies them one behind another. With no room in front, parts of
// 10 and 6 bytes make a block of 16, the second starting at offset 10.
Result<GlobalBlock> joinBehind(size_t roomInFront, ByteParts parts)
{
    size_t size = roomInFront;
    for (const Bytes part : parts)
        size += part.size();
    // A total that doesn't fit in 32 bits isn't cut down but ends as NoMemory.
    GlobalBlock block(size <= UINT32_MAX ? CdbGlobalAlloc(GHND, uint32_t(size)) : 0);
    if (!block)
        return Status::NoMemory;
    auto to = block.bytes().begin() + ptrdiff_t(roomInFront);
    for (const Bytes part : parts)
        to = std::ranges::copy(part, to).out;
    return block;
}

}

Result<Bytes> resourceBody(Bytes data)
{
    // A header with nothing behind it passes and gives an empty body.
    if (data.size() < sizeof(RESDATAHEADER))
        return Status::BadResource;
    return data.subspan(sizeof(RESDATAHEADER));
}

Result<BitmapData> readBitmapFile(Bytes file)
{
    const auto* const header = recordIn<BitmapFileHeader>(file);
    // The offset must lie between the end of this header and the end of the file, or the spans
    // taken below would reach outside.
    if (!header || header->mark != BitmapFileHeader::bitmapMark || header->bitsOffset < sizeof *header
        || header->bitsOffset > file.size())
        return Status::BadResource;
    BitmapData bitmap;
    TRY_SET(bitmap.dib, readDibApart(file.subspan(sizeof *header), file.subspan(header->bitsOffset)));
    // The info must end before the bits begin; a gap between them is allowed. With 14 bytes of
    // file header and 40 of info, 54 is the smallest offset accepted.
    if (sizeof *header + bitmap.dib.info.size() > header->bitsOffset)
        return Status::BadResource;
    // The file ends with its last bits, so that readBitmapData can look for a colour key right
    // behind them.
    bitmap.file = file.first(header->bitsOffset + bitmap.dib.bits.size());
    return bitmap;
}

Result<BitmapData> readBitmapData(Bytes data)
{
    TRY_SET(const Bytes file, resourceBody(data));
    TRY_SET(BitmapData bitmap, readBitmapFile(file));
    // The header is read unchecked because resourceBody has already made sure of its length. In
    // older versions, bytes behind the bits are ignored.
    if (recordIn<RESDATAHEADER>(data)->version >= RESDATAHEADER::extendedVersion)
        bitmap.key = findChromaKey(file.subspan(bitmap.file.size()));
    return bitmap;
}

std::optional<CHROMAKEYINFO> findChromaKey(Bytes behindBits)
{
    const auto* const key = recordIn<CHROMAKEYINFO>(behindBits);
    // A key that is cut short or has another version counts as none; the bitmap stays usable.
    return key && key->version == CHROMAKEYINFO::currentVersion ? std::optional(*key) : std::nullopt;
}

Result<SharedScriptData> readSharedScriptData(Bytes data)
{
    const auto* const head = recordIn<SharedScriptHead>(data);
    // Bytes beyond the two parts are tolerated. Both results point into data and last no longer
    // than it does.
    if (!head || data.size() < sizeof *head + head->compiledSize + head->sourceSize)
        return Status::Damaged;
    return SharedScriptData{data.subspan(sizeof *head, head->compiledSize),
                            data.subspan(sizeof *head + head->compiledSize, head->sourceSize)};
}

Result<GlobalBlock> joinInBlock(ByteParts parts) { return joinBehind(0, parts); }

Result<GlobalBlock> makeResourceData(ResourceType type, ByteParts parts, uint16_t version)
{
    // The header's room is left in front and filled in once the block exists; the size written
    // there includes the header.
    TRY_SET(GlobalBlock block, joinBehind(sizeof(RESDATAHEADER), parts));
    *reinterpret_cast<RESDATAHEADER*>(block.bytes().data()) = {version, type, uint32_t(block.bytes().size())};
    return block;
}

Result<GlobalBlock> makeBitmapData(const DibView& dib, const std::optional<CHROMAKEYINFO>& key)
{
    BitmapFileHeader file;
    file.bitsOffset = uint32_t(sizeof file + dib.info.size());
    // The key isn't counted: 54 bytes in front and 100 of bits give 154 with or without one. The
    // version below is what tells a reader to look for it.
    file.fileSize = uint32_t(file.bitsOffset + dib.bits.size());
    return makeResourceData(ResourceType::Bitmap,
                            {bytesOfRecord(file), dib.info, dib.bits, key ? bytesOfRecord(*key) : Bytes()},
                            key ? RESDATAHEADER::extendedVersion : RESDATAHEADER::currentVersion);
}

}
