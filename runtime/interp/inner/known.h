// What running scripts have found out about objects, so that a loop doesn't ask the store again and again.
//
// - An object that scripts meet gets a lasting value: a slot in the frame of the outermost handler,
//   which serves all handlers under it and keeps the reference from naming anything else.
// - A name leads to the same object while bookChanges.ofStructure stays.
// - A property has the same value, and a user property lies at the same place, while bookChanges.all stays.
// - No handler answers for a user property while handlerGeneration stays.
// - When the lasting values are given up, as at the end of that handler, both counts of changes go up.
//
// Only answers are kept that came without an error, of classes that keep all in their records.
#pragma once

#include "base/objfile/changes.h"
#include "base/value/handlercache.h"
#include "base/value/typecodes.h"
#include "common/records.h"
#include "pcode/routines.h"
#include "runtime/interp/environment.h"
#include "runtime/interp/inner/code.h"

#include <string_view>

namespace interp {

constexpr bool isStoreReference(VALUE value) { return kindOf(value) >= KindCdbBook && kindOf(value) <= KindCdbGraphic; }
constexpr bool isSlot(VALUE value) { return kindOf(value) >= KindBook && kindOf(value) <= KindGraphic; }

// What a slot holds; other values as they are. Damaged code may make that any word, so it serves
// only to look up what was learned from a checked one.
__attribute__((no_sanitize("address"))) inline VALUE heldBy(const VALUEHEAP* heap, VALUE value)
{
    if (!isSlot(value))
        return value;
    const Addr32 address = HeapValueToAddress(heap, value);
    VALUE held;
    if (address >= slotBytes)
        __builtin_memcpy(&held.word, regionBase + address, sizeof held.word);
    return held;
}

constexpr uint32_t scattered(uint64_t key) { return uint32_t(key * 0x9E3779B97F4A7C15 >> 40); }

// References are numbered in turn within each kind, so objects that are asked the same seldom share a place.
constexpr uint32_t placeFor(VALUE reference, uint64_t question)
{
    return scattered(question) + reference.word * 3 + kindOf(reference);
}

// Objects (objects.cpp)

struct LastingObject {
    VALUE reference, value;
};
extern LastingObject lastingObjects[16384];

inline LastingObject& lastingPlaceOf(VALUE reference)
{
    return lastingObjects[placeFor(reference, 0) % std::size(lastingObjects)];
}

// {}: it has none yet.
inline VALUE findLasting(VALUE reference)
{
    const LastingObject& known = lastingPlaceOf(reference);
    return known.reference == reference ? known.value : VALUE();
}
// {}: it is no reference, no handler runs, or there are too many.
VALUE ensureLasting(VALUE reference);
bool hasLastingObjects();
void forgetLastingObjects();

// Whether all that scripts can ask of it stands in its record, and no code of others has a say.
bool isSimpleObject(VALUE reference);

// For each type, the classes whose objects are of it without a conversion.
extern uint64_t classesOfType[256];

inline bool isKnownToBe(uint8_t type, const VALUEHEAP* heap, VALUE value)
{
    if (!isSlot(value))
        return false;
    const uint32_t objectClass = heldBy(heap, value).word >> 16 & 0x3FF;
    return objectClass < 64 && classesOfType[type] >> objectClass & 1;
}

// An object or page as a script names it in its container: by a name, or else by a number.
struct Naming {
    // Text: "Button id 3 of Page id 0" on the current page, with the type that is wanted in place of a class.
    enum By : uint16_t { Name, Id, Number, Text };

    VALUE container;
    ObjectClass objectClass;
    By by;
    uint32_t number = 0;
    std::string_view name = {};
};
// {}: the store has to look.
VALUE recallNamed(const Naming& naming);
void learnNamed(const Naming& naming, VALUE found);

VALUE findNamed(const Naming& naming, auto search)
{
    if (const VALUE known = recallNamed(naming); known != VALUE())
        return known;
    const uint64_t before = bookChanges.ofStructure;
    const VALUE found = search();
    if (bookChanges.ofStructure == before)
        learnNamed(naming, found);
    return found;
}

// What an instruction OP_OBJECT_NAMED has in `a`. Its value is the number, or the place of the name in its code.
struct NamedInPlace {
    // The first three are numbers of special slots.
    enum Container : uint16_t { ThisBook, ThisBackground, ThisPage, OnStack };

