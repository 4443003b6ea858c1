// What running scripts have found out about objects, so that a loop doesn't ask the store again and again.
//
// - An object that scripts meet gets a lasting value: a slot in the frame of the outermost handler,
//   which serves all handlers under it and keeps the reference from naming anything else.
// - A name leads to the same object while bookChanges.ofStructure stays.
// - A property has the same value while bookChanges.all stays.
// - When the lasting values are given up, as at the end of that handler, both counts of changes go up.
//
// Only answers are kept that came without an error, of classes that keep all in their records.
#pragma once

#include "base/model/handlercache.h"
#include "base/objfile/changes.h"
#include "base/value/typecodes.h"
#include "common/records.h"
#include "pcode/routines.h"
#include "runtime/shared/environment.h"

#include <string_view>

namespace runtime {

constexpr bool isStoreReference(VALUE value) { return kindOf(value) >= KindCdbBook && kindOf(value) <= KindCdbGraphic; }
constexpr bool isSlot(VALUE value) { return kindOf(value) >= KindBook && kindOf(value) <= KindGraphic; }

// What a slot holds; other values as they are. Damaged code may make that any word, so it serves
// only to look up what was learned from a checked one.
__attribute__((no_sanitize("address"))) inline VALUE heldBy(const VALUEHEAP* heap, VALUE value)
{
    if (!isSlot(value))
        return value;
    const Addr32 address = addressOfHeapValue(heap, value);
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

// Objects (knownobjects.cpp)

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
// A longer name isn't remembered.
constexpr size_t longestName = 48;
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

// Those that scripts convert to before they use an object.
constexpr bool isObjectType(int32_t type)
{
    return type == TypeCode::Object || type == TypeCode::Objects || type == TypeCode::FileObject
        || type == TypeCode::FileObjects || type == TypeCode::TextHolder || type == TypeCode::Container;
}
// VALUEas that learns, and remembers what a text names: user properties hold objects as texts.
bool convertToType(uint16_t type, VALUE* out, VALUE value);

// Properties (knownproperties.cpp)

// The word is what the property's routine answers. A text or rectangle lies in the outermost frame:
// whoever changes it needs a copy.
struct KnownProperty {
    VALUE object;
    Property property{};
    uint64_t changes = 0;
    uint32_t word = 0;
};
extern KnownProperty knownProperties[8192];

inline KnownProperty& propertyPlaceOf(VALUE reference, Property property)
{
    return knownProperties[placeFor(reference, uint16_t(property)) % std::size(knownProperties)];
}

inline const KnownProperty* recallProperty(const VALUEHEAP* heap, VALUE object, Property property)
{
    const VALUE reference = heldBy(heap, object);
    const KnownProperty& known = propertyPlaceOf(reference, property);
    const bool isIt = known.object == reference && known.property == property && known.changes == bookChanges.all;
    return isIt ? &known : nullptr;
}
// The count is that from before the store was asked.
void learnProperty(VALUE object, Property property, pcode::Routine getter, uint32_t word, uint64_t changes);

// The whole text of a field, until the next change; none for other objects and for an empty one.
std::string_view knownTextOf(VALUE field);

}
