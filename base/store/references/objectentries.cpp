// The entries behind references to objects and viewers. An object has one entry for each
// layer by which it is named, so equal references are the same word.
//
// An entry knows its object by the id. The near offset is only a short cut, and is
// checked whenever it is taken.

#include "base/store/references.h"

#include "base/model/containers.h"
#include "base/model/graphic.h"
#include "base/model/handlers.h"
#include "base/model/layer.h"
#include "base/model/requests.h"
#include "base/model/viewer.h"
#include "base/store/books.h"
#include "base/store/core.h"
#include "base/tables/classkinds.h"
#include "base/value/pathnames.h"
#include "platform/text.h"

#include <algorithm>
#include <map>
#include <ranges>

namespace base {
namespace {

// Finds objects and viewers by id or name, and keeps the counted entry behind each reference to
// them. CdbCreateGraphicRef picks where to search, referenceOf turns the record found into an
// entry, and resolveObject later leads from the entry back to the record. Two tables are shared:
// one finds an entry by its number, the other by place, id and layer. An entry holds its layer, or
// its book if it is a viewer, until releaseObject drops the last count. Its id, book and layer
// make up its key, so they may change only together with the index.
constexpr size_t longestName = 32;

// By the segment that holds the record, its id, and its layer: a record field has an entry for each page.
using Key = std::tuple<const void*, uint32_t, ARG>;

// The entries live here, and a reference carries the number in its low word. The index below only
// points at them.
Numbered<ObjectEntry> objectOfNumber;
// Several entries can have the same key: findEntry passes over a discarded one, so an object that
// gets its id again gets an entry of its own beside it. The map is not destroyed at exit.
std::multimap<Key, ObjectEntry*>& objects = *new std::multimap<Key, ObjectEntry*>;

const void* placeOf(const BookEntry& book, const LAYERENTRY* holder)
{
    return holder ? static_cast<const void*>(holder) : &book;
}

// Worked out from the fields as they are now, so it finds the entry only while they are what they
// were when it was indexed.
Key keyOf(const ObjectEntry& object)
{
    return {placeOf(*object.book, object.holder()), object.id, toArg(object.layer)};
}

// Takes the ids from firstId to lastId with whatever layer, as the third part of the key runs from
// 0 to its maximum. The result is a view into the map, so callers that add or erase while they
// walk copy it first.
auto objectsIn(const void* place, uint32_t firstId = 0, uint32_t lastId = noObjectId)
{
    return std::ranges::subrange(objects.lower_bound({place, firstId, 0}),
                                 objects.upper_bound({place, lastId, INTPTR_MAX}))
        | std::views::values;
}

// Null when nothing there can have a reference.
const void* placeOfRecord(const void* record)
{
    // This must give the same address as placeOf, the book entry for viewers and the layer entry
    // for the rest, or the marks below would miss their entries.
    const OP principal = principalOf(record);
    if (principal && classOf(principal) == ObjectClass::WindowSegment)
        return BookFindByNumber(fileOfRecord(record));
    return layerEntryOfRecord(record);
}

// The walk goes on to this very entry among those with an equal key and has no end test. Call it
// only for an indexed entry, and before its id, book or layer changes.
void leaveIndex(const ObjectEntry& object)
{
    auto place = objects.lower_bound(keyOf(object));
    while (place->second != &object)
        ++place;
    objects.erase(place);
}

// A search for one class of hotword accepts the other too.
bool isOfClass(ObjectClass actual, ObjectClass wanted)
{
    return actual == wanted || (isHotword(actual) && isHotword(wanted));
}

uint32_t idOf(OP object)
{
    return classOf(object) == ObjectClass::Viewer ? viewerOf(object).id : scriptedOf(object).id;
}

// Must hold before other fields are read from a record that may be cut off. The common size is
// tested first, as the class can only be read then, and viewers need their longer record.
bool isWhole(OP object)
{
    const uint32_t size = storedBytesFrom(object);
    return size >= sizeof(ScriptedRecord) && (classOf(object) != ObjectClass::Viewer || size >= sizeof(ViewerRecord));
}

// 0: it is in none.
uint32_t idOfGroupAround(OP object)
{
    // Viewers are not drawn in a layer and so have no group to look for.
    const bool isDrawn = isWhole(object) && classOf(object) != ObjectClass::Viewer;
    const OP group = isDrawn ? findGroupOf(object) : nullptr;
    return group ? scriptedOf(group).id.get() : 0;
}

// To compare words takes long, and the names of many objects differ only in the number at their end.
bool isSameWord(std::string_view a, std::string_view b)
{
    // Only a digit at the end can rule a pair out, as letters may differ in case alone: item12 and
    // item13 fail on 2 against 3 without a full comparison, while itemA and itema go on to
    // lstrcmpi. So do characters from 128 up.
    const uint8_t x = a.empty() ? 0 : uint8_t(a.back()), y = b.empty() ? 0 : uint8_t(b.back());
    const bool endsInDigit = (x >= '0' && x <= '9') || (y >= '0' && y <= '9');
    return !(endsInDigit && x != y && std::max(x, y) < 128) && lstrcmpi(a, b) == 0;
}

bool isCalled(OP object, std::string_view name)
{
    if (classOf(object) == ObjectClass::Viewer)
        return ANSIlstrncmpi(viewerOf(object).name, std::string(name).c_str(), longestName) == 0;
    // An object without a name matches nothing, not even an empty name. Both names are cut to 32
    // characters, so two that differ only after that count as equal.
    const auto own = storedText(ObjNearHandleToOP(object, scriptedOf(object).name));
    return own && !own->empty() && isSameWord(own->substr(0, longestName), name.substr(0, longestName));
}

// The principal record of the segment in which such objects lie.
Result<OP> loadHolder(BookEntry& book, LAYERENTRY* layer, ObjectClass objectClass)
{
    // No layer means that viewers are wanted. The book must be open before its window segment is
    // looked at, and it may have none.
    if (!layer) {
        TRY(BookEnsureOpen(&book));
        return book.viewers ? Result<OP>(book.viewers) : Status::NotFound;
    }
    TRY(LayerEnsureLoaded(layer, ForDisplay::No));
    return ObjectEntry::holderOf(layer, objectClass)->record;
}

// Tells three failures apart: nothing under the id, a record that is cut off or bears another id,
// and a sound record of another class. The callers treat them differently.
Result<OP> findById(OP holder, ObjectClass objectClass, uint32_t id)
{
    const OP object = classOf(holder) == ObjectClass::WindowSegment
        ? ObjNearToOP(holder, LOWORD(IdTableLookup(ObjNearToOP(holder, windowSegmentOf(holder).idTable), id)))
        : findObjectOfLayer(holder, id);
    if (!object)
        return Status::NotFound;
    if (!isWhole(object) || idOf(object) != id)
        return Status::Damaged;
    if (!isOfClass(classOf(object), objectClass))
        return Status::WrongKind;
    return object;
}

// Objects of several classes may share a name. Those that are in no group come first.
Result<OP> search(OP container, ObjectClass objectClass, ObjectBy by, ARG key)
{
    const std::string_view name = by == ObjectBy::Name && key ? pointerIn<const char>(key) : "";
    // Holds the reason as well as the answer. A match of the wrong class leaves WrongKind and the
    // walk goes on: in a search for a button, a field of that name is passed over, and WrongKind
    // stays only if no button follows.
    Result<OP> found = Status::NotFound;
    const auto look = [&](OP object) {
        if (!found && isWhole(object) && (by == ObjectBy::Id ? idOf(object) == uint32_t(key) : isCalled(object, name)))
            found = isOfClass(classOf(object), objectClass) ? Result<OP>(object) : Status::WrongKind;
        return bool(found);
    };
    TRY(forEachObject(
        container, {.descent = ObjectEnumeration::Descent::AfterLevel, .skipHotwords = !isHotword(objectClass)}, look));
    return found;
}

// Discarded entries are passed over, so that old references don't come to name a new object that
// has their id.
ObjectEntry* findEntry(const BookEntry& book, LAYERENTRY* layer, ObjectClass objectClass, uint32_t id)
{
    const auto [first, last] =
        objects.equal_range({placeOf(book, ObjectEntry::holderOf(layer, objectClass)), id, toArg(layer)});
    for (ObjectEntry* const object : std::ranges::subrange(first, last) | std::views::values)
        if (!object->discarded && object->layer == layer && isOfClass(object->objectClass, objectClass))
            return object;
    return nullptr;
}

// Adds the count that the caller then owns.
VALUE newReference(ObjectEntry& object)
{
    object.references++;
    return makeReference(KindCdbGraphic, object.objectClass, object.number);
}

Result<VALUE> findInLayer(BookEntry& book, LAYERENTRY* layer, ObjectClass objectClass, ObjectBy by, ARG key)
{
    // An entry that is still valid answers at once, without loading the layer.
    if (by == ObjectBy::Id)
        if (ObjectEntry* const known = findEntry(book, layer, objectClass, uint32_t(key)); known && !known->isGone())
            return newReference(*known);
    TRY_SET(const OP holder, loadHolder(book, layer, objectClass));
    if (by == ObjectBy::Id) {
        TRY_SET(const OP object, findById(holder, objectClass, uint32_t(key)));
        return referenceOf(book, layer, object);
    }
    // The hotwords of a field are found through its text.
    if (layer && isHotword(objectClass))
        makeCurrent({&book, layer, holder});
    auto object = search(holder, objectClass, by, key);
    // The hotwords of a page's record fields are looked for by name among the page's own records,
    // but only when the search found nothing at all; WrongKind is left as it is. The first match
    // stays.
    if (object.status() == Status::NotFound && isHotword(objectClass) && layer && layer->isPage() && key)
        for (const OP other : scriptedObjectsOf(holder))
            if (!object && classOf(other) == ObjectClass::RecordHotword && isCalled(other, pointerIn<const char>(key)))
                object = other;
    TRY(object);
    return referenceOf(book, layer, *object);
}

Result<VALUE> findInObject(VALUE container, ObjectClass objectClass, ObjectBy by, ARG key)
{
    TRY_SET(const Target target, resolve(container));
    // Only a group holds objects of other classes; a field can contain nothing but hotwords.
    if (classOf(target.record) != ObjectClass::Group && !isHotword(objectClass))
        return Status::NotFound;
    makeCurrent(target);
    const auto object = search(target.record, objectClass, by, key);
    // Another class under the same name counts as not found here, while findInLayer reports
    // WrongKind.
    return object                              ? referenceOf(*target.book, target.layer, *object)
        : object.status() == Status::WrongKind ? Status::NotFound
                                               : object.status();
}

}

// Null for other kinds of value and for a number that has no entry.
ObjectEntry* findObject(VALUE reference)
{
    return kindOf(reference) == KindCdbGraphic ? objectOfNumber.find(LOWORD(reference.word)) : nullptr;
}

void releaseObject(ObjectEntry& object)
{
    if (--object.references != 0)
        return;
    leaveIndex(object);
    // Copied out because the erase ends the entry. The layer or book is let go last, as this may
    // have been its last hold.
    BookEntry* const book = object.book;
    LAYERENTRY* const layer = object.layer;
    objectOfNumber.erase(object.number);
    if (layer)
        LayerReleaseRef(layer);
    else
        BookReleaseRef(book);
}

Result<VALUE> referenceOf(BookEntry& book, LAYERENTRY* layer, OP record)
{
    // A viewer must come without a layer, and everything else with one.
    if (!isWhole(record) || !layer != (classOf(record) == ObjectClass::Viewer))
        return Status::Damaged;
    ObjectEntry* object = findEntry(book, layer, classOf(record), idOf(record));
    if (!object) {
        // The place in the index is taken first, with a null pointer, and given back if no number
        // can be had. A failure thus leaves neither table changed.
        const auto place = objects.emplace(
            Key(placeOf(book, ObjectEntry::holderOf(layer, classOf(record))), idOf(record), toArg(layer)), nullptr);
        AtExit giveUp([&] { objects.erase(place); });
        TRY_SET(const auto made, objectOfNumber.make());
        giveUp.cancel();
        object = place->second = made.first;
        *object = {
            .number = made.second, .objectClass = classOf(record), .id = idOf(record), .book = &book, .layer = layer};
        if (layer)
            LayerAddRef(layer);
        else
            BookAddRef(&book);
    }
    // The record is at hand, so an entry marked stale is valid again and its short cut is renewed.
    object->stale = false;
    object->nearOffset = nearOffsetOf(record);
    return newReference(*object);
}

Result<OP> resolveObject(ObjectEntry& object)
{
    if (object.isGone())
        return Status::NotFound;
    TRY_SET(const OP holder, loadHolder(*object.book, object.layer, object.objectClass));
    // After a move another record may lie at this offset, or none, so size, class and id must all
    // agree. Otherwise the id leads to the new place.
    if (const OP known = ObjNearToOP(holder, object.nearOffset);
        isWhole(known) && classOf(known) == object.objectClass && idOf(known) == object.id)
        return known;
    const auto found = findById(holder, object.objectClass, object.id);
    // If the id now belongs to an object of another class, the one named here is gone.
    if (!found)
        return found.status() == Status::WrongKind ? Status::NotFound : found.status();
    object.nearOffset = nearOffsetOf(*found);
    return found;
}

// The entries are only marked, because references to them are still counted.
void discardObjectsFrom(const BookEntry& book, const LAYERENTRY* layer, uint32_t firstId)
{
    for (ObjectEntry* const object : objectsIn(placeOf(book, layer), firstId))
        object->discarded = true;
}

void moveObjects(BookEntry& book, BookEntry& copy, const std::function<LAYERENTRY*(const LAYERENTRY&)>& copyOf)
{
    const auto all = objects | std::views::values;
    // Copied, since the loop takes entries out of the index and puts them back under other keys.
    for (ObjectEntry* const object : std::vector(all.begin(), all.end())) {
        LAYERENTRY* const layer = object->layer && object->book == &book ? copyOf(*object->layer) : nullptr;
        // Entries of other books stay as they are, and so do those whose layer has no counterpart
        // in the copy.
        if (object->book != &book || !layer != !object->layer)
            continue;
        // The old book or layer lasts until the entry is in its new place; leaveIndex still works
        // out the old key from it.
        const HeldBook oldBook(object->layer ? nullptr : &book);
        const HeldLayer oldLayer(object->layer);
        leaveIndex(*object);
        object->book = &copy;
        object->layer = layer;
        object->nearOffset = 0;
        // One of these two gets the new owner and the other gets null: the layer for objects, the
        // book for viewers.
        LayerAddRef(layer);
        BookAddRef(layer ? nullptr : &copy);
        objects.emplace(keyOf(*object), object);
    }
}

// An offset of 0 fails the check in resolveObject, which then finds the record by its id.
void unresolveObjects(const BookEntry& book, const LAYERENTRY* layer, uint16_t fromOffset)
{
    for (ObjectEntry* const object : objectsIn(placeOf(book, layer)))
        if (object->nearOffset >= fromOffset)
            object->nearOffset = 0;
}

VALUE CdbCreateGraphicRef(STATUS* status, VALUE container, ObjectClass objectClass, ObjectBy by, ARG key)
{
    return answerOr(status, noValue, [&]() -> Result<VALUE> {
        BookEntry* const book = bookEntryOf(container);
        LAYERENTRY* const layer = layerEntryOf(container);
        // Viewers belong to the book, so the layer or object given as container only tells which
        // book.
        if (book && objectClass == ObjectClass::Viewer)
            return findInLayer(*book, nullptr, objectClass, by, key);
        if (!layer || layer->isDead())
            return Status::NotFound;
        switch (classOfReference(container)) {
        case ObjectClass::Group:
        case ObjectClass::Field:
        case ObjectClass::RecordField:
            return findInObject(container, objectClass, by, key);
        default:
            return findInLayer(*book, layer, objectClass, by, key);
        }
    });
}

// Call it while the record is still in place: the group around it is read now, so that
// formerParentOf can name it afterwards.
void GraphicRefMarkStale(const void* anyOfSegment, uint16_t nearOffset)
{
    for (ObjectEntry* const object : objectsIn(placeOfRecord(anyOfSegment)))
        if (object->nearOffset == nearOffset) {
            object->stale = true;
            object->formerGroup = idOfGroupAround(ObjNearToOP(principalOf(anyOfSegment), nearOffset));
        }
}

void GraphicRefMarkStaleOfLayer(const LAYERENTRY* layer) { discardObjectsFrom(*layer->book, layer, 0); }

void GraphicRefMarkStaleRecordField(const void* background, uint32_t id)
{
    // One id with open layers covers the entry of each page that shows this record field.
    for (ObjectEntry* const object : objectsIn(placeOfRecord(background), id, id))
        if (object->objectClass == ObjectClass::RecordField)
            object->stale = true;
}

void GraphicRefRevive(const void* anyOfSegment, uint32_t oldId, OP record)
{
    const auto named = objectsIn(placeOfRecord(anyOfSegment), oldId, oldId);
    // Copied, because a new id changes the index during the walk.
    for (ObjectEntry* const object : std::vector(named.begin(), named.end())) {
        if (object->objectClass != classOf(record))
            continue;
        object->stale = false;
        object->nearOffset = nearOffsetOf(record);
        // A hotword comes back with a new id.
        if (isHotword(object->objectClass) && idOf(record) != oldId) {
            // leaveIndex reads the old key from the entry, so the id may change only after it.
            objects.emplace(Key(std::get<0>(keyOf(*object)), idOf(record), toArg(object->layer)), object);
            leaveIndex(*object);
            object->id = idOf(record);
        }
    }
}

}
