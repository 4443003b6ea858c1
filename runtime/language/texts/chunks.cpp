// Parts of texts that are written, removed or counted from the end, items of lists, and parts of the text of a field.
//
// The text of a field stays with the field: it finds, answers and replaces ranges of it through properties of its own.

#include "base/value/chunks.h"
#include "base/model/resources.h"
#include "base/store/objectvalues.h"
#include "base/tables/storemessage.h"
#include "base/text/selection.h"
#include "base/value/convert.h"
#include "base/value/stack.h"
#include "pcode/property.h"
#include "pcode/routinecalls.h"
#include "runtime/language/inner/joinedtext.h"
#include "runtime/language/inner/random.h"
#include "runtime/machine/known.h"
#include "runtime/machine/plainvalues.h"
#include "runtime/machine/routines.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/storecalls.h"

#include <algorithm>

namespace runtime {
namespace {

// Finds, reads, replaces and removes parts of texts, lists and field texts, each described by a
// ChunkRecord. A part of a list is first located as an item, then chunkAsText turns that item into
// a text, the change is made on it as on any other text, and putItem writes the outcome into a
// copy of the list. Field texts are read directly where knownTextOf has them; otherwise, and for
// changes, the field is asked through the store calls. Ranges travel in one 32-bit word, the start
// in the low half and the length in the high half: start 3 and length 2 make 0x00020003.
constexpr uint32_t packedRange(uint16_t start, uint16_t length) { return uint32_t{length} << 16 | start; }

// What a script writes in place of a number.
enum Ordinal : uint16_t { Middle = 0xFFFD, Any = 0xFFFE, Last = 0xFFFF };

enum Preposition : uint16_t { Into = 0, Before = 1, After = 2 };

// The greatest length that a packed range can hold; partIn cuts it to what is there. As the length
// of a list chunk it means the whole item.
constexpr uint16_t toTheEnd = 0xFFFF;

// A text that cannot be had reads as empty, so the callers need no check of their own.
std::string_view textAt(Addr32 address) { return TextAt(address, slotBytes).value_or(std::string_view()); }

// Turns an ordinal into a place counted from 1. Ordinary numbers pass unchecked, so the result may
// lie beyond the count. The middle of 5 is 3 and of 4 is 2; of nothing, Middle and Last give 0.
uint32_t resolve(uint16_t ordinal, uint32_t count)
{
    if (ordinal < Middle)
        return ordinal;
    if (ordinal == Last)
        return count;
    if (ordinal == Middle)
        return (count + 1) >> 1;
    // The cast keeps the remainder from being negative, and the test for 0 avoids a division by
    // it.
    return count ? uint32_t(nextRandom()) % count + 1 : 1;
}

// Places count from 1. For 0 the error is raised and the caller must still stop by itself.
bool isPlace(uint16_t ordinal)
{
    if (ordinal == 0)
        raiseError(SeverityNumber, ScriptError::NotAPositiveInt, 0);
    return ordinal != 0;
}

std::string_view partIn(std::string_view text, uint32_t range)
{
    // substr throws when the start lies past the end, so the start is limited first; the length it
    // cuts by itself.
    return text.substr(std::min<size_t>(LOWORD(range), text.size()), HIWORD(range));
}

uint16_t countIn(VALUE field, uint16_t type, uint32_t range)
{
    // An empty answer may also mean that the text is not at hand, so then the field is asked.
    if (const std::string_view text = knownTextOf(field); !text.empty()) {
        const std::string_view part = partIn(text, range);
        return type == ChunkByte ? uint16_t(part.size()) : chunkCount(type, part);
    }
    return uint16_t(storeGet(field, Property::ChunkCount, type, range).value_or(0));
}

// As the field would answer.
bool locateIn(std::string_view text, uint32_t wanted, FoundChunk& chunk)
{
    // Taken before the search, which writes its find into the same record that holds the range to
    // search.
    const std::string_view part = partIn(text, packedRange(chunk.start, chunk.length));
    const bool found =
        CdbCHUNKfind(chunk.reserved, LOWORD(wanted), HIWORD(wanted), part.data(), uint16_t(part.size()), &chunk);
    // The find counts from the start of the part. If the part begins at 10 and the find at 4, the
    // field knows it as 14.
    chunk.start = uint16_t(chunk.start + (part.data() - text.data()));
    return found;
}

VALUE itemOfList(uint16_t ordinal, VALUE list)
{
    VALUE item;
    const uint32_t size = STACKgetSize(&environment, list), place = resolve(ordinal, size);
    // Items count from 1 and elements from 0. A place outside the list gives the empty value and
    // no error.
    return place > 0 && place <= size && STACKelement(&environment, &item, list, place - 1) ? item : emptyValue;
}

// The newest elements, the last one first, as far as there are so many.
std::vector<VALUE> takeOff(VALUE list, uint32_t count)
{
    std::vector<VALUE> items(std::min(count, STACKgetSize(&environment, list)), noValue);
    for (VALUE& item : items)
        STACKpop(&environment, list, &item);
    return items;
}

void putBack(VALUE list, const std::vector<VALUE>& items)
{
    // Runs backwards to undo the order of takeOff: what was popped last is pushed first. Item 1 is
    // the element on top, so the items before a place are the ones that must be lifted off to
    // reach it.
    for (auto item = items.rbegin(); item != items.rend(); ++item)
        STACKpushOne(&environment, list, *item);
}

// What the value consists of takes the place of the element, as `push` tells it; of noValue nothing does.
void putItem(uint16_t ordinal, VALUE value, VALUE list)
{
    if (ordinal == 0) {
        raiseError(SeverityNumber, Status::OutOfRange);
        return;
    }
    uint32_t size = STACKgetSize(&environment, list);
    // The last item of nothing is the first.
    const uint32_t place = std::max(resolve(ordinal, size), 1u);
    const HeapSection section(environment.heap);
    std::vector<VALUE> items;
    if (value != noValue) {
        if (!STACKpush(&environment, list, value))
            return;
        // What was pushed is known by the growth of the list, and is taken off again to be placed.
        // A value that adds no elements leaves one empty item.
        items = takeOff(list, STACKgetSize(&environment, list) - size);
        if (items.empty())
            items = {emptyValue};
        // New elements go in at the far end, where the highest numbers are. With 2 items and place
        // 5, three empty ones are added and the fifth is then replaced.
        for (; size < place; size++)
            if (!STACKpushFront(&environment, list, emptyValue))
                return;
    } else if (place > size) {
        return;
    }
    if (items.size() == 1) {
        STACKsetElement(&environment, list, place - 1, items[0]);
        return;
    }
    // Takes off the items up to and including the place and drops the one at the place. For items
    // a, b, c, putting x, y at place 2 lifts a and b, forgets b, and puts back x, y and then a: a,
    // x, y, c. With nothing to put, the item just goes.
    std::vector<VALUE> before = takeOff(list, place);
    before.pop_back();
    putBack(list, items);
    putBack(list, before);
}

// An item or a part of it changes, and with it the list. Of the whole list, the text changes.
VALUE changeItem(ChunkRecord part, auto change)
{
    const HeapSection section(environment.heap);
    // Kept here because chunkAsText overwrites the source with the item's text.
    const VALUE list{part.source};
    if (!chunkAsText(&part))
        return emptyValue;
    const VALUE item = change(part);
    VALUE changed;
    // The change goes into a copy, so the list that was given keeps its items. With no item number
    // or after an error, the changed text itself is the answer.
    if (!part.found || environment.severity || !VALUEcopy(&environment, &changed, currentFrame, list))
        return item;
    putItem(part.found, item, changed);
    return changed;
}

// The part that a preposition means: itself, or the place before or after it.
uint32_t rangeFor(uint16_t preposition, uint16_t start, uint16_t length)
{
    // An empty range marks a place to insert. For start 4 and length 3, Before gives place 4 and
    // After gives place 7.
    return preposition == Into  ? packedRange(start, length)
        : preposition == Before ? packedRange(start, 0)
                                : packedRange(uint16_t(start + length), 0);
}

// What goes when the part is cleared: it takes a separator of its kind along, as if the part around it were all.
uint32_t rangeToClear(const ChunkRecord& chunk, std::string_view around)
{
    if (chunk.kind() == ChunkCharacter)
        return packedRange(chunk.start, chunk.length);
    // Damaged code may mean a part that lies elsewhere.
    const uint16_t offset = LOWORD(chunk.context);
    // The library call sees only the surrounding part, so the start must count from there.
    const size_t start = std::min<size_t>(uint16_t(chunk.start - offset), around.size());
    const size_t length = std::min(size_t{chunk.length}, around.size() - start);
    // Adding to the packed word moves only the start, which is its low half: offset 10 and a range
    // at 4 of length 3 make one at 14, still of length 3.
    return offset
        + CdbCHUNKremove(chunk.kind(), around.data(), uint16_t(around.size()), uint16_t(start), uint16_t(length));
}

VALUE removeChunk(ChunkRecord chunk)
{
    if (chunk.isOfList()) {
        const VALUE list{chunk.source};
        // Several items have become one text here. They part again, even when nothing goes.
        const auto isText = [&] { return chunk.found && isString(itemOfList(chunk.found, list)); };
        if (chunk.found > STACKgetSize(&environment, list) || (chunk.isLacking() && !isText()))
            return list;
        // Asks the outer record for its length, since chunkAsText has already cut the length in
        // the part to that of the item.
        return changeItem(
            chunk, [&](const ChunkRecord& part) { return chunk.length == toTheEnd ? noValue : removeChunk(part); });
    }
    const std::string_view text = textAt(chunk.source);
    if (chunk.isLacking())
        return textValue(text);
    const uint32_t range = rangeToClear(chunk, partIn(text, chunk.context));
    const size_t start = std::min<size_t>(LOWORD(range), text.size());
    const size_t end = std::min<size_t>(start + HIWORD(range), text.size());
    return joinedText({text.substr(0, start), text.substr(end)});
}

void clearFieldChunk(ChunkRecord chunk)
{
    if (chunk.isLacking())
        return;
    // The text around the part is fetched because which separator goes depends on the neighbours.
    const ChunkRecord around{.start = LOWORD(chunk.context), .length = HIWORD(chunk.context), .source = chunk.source};
    const VALUE text = FieldChunkTextGet(&around);
    if (!environment.severity)
        storeSend({chunk.source}, StoreMessage::DeleteRange, rangeToClear(chunk, textOf(&environment, text)),
                  ChunkByte);
}

void insertGraphic(ChunkRecord chunk, VALUE resource, uint16_t preposition)
{
    if (kindOf(resource) != KindResource) {
        raiseError(SeverityValue, ScriptError::NotAResource, resource);
        return;
    }
    const RESREF picture = resourceOfValue(&environment, resource);
    // An id of 0 passes whatever its type is.
    if (picture.id != 0 && picture.type > ResourceType::Icon && picture.type != plainCharacter) {
        raiseError(SeverityValue, ScriptError::NotAPictureResource, resource);
        return;
    }
    storeSend({chunk.source}, StoreMessage::InsertGraphic, &picture, rangeFor(preposition, chunk.start, chunk.length));
}

}

// The text is counted only for Middle, Any and Last. A result of 0 for place 0 comes with an error
// raised.
uint16_t ChunkOrdinalResolve(uint16_t type, uint16_t ordinal, const char* text, uint16_t length)
{
    if (!isPlace(ordinal))
        return 0;
    return ordinal < Middle ? ordinal : uint16_t(resolve(ordinal, chunkCount(type, {text ? text : "", length})));
}

int locateListItem(uint16_t first, uint16_t last, ChunkRecord* chunk)
{
    VALUE list{chunk->source};
    const uint32_t size = STACKgetSize(&environment, list);
    // A range begins at the smaller number, whichever was written first.
    const uint32_t place = first == last ? resolve(first, size) : uint32_t{std::min(first, last)};
    // The last one of many has no other name.
    chunk->found = place < Middle ? uint16_t(place) : std::min(first, last);
    // Several that the list lacks are as good as the first of them.
    if (first == last || place > size)
        return 1;
    VALUE joined, several, text;
    if (!VALUEcopy(&environment, &joined, currentFrame, list) || !VALUEnewSTACK(&environment, &several, 0))
        return 0;
    // Several items become one text in a copy of the list. For items 2 to 3 of a, b, c, d, first a
    // is lifted, then b and c are moved into a list of their own; their common text is pushed and
    // a put back. The record then points to the copy, with 2 as the item found.
    const std::vector<VALUE> before = takeOff(joined, place - 1);
    putBack(several, takeOff(joined, std::max(first, last) - place + 1));
    if (!VALUEas(&environment, KindString, &text, several) || !STACKpushOne(&environment, joined, text))
        return 0;
    putBack(joined, before);
    chunk->source = joined.word;
    return 1;
}

int chunkAsText(ChunkRecord* chunk)
{
    if (!chunk->isOfList())
        return 1;
    const VALUE list{chunk->source};
    // Without an item number the whole list is made into text.
    uint32_t text = chunk->found ? itemOfList(chunk->found, list).word : list.word;
    if (!toNative(&text, KindString))
        return 0;
    // The flag is known to be set here, so this clears it, and the text functions will not take
    // the record for a list again.
    chunk->type ^= ChunkRecord::ofList;
    chunk->source = text;
    // A function that was called meanwhile may have changed the list.
    const size_t length = textAt(text).size();
    // The start is limited first, because the length may only reach from there to the end.
    chunk->start = uint16_t(std::min<size_t>(chunk->start, length));
    chunk->length = uint16_t(std::min<size_t>(chunk->length, length - chunk->start));
    return 1;
}

std::string missingSeparators(const ChunkRecord& chunk)
{
    if (!chunk.isLacking())
        return "";
    // For a lacking part the context is either a number of separators or, from slotBytes on, the
    // address of a text that holds them. A context of 2 gives two commas for items and two line
    // ends for other kinds.
    if (chunk.context >= slotBytes)
        return std::string(textAt(chunk.context));
    std::string separators;
    for (uint32_t n = 0; n < chunk.context; n++)
        separators += chunk.kind() == ChunkItem ? "," : "\r\n";
    return separators;
}

VALUE StringChunkPut(uint16_t preposition, const char* text, const ChunkRecord* chunk)
{
    if (chunk->isOfList())
        return changeItem(*chunk, [&](const ChunkRecord& part) { return StringChunkPut(preposition, text, &part); });
    const std::string_view old = textAt(chunk->source);
    const size_t start = std::min<size_t>(chunk->start, old.size());
    const std::string_view part = old.substr(start, chunk->length), after = old.substr(start + part.size());
    // With "one two", the part "two" and the text "X", Into gives "one X", Before "one Xtwo" and
    // After "one twoX".
    const std::string_view before = old.substr(0, start + (preposition == After ? part.size() : 0));
    const std::string_view behind = preposition == Before ? old.substr(start) : after;
    return joinedText({before, missingSeparators(*chunk), text, behind});
}

uint16_t lengthOfFieldText(VALUE field) { return countIn(field, ChunkByte, packedRange(0, toTheEnd)); }

int FieldChunkLocate(uint16_t first, uint16_t last, VALUE field, FoundChunk* chunk)
{
    // The low half is the first number, the high half how many more follow: 2 to 4 is packed as 2
    // and 2.
    uint32_t wanted = packedRange(std::min(first, last), uint16_t(std::max(first, last) - std::min(first, last)));
    // In a range, large numbers are no more than that.
    if (first == last && first >= Middle)
        wanted = resolve(first, countIn(field, chunk->reserved, packedRange(chunk->start, chunk->length)));
    // Counting may have asked the field and raised an error.
    if (environment.severity)
        return 0;
    if (const std::string_view text = knownTextOf(field); !text.empty())
        return locateIn(text, wanted, *chunk);
    return storeGet(field, Property::ChunkPlace, wanted, chunk).value_or(0) != 0;
}

VALUE FieldChunkTextGet(const ChunkRecord* chunk)
{
    // An empty part needs no question to the field.
    if (!chunk->length)
        return emptyValue;
    const uint32_t range = packedRange(chunk->start, chunk->length);
    if (const std::string_view whole = knownTextOf({chunk->source}); !whole.empty())
        return textValue(partIn(whole, range));
    return valueIn(storeGet({chunk->source}, Property::TextRange, &environment, range).value_or(emptyValue.word));
}

int FieldChunkPut(uint16_t preposition, const char* text, const ChunkRecord* chunk)
{
    // The separators come first, so that the text lands at the number the script named.
    const std::string filled = missingSeparators(*chunk) + text;
    const uint32_t range = rangeFor(preposition, chunk->start, chunk->length);
    return storeSet({chunk->source}, Property::TextRange, range, filled.c_str()).has_value();
}

BUILTIN(StringChunkRemove, removeChunk)
BUILTIN(FieldChunkClear, clearFieldChunk)
BUILTIN(FieldChunkInsertGraphic, insertGraphic)
BUILTIN(StackItemGet, itemOfList)
BUILTIN(StackItemPut, putItem)

}
