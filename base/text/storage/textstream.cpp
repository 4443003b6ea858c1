// A whole text in a transfer stream. The characters stand there as a book stores them, behind
// their TEXTDATA; of an empty text there is only the length.

#include "base/text/textstreams.h"

#include "base/model/layer.h"
#include "base/model/stored.h"
#include "base/model/transfer.h"
#include "base/tables/objectclass.h"
#include "base/text/inner/runstream.h"
#include "base/text/inner/snapshots.h"
#include "base/text/inner/storage.h"

namespace base {
namespace {

// Puts a text into a stream and reads it back in the same order: owner, length, characters, runs.
// Reading is split after the owner, so readTextOwner must have taken its part before
// readTextElement goes on from there.
Status writeText(const StoredText& text, XFERSTREAM* stream)
{
    const bool ofPage = classOf(&text.field()) == ObjectClass::RecordField;
    const auto length = uint16_t(text.textLength());
    // The id is written only behind a flag other than 0, which is how readTextOwner knows whether
    // to read one.
    if (!XferWriteWord(stream, ofPage) || (ofPage && !XferWriteLong(stream, text.field().id))
        || !XferWriteWord(stream, length))
        return Status::NoMemory;
    if (length == 0)
        return Status::Ok;
    // Capacity equals length here, so no unused bytes are sent.
    const TEXTDATA head{length, length};
    const uint32_t size = sizeof head + length;
    if (!XferWriteLong(stream, size) || !XferReserve(stream, size))
        return Status::NoMemory;
    XferPut(stream, &head, sizeof head);
    XferPut(stream, text.text().data(), length);
    if (text.runs().empty())
        return XferWriteWord(stream, 0) ? Status::Ok : Status::NoMemory;
    return XferWriteItemTable(text, stream, 0, length);
}

Status readText(StoredText& text, XFERSTREAM* stream, HotwordIds ids)
{
    TRY_SET(const uint16_t length, XferReadWord(stream));
    if (length == 0)
        return Status::Ok;
    TRY_SET(const uint32_t size, XferReadLong(stream));
    TEXTDATA head;
    if (!XferRead(stream, &head, sizeof head))
        return Status::EndOfStream;
    // The capacity may exceed the length, but the size must fit it exactly.
    if (head.length != length || head.capacity < length || size != sizeof head + head.capacity)
        return Status::Damaged;
    // All of the capacity is read, though only the length is inserted; otherwise the runs would be
    // looked for among the unused bytes.
    std::string characters(head.capacity, '\0');
    if (!XferRead(stream, characters.data(), head.capacity))
        return Status::EndOfStream;

    text.markLayoutStale();
    // The characters go in first, because readRuns checks graphics against them.
    TRY(text.textInsert({characters.data(), length}, 0));
    TRY(readRuns(text, stream, 0, length, ids));
    text.mergeRuns();
    return Status::Ok;
}

}

Status writeTextElement(XFERSTREAM* stream, OP field, WhichText which)
{
    return writeText(StoredText(field, which), stream);
}

Result<uint32_t> readTextOwner(XFERSTREAM* stream)
{
    TRY_SET(const uint16_t ofPage, XferReadWord(stream));
    return ofPage ? XferReadLong(stream) : noObjectId;
}

Status readTextElement(XFERSTREAM* stream, OP field, WhichText which, HotwordIds ids)
{
    StoredText text(field, which);
    return readText(text, stream, ids);
}

}
