// The rows of books, layers, objects and resources in the table of kinds.

#include "base/value/kinds.h"

#include "base/model/store.h"
#include "base/store/inner/references.h"
#include "base/value/heaplayout.h"
#include "generated/scripterror.h"

namespace base {
namespace {

int validSlot(ENVPACKET* packet, VALUE value) { return HeapValidateCdbValue(packet->heap, value); }

int heldReference(ENVPACKET* packet, CDatum* out, VALUE value)
{
    // The reference is lent: the slot keeps the count. What toC puts in the same place is counted
    // and has to be given back.
    return HeapValueToCdbValue(packet->heap, value, &out->reference);
}

int copySlot(ENVPACKET* packet, uint16_t frame, VALUE* out, VALUE value)
{
    VALUE held;
    // A copy goes by way of the reference, since a slot belongs to a frame and the new one may be
    // for another. A slot that holds nothing fails without a script error; want of room below sets
    // one.
    if (!HeapValueToCdbValue(packet->heap, value, &held))
        return 0;
    if (HeapFindCDBValue(packet->heap, frame, held, out))
        return 1;
    CDBsetPLErr(packet, SeverityNumber, ScriptError::NoMemory);
    return 0;
}

int markSlot(ENVPACKET* packet, VALUE value) { return HeapMarkCdbValue(packet->heap, value, packet->frame); }

int freeSlot(ENVPACKET* packet, VALUE value) { return HeapCdbFree(packet->heap, value); }

int freeReference(ENVPACKET*, VALUE value)
{
    // Gives back one count, so it must be called once for each count taken.
    releaseStoreReference(value);
    return 1;
}

// The form is a template argument, as the table needs a plain function with no place for it.
template<uint16_t form> int nameOf(ENVPACKET* packet, VALUE* out, VALUE value)
{
    return OBJECTname(packet, out, value, form);
}

int refuseEmpty(ENVPACKET* packet, ScriptError error)
{
    // An empty text would otherwise reach the parser, which fills in what is left out from the
    // current book or page.
    CDBsetPLErr(packet, SeverityValue, error, emptyValue);
    return 0;
}

int bookFromText(ENVPACKET* packet, VALUE* out, const char* text, uint16_t)
{
    // Drops the length to fit Parser; the text ends with its zero, as it comes from c_str.
    return CDBValueBookFromString(packet, out, text);
}

using Parser = int (*)(ENVPACKET*, VALUE* out, const char* text, uint16_t length);

// A counted reference.
template<Parser parse, ScriptError error> int referenceFromText(ENVPACKET* packet, CDatum* out, VALUE text, uint16_t)
{
    // Opening a book may run scripts, which collect the heap.
    const std::string words(textOf(packet, text));
    return words.empty() ? refuseEmpty(packet, error)
                         : parse(packet, &out->reference, words.c_str(), uint16_t(words.size()));
}

template<Parser parse, ScriptError error> int slotFromText(ENVPACKET* packet, VALUE* out, VALUE text, uint16_t)
{
    CDatum made;
    // The parser's count passes to a Reference, which gives it back once the slot has its own. If
    // the parsing fails, made is never read.
    return referenceFromText<parse, error>(packet, &made, text, 0) && slotFor(packet, out, Reference(made.reference));
}

// The form and the parser belong together: the parser has to read again what the form writes.
template<uint16_t form, Parser parse, ScriptError error> constexpr Kind slotKind = {
    .toString = nameOf<form>,
    .fromString = slotFromText<parse, error>,
    .data = heldReference,
    .toC = referenceFromText<parse, error>,
    .copy = copySlot,
    .validate = validSlot,
    .streamSize = textStreamSize,
    .load = loadReferences<false>,
    .store = storeText,
    .mark = markSlot,
    .free = freeSlot,
};

// Bare references have no entries for parsing, copying or marking, and are freed by their count
// instead of by a slot.
template<uint16_t form> constexpr Kind referenceKind = {
    .toString = nameOf<form>,
    .streamSize = textStreamSize,
    .load = loadReferences<false>,
    .store = storeText,
    .free = freeReference,
};

int resourceFromText(ENVPACKET* packet, VALUE* out, VALUE text, uint16_t)
{
    const std::string words(textOf(packet, text));
    if (words.empty())
        return refuseEmpty(packet, ScriptError::NotAResource);
    RESREF found;
    return CDBValueResourceFromString(packet, &found, words.c_str(), uint16_t(words.size()))
        && newResource(packet, out, packet->frame, found);
}

int resourceRecord(ENVPACKET* packet, CDatum* out, VALUE value)
{
    // A pointer into the heap itself, not a copy. It is good only until the heap is next
    // collected.
    out->record = inHeap(packet, value);
    return 1;
}

int resourceRecordFromText(ENVPACKET* packet, CDatum* out, VALUE text, uint16_t)
{
    VALUE made;
    // The value is made in the packet's frame, and the record that out points to is that value's.
    return resourceFromText(packet, &made, text, 0) && resourceRecord(packet, out, made);
}

int copyResource(ENVPACKET* packet, uint16_t frame, VALUE* out, VALUE value)
{
    // resourceIn takes the bytes out first, so nothing points into the heap while room is made for
    // the copy.
    return newResource(packet, out, frame, resourceIn(packet, value));
}

}

const Kind book = slotKind<NameByIds, bookFromText, ScriptError::NotABook>;
// The book is always named, since a text without one would be read as a layer of whatever book is
// then current.
const Kind layer = slotKind<NameWithBook, CDBValueLayerFromString, ScriptError::NotALayer>;
const Kind graphic = slotKind<NameWithLayer, CDBValueGraphicFromString, ScriptError::NotAnObject>;
// The three kinds of references use the forms of their slots, so both give the same text.
const Kind cdbBook = referenceKind<NameByIds>;
const Kind cdbLayer = referenceKind<NameWithBook>;
const Kind cdbGraphic = referenceKind<NameWithLayer>;
// Nothing to mark or free here: the value has only the number of its book, whose entry newResource
// keeps.
const Kind resource = {
    .toString = nameOf<NameByIds>,
    .fromString = resourceFromText,
    .data = resourceRecord,
    .toC = resourceRecordFromText,
    .copy = copyResource,
    .validate = validHeapValue,
    .streamSize = textStreamSize,
    .load = loadReferences<false>,
    .store = storeText,
};

}
