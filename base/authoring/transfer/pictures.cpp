// What follows the record of a picture in a transfer stream: its header with masks and colours, and its data as
// the book holds them, packed or not.

#include "base/authoring/inner/elements.h"

#include "base/graphics/pictures.h"
#include "base/graphics/stages.h"
#include "base/tables/objectclass.h"

namespace base {
namespace {

using Bytes = std::span<const std::byte>;

// Also serves for no bytes at all, which gives a length of 0 and nothing after it.
Status writeCounted(XFERSTREAM* stream, Bytes bytes)
{
    return written(XferWriteBlock(stream, bytes.data(), uint32_t(bytes.size())));
}

// Where it lies in the stream.
Result<Bytes> readCounted(XFERSTREAM* stream)
{
    TRY_SET(const uint32_t size, XferReadLong(stream));
    // Compared with what is left and not by adding to the position, where a huge size could wrap
    // round.
    if (size > stream->limit - stream->position)
        return Status::EndOfStream;
    // The exchange gives the old position as the start and moves the stream on. The bytes aren't
    // copied, so the span is good only while the stream is open.
    return Bytes(stream->data + std::exchange(stream->position, stream->position + size), size);
}

}

void blankPicture(OP copy, ObjectClass kind)
{
    PictureRecord& record = pictureOf(copy);
    record.gdiIndex = record.header = record.data = 0;
    if (kind == ObjectClass::Stage) {
        stageOf(copy).sharedPen = 0;
        std::ranges::fill(stageOf(copy).ofOneRun, 0);
    }
}

Status writePicture(XFERSTREAM* stream, OP picture)
{
    const PictureRecord& record = pictureOf(picture);
    TRY(writeCounted(stream, headerBlockOfPicture(picture)));
    // An empty part is written all the same, so a reader finds two counted parts for every kind.
    if (record.kind == PictureKind::None)
        return writeCounted(stream, {});
    TRY_SET(const std::vector<std::byte> data, loadStoredPictureData(picture));
    return writeCounted(stream, data);
}

Status readPicture(XFERSTREAM* stream, OP picture)
{
    PictureRecord& record = pictureOf(picture);
    TRY_SET(record.header, XferReadNearBlock(stream, ObjectClass::MemoryBlock, picture));
    // Read before the kind is looked at, so that the empty part is passed over too.
    TRY_SET(const Bytes data, readCounted(stream));
    if (record.kind == PictureKind::None)
        return Status::Ok;
    // The record came earlier in the stream, and its size must agree with the bytes that follow.
    if (data.empty() || data.size() != (record.packed ? record.packedSize : record.dataSize))
        return Status::Damaged;
    const Status stored = replaceStoredBytes(picture, data);
    // Lack of memory is told as such; other failures become one status.
    return stored == Status::Ok || stored == Status::NoMemory ? stored : Status::PictureNotStored;
}

}
