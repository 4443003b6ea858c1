// Writes the code of one handler: instructions, jumps, literals, the places of
// its variables in the frame, and records for the debugger.
//
//     emitter.emit(OP_PUSH_DWORD, 5);
//     emitter.emit(OP_JUMP_IF_FALSE, label);  ...  emitter.place(label);
//     emitter.emit(OP_SEND_NAMED, emitter.nameLiteral(name, mode), mode);
//
// The frame, from the address that the machine keeps: +12 and up the parameters,
// +8 the bytes of the arguments, below it the slots. A slot is 4 bytes that
// begin at its offset. Those for script values (allocateScalar) come first, those
// for anything else (allocateBlock) below them. The tree reserves block slots
// before all scalar ones are known: code that uses such a slot takes its final
// offset from `rebase`.
//
// Text that a running handler executes has no frame of its own. Its slots lie
// upwards in the variables block of that handler, which code reaches through the
// variables record; loadCell, storeCell and the functions of symbols.h know.
#pragma once

#include "compiler/compiler.h"
#include "compiler/inner/slottable.h"
#include "pcode/opcodes.h"
#include "pcode/types.h"

#include <span>

namespace compiler {

using namespace pcode;

struct CompileUnit;

// A place in the code that jumps lead to, before or after it is known. While it
// isn't, each operand that waits for it holds the place of the one before.
struct CodeLabel {
    static constexpr uint16_t none = 0xFFFF;

    uint16_t chain = none;
    uint16_t position = none;

    bool placed() const { return position != none; }
};

// Bytes behind the code. Equal ones are kept once.
struct LiteralEntry {
    CodeLabel label = {};
    bool addNul = false;
    std::string_view bytes = {};
};

// Raises ScriptTooLarge.
[[noreturn]] void failTooLarge();

// Items in a row that grow in the arena, up to a limit that offsets can tell.
template<class T> class CodeBuffer {
public:
    // Not active: it only counts.
    CodeBuffer(Arena& arena, bool active, uint32_t limit) : arena_(&arena), limit_(limit), keep_(active ? ~0u : 0) {}

    // Room for n more items, n <= 16; `added` tells how many were written.
    T* room(uint32_t n = 16)
    {
        if (length_ + n > capacity_)
            grow(n);
        return data_ + (length_ & keep_);
    }
    void added(uint32_t n) { length_ += n; }

    void append(std::span<const T> items)
    {
        const auto n = uint32_t(items.size());
        if (length_ + n > capacity_)
            grow(n);
        if (keep_)
            std::copy(items.begin(), items.end(), data_ + length_);
        length_ += n;
    }

    bool active() const { return keep_; }
    uint32_t length() const { return length_; }
    bool tooLong() const { return length_ >= limit_; }
    T* at(uint32_t n) { return data_ + n; }
    std::span<const T> items() const { return {data_, keep_ ? length_ : 0}; }

private:
    [[gnu::noinline]] void grow(uint32_t n)
    {
        const uint32_t most = limit_ + 16;
        if (length_ + n > most)
            failTooLarge();
        if (!keep_) {
            // Everything is written to the same place.
            data_ = static_cast<T*>(arena_->allocate(16 * sizeof(T)));
            capacity_ = most;
            return;
        }
        capacity_ = std::min(std::max({capacity_ * 2, length_ + n, 512u}), most);
        T* const grown = static_cast<T*>(arena_->allocate(capacity_ * sizeof(T)));
        if (data_)
            std::copy(data_, data_ + length_, grown);
        data_ = grown;
    }

    Arena* arena_;
    T* data_ = nullptr;
    uint32_t length_ = 0;
    uint32_t capacity_ = 0;
    uint32_t limit_;
    uint32_t keep_;
};

class EmitContext {
public:
    explicit EmitContext(CompileUnit& unit);

    CompileUnit& unit;
    const bool inHandler;  // the code runs in the frame of a running handler

    // --- Instructions

    // Operands as they follow the opcode, the first one in the lowest bits.
    void emit(Opcode op, uint64_t operands = 0)
    {
        uint8_t* const at = code_.room();
        at[0] = op;
        std::memcpy(at + 1, &operands, sizeof operands);
        code_.added(opcodes[op].length());
    }
    void emit(Opcode op, CodeLabel& target)
    {
        *code_.room() = op;
        code_.added(1);
        refer(target);
    }
    // A literal, then what may follow it in the instruction.
    void emit(Opcode op, LiteralEntry& literal, uint32_t rest = 0)
    {
        emit(op, literal.label);
        addBytes(rest, opcodes[op].length() - 3);
    }
    // With a frame offset, or two offsets, in front of the literal.
    void emitNamed(Opcode op, uint32_t offsets, LiteralEntry& name)
    {
        *code_.room() = op;
        code_.added(1);
        addBytes(offsets, opcodes[op].length() - 3);
        refer(name.label);
    }

