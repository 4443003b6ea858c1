// Instructions for parts of texts: characters, words, items, lines.
//
// A text is on the stack as a CHUNKRECORD: where it lies, and which part of it
// is meant. Each instruction narrows the part. The text may be that of a field;
// the runtime looks it up then.

#include "runtime/interp/inner/calls.h"

using namespace compiler;

namespace interp {

// Carries out the instructions that pick out parts of texts and put new text there. A CHUNKRECORD
// lies on the stack as plain words, with ordinals or a new text above it. chunk reads the record,
// lets narrow or FieldChunkLocate shrink it, and writes it back at the place that leaves the
// operands popped. The answer is the new top of the stack, or null when an error is pending.
bool singleBytes = true;

namespace {

constexpr unsigned recordWords = sizeof(CHUNKRECORD) / 4;

CHUNKRECORD recordAt(const uint32_t* sp)
{
    CHUNKRECORD record;
    std::memcpy(static_cast<void*>(&record), sp, sizeof record);
    return record;
}

uint32_t* putRecord(uint32_t* sp, const CHUNKRECORD& record)
{
    std::memcpy(sp, &record, sizeof record);
    return sp;
}

std::string_view textAt(Addr32 address)
{
    return TextAt(address, slotBytes).value_or(std::string_view());
}

bool narrow(CHUNKRECORD& record, uint16_t type, int first, int last)
{
    // Must be taken before the record changes, since the search is made within the old part.
    const std::string_view part = partOf(record);
    CHUNKFOUND found;
    // The ends may come in either order: 5 and 2 are passed on as 2 with 3 more.
    CdbCHUNKfind(type, uint16_t(std::min(first, last)), uint16_t(std::abs(first - last)), part.data(),
                 uint16_t(part.size()), &found);
    record.type = type;
    record.found = found.found;
    // The place found counts from the old part: a part at 100 with a find at 4 starts at 104.
    record.start = uint16_t(record.start + found.start);
    record.length = found.length;
    record.missing = found.missing;
    return !environment.severity;
}

bool isPlace(uint16_t ordinal)
{
    // Ordinals count from 1, so 0 is refused with an error.
    if (ordinal)
        return true;
    raiseError(SeverityNumber, 8253, int(ordinal));
    return false;
}

VALUE newText(std::string_view text)
{
    VALUE value;
    newString(&environment, &value, text);
    return value;
}

}

uint32_t* chunk(uint32_t* sp, Instruction i)
{
    const auto operand = uint16_t(i.value);
    switch (i.op) {
    case OP_TEXT_OF_STRING: {
        CHUNKRECORD record;
        record.source = *sp;
        // Lengths have 16 bits; of a longer text only the first 65535 bytes are covered.
        record.length = uint16_t(std::min<size_t>(textAt(*sp).size(), 0xFFFF));
        // The record takes the place of the one word read, so the stack grows by recordWords - 1.
        return putRecord(sp + 1 - recordWords, record);
    }
    case OP_TEXT_OF_OBJECT: {
        CHUNKRECORD record;
        record.source = *sp;
        record.length = FieldTextLength({*sp});
        return environment.severity ? nullptr : putRecord(sp + 1 - recordWords, record);
    }
    case OP_SELECTION_TEXT: {
        CHUNKRECORD record;
        // Takes nothing from the stack, so the whole record is new on top.
        SelectionChunkGet(&record);
        return environment.severity ? nullptr : putRecord(sp - recordWords, record);
    }
    case OP_STRING_OF_TEXT: {
        const VALUE text = newText(partOf(recordAt(sp)));
        // The reverse: the record goes and one word stays in its last place.
        sp += recordWords - 1;
        *sp = text.word;
        return environment.severity ? nullptr : sp;
    }
    case OP_STRING_OF_OBJECT_TEXT: {
        const CHUNKRECORD record = recordAt(sp);
        // For a part of length 0 the field is not asked at all.
        const VALUE text = record.length ? FieldChunkTextGet(&record) : emptyValue;
        sp += recordWords - 1;
        *sp = text.word;
        return environment.severity ? nullptr : sp;
    }
    case OP_CHUNK: {
        CHUNKRECORD record = recordAt(sp + 1);
        const std::string_view part = partOf(record);
        // The ordinal is resolved against the part as it is before narrowing; the result then
        // serves as both first and last.
        const uint16_t ordinal = ChunkOrdinalResolve(operand, uint16_t(*sp), part.data(), uint16_t(part.size()));
        if (environment.severity || !narrow(record, operand, ordinal, ordinal))
            return nullptr;
        return putRecord(sp + 1, record);
    }
    case OP_CHUNK_RANGE: {
        CHUNKRECORD record = recordAt(sp + 2);
        // The last ordinal is on top, the first one below it, and the record below both.
        const auto last = uint16_t(sp[0]), first = uint16_t(sp[1]);
        if (!isPlace(first) || !isPlace(last) || !narrow(record, operand, first, last))
            return nullptr;
        return putRecord(sp + 2, record);
    }
    case OP_CHUNK_B:
    case OP_CHUNK_RANGE_B: {
        const bool isRange = i.op == OP_CHUNK_RANGE_B;
        uint32_t* const top = sp + (isRange ? 2 : 1);
        CHUNKRECORD record = recordAt(top);
        record.type = operand;
        // A single part passes the same ordinal twice. The record is narrowed by the field's own
        // function, without fetching the text here.
        FieldChunkLocate(uint16_t(isRange ? sp[1] : sp[0]), uint16_t(sp[0]), &record);
        return environment.severity ? nullptr : putRecord(top, record);
    }
    default: {
        // Puts a text into, before or behind the part.
        const std::string_view text = textAt(*sp);
        const CHUNKRECORD record = recordAt(sp + 1);
        // Drops the new text and the record together. OP_CHUNK_TARGET then pushes the changed text
        // as its result; the other form changes the field and leaves nothing.
        sp += recordWords + 1;
        if (i.op == OP_CHUNK_TARGET)
            *--sp = StringChunkPut(operand, text.data() ? text.data() : "", &record).word;
        else
            FieldChunkPut(operand, text.data() ? text.data() : "", &record);
        return environment.severity ? nullptr : sp;
    }
    }
}

}
