// References of all three kinds: their counts, what they name, and the ways from one to
// another. A reference whose last count has gone names nothing.

#include "base/store/references.h"

#include "base/model/classes.h"
#include "base/model/graphic.h"
#include "base/model/layer.h"
#include "base/model/pagerequests.h"
#include "base/store/books.h"
#include "base/store/core.h"
#include "base/store/objectvalues.h"
#include "base/store/removedobjects.h"
#include "base/value/heap.h"

namespace base {
namespace {

// Leads from a reference to its entry, from the entry to the live record, and from a record back
// to a reference. bookEntryOf, layerEntryOf and findObject only look entries up; resolve also
// opens the book or loads the layer, and makeCurrent then sets the shared context that hotwords
// and record fields depend on. Calls that return a reference hand over a count, which the caller
// gives back with CdbDerefVALUE. Parents of live things come from CdbParentVALUE, and those of
// deleted ones from formerParentOf, which works from what the entries still know.
bool isReference(VALUE value) { return kindOf(value) >= KindCdbBook && kindOf(value) <= KindCdbGraphic; }

// A value of another kind gives WrongKind, and a reference whose entry has gone gives NotFound.
Result<BookEntry*> bookOfReference(VALUE reference)
{
    if (!isReference(reference))
        return Status::WrongKind;
    BookEntry* const book = bookEntryOf(reference);
    if (!book)
        return Status::NotFound;
    return book;
}

// Callers go up from parent to parent until they reach the book: in a damaged one the way may go round.
Result<void> checkOwners(OP layer, uint16_t owner)
{
    // The way ends at owner 0 or at the layer's own record.
    for (int depth = 0; owner != 0 && owner != nearOffsetOf(layer); depth++) {
        TRY_SET(const RecordLock container, lockNear(layer, owner));
        TRY_SET(const ScriptedRecord* const record, container.as<ScriptedRecord>());
        const CLASSROW& row = ClassRowOfObject(record);
        // Two groups that own each other would never end, but the depth passes the limit and the
        // layer counts as damaged. The limit lets deepestGroup + 2 containers through, each of
        // which must be able to hold members or text.
        if (depth > deepestGroup + 1 || !(row.has(Behaviour::DrawsMembers) || row.has(Behaviour::Text)))
            return Status::Damaged;
        owner = record->owner;
    }
    return {};
}

// A page goes to its background, or to the book if the background is dead too.
VALUE formerParentOfLayer(const LAYERENTRY& layer)
{
    return layer.isPage() && !layer.background->isDead() ? LayerNewRefVALUE(layer.background)
                                                         : BookNewRefVALUE(layer.book);
}

// Its group, unless that has gone too.
VALUE formerParentOfObject(const ObjectEntry& object)
{
    if (!object.layer)
        return BookNewRefVALUE(object.book);
    // With the layer gone as well, the search for a parent moves up to what the layer belonged to.
    if (object.layer->isDead())
        return formerParentOfLayer(*object.layer);
    // The record may be missing, and formerGroup is 0 for an object that was in no group. In both
    // cases, and when the group can't be referred to, the layer itself is the answer.
    const OP holder = object.holder()->record;
    if (const OP group = holder && object.formerGroup ? findObjectOfLayer(holder, object.formerGroup) : nullptr)
        if (const Result<VALUE> reference = referenceOf(*object.book, object.holder(), group))
            return *reference;
    return LayerNewRefVALUE(object.layer);
}

Result<VALUE> parentOfObject(ObjectEntry& object)
{
    TRY_SET(const OP record, resolveObject(object));
    if (!object.layer)
        return BookNewRefVALUE(object.book);
    // The record field of a page's hotword lies on the background.
    const bool isInRecordField = object.objectClass == ObjectClass::RecordHotword && object.layer->isPage();
    // The owner is an offset in the segment that holds the owning record, so the background's
    // record must be used for a hotword of a page's record field.
    LAYERENTRY* const holder = isInRecordField ? object.layer->background : object.holder();
    const uint16_t owner = scriptedOf(record).owner;
    // No owner, or the layer's own record, means that the object lies directly on the layer.
    if (owner == 0 || owner == nearOffsetOf(holder->record))
        return LayerNewRefVALUE(object.layer);
    // The whole chain is checked before the first parent is given out, so that callers can keep
    // going up.
    TRY(checkOwners(holder->record, owner));
    // A record field is named by the page, as its hotword is. Other owners, such as a group around
    // a record field, are named by the layer that really holds them.
    return referenceOf(*object.book, isInRecordField ? object.layer : holder, ObjNearToOP(holder->record, owner));
}

bool haveSameParent(VALUE a, VALUE b)
{
    // A book has no parent, so two books don't share one.
    if (kindOf(a) != kindOf(b) || kindOf(a) == KindCdbBook || !CdbSameVALUEP(a, b, Same::Book))
        return false;
    if (kindOf(a) == KindCdbLayer)
        return layerEntryOf(a)->background == layerEntryOf(b)->background;
    // Owners are offsets, and may be compared only within one segment.
    if (findObject(a)->holder() != findObject(b)->holder())
        return false;
    const auto one = resolve(a), other = resolve(b);
    // Viewers of the same book need no further test. For other objects the owners must be equal.
    return one && other && (!one->layer || scriptedOf(one->record).owner == scriptedOf(other->record).owner);
}

Result<VALUE> referenceOfRecord(OP record)
{
    BookEntry* const book = record ? BookFindByNumber(fileOfRecord(record)) : nullptr;
    // Only a book that is open now can be named from one of its records.
    if (!book || !book->record)
        return Status::NotFound;
    if (classOf(record) == ObjectClass::Book)
        return BookNewRefVALUE(book);
    if (classOf(record) == ObjectClass::Viewer)
        return referenceOf(*book, nullptr, record);
    TRY_SET(LAYERENTRY * layer, openLayer(book, handleOfRecord(principalOf(record)), ForDisplay::No));
    // Keeps the opened layer until the reference is made, even when the page below takes its place
    // in the variable.
    const HeldLayer held(layer);
    if (record == layer->record)
        return LayerNewRefVALUE(layer);
    // A record field is that of the page whose text it shows.
    LAYERENTRY* const current = storeContext.layer;
    // The record lies on the background, so the page can only come from the context. If the
    // current layer is no page of this background, the background is named.
    if (classOf(record) == ObjectClass::RecordField && current && current->background == layer)
        layer = current;
    return referenceOf(*book, layer, record);
}

Result<Reference> layerOfDescription(const ReferenceDescription& description)
{
    const bool isPage = description.layerClass == ObjectClass::Page;
    // Without a layer number the hidden page is asked for, for a background as well.
    const PageBy by = description.layerId == noLayerNumber ? PageBy::Hidden
        : isPage                                           ? PageBy::Id
                                                           : PageBy::BackgroundId;
    // A background is also reached through a page: one that uses it is asked for first, and the
    // background is then taken from that page.
    TRY_SET(Reference page, askReference(CdbCreatePageRef, description.book, by, description.layerId));
    return isPage ? std::move(page) : askReference(CdbCreateBkgndRef, *page);
}

}

Result<Target> resolve(VALUE reference)
{
    Target target;
    // This comes first because it proves that the entry exists; the object entry is used below
    // without another test.
    TRY_SET(target.book, bookOfReference(reference));
    target.layer = layerEntryOf(reference);
    if (kindOf(reference) == KindCdbGraphic) {
        TRY_SET(target.record, resolveObject(*findObject(reference)));
    } else if (target.layer) {
        TRY(LayerEnsureLoaded(target.layer, ForDisplay::No));
        target.record = target.layer->record;
    } else {
        TRY(BookEnsureOpen(target.book));
        target.record = target.book->record;
    }
    return target;
}

// Books and viewers set only the book. For a page or a record field, the texts of the record
// fields are brought in line with the new layer too.
void makeCurrent(const Target& target)
{
    if (!target.layer)
        return setContextBook(*target.book);
    setContextLayer(*target.layer);
    if (target.layer->isPage() || classOf(target.record) == ObjectClass::RecordField)
        LayerSyncRecordFields();
}

bool namesRecord(VALUE reference, OP record)
{
    const BookEntry* const book = bookEntryOf(reference);
    // The file is compared first, so a reference into another file is not resolved for nothing.
    return book && book->file == fileOfRecord(record) && CdbObjectOfVALUE(reference) == record;
}

BookEntry* bookEntryOf(VALUE reference)
{
    if (kindOf(reference) == KindCdbBook)
        return findBook(LOWORD(reference.word));
    // Objects carry their book themselves, which also serves viewers, as they have no layer.
    if (const ObjectEntry* const object = findObject(reference))
        return object->book;
    const LAYERENTRY* const layer = layerEntryOf(reference);
    return layer ? layer->book : nullptr;
}

VALUE CdbRefVALUE(VALUE reference)
{
    switch (kindOf(reference)) {
    case KindCdbBook:
        return BookNewRefVALUE(bookEntryOf(reference));
    case KindCdbLayer:
        return LayerNewRefVALUE(layerEntryOf(reference));
    default:
        ObjectEntry* const object = findObject(reference);
        // A number without an entry gives noValue, so a reference that has run out can't be
        // counted up again.
        if (!object)
            return noValue;
        object->references++;
        return reference;
    }
}

void CdbDerefVALUE(VALUE reference)
{
    // The order matters: an object also has a layer, and each of them a book. Tested the other way
    // round, the release of an object would take a count from its layer or book.
    if (ObjectEntry* const object = findObject(reference)) {
        releaseObject(*object);
    } else if (LAYERENTRY* const layer = layerEntryOf(reference)) {
        releaseNamed(*layer);
    } else if (BookEntry* const book = bookEntryOf(reference)) {
        releaseNamed(*book);
    }
}

// Takes effect only for a reference to a book itself, not for one to something in it.
void CdbLockVALUE(VALUE book, int lock)
{
    BookEntry* const entry = kindOf(book) == KindCdbBook ? bookEntryOf(book) : nullptr;
    if (!entry)
        return;
    // Unlocking at 0 takes away 0, so the count does not wrap round to 65535.
    entry->namedUsers = uint16_t(lock ? entry->namedUsers + 1 : entry->namedUsers - (entry->namedUsers != 0));
    (lock ? addUser : removeUser)(*entry);
}

int CdbSameVALUEP(VALUE a, VALUE b, Same what)
{
    switch (what) {
    case Same::Book:
        // Both entries could be null, so the first is tested: two references that name nothing are
        // not in the same book.
        return bookEntryOf(a) && bookEntryOf(a) == bookEntryOf(b);
    case Same::Layer:
        return layerEntryOf(a) && layerEntryOf(a) == layerEntryOf(b);
    case Same::Object:
        // An object has one entry for each layer by which it is named, so comparing the values is
        // enough.
        return isReference(a) && a == b;
    case Same::Parent:
        return haveSameParent(a, b);
    }
    return 0;
}

VALUE CdbBookOfVALUE(STATUS* status, VALUE reference)
{
    return BookNewRefVALUE(answer(status, [&] { return bookOfReference(reference); }));
}

VALUE CdbLayerOfVALUE(STATUS* status, VALUE object)
{
    // For a viewer the layer is null, which gives WrongKind just as for a book or a layer.
    LAYERENTRY* const layer = kindOf(object) == KindCdbGraphic ? layerEntryOf(object) : nullptr;
    *status = STATUS(layer ? Status::Ok : Status::WrongKind);
    return LayerNewRefVALUE(layer);
}

VALUE CdbParentVALUE(STATUS* status, VALUE reference)
{
    return answerOr(status, noValue, [&]() -> Result<VALUE> {
        TRY_SET(BookEntry* const book, bookOfReference(reference));
        if (ObjectEntry* const object = findObject(reference))
            return parentOfObject(*object);
        const LAYERENTRY* const layer = layerEntryOf(reference);
        // A book gives noValue with a good status, as having no parent is no failure.
        if (!layer)
            return noValue;
        // For a dead layer formerParentOf has the answer.
        if (layer->isDead())
            return Status::NotFound;
        return layer->isPage() ? LayerNewRefVALUE(layer->background) : BookNewRefVALUE(book);
    });
}

bool isRemovedObject(VALUE reference)
{
    const ObjectEntry* const object = findObject(reference);
    const LAYERENTRY* const layer = layerEntryOf(reference);
    // For an object its own entry decides, and the layer is tested only when the reference names
    // the layer itself. A book does not count as removed.
    return object ? object->isGone() : layer && layer->isDead();
}

VALUE formerParentOf(STATUS* status, VALUE removed)
{
    return answerOr(status, noValue, [&]() -> Result<VALUE> {
        // Objects are tested first because they have a layer too. A book ends in NotFound.
        if (const ObjectEntry* const object = findObject(removed))
            return formerParentOfObject(*object);
        if (const LAYERENTRY* const layer = layerEntryOf(removed))
            return formerParentOfLayer(*layer);
        return Status::NotFound;
    });
}

void CdbQueryVALUE(STATUS* status, VALUE reference, ObjectFacts* query)
{
    *query = {};
    // What the entries know is written before the steps that can fail. After a failure the ids
    // therefore stay, and the texts for deleted objects rely on that.
    answer(status, [&]() -> Result<void> {
        TRY(bookOfReference(reference));
        query->objectClass = classOfReference(reference);
        const ObjectEntry* const object = findObject(reference);
        LAYERENTRY* const layer = layerEntryOf(reference);
        query->objectId = object ? object->id : 0;
        if (layer) {
            query->layerId = layer->id;
            query->layerClass = layer->layerClass();
            // The stored index is used as it is unless the layer is dead or the index has to be
            // asked for again.
            if (layer->mustAskIndex || layer->isDead())
                TRY(LayerEnsureLoaded(layer, ForDisplay::No));
            query->layerIndex = layer->index;
        }
        if (!object)
            return {};
        // Only objects need their record here, for the offset; it is the last fact to be filled
        // in.
        TRY_SET(const Target target, resolve(reference));
        if (object->objectClass == ObjectClass::RecordHotword)
            makeCurrent(target);
        query->nearOffset = nearOffsetOf(target.record);
        return {};
    });
}

// The buffer must have room for bookPathSize characters.
void CdbQueryFilePath(STATUS* status, VALUE reference, char* buffer)
{
    const BookEntry* const book = bookEntryOf(reference);
    StrCopyToBuffer(status, buffer, book ? book->path.c_str() : nullptr, bookPathSize);
    // Set after the copy, which writes the status too.
    if (!book)
        *status = STATUS(Status::NotFound);
}

int CdbIsBookRemote(VALUE reference)
{
    const BookEntry* const book = bookEntryOf(reference);
    return book && book->isRemote;
}

// Any failure gives null, and its reason is lost; resolve keeps it.
OP CdbObjectOfVALUE(VALUE reference)
{
    const auto target = resolve(reference);
    return target ? target->record : nullptr;
}

// Also changes the current book or layer, which CdbObjectOfVALUE leaves alone.
OP CdbObjectOfVALUEex(VALUE reference)
{
    const auto target = resolve(reference);
    if (!target)
        return nullptr;
    makeCurrent(*target);
    return target->record;
}

OP CdbObjectOfHeapVALUE(ENVPACKET* packet, VALUE value)
{
    // These kinds are first turned into the store's own value through the packet's heap, and null
    // is returned if that fails. Other values are resolved as they are.
    const bool isSlot = kindOf(value) >= KindBook && kindOf(value) <= KindGraphic;
    return !isSlot || HeapValueToCdbValue(packet->heap, value, &value) ? CdbObjectOfVALUE(value) : nullptr;
}

int CdbRefOfObject(OP record, VALUE* out)
{
    STATUS status;
    *out = answerOr(&status, noValue, [&] { return referenceOfRecord(record); });
    return status == 0;
}

// The new reference is only a step on the way: its count goes back when the call ends, and the
// caller gets the value that VALUEfromCDBvalue makes.
int CdbObjectToVALUE(ENVPACKET* packet, VALUE* out, OP record)
{
    if (!CdbRefOfObject(record, out))
        return 0;
    const Reference own(*out);
    return VALUEfromCDBvalue(packet, out, *own);
}

VALUE RefDescResolve(STATUS* status, const ReferenceDescription& description)
{
    return answerOr(status, noValue, [&]() -> Result<VALUE> {
        // Without a layer class the container is the book itself, which is how a viewer is
        // described.
        TRY_SET(Reference container,
                description.layerClass == ObjectClass{} ? askReference(CdbBookOfVALUE, description.book)
                                                        : layerOfDescription(description));
        // A description without an object class means the book or layer, whose count passes to the
        // caller.
        if (description.objectClass == ObjectClass{})
            return container.release();
        // The container may be let go afterwards, because the object's entry holds its own layer
        // or book.
        return ask(CdbCreateGraphicRef, *container, description.objectClass, ObjectBy::Id, description.objectId);
    });
}

}
