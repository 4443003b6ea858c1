// Texts on their way out of records and into them.

#include "base/model/stored.h"

#include "base/model/blocks.h"
#include "base/store/core.h"
#include "base/value/value.h"

#include <string>

namespace base {
namespace {

// A copy: the text may lie in the very block that is about to move.
std::string copyOf(const char* text) { return text ? text : ""; }

}

// Answers the bytes the text needs with its final zero, even when it didn't fit. "abc" needs 4:
// with size 3 the buffer stays as it was, the status is BufferTooSmall and the answer is still 4,
// so the caller can try again with enough room.
uint32_t StrCopyToBuffer(STATUS* status, char* buffer, const char* text, uint32_t size)
{
    *status = 0;
    // An empty text counts as 0 bytes, not 1, though its zero is written where there is room. With
    // size 0 the buffer isn't touched and may be null.
    if (!text || !*text) {
        if (size != 0)
            *buffer = 0;
        return 0;
    }
    const auto needed = uint32_t(std::strlen(text) + 1);
    if (size < needed)
        *status = STATUS(Status::BufferTooSmall);
    else
        std::memcpy(buffer, text, needed);
    return needed;
}

Result<VALUE> StrToVALUE(ENVPACKET* packet, const char* text)
{
    VALUE value;
    if (!newString(packet, &value, text ? text : ""))
        return Status::NoMemory;
    return value;
}

Result<uint16_t> ObjSetNearString(OP anyOfSegment, uint16_t nearOffset, const char* text)
{
    const std::string copy = copyOf(text);
    if (copy.empty()) {
        if (nearOffset)
            TRY(freeNearBlock(anyOfSegment, nearOffset));
        return uint16_t{0};
    }
    const auto size = uint32_t(copy.size() + 1);
    // Resizing may give another offset, so the caller must keep the answer in place of the old
    // one. The address is taken only afterwards.
    TRY_SET(const uint16_t block,
            nearOffset ? resizeNearBlock(anyOfSegment, nearOffset, size) : newNearBlock(anyOfSegment, size));
    std::memcpy(ObjNearToOP(anyOfSegment, block), copy.c_str(), size);
    return block;
}

// Works as ObjSetNearString does, but no text is noNearHandle here, not 0.
Result<uint16_t> ObjSetIndexedString(OP anyOfSegment, uint16_t handle, const char* text)
{
    const std::string copy = copyOf(text);
    if (copy.empty()) {
        if (handle != noNearHandle)
            TRY(ObjFreeNearHandle(anyOfSegment, handle));
        return noNearHandle;
    }
    const auto size = uint32_t(copy.size() + 1);
    TRY_SET(const uint16_t block,
            handle != noNearHandle ? ObjReallocNearHandle(anyOfSegment, handle, size)
                                   : newHandleBlock(anyOfSegment, size));
    std::memcpy(ObjNearHandleToOP(anyOfSegment, block), copy.c_str(), size);
    touchQuietly(anyOfSegment);
    return block;
}

}