    uint16_t container : 2;
    uint16_t by : 2;
    uint16_t pushesTwice : 1;
    uint16_t objectClass : 11;
};

// What such an instruction has found in a container.
struct KnownInPlace {
    const Instruction* site = nullptr;
    VALUE container, found;
    uint64_t changes = 0;
    uint32_t generation = 0;  // of handlers: it goes up before instructions are freed
};
extern KnownInPlace knownInPlace[4096];

// {}: the store has to look.
VALUE learnInPlace(KnownInPlace& known, const Instruction* site, Addr32 code, VALUE container);

inline VALUE recallInPlace(const Instruction* site, const Code& code, VALUE container)
{
    KnownInPlace& known =
        knownInPlace[placeFor(container, reinterpret_cast<uintptr_t>(site)) % std::size(knownInPlace)];
    if (known.site == site && known.container == container && known.changes == bookChanges.ofStructure
        && known.generation == handlerGeneration) [[likely]]
        return known.found;
    return learnInPlace(known, site, code.address, container);
}

// Those that scripts convert to before they use an object.
constexpr bool isObjectType(int32_t type)
{
    return type == TypeCode::Object || type == TypeCode::Objects || type == TypeCode::FileObject
        || type == TypeCode::FileObjects || type == TypeCode::TextHolder || type == TypeCode::Container;
}
// VALUEas that learns, and remembers what a text names: user properties hold objects as texts.
bool convertToType(uint16_t type, VALUE* out, VALUE value);

// Properties (properties.cpp)

// The word is what the property's routine answers. A text or rectangle lies in the outermost frame:
// whoever keeps or changes it needs a copy.
struct KnownProperty {
    VALUE object;
    uint32_t question = 0;
    uint64_t changes = 0;
    uint32_t word = 0;
};
extern KnownProperty knownProperties[8192];

constexpr uint32_t questionOf(Property property, pcode::Routine getter)
{
    return uint32_t(getter) << 16 | uint16_t(property);
}

inline KnownProperty& propertyPlaceOf(VALUE reference, uint32_t question)
{
    return knownProperties[placeFor(reference, question) % std::size(knownProperties)];
}

inline const KnownProperty* recallProperty(const VALUEHEAP* heap, VALUE object, uint32_t question)
{
    const VALUE reference = heldBy(heap, object);
    const KnownProperty& known = propertyPlaceOf(reference, question);
    return known.object == reference && known.question == question && known.changes == bookChanges.all ? &known
                                                                                                       : nullptr;
}
// The count is that from before the store was asked.
void learnProperty(VALUE object, Property property, pcode::Routine getter, uint32_t word, uint64_t changes);

// The whole text of a field, until the next change; none for other objects and for an empty one.
std::string_view knownTextOf(VALUE field);

// User properties (userproperties.cpp)

// One that an instruction has read or set, for which no handler answered.
struct KnownUserProperty {
    const Instruction* site = nullptr;
    VALUE object;
    uint32_t generation = 0;
    uint64_t changes = 0;        // when the next two were found
    std::byte* block = nullptr;  // the length of the stored value, then its bytes; null: it has none
    uint32_t room = 0;
    uint64_t markedAt = 0;  // bookChanges.ofStructure when a set marked the book as changed

    // The block of a value that is a word: its length and its kind, then the word.
    static constexpr uint32_t headOf(VALUE word) { return uint32_t{kindOf(word)} << 16 | 6; }
    static constexpr bool isWord(VALUE value) { return kindOf(value) == KindInteger || kindOf(value) == KindKeyword; }
};
extern KnownUserProperty knownUserProperties[8192];

inline KnownUserProperty& userPropertyPlaceOf(const Instruction* site, VALUE reference)
{
    return knownUserProperties[placeFor(reference, reinterpret_cast<uintptr_t>(site)) % std::size(knownUserProperties)];
}

inline KnownUserProperty* recallUserProperty(const VALUEHEAP* heap, const Instruction* site, VALUE object)
{
    const VALUE reference = heldBy(heap, object);
    KnownUserProperty& known = userPropertyPlaceOf(site, reference);
    return known.site == site && known.object == reference && known.generation == handlerGeneration ? &known : nullptr;
}

// Whole numbers and keywords that replace their like. False: it takes more.
inline bool getWord(const KnownUserProperty& known, VALUE* value)
{
    if (known.changes != bookChanges.all || known.room < 8)
        return false;
    value->word = loadNumber<uint32_t>(known.block + 4);
    return known.isWord(*value) && loadNumber<uint32_t>(known.block) == known.headOf(*value);
}

inline bool setWord(const KnownUserProperty& known, VALUE value)
{
    if (known.changes != bookChanges.all || known.markedAt != bookChanges.ofStructure || known.room < 8
        || !known.isWord(value) || loadNumber<uint32_t>(known.block) != known.headOf(value))
        return false;
    storeNumber<uint32_t>(known.block + 4, value.word);
    return true;
}

// After the search for a handler has found none. Null: it has to be made each time.
KnownUserProperty* learnUserProperty(const Instruction* site, VALUE object);
// Of any kind. Failures are script errors.
VALUE getUserProperty(KnownUserProperty& known, VALUE object, const char* name);
void setUserProperty(KnownUserProperty& known, VALUE object, const char* name, VALUE value);

}