    static constexpr uint32_t pair(int first, int second) { return uint16_t(first) | uint32_t(uint16_t(second)) << 16; }

    uint16_t offset() const { return uint16_t(code_.length()); }
    void place(CodeLabel& label);

    void pushSmallInteger(uint32_t number) { emit(number <= 255 ? OP_PUSH_BYTE : OP_PUSH_WORD, number); }
    void pushNumber(uint32_t integer);
    void pushNumber(double real);
    // 59, or the handler's own copy of the current window (special slot 2).
    void loadSpecial(uint8_t index);

    // The bytes follow only in calls that leave the arguments to the machine.
    void emitCall(Opcode kind, unsigned routine, unsigned bytes) { emit(kind, routine | uint64_t{bytes} << 16); }

    // A value on the stack gets another type. The last one takes the result of a
    // function outside the machine.
    void convert(int from, int to);
    void convertValue(int to);
    void convertExternalResult(int from, int to);

    // --- Literals

    LiteralEntry& literal(std::string_view bytes, bool addNul);
    // Of a handler, as the store finds it: the hash holds the handler's kind.
    LiteralEntry& nameLiteral(std::string_view name, uint8_t kind);
    // For routines that compile a text: the handler's record for them, and in the
    // upper half what of the variables block the text at hand works with itself.
    void pushTextRecord();
    void pushVariableTable();
    void setVariableTable(std::string_view stored) { variableTable_ = &literal(stored, false); }

    // Where a routine that compiles a text goes on afterwards.
    void pushContinuation();
    void placeContinuation() { place(continuation_); }

    // --- Frame

    int allocateScalar();
    int allocateBlock(unsigned bytes);
    // In a handler: new slots begin behind so many bytes.
    void keepRoom(int bytes);
    int nextParameter() { return 12 + 4 * parameters_++; }
    unsigned parameterCount() const { return parameters_; }
    int rebase(int blockSlot) const { return blockSlot + std::max(firstBlock_, 0) - scalarBytes_; }
    unsigned frameBytes() const { return unsigned(frameBytes_); }

    // Scratch slots of the tree, by width: 2, 4 or 16 bytes. The offset is final.
    void loadCell(int slot, unsigned bytes);
    void storeCell(int slot, unsigned bytes);

    void ensureIt();
    void ensureMessageSlots();
    void ensureVariablesRecord();
    int itSlot() const { return it_; }            // 0: the handler has none
    int messageSlot() const { return message_; }  // self; target lies 4 bytes below
    int textRecordSlot() const { return record_; }
    void cacheWindow(int slot) { window_ = slot; }  // holds special slot 2; 0: none

    // Entry of a handler.
    void clearVariablesRecord();
    void initialiseSlots();
    void beginBody() { body_ = offset(); }

    void loadIt() { emit(OP_LOAD_LOCAL32, uint16_t(it_)); }
    void storeIt();
    void loadSelf() { loadMessage(0); }
    void loadTarget() { loadMessage(1); }

    // --- Debugger

    void record(DebugKind kind, Span source);
    void recordStatement(Span source) { record(DebugKind::Statement, source); }
    void recordExpression(Span source)
    {
        if (source.length)
            record(DebugKind::Expression, source);
    }

    // --- End

    // Of a text that runs in a handler: back to where that waits.
    void resume(uint32_t word);

    // Ends the code, writes the literals behind it and adds the handler to the
    // script. Raises HandlerRedefined when there is one of that name and kind.
    void finishHandler(std::string_view name, uint8_t kind, Span source);

private:
    void refer(CodeLabel& target);
    void loadMessage(int which);
    void addBytes(uint32_t bytes, unsigned n)
    {
        std::memcpy(code_.room(), &bytes, 4);
        code_.added(n);
    }
    void writeLiterals();
    void checkDistances() const;
    void checkFrame() const;

    CodeBuffer<uint8_t> code_;
    CodeBuffer<DebugRecord> debug_;
    SlotTable<LiteralEntry> literals_;
    LiteralEntry* variableTable_ = nullptr;
    CodeLabel continuation_;
    int parameters_ = 0;
    int frameBytes_ = 0;  // in a handler: where the next slot lies
    int scalarBytes_ = 0;
    int blockBytes_ = 0;
    int firstBlock_ = -1;  // scalar bytes when the first block slot was made
    int it_ = 0;
    int message_ = 0;
    int record_ = 0;
    int window_ = 0;
    uint16_t body_ = 0;
};

}
