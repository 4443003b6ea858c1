// The compiled form of a script, as it lies in a book and in memory, and the
// check that it gets before any of it runs.
//
//     16 bytes     header
//     2 + 4 n      index: number of handlers, then name hash and offset of each
//     ...          the handlers: header, code, literals, name
//
// Code ends with OP_END. Literals follow it; code names them by distance.
//
// The store checks a handler before it hands out the copy that runs. The
// machine checks code once more when it meets it
// for the first time, because it also runs code that was never stored.
#pragma once

#include "common/records.h"
#include "common/types.h"
#include "pcode/opcodes.h"
#include "pcode/routines.h"

#include <cstring>
#include <string_view>

namespace pcode {

struct BlockHeader {
    static constexpr uint16_t currentVersion = 568;

    uint16_t version = currentVersion;
    uint32_t messageMask = 0;  // bit n - 1: some handler answers message n
    uint16_t indexOffset = 16;
    uint16_t areaOffset = 18;
    uint16_t reserved = 0;
    uint16_t areaLength = 0;  // 0 when the text wasn't kept
    uint16_t notifyFlag = 0;  // 1: some handler is of kind 4 or 8

    static constexpr void layout(auto& bytes, auto& h)
    {
        bytes.fields(h.version, h.messageMask, h.indexOffset, h.areaOffset, h.reserved, h.areaLength, h.notifyFlag);
    }
};
static_assert(storedSize<BlockHeader>() == 16);

struct HandlerHeader {
    uint8_t kind = 0;  // 0, 1 get, 2 set, 4 notify before, 8 notify after; + 64: command window
    uint16_t sourceStart = 0;
    uint16_t sourceLength = 0;
    uint16_t nameOffset = 0;  // from the beginning of this header
    uint16_t bodyOffset = 0;  // in the code, behind the entry sequence
    uint16_t recordSlot = 0;  // frame offsets; 0: none
    uint16_t messageSlot = 0;
    uint16_t itSlot = 0;
    uint16_t scalarBytes = 0;
    uint16_t blockBytes = 0;

    static constexpr void layout(auto& bytes, auto& h)
    {
        bytes.fields(h.kind, h.sourceStart, h.sourceLength, h.nameOffset, h.bodyOffset, h.recordSlot, h.messageSlot,
                     h.itSlot);
        bytes.unused(10);
        bytes.fields(h.scalarBytes, h.blockBytes);
    }
};
constexpr uint32_t handlerHeaderBytes = 29;
static_assert(storedSize<HandlerHeader>() == handlerHeaderBytes);

// In the frame of a handler that executes texts, at its recordSlot: the variables
// that these texts have made. Compiled code clears it, the compiler fills it. Both
// blocks lie in the heap of the scripts, in the handler's frame there.
struct VariablesRecord {
    Addr32 values = 0;   // the variables block: their slots, and room that texts work in
    Addr32 table = 0;    // names and types (compiler/inner/symbols.h)
    uint16_t bytes = 0;  // of the block
    uint16_t reserved = 0;
};
static_assert(sizeof(VariablesRecord) == 12);

// Where code comes from. Only stubs of linked functions call native ones.
enum class CodeOrigin { Script, Stub };

// What the check finds out about code. The marks are one for each byte.
struct CheckedCode {
    static constexpr uint8_t Start = 1, Target = 2;  // of an instruction; of a jump

    std::vector<uint8_t> marks;

