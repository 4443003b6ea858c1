// The head of a transfer stream, and what a reader keeps while it is open.

#include "base/model/streams.h"

#include "base/display/resourcetransfer.h"
#include "base/model/context.h"
#include "base/model/handlercache.h"
#include "base/store/classmap.h"
#include "common/records.h"
#include "platform/codepage.h"
#include "platform/memory.h"

namespace base {

int XferOpenWrite(XFERSTREAM* stream)
{
    *stream = {.memory = CdbGlobalAlloc(GHND, 1)};
    // The 0 keeps the place for the length, which XferCloseWrite fills in. The class map follows
    // it, as XferOpenRead expects.
    if (stream->memory && XferWriteLong(stream, 0) && ClassMapWrite(storeContext.classes, stream))
        return 1;
    GlobalUnlock(stream->memory);
    GlobalFree(std::exchange(*stream, {}).memory);
    return 0;
}

HGLOBAL XferCloseWrite(XFERSTREAM* stream)
{
    // Taken before the code page is added, which therefore lies behind the limit that a reader
    // gets.
    const uint32_t length = stream->position;
    XferWriteWord(stream, uint16_t(GetACP()));
    const XFERSTREAM written = std::exchange(*stream, {});
    storeNumber<uint32_t>(written.data, length);
    GlobalUnlock(written.memory);
    // Cuts the block down to what was written. If that fails, the old block is still good and is
    // returned.
    const HGLOBAL shrunk = CdbGlobalReAlloc(written.memory, written.position, 0);
    return shrunk ? shrunk : written.memory;
}

int XferOpenRead(XFERSTREAM* stream, HGLOBAL memory)
{
    *stream = {.memory = memory, .data = static_cast<std::byte*>(GlobalLock(memory)), .position = sizeof(uint32_t)};
    if (!stream->data)
        return 0;
    const size_t size = GlobalSize(memory);
    // A block with no room for the length gets a limit of 0, which the next check refuses.
    stream->limit = size >= stream->position ? loadNumber<uint32_t>(stream->data) : 0;
    if (stream->limit >= stream->position && stream->limit <= size) {
        // The code page is optional: without two bytes behind the limit the stream opens all the
        // same.
        if (size - stream->limit >= sizeof(uint16_t))
            stream->codePage = loadNumber<uint16_t>(stream->data + stream->limit);
        const auto classes = ClassMapRead(storeContext.classes, stream);
        stream->classes = classes.valueOr(nullptr);
        if (classes && (stream->remap = ResMgrNewRemapTable()))
            return 1;
    }
    XferCloseRead(stream);
    return 0;
}

// Unlocks the memory but doesn't free it; that is up to whoever passed it in.
void XferCloseRead(XFERSTREAM* stream)
{
    const XFERSTREAM read = std::exchange(*stream, {});
    GlobalUnlock(read.memory);
    ResMgrFreeRemapTable(read.remap);
    if (read.classes)
        ClassMapFree(read.classes);
}

}
