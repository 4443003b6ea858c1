// Code, literals and frame of one handler. The code buffer holds the instructions
// from their first byte on, then the literals: every distance in it is final once
// the literals are written.

#include "compiler/inner/emit.h"

#include "compiler/inner/unit.h"
#include "pcode/routines.h"
#include "util/names.h"

namespace compiler {
namespace {

// Offsets in code and in the frame are words.
constexpr uint32_t codeLimit = 65500;
constexpr uint32_t debugLimit = 8100;
// The largest multiple of 4 that a signed word holds. Outside a handler, slots are negative
// offsets kept in 16 bits.
constexpr int frameLimit = 32764;

}

void failTooLarge() { throw CompileError{Mistake::ScriptTooLarge}; }

EmitContext::EmitContext(CompileUnit& unit)
    : unit(unit),
      inHandler(unit.flags & COMPILE_IN_HANDLER),
      code_(unit.arena, unit.flags & COMPILE_BLOCK, codeLimit),
      debug_(unit.arena, unit.flags & COMPILE_DEBUG, debugLimit),
      literals_(unit.arena)
{
    // Code that runs inside a handler uses that handler's slots instead of making its own. The
    // frame then counts from behind what the handler already takes, so new slots don't overwrite
    // its cells.
    if (const RunningHandler* const running = inHandler ? unit.compilation.running : nullptr) {
        it_ = running->itSlot;
        message_ = running->messageSlot;
        record_ = running->variablesSlot;
        // An offset of 0 would say that there is no slot.
        keepRoom(std::max<int>(running->frameExtent, 4));
    }
}

// --- Jumps

void EmitContext::refer(CodeLabel& target)
{
    // A distance counts from the end of the two-byte operand: a label at 10 and an operand at 20
    // give 10 - 20 - 2 = -12.
    const uint16_t operand = offset();
    if (target.placed()) {
        addBytes(uint32_t(target.position - operand - 2), 2);
    } else {
        // Until the label is placed, its open operands form a list inside the code itself: each
        // holds the offset of the one before it, and the label holds the latest. place() walks
        // that list.
        addBytes(target.chain, 2);
        target.chain = operand;
    }
}

void EmitContext::place(CodeLabel& label)
{
    label.position = offset();
    if (!code_.active())
        return;
    // The link has to be read before the distance overwrites it.
    for (uint16_t operand = label.chain; operand != CodeLabel::none;) {
        uint8_t* const at = code_.at(operand);
        const uint16_t next = loadNumber<uint16_t>(at);
        storeNumber<uint16_t>(at, uint16_t(label.position - operand - 2));
        operand = next;
    }
    label.chain = CodeLabel::none;
}

// Most distances are signed words. In a handler of more than 32 KB one may not fit,
// and it would lead to outside of the code.
void EmitContext::checkDistances() const
{
    const std::span<const uint8_t> code = code_.items();
    if (code.size() <= 0x7FFF)
        return;
    // The literals behind OP_END are not instructions, so the walk must stop there. A distance
    // that doesn't fit has wrapped by 65536, which is more than the code can hold, so it leads
    // outside: 40000 reads as -25536, and from 100 the sum is negative, which as a size_t is
    // larger than the code. One comparison thus covers both ends.
    for (size_t at = 0; code[at] != OP_END;) {
        const OpcodeInfo& info = opcodes[code[at]];
        at += info.length();
        if (info.operands == Operands::Label && at + size_t(loadNumber<int16_t>(&code[at - 2])) >= code.size())
            failTooLarge();
    }
}

// --- Numbers and special slots

void EmitContext::pushNumber(uint32_t integer)
{
    emit(integer < 0x100         ? OP_PUSH_NUMBER_BYTE
             : integer < 0x10000 ? OP_PUSH_NUMBER_WORD
                                 : OP_PUSH_NUMBER_DWORD,
         integer);
}

void EmitContext::pushNumber(double real)
{
    emit(OP_PUSH_QWORD, std::bit_cast<uint64_t>(real));
    emit(OP_PUSH_DWORD, 0);
    emit(OP_PUSH_BYTE, 0);
}

void EmitContext::loadSpecial(uint8_t index)
{
    if (index == 2 && window_)
        loadCell(window_, 4);
    else
        emit(OP_LOAD_SPECIAL, index);
}

// --- Literals

LiteralEntry& EmitContext::literal(std::string_view bytes, bool addNul)
{
    // The sum of the squared bytes ignores their order: "ab" and "ba" both give 9409 + 9604 =
    // 19013. That is why the lookup also compares the bytes themselves.
    uint32_t hash = 0;
    for (const char c : bytes)
        hash += uint32_t(uint8_t(c)) * uint8_t(c);
    LiteralEntry* entry = literals_.find(hash, [&](const LiteralEntry& other) { return other.bytes == bytes; });
    if (!entry) {
        entry = unit.arena.make<LiteralEntry>(CodeLabel{}, false, unit.arena.keep(bytes));
        literals_.insert(hash, entry);
    }
    // A number may have the same bytes as a text.
    entry->addNul |= addNul;
    return *entry;
}

LiteralEntry& EmitContext::nameLiteral(std::string_view name, uint8_t kind)
{
    // Two bytes for the hash, then the name, then one byte more: "abc" takes 6. As the hash is
    // part of the bytes, one name with two different hashes makes two literals.
    char* const bytes = unit.arena.array<char>(name.size() + 3);
    std::copy(name.begin(), name.end(), bytes + 2);
    storeNumber<uint16_t>(bytes, uint16_t(CompilerHashName(bytes + 2, kind)));
    return literal({bytes, name.size() + 3}, false);
}

void EmitContext::writeLiterals()
{
    constexpr uint8_t nul = 0;
    for (LiteralEntry& entry : literals_) {
        place(entry.label);
        code_.append({reinterpret_cast<const uint8_t*>(entry.bytes.data()), entry.bytes.size()});
        if (entry.addNul)
            code_.append({&nul, 1});
    }
}

void EmitContext::pushTextRecord()
{
    if (inHandler)
        emit(OP_PUSH_DWORD, pair(record_, frameBytes_));
    else
        pushSmallInteger(uint16_t(record_));
}

void EmitContext::pushVariableTable()
{
    // A text that runs another one hands on what the handler gave it.
    if (const RunningHandler* const running = inHandler ? unit.compilation.running : nullptr;
        running && !running->table.empty())
        setVariableTable({reinterpret_cast<const char*>(running->table.data()), running->table.size()});
    if (variableTable_)
        emit(OP_PUSH_POOL_ADDRESS, *variableTable_);
    else
        emit(OP_PUSH_DWORD, 0);
}

void EmitContext::pushContinuation()
{
    // A fresh label forgets the operands that waited for the old one, so the previous continuation
    // has to be placed before the next is pushed.
    continuation_ = {};
    emit(unit.runsText ? OP_PUSH_CODE_OFFSET : OP_PUSH_LABEL_ADDRESS, continuation_);
}

// --- Frame

void EmitContext::checkFrame() const
{
    if (frameBytes_ > frameLimit)
        failTooLarge();
}

int EmitContext::allocateScalar()
{
    frameBytes_ += 4;
    checkFrame();
    if (inHandler)
        return frameBytes_ - 4;
    scalarBytes_ += 4;
    return -scalarBytes_;
}

void EmitContext::keepRoom(int bytes)
{
    frameBytes_ = std::max(frameBytes_, bytes);
    checkFrame();
}

int EmitContext::allocateBlock(unsigned bytes)
{
    // Outside a handler a block lies at minus the whole frame, while a scalar lies at minus the
    // scalar bytes alone. After two scalars (-4 and -8) a block of 12 bytes gets -20, and
    // firstBlock_ keeps the 8.
    frameBytes_ += int(bytes);
    checkFrame();
    if (inHandler) {
        firstBlock_ = 0;
        return frameBytes_ - int(bytes);
    }
    if (firstBlock_ < 0)
        firstBlock_ = scalarBytes_;
    blockBytes_ += int(bytes);
    return -frameBytes_;
}

void EmitContext::loadCell(int slot, unsigned bytes)
{
    if (inHandler)
        emit(bytes == 2 ? OP_LOAD_OUTER16 : bytes == 4 ? OP_LOAD_OUTER32 : OP_LOAD_OUTER128, pair(record_, slot));
    else
        emit(bytes == 2 ? OP_LOAD_LOCAL16 : bytes == 4 ? OP_LOAD_LOCAL32 : OP_LOAD_LOCAL128, uint16_t(slot));
}

void EmitContext::storeCell(int slot, unsigned bytes)
{
    if (inHandler)
        emit(bytes == 2 ? OP_STORE_OUTER16 : bytes == 4 ? OP_STORE_OUTER32 : OP_STORE_OUTER128, pair(record_, slot));
    else
        emit(bytes == 2 ? OP_STORE_LOCAL16 : bytes == 4 ? OP_STORE_LOCAL32 : OP_STORE_LOCAL128, uint16_t(slot));
}

void EmitContext::ensureIt()
{
    if (!it_)
        it_ = allocateScalar();
}

void EmitContext::ensureMessageSlots()
{
    if (!message_) {
        message_ = allocateScalar();
        allocateScalar();
    }
}

void EmitContext::ensureVariablesRecord()
{
    if (!record_)
        record_ = allocateBlock(sizeof(VariablesRecord));
}

void EmitContext::clearVariablesRecord()
{
    // Inside a handler the record is the one that handler is using, and clearing it would lose its
    // variables.
    if (!record_ || inHandler)
        return;
    for (int word = 0; word < 3; word++)
        emit(OP_PUSH_DWORD, 0);
    emit(OP_STORE_LOCAL96, uint16_t(record_));
}

void EmitContext::initialiseSlots()
{
    if (inHandler)
        return;
    if (it_) {
        if (unit.isCommandWindow())
            emit(OP_LOAD_SPECIAL, 5);
        else
            emit(OP_PUSH_DWORD, emptyValue.word);
        emit(OP_STORE_LOCAL32, uint16_t(it_));
    }
    // Special values 3 and 4 go to message_ and to the cell 4 bytes below it. ensureMessageSlots
    // allocates the two in a row, so only the first slot is remembered.
    for (int which = 0; message_ && which < 2; which++) {
        emit(OP_LOAD_SPECIAL, uint64_t(3 + which));
        emit(OP_STORE_LOCAL32, uint16_t(message_ - 4 * which));
    }
}

void EmitContext::loadMessage(int which)
{
    if (message_)
        emit(OP_LOAD_LOCAL32, uint16_t(message_ - 4 * which));
    else
        emit(OP_LOAD_SPECIAL, uint64_t(3 + which));
}

void EmitContext::storeIt()
{
    // Both ways take the value off the stack, so callers need not know whether there is a slot.
    if (it_)
        emit(OP_STORE_LOCAL_VALUE, uint16_t(it_));
    else
        emit(OP_ADJUST_STACK, 4);
}

// --- Debugger and end

void EmitContext::record(DebugKind kind, Span source)
{
    // The offset noted is that of the next instruction, so a record has to be made before the
    // instruction it belongs to.
    if (!debug_.active())
        return;
    *debug_.room(1) = {kind, 0, offset(), source};
    debug_.added(1);
}

void EmitContext::resume(uint32_t word)
{
    if (word <= 0xFFFF) {
        pushSmallInteger(word);
        emit(OP_JUMP_TO_OFFSET);
    } else {
        emit(OP_PUSH_DWORD, word);
        emit(OP_JUMP_TO_ADDRESS);
    }
}

void EmitContext::finishHandler(std::string_view name, uint8_t kind, Span source)
{
    Compilation& compilation = unit.compilation;
    if (compilation.handlers.HandlerDefined(name, kind))
        throw CompileError{Mistake::HandlerRedefined, source};

    // The operand is the length of the instructions including this one of 3 bytes, which is also
    // where the literals start: after 20 bytes of code it is 23.
    emit(OP_END, offset() + 3u);
    writeLiterals();
    // This has to come before checkDistances, which relies on the code being shorter than 65536
    // bytes.
    if (code_.tooLong() || debug_.tooLong())
        failTooLarge();
    checkDistances();

    // Stored with the first handler only; by the second one the count is no longer 0.
    if (compilation.flags & COMPILE_VARIABLES && !compilation.handlers.count())
        compilation.variableTable = storeVariables(unit.variables);
    HandlerHeader header;
    header.kind = kind;
    header.sourceStart = source.start;
    header.sourceLength = source.length;
    header.nameOffset = uint16_t(handlerHeaderBytes + code_.length());
    header.bodyOffset = body_;
    header.recordSlot = uint16_t(record_);
    header.messageSlot = uint16_t(message_);
    header.itSlot = uint16_t(it_);
    header.scalarBytes = uint16_t(scalarBytes_);
    header.blockBytes = uint16_t(blockBytes_);
    compilation.handlers.AppendHandler(header, code_.items(), name, debug_.items());
}

}
