// References to objects and viewers, and how any reference leads to its record.
//
// A reference holds its kind, its class, and in its lower half the number of a book's
// entry, a layer's entry or an ObjectEntry.
#pragma once

#include "base/model/loaded.h"
#include "base/model/stored.h"
#include "base/tables/objectclass.h"
#include "base/value/value.h"

#include <functional>

namespace base {

struct ObjectEntry {
    uint16_t number = 0;
    ObjectClass objectClass = {};
    uint32_t id = 0;
    BookEntry* book = nullptr;
    // Counted; without one, for a viewer, the book is. A record field may be named as that of a page.
    LAYERENTRY* layer = nullptr;
    uint16_t nearOffset = 0;   // 0: to be found by the id
    bool stale = false;        // the object was deleted, which may be undone
    uint32_t formerGroup = 0;  // then the id of the group that it was in
    bool discarded = false;    // it was never saved, and its id will be another's
    uint32_t references = 0;

    // In whose segment the record lies.
    LAYERENTRY* holder() const { return holderOf(layer, objectClass); }
    bool isGone() const { return stale || discarded || (layer && layer->isDead()); }

    static LAYERENTRY* holderOf(LAYERENTRY* layer, ObjectClass objectClass)
    {
        return objectClass == ObjectClass::RecordField && layer->isPage() ? layer->background : layer;
    }
};

constexpr VALUE makeReference(KIND kind, ObjectClass objectClass, uint16_t number)
{
    return makeValue(kind, uint32_t(objectClass) << 16 | number);
}

// Null for other kinds, and for a reference whose last count has gone.
ObjectEntry* findObject(VALUE reference);
void releaseObject(ObjectEntry& object);
// A new reference of a record in the layer, or without one of a viewer.
Result<VALUE> referenceOf(BookEntry& book, LAYERENTRY* layer, OP record);
// Opens the book and loads the layer where need be.
Result<OP> resolveObject(ObjectEntry& object);
// For a layer that is again as its file has it; null: the book's viewers.
void discardObjectsFrom(const BookEntry& book, const LAYERENTRY* layer, uint32_t firstId);
// Whoever knows them knows those of the copy from now on. Answers null for a layer that the copy doesn't have.
void moveObjects(BookEntry& book, BookEntry& copy, const std::function<LAYERENTRY*(const LAYERENTRY&)>& copyOf);
void unresolveObjects(const BookEntry& book, const LAYERENTRY* layer, uint16_t fromOffset);

// What a reference leads to. The record is good while the entries stay loaded.
struct Target {
    BookEntry* book = nullptr;
    LAYERENTRY* layer = nullptr;  // none for books and viewers
    OP record = nullptr;
};
Result<Target> resolve(VALUE reference);
// With the texts of its page in the record fields.
void makeCurrent(const Target& target);
bool namesRecord(VALUE reference, OP record);

}
