// What the script debugger asks of the compiler: which part of the text belongs to
// a place in the code, and what the variables of a suspended handler hold.

#include "compiler/compiler.h"

#include "base/value/heap.h"
#include "compiler/inner/conversions.h"
#include "compiler/inner/variablelist.h"
#include "generated/scripterror.h"
#include "platform/letters.h"
#include "platform/memory.h"

using namespace compiler;

namespace {

// The records of the last handler that begins at or before the position in the
// text, else those of the first handler.
std::span<const DebugRecord> sectionOf(const void* table, uint32_t position)
{
    std::span<const DebugRecord> found;
    // A table is a row of sections: a count of two bytes, then that many records of 8 bytes. A
    // count of 0xFFFF ends it. After a section of 3 records the next one starts 2 + 3 * 8 = 26
    // bytes further on.
    for (const auto* at = static_cast<const std::byte*>(table);;) {
        const uint16_t count = loadNumber<uint16_t>(at);
        if (count == 0xFFFF)
            return found;
        const std::span section(reinterpret_cast<const DebugRecord*>(at + 2), count);
        // The first section is taken whatever its position, so a place before all handlers still
        // gets an answer. Later ones replace it while their first record starts at or before the
        // position; the last such section in the table wins.
        if (found.empty() || section[0].source.start <= position)
            found = section;
        at += 2 + section.size_bytes();
    }
}

// Variables of a suspended handler with the place where their slots count from.
struct SuspendedHandler {
    HandlerHeader header;
    std::byte* cells = nullptr;  // its frame
    std::vector<NamedVariable> own;
    std::byte* textCells = nullptr;  // variables block of the texts that it has executed
    std::vector<NamedVariable> ofTexts;

    // Reads the header, the handler's own variables and, through the record in its frame, those of
    // executed texts. The frame must be that of this handler, since the slots in the header are
    // offsets into it.
    SuspendedHandler(const void* handler, Addr32 frame, const void* variableTable)
        : header(*readRecord<HandlerHeader>({static_cast<const std::byte*>(handler), handlerHeaderBytes})),
          cells(static_cast<std::byte*>(PtrOf(frame))),
          own(readVariables(compiler::variableTable(AddrOf(variableTable))))
    {
        // Slot 0 means that the handler has no such record; textCells stays null and ofTexts
        // empty.
        if (!header.recordSlot)
            return;
        VariablesRecord record;
        std::memcpy(&record, slot(header.recordSlot), sizeof record);
        // The whole block must lie in the region before a pointer to it is kept.
        if (record.values && InRegion(record.values, record.bytes)) {
            textCells = static_cast<std::byte*>(PtrOf(record.values));
            for (const NamedVariable& variable : readVariables(compiler::variableTable(record.table))) {
                // Drops variables that reach outside the block. With 12 bytes, slot 8 with 4 bytes
                // fits, slot 10 with 4 doesn't.
                if (variable.record.slot >= 0 && variable.record.slot + variable.record.stackBytes <= record.bytes)
                    ofTexts.push_back(variable);
            }
        }
    }

    // Offsets are stored unsigned but count in both directions: 0xFFFC is 4 bytes before cells.
    std::byte* slot(uint16_t offset) const { return cells + int16_t(offset); }
    VALUE value(uint16_t offset) const { return {loadNumber<uint32_t>(slot(offset))}; }
};

// Texts make room for a variable before they give it a value.
bool holdsSomething(const NamedVariable& variable, const std::byte* cells)
{
    // A variable with a negative type is listed without a look at its cell; for others a zero word
    // means no value yet.
    return variable.record.type < 0 || loadNumber<uint32_t>(cells + variable.record.slot) != 0;
}

}