    uint32_t length() const { return uint32_t(marks.size()); }  // with OP_END and its operand
    bool startsAt(uint32_t offset) const { return offset < marks.size() && marks[offset] & Start; }
};

// Code, literals and whatever follows them. Every instruction, jump and name is
// followed once, so that running the code needs no tests for them.
inline Result<CheckedCode> checkCode(std::span<const uint8_t> bytes, CodeOrigin origin = CodeOrigin::Script)
{
    CheckedCode checked;
    const auto word = [&](size_t at) { return loadNumber<uint16_t>(&bytes[at]); };
    const auto isText = [&](size_t at) {
        return at < bytes.size() && std::memchr(&bytes[at], 0, bytes.size() - at) != nullptr;
    };

    for (size_t at = 0;;) {
        if (at >= bytes.size() || bytes[at] >= std::size(opcodes))
            return Status::Damaged;
        const uint8_t op = bytes[at];
        const OpcodeInfo& info = opcodes[op];
        if (info.length() > bytes.size() - at || at + info.length() > 0xFFFF)
            return Status::Damaged;
        checked.marks.resize(at + info.length());
        checked.marks[at] |= CheckedCode::Start;
        if (op == OP_END)
            break;
        at += info.length();
    }

    const auto isGood = [&](uint8_t op, size_t operand, size_t next) {
        switch (opcodes[op].operands) {
        case Operands::StackOffset:
            return op != OP_ADJUST_STACK || word(operand) % 4 == 0;
        case Operands::Byte:
            return (op != OP_DUPLICATE && op != OP_ENTER_ARGS) || bytes[operand] % 4 == 0;
        case Operands::Label: {
            const size_t target = next + size_t(int16_t(word(operand)));
            if (op == OP_PUSH_CODE_ADDRESS)
                return target < bytes.size();
            if (!checked.startsAt(uint32_t(std::min<size_t>(target, 0xFFFFFFFF))))
                return false;
            checked.marks[target] |= CheckedCode::Target;
            return true;
        }
        case Operands::PoolLabel:
            return isText(next + word(operand));
        case Operands::FrameAndName:
            return isText(operand + 4 + word(operand + 2) + 6);
        case Operands::FrameOffsetAndName:
            return isText(operand + 6 + word(operand + 4) + 6);
        case Operands::NameAndMode:
            return isText(operand + 2 + word(operand) + 2);
        case Operands::NameModeAndBytes:
            return isText(operand + 2 + word(operand) + 2) && word(operand + 3) % 4 == 0;
        case Operands::Routine:
        case Operands::RoutineAndBytes: {
            const Cfun* const routine = getCfun(word(operand));
            return routine && routine->calleePops() == (op >= OP_CALL_ROUTINE_CALLEE_POPS)
                && (routine->calleePops() || bytes[operand + 2] % 4 == 0);
        }
        case Operands::SizesAndCheck:
            return bytes[operand] < 16;
        case Operands::Native:
            return origin == CodeOrigin::Stub;
        default:
            // The machine's own instructions.
            return op != OP_FRAME_CALL && op != OP_FRAME_CALL_VALUE && op != OP_EXIT && op != OP_EXIT_VALUE
                && op != OP_NO_BEHAVIOUR;
        }
    };
    for (size_t at = 0; bytes[at] != OP_END;) {
        const uint8_t op = bytes[at];
        const size_t next = at + opcodes[op].length();
        if (!isGood(op, at + 1, next))
            return Status::Damaged;
        at = next;
    }
    return checked;
}

class CompiledBlockView {
public:
    struct Handler {
        HandlerHeader header;
        uint16_t nameHash = 0;
        uint32_t codeOffset = 0;  // in the block
        std::string_view name;
        std::span<const std::byte> bytes;  // from its header to the NUL of its name
    };

    // Looks at everything in the block. ScriptTooOld: compile the script again.
    static Result<CompiledBlockView> check(std::span<const std::byte> block)
    {
        TRY_SET(const CompiledBlockView view, checkIndex(block));
        for (unsigned n = 0; n < view.handlerCount(); n++) {
            TRY_SET(const Handler handler, view.checkedHandler(n));
            if (!hasSoundCode(handler.bytes))
                return Status::Damaged;
        }
        return view;
    }

    // The same in three steps, for who wants only one handler: the header and the index, ...
    static Result<CompiledBlockView> checkIndex(std::span<const std::byte> block)
    {
        TRY_SET(const BlockHeader header, readRecord<BlockHeader>(block));
        if (header.version != BlockHeader::currentVersion)
            return header.version < BlockHeader::currentVersion ? Status::ScriptTooOld : Status::NotABook;
        const CompiledBlockView view(block);
        if (header.indexOffset != storedSize<BlockHeader>() || block.size() < header.indexOffset + 2u
            || header.areaOffset != header.indexOffset + 2 + 4 * uint32_t{view.handlerCount()}
            || header.areaOffset > block.size())
            return Status::Damaged;
        return view;
    }

    // ... that a handler's header and name lie in the block, ...
    Result<Handler> checkedHandler(unsigned n) const
    {
        const size_t at = header().areaOffset + size_t{number(indexEntry(n) + 2)};
        const std::span<const std::byte> entry = block_.subspan(std::min(at, block_.size()));
        TRY_SET(const HandlerHeader head, readRecord<HandlerHeader>(entry));
        const std::string_view text(reinterpret_cast<const char*>(entry.data()), entry.size());
        const size_t nul = text.find('\0', head.nameOffset);
        if (head.nameOffset < handlerHeaderBytes || nul == text.npos)
            return Status::Damaged;
        return Handler{head, nameHash(n), uint32_t(at + handlerHeaderBytes),
                       text.substr(head.nameOffset, nul - head.nameOffset), entry.first(nul + 1)};
    }

    // ... and its code. The name counts as part of the literals: an empty one may lie at their end.
    static bool hasSoundCode(std::span<const std::byte> handler)
    {
        const std::span<const std::byte> code = handler.subspan(handlerHeaderBytes);
        const Result<CheckedCode> checked = checkCode({reinterpret_cast<const uint8_t*>(code.data()), code.size()});
        return checked && readRecord<HandlerHeader>(handler)->bodyOffset < checked->length();
    }

    // A block that is known to be sound.
    explicit CompiledBlockView(std::span<const std::byte> checked) : block_(checked) {}

    BlockHeader header() const { return *readRecord<BlockHeader>(block_); }
    uint16_t handlerCount() const { return number(storedSize<BlockHeader>()); }
    uint16_t nameHash(unsigned n) const { return number(indexEntry(n)); }
    Handler handler(unsigned n) const { return *checkedHandler(n); }

private:
    uint16_t number(size_t at) const { return loadNumber<uint16_t>(&block_[at]); }
    static size_t indexEntry(unsigned n) { return storedSize<BlockHeader>() + 2 + 4 * size_t{n}; }

    std::span<const std::byte> block_;
};

}
