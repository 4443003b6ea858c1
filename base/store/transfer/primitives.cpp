// Numbers and blocks of bytes in a transfer stream. While it is open its position
// never lies behind its limit.

#include "base/model/transfer.h"

#include "base/model/handlercache.h"
#include "base/model/stored.h"
#include "base/objfile/objfile.h"
#include "common/result.h"
#include "platform/memory.h"

#include <cstring>

namespace base {
namespace {

// Blocks grow to multiples of this, so that many small writes don't each reallocate.
constexpr uint64_t growth = 256;

template<class T> int writeNumber(XFERSTREAM* stream, T number)
{
    if (!XferReserve(stream, sizeof number))
        return 0;
    XferPut(stream, &number, sizeof number);
    return 1;
}

template<class T> Result<T> readNumber(XFERSTREAM* stream)
{
    T number;
    if (!XferRead(stream, &number, sizeof number))
        return Status::EndOfStream;
    return number;
}

// Its bytes are all there, so reading them can't fail.
Result<uint32_t> readBlockSize(XFERSTREAM* stream)
{
    TRY_SET(const uint32_t size, XferReadLong(stream));
    // The position is already behind the size here, so what remains is compared with the contents
    // alone. A damaged size is refused before anybody allocates that much.
    return size <= stream->limit - stream->position ? Result(size) : Status::EndOfStream;
}

}

// Makes room for count bytes from the position on, without moving it. With position 250, limit 256
// and count 10, 260 bytes are needed and the block grows to 512.
int XferReserve(XFERSTREAM* stream, uint32_t count)
{
    // In 64 bits, for the sum of two 32-bit numbers could wrap and seem to fit.
    const uint64_t needed = uint64_t{stream->position} + count;
    if (needed <= stream->limit)
        return 1;
    const uint64_t room = (needed + growth - 1) / growth * growth;
    if (room > UINT32_MAX)
        return 0;
    // The lock is given up so that the block may move. It is taken again whether or not it grew:
    // after a failure the old block and limit still hold, and the last comparison answers 0.
    GlobalUnlock(stream->memory);
    if (const HGLOBAL grown = CdbGlobalReAlloc(stream->memory, uint32_t(room), GHND)) {
        stream->memory = grown;
        stream->limit = uint32_t(room);
    }
    stream->data = static_cast<std::byte*>(GlobalLock(stream->memory));
    return needed <= stream->limit;
}

void XferPut(XFERSTREAM* stream, const void* bytes, uint32_t count)
{
    assert(count <= stream->limit - stream->position);
    if (count > 0)
        std::memcpy(stream->data + stream->position, bytes, count);
    stream->position += count;
}

int XferWriteWord(XFERSTREAM* stream, uint16_t word) { return writeNumber(stream, word); }

int XferWriteLong(XFERSTREAM* stream, uint32_t number) { return writeNumber(stream, number); }

int XferWriteBlock(XFERSTREAM* stream, const void* bytes, uint32_t count)
{
    // Size and bytes are reserved together, so a failure never leaves a size without its bytes.
    // The first test keeps the sum within 32 bits.
    if (count > UINT32_MAX - sizeof count || !XferReserve(stream, count + sizeof count))
        return 0;
    XferPut(stream, &count, sizeof count);
    XferPut(stream, bytes, count);
    return 1;
}

int XferRead(XFERSTREAM* stream, void* buffer, uint32_t count)
{
    // Subtracting can't wrap, as position + count could. A read that asks for too much takes
    // nothing and leaves the position.
    if (count > stream->limit - stream->position)
        return 0;
    if (count > 0)
        std::memcpy(buffer, stream->data + stream->position, count);
    stream->position += count;
    return 1;
}

Result<uint16_t> XferReadWord(XFERSTREAM* stream) { return readNumber<uint16_t>(stream); }

Result<uint32_t> XferReadLong(XFERSTREAM* stream) { return readNumber<uint32_t>(stream); }

Result<uint16_t> XferReadNearBlock(XFERSTREAM* stream, ObjectClass tag, OP anyOfSegment)
{
    TRY_SET(const uint32_t size, readBlockSize(stream));
    // An empty block is stored as offset 0, without allocating.
    if (size == 0)
        return uint16_t{0};
    TRY_SET(const uint16_t block, ask(ObjNewNear, anyOfSegment, uint16_t(tag), size));
    XferRead(stream, ObjNearToOP(anyOfSegment, block), size);
    return block;
}

}
