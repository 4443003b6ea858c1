// A whole text in a transfer stream. The characters stand there as a book stores them, behind
// their TEXTDATA; of an empty text there is only the length.

#include "base/text/textstreams.h"

#include "base/classes/layer.h"
#include "base/graphics/transfer.h"
#include "base/store/objectclass.h"
#include "base/store/stored.h"
#include "base/text/inner/lines.h"
#include "base/text/inner/runstream.h"
#include "base/text/inner/snapshots.h"

using namespace text;

namespace {

Status withText(OP field, WhichText which, auto work)
{
    const CurrentText current(field);
    TRY(current.status());
    std::optional<DropDownItems> items;
    if (which == WhichText::Items)
        items.emplace();
    return work();
}

Status writeText(XFERSTREAM* stream)
{
    const bool ofPage = classOf(&wwField()) == ObjectClass::RecordField;
    const auto length = uint16_t(wwTextLength());
    if (!XferWriteWord(stream, ofPage) || (ofPage && !XferWriteLong(stream, wwField().id))
        || !XferWriteWord(stream, length))
        return Status::NoMemory;
    if (length == 0)
        return Status::Ok;
    const TEXTDATA head{length, length};
    const uint32_t size = sizeof head + length;
    if (!XferWriteLong(stream, size) || !XferReserve(stream, size))
        return Status::NoMemory;
    XferPut(stream, &head, sizeof head);
    XferPut(stream, wwText().data(), length);
    if (wwRuns().empty())
        return XferWriteWord(stream, 0) ? Status::Ok : Status::NoMemory;
    return XferWriteItemTable(stream, 0, length);
}

Status readText(XFERSTREAM* stream, HotwordIds ids)
{
    TRY_SET(const uint16_t length, ask(XferReadWord, stream));
    if (length == 0)
        return Status::Ok;
    TRY_SET(const uint32_t size, ask(XferReadLong, stream));
    TEXTDATA head;
    if (!XferRead(stream, &head, sizeof head))
        return Status::EndOfStream;
    if (head.length != length || head.capacity < length || size != sizeof head + head.capacity)
        return Status::Damaged;
    std::string characters(head.capacity, '\0');
    if (!XferRead(stream, characters.data(), head.capacity))
        return Status::EndOfStream;

    wwMarkLayoutStale();
    TRY(wwTextInsert({characters.data(), length}, 0));
    TRY(readRuns(stream, 0, length, ids));
    wwMergeRuns();
    return Status::Ok;
}

}

Status wwWriteTextElement(XFERSTREAM* stream, OP field, WhichText which)
{
    return withText(field, which, [&] { return writeText(stream); });
}

Result<uint32_t> wwReadTextOwner(XFERSTREAM* stream)
{
    TRY_SET(const uint16_t ofPage, ask(XferReadWord, stream));
    return ofPage ? ask(XferReadLong, stream) : noObjectId;
}

Status wwReadTextElement(XFERSTREAM* stream, OP field, WhichText which, HotwordIds ids)
{
    return withText(field, which, [&] { return readText(stream, ids); });
}
