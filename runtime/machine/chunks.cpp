// Instructions for parts of texts: characters, words, items, lines.
//
// A text is on the stack as a ChunkRecord: where it lies, and which part of it
// is meant. Each instruction narrows the part. The text may be that of a field;
// the runtime looks it up then.

#include "runtime/machine/inner/calls.h"
#include "runtime/machine/inner/quickvalues.h"

using namespace pcode;

namespace runtime {

bool singleBytes = true;

namespace {

constexpr unsigned recordWords = sizeof(ChunkRecord) / 4;

ChunkRecord recordAt(const uint32_t* sp)
{
    ChunkRecord record;
    std::memcpy(static_cast<void*>(&record), sp, sizeof record);
    return record;
}

uint32_t* putRecord(uint32_t* sp, const ChunkRecord& record)
{
    std::memcpy(sp, &record, sizeof record);
    return sp;
}

std::string_view textAt(Addr32 address) { return TextAt(address, slotBytes).value_or(std::string_view()); }

// Further separators that the text lacks. What is missing around them comes first.
void lack(ChunkRecord& record, uint16_t type, uint16_t count)
{
    const std::string before = record.isLacking() ? missingSeparators(record) : "";
    record.type = type | ChunkRecord::lacking;
    record.context = count;
    if (before.empty())
        return;
    // Too many of them fit no text; whoever writes there hears of it.
    const std::string all = (before + missingSeparators(record)).substr(0, longestString);
    VALUE text;
    if (newString(&environment, &text, all))
        record.context = AddrOf(textOf(&environment, text).data());
}

// A part of one that the text doesn't have. False: the text has it.
bool findInMissing(ChunkRecord& record, uint16_t type, uint16_t number)
{
    if (record.isLacking() && isOrdinal(number) && number > 1 && (type == ChunkItem || type == ChunkLine))
        lack(record, type, uint16_t(number - 1));
    return record.isLacking();
}

// From a part to one in it, which was found there.
void enter(ChunkRecord& record, uint16_t type, const FoundChunk& found)
{
    record.context = uint32_t{record.length} << 16 | record.start;
    record.type = type;
    record.found = found.found;
    record.start = found.start;
    record.length = found.length;
    if (found.missing)
        lack(record, type, found.missing);
}

bool narrow(ChunkRecord& record, uint16_t type, int first, int last)
{
    if (findInMissing(record, type, uint16_t(std::min(first, last))))
        return !environment.severity;
    const std::string_view part = partOf(record);
    FoundChunk found;
    CdbCHUNKfind(type, uint16_t(std::min(first, last)), uint16_t(std::abs(first - last)), part.data(),
                 uint16_t(part.size()), &found);
    found.start = uint16_t(found.start + record.start);
    enter(record, type, found);
    return !environment.severity;
}

// Scripts ask for item 1, item 2, item 3 ... of a text. While no memory of the heap
// is used again, a text in it begins as it did, and the search goes on from there.
struct LastChunk {
    Addr32 source = 0;
    uint32_t reuses = 0;
    uint16_t number = 0, start = 0;
};
LastChunk lastChunks[ChunkWord + 1];

constexpr bool isBlank(char c) { return c == ' ' || c == '\t' || c == '\r' || c == '\n'; }

// An item or word near the beginning of the text. False: the search for longer ones has to tell.
bool findNear(uint16_t type, std::string_view text, uint16_t number, FoundChunk* found)
{
    constexpr size_t nearBytes = 48, nearChunks = 4;
    if ((type != ChunkItem && type != ChunkWord) || number > nearChunks || text.empty())
        return false;
    const size_t limit = std::min(text.size(), nearBytes);
    for (size_t at = 0;; at++) {
        while (type == ChunkWord && at < limit && isBlank(text[at]))
            at++;
        const size_t start = at;
        while (at < limit
               && (uint8_t(text[at]) > ','
                   || (text[at] != '"' && text[at] && (type == ChunkItem ? text[at] != ',' : !isBlank(text[at])))))
            at++;
        if (at < limit ? text[at] == '"' || text[at] == 0 : at < text.size() || number > 1 || at == start)
            return false;
        if (--number == 0) {
            *found = {.found = 1, .start = uint16_t(start), .length = uint16_t(at - start)};
            return true;
        }
    }
}

bool isInHeap(Addr32 address)
{
    const VALUEHEAP* const heap = environment.heap;
    const uint16_t page = loadNumber<uint16_t>(regionBase + (address & 0xFFFF0000));
    return page < heapPages && heap->pageTable[page] == address >> 16;
}

bool isPlace(uint16_t ordinal)
{
    if (ordinal)
        return true;
    raiseError(SeverityNumber, ScriptError::NotAPositiveInt, int(ordinal));
    return false;
}

// To all chunks from the first to the last, in a text or in a list.
uint32_t* narrowTo(uint32_t* place, uint16_t type, uint16_t first, uint16_t last)
{
    const ChunkRecord whole = recordAt(place);
    ChunkRecord record = whole;
    if (whole.isOfList() && whole.found == 0 && type == ChunkItem)
        return isPlace(first) && isPlace(last) && locateListItem(first, last, &record) ? putRecord(place, record)
                                                                                       : nullptr;
    if (!chunkAsText(&record))
        return nullptr;
    const std::string_view part = partOf(record);
    // The last one of an empty text is number 0, and empty.
    if (first == last)
        first = last = ChunkOrdinalResolve(type, first, part.data(), uint16_t(part.size()));
    else if (!isPlace(first) || !isPlace(last))
        return nullptr;
    if (environment.severity || !narrow(record, type, first, last))
        return nullptr;
    if (whole.isOfList() && whole.found) {
        record.type |= ChunkRecord::ofList;
        record.found = whole.found;
        record.source = whole.source;
    }
    return putRecord(place, record);
}

}

void findChunk(ChunkRecord* record, uint16_t type, uint16_t number, uint32_t around)
{
    LastChunk& last = lastChunks[type];
    const uint32_t reuses = environment.heap->reuses;
    const bool isKnown = record->source == last.source && record->start == 0 && number >= last.number
        && reuses == last.reuses && last.start < record->length;
    const uint16_t skipped = isKnown ? last.start : uint16_t{0};
    const std::string_view part = partOf(*record).substr(skipped);
    FoundChunk found;
    const auto wanted = uint16_t(isKnown ? number - last.number + 1 : number);
    if (!findNear(type, part, wanted, &found))
        CdbCHUNKfind(type, wanted, 0, part.data(), uint16_t(part.size()), &found);
    const bool isWhole = record->start == 0;
    record->type = found.missing ? type | ChunkRecord::lacking : type;
    record->start = uint16_t(record->start + skipped + found.start);
    record->length = found.length;
    record->context = found.missing ? found.missing : around;
    if (found.found && isWhole && isInHeap(record->source))
        last = {record->source, reuses, number, record->start};
}

uint32_t* chunk(uint32_t* sp, Instruction i)
{
    const HeapSection section(environment.heap);
    const auto operand = uint16_t(i.value);
    switch (i.op) {
    case OP_TEXT_OF_STRING: {
        ChunkRecord record;
        record.source = *sp;
        record.length = uint16_t(std::min<size_t>(textAt(*sp).size(), 0xFFFF));
        return putRecord(sp + 1 - recordWords, record);
    }
    case OP_TEXT_OF_OBJECT: {
        ChunkRecord record;
        record.source = *sp;
        record.length = lengthOfFieldText({*sp});
        return environment.severity ? nullptr : putRecord(sp + 1 - recordWords, record);
    }
    case OP_SELECTION_TEXT: {
        ChunkRecord record;
        SelectionChunkGet(&record);
        return environment.severity ? nullptr : putRecord(sp - recordWords, record);
    }
    case OP_STRING_OF_TEXT: {
        VALUE text;
        ChunkRecord record = recordAt(sp);
        if (!chunkAsText(&record))
            return nullptr;
        newString(&environment, &text, partOf(record));
        sp += recordWords - 1;
        *sp = text.word;
        return environment.severity ? nullptr : sp;
    }
    case OP_STRING_OF_OBJECT_TEXT: {
        const ChunkRecord record = recordAt(sp);
        const VALUE text = record.length ? FieldChunkTextGet(&record) : emptyValue;
        sp += recordWords - 1;
        *sp = text.word;
        return environment.severity ? nullptr : sp;
    }
    case OP_TEXT_OF_VALUE:
        if (kindOf({*sp}) == KindStack) {
            // That of a system variable ends when a function gives it another one, before the item is written.
            VALUE list;
            return VALUEcopy(&environment, &list, environment.frame, {*sp}) ? putRecord(
                       sp + 1 - recordWords, {.type = ChunkRecord::ofList, .length = UINT16_MAX, .source = list.word})
                                                                            : nullptr;
        }
        sp = toNative(sp, KindString);
        return sp ? chunk(sp, {OP_TEXT_OF_STRING}) : nullptr;
    case OP_CHUNK:
        return narrowTo(sp + 1, operand, uint16_t(*sp), uint16_t(*sp));
    case OP_CHUNK_RANGE:
        return narrowTo(sp + 2, operand, uint16_t(sp[1]), uint16_t(sp[0]));
    case OP_CHUNK_B:
    case OP_CHUNK_RANGE_B: {
        const bool isRange = i.op == OP_CHUNK_RANGE_B;
        uint32_t* const top = sp + (isRange ? 2 : 1);
        const auto first = uint16_t(isRange ? sp[1] : sp[0]), last = uint16_t(sp[0]);
        ChunkRecord record = recordAt(top);
        if (!isPlace(first) || !isPlace(last))
            return nullptr;
        if (!findInMissing(record, operand, std::min(first, last))) {
            FoundChunk found{.reserved = operand, .start = record.start, .length = record.length};
            FieldChunkLocate(first, last, {record.source}, &found);
            enter(record, operand, found);
        }
        return environment.severity ? nullptr : putRecord(top, record);
    }
    default: {
        // Puts a text into, before or behind the part.
        const std::string_view text = textAt(*sp);
        const ChunkRecord record = recordAt(sp + 1);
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
