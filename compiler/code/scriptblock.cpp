// Collects finished handlers in the order of the source, and makes the compiled
// script and the debugger's table of them. Offsets in both are words, hence the
// limits; whatever would pass one stops the compilation with Mistake::ScriptTooLarge.

#include "compiler/inner/scriptblock.h"

#include "compiler/inner/unit.h"
#include "platform/letters.h"
#include "platform/memory.h"
#include "util/names.h"

namespace compiler {
namespace {

// Handlers are appended one at a time to three growing stores: their bytes, an index of name
// hashes and offsets, and the debugger's records, while a mask of known messages and a flag gather
// beside them. HandlerDefined searches that same index, so it knows just the handlers appended so
// far. Once the last one is in, makeBlock joins a header, the index and the bytes into one global
// block, and makeDebugTable copies out the records.
constexpr size_t bufferLimit = 65450;
// Holds for header, index and handlers together.
constexpr size_t blockLimit = 65379;

// Room for n more bytes, zeroed.
uint8_t* grow(std::vector<uint8_t>& buffer, size_t n)
{
    const size_t length = buffer.size();
    if (length + n > bufferLimit)
        throw CompileError{Mistake::ScriptTooLarge};
    buffer.resize(length + n);
    // Good until the buffer grows again, since a resize may move its bytes.
    return buffer.data() + length;
}

void copyTo(void* to, const void* from, size_t bytes)
{
    if (bytes)
        std::memcpy(to, from, bytes);
}

// A new block of so many bytes, filled by the action.
template<class Fill> HGLOBAL newBlock(size_t bytes, Fill&& fill)
{
    const HGLOBAL block = GlobalAlloc(GHND, bytes);
    // Without memory the action doesn't run and the caller gets null.
    if (block) {
        fill(static_cast<uint8_t*>(GlobalLock(block)));
        GlobalUnlock(block);
    }
    return block;
}

}

bool HandlerArea::HandlerDefined(std::string_view name, uint8_t kind) const
{
    // The hash that AppendHandler keeps.
    const uint32_t hash = CompilerHashName(std::string(name).c_str(), kind);
    for (const IndexEntry& entry : index_) {
        // Different names can share these 16 bits, so kind and name are compared as well.
        if (entry.hash != uint16_t(hash))
            continue;
        const uint8_t* const handler = &area_[entry.offset];
        const auto* const other = reinterpret_cast<const char*>(handler + loadNumber<uint16_t>(handler + 5));
        if (*handler == kind && IsSameName(name, other))
            return true;
    }
    return false;
}

void HandlerArea::AppendHandler(HandlerHeader header, std::span<const uint8_t> code, std::string_view name,
                                std::span<const DebugRecord> debug)
{
    const auto offset = uint16_t(area_.size());
    // The extra byte stays zero and ends the name.
    uint8_t* const handler = grow(area_, header.nameOffset + name.size() + 1);
    const std::vector<std::byte> head = writeRecord(header);
    copyTo(handler, head.data(), head.size());
    copyTo(handler + handlerHeaderBytes, code.data(), code.size());
    copyTo(handler + header.nameOffset, name.data(), name.size());

    if (!debug.empty()) {
        uint8_t* const group = grow(debug_, 2 + debug.size_bytes());
        storeNumber<uint16_t>(group, uint16_t(debug.size()));
        copyTo(group + 2, debug.data(), debug.size_bytes());
    }

    // Two bytes of count and four for each entry, the new one included: with 10 entries kept, 46
    // bytes.
    if (4 * index_.size() + 6 > bufferLimit)
        throw CompileError{Mistake::ScriptTooLarge};
    const auto* const kept = reinterpret_cast<const char*>(handler + header.nameOffset);
    index_.push_back({uint16_t(CompilerHashName(kept, header.kind)), offset});

    const uint32_t message = SymLookupNumber(SYM_MESSAGES, kept) - SYM_FOUND;
    // Unsigned, so 0 wraps round and fails; 1 to 32 pass, and 3 sets bit 2.
    if (message - 1 < 32)
        messageMask_ |= 1u << (message - 1);
    notifies_ |= header.kind == 4 || header.kind == 8;
}

HGLOBAL HandlerArea::makeBlock(bool withSource, uint16_t* size) const
{
    BlockHeader header;
    header.messageMask = messageMask_;
    // Narrowed before the check below, which throws before a cut number is used.
    header.areaOffset = uint16_t(header.indexOffset + 2 + 4 * index_.size());
    // Without the source the length is 0, though the bytes are still copied.
    header.areaLength = withSource ? uint16_t(area_.size()) : 0;
    header.notifyFlag = notifies_;

    const size_t total = header.indexOffset + 2 + 4 * index_.size() + area_.size();
    if (total > blockLimit)
        throw CompileError{Mistake::ScriptTooLarge};
    *size = uint16_t(total);
    return newBlock(total, [&](uint8_t* block) {
        const std::vector<std::byte> head = writeRecord(header);
        copyTo(block, head.data(), head.size());
        storeNumber<uint16_t>(block + header.indexOffset, uint16_t(index_.size()));
        copyTo(block + header.indexOffset + 2, index_.data(), 4 * index_.size());
        copyTo(block + header.areaOffset, area_.data(), area_.size());
    });
}

HGLOBAL HandlerArea::makeDebugTable(uint16_t* size) const
{
    *size = uint16_t(debug_.size() + 2);
    return newBlock(*size, [&](uint8_t* table) {
        copyTo(table, debug_.data(), debug_.size());
        // Ends the table where the count of another group would stand.
        storeNumber<uint16_t>(table + debug_.size(), 0xFFFF);
    });
}

}