const void* CompilerDebugEntryFromPCoffset(const void* table, uint32_t codeOffset, uint32_t handlerPosition,
                                           uint32_t* index)
{
    // The position in the text selects the handler; the code offset is then searched only among
    // its records. The search relies on their offsets not decreasing.
    const std::span<const DebugRecord> entries = sectionOf(table, handlerPosition);
    const DebugRecord* statement = nullptr;
    size_t n = 0;
    // Reports where the loop stands when it ends, which can differ from the index of the entry
    // answered.
    const auto answer = [&](const DebugRecord* entry) {
        if (index)
            *index = uint32_t(n);
        return entry;
    };
    for (; n + 1 < entries.size(); n++) {
        const DebugRecord& entry = entries[n];
        const DebugRecord& next = entries[n + 1];
        // The first record beyond the offset ends the search. With offsets 0, 4, 10, 16 and a
        // wanted 6, it stops at 10 and answers the record at 4.
        if (entry.codeOffset > codeOffset) {
            if (statement || n == 0)
                return answer(statement ? statement : &entry);
            // If the record before is the handler's header, the one before that is answered; n > 1
            // makes sure that it exists.
            const bool isHeader = entries[n - 1].kind == DebugKind::HandlerHeader && n > 1;
            return answer(&entries[n - (isHeader ? 2 : 1)]);
        }
        // Of several statements in a row at this same offset, only the last qualifies.
        if (entry.codeOffset == codeOffset && entry.kind == DebugKind::Statement
            && (next.kind != DebugKind::Statement || next.codeOffset != codeOffset))
            statement = &entry;
    }
    // No record but perhaps the last lies beyond the offset: the last but one is answered, or the
    // only one. An empty section gives null and leaves the index unwritten.
    return entries.empty() ? nullptr : answer(&entries[n ? n - 1 : 0]);
}

const void* CompilerDebugEntryFromText(const void* table, uint32_t position)
{
    const DebugRecord* around = nullptr;
    const DebugRecord* before = nullptr;
    for (const DebugRecord& entry : sectionOf(table, position)) {
        const Span span = entry.source;
        if (span.start > position)
            continue;
        // The narrowest part around the position wins: for 12, a part from 12 with length 5 beats
        // one from 10 with length 20. Parts of length 0 contain nothing and can only serve as the
        // nearest one before.
        if (position - span.start < span.length) {
            if (!around || span.length < around->source.length)
                around = &entry;
        } else if (!before || span.start > before->source.start) {
            before = &entry;
        }
    }
    return around ? around : before;
}

uint32_t CompilerGetVariables(ENVPACKET* packet, const void* handler, Addr32 frame, HWND list,
                              const void* variableTable)
{
    const SuspendedHandler suspended(handler, frame, variableTable);
    const HandlerHeader& header = suspended.header;
    uint32_t rows = 0;
    const auto add = [&](const char* label, VALUE value) {
        addRow(packet, list, label, shownText(packet, value), value);
        rows++;
    };
    if (header.itSlot)
        add("   IT", suspended.value(header.itSlot));
    // The target lies 4 bytes below the message slot. A handler without that slot shows the
    // packet's target instead.
    add("   Target", header.messageSlot ? suspended.value(uint16_t(header.messageSlot - 4)) : packet->target);
    add("   TargetWindow", packet->targetWindow);
    add("   sysError", packet->sysError);

    for (const NamedVariable& variable : suspended.own) {
        listVariable(packet, list, variable, suspended.cells);
        rows++;
    }
    for (const NamedVariable& variable : suspended.ofTexts) {
        // Skipped variables don't count as rows either.
        if (!holdsSomething(variable, suspended.textCells))
            continue;
        listVariable(packet, list, variable, suspended.textCells);
        rows++;
    }
    return rows;
}

int CompilerSetVariable(ENVPACKET* packet, const void* handler, Addr32 frame, const void* variableTable,
                        const char* name, VALUE value)
{
    const SuspendedHandler suspended(handler, frame, variableTable);
    // These fixed names are tested before the variables, so a variable of the same name can't be
    // reached here.
    if (IsSameName(name, "it")) {
        // Without a slot for It nothing is stored, yet the answer is 1.
        if (suspended.header.itSlot)
            storeNumber<uint32_t>(suspended.slot(suspended.header.itSlot), value.word);
        return 1;
    }
    if (IsSameName(name, "target") || IsSameName(name, "targetWindow")) {
        CDBsetPLErr(packet, SeverityNumber, ScriptError::CannotSetProperty);
        return 0;
    }
    if (IsSameName(name, "sysError"))
        return VALUEcopy(packet, &packet->sysError, globalFrame, value);

    const auto isNamed = [&](const NamedVariable& variable) { return IsSameName(variable.name, name); };
    // The handler's own variables go before those of executed texts, so of two with the same name
    // the own one is changed.
    if (const auto found = std::ranges::find_if(suspended.own, isNamed); found != suspended.own.end())
        return setVariable(packet, *found, suspended.cells, value);
    if (const auto found = std::ranges::find_if(suspended.ofTexts, isNamed); found != suspended.ofTexts.end())
        return setVariable(packet, *found, suspended.textCells, value);
    // A name that nobody knows changes nothing and is no error: 1 doesn't prove that a value was
    // stored.
    return 1;
}
