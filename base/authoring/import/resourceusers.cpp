// Looks through a whole book for those who use a resource. Only a layer where one is found
// gets an entry.

#include "base/store/resourceusers.h"

#include "base/authoring/inner/resourceplaces.h"
#include "base/model/book.h"
#include "base/model/containers.h"
#include "base/model/context.h"
#include "base/model/loaded.h"
#include "base/model/viewer.h"
#include "base/store/objectvalues.h"
#include "base/tables/classkinds.h"
#include "base/value/heap.h"
#include "base/value/stack.h"

namespace base {
namespace {

// Walks a book's pages, backgrounds, viewers and finally its own record, and hands the visitor a
// reference to each user of one resource. Every step gets the id fields of a record from the
// resourcesOf functions and compares them in isAmong. A status other than Ok travels up through
// all the loops, which is how a visitor stops early. The functions at the end set up the context
// for such a search, and either gather the users in a list or ask whether there is one. The book
// must stay locked and current while it runs, which forEachUser sees to.
class UserSearch {
public:
    // Whatever the visitor answers but Ok ends the search.
    UserSearch(const RESREF& resource, BookEntry& book, std::function<Status(VALUE)> visit)
        : resource_(resource), book_(book), visit_(std::move(visit))
    {
    }

    Status run()
    {
        for (const LayerList list : {LayerList::Pages, LayerList::Backgrounds})
            TRY(forEachLayer(list, [&](OP layer) { return searchLayer(layer); }));
        const OP viewers = ObjNearToOP(book_.viewers, windowSegmentOf(book_.viewers).idTable);
        for (const IdEntry& entry : idTableEntries(viewers)) {
            TRY_SET(ViewerRecord* const viewer, storedNear<ViewerRecord>(viewers, entry.object));
            TRY(addIf(resourcesOfViewer(viewer), viewer));
        }
        return addIf(resourcesOfBook(book_.record), book_.record);
    }

private:
    Status forEachLayer(LayerList list, const std::function<Status(OP)>& visit) const
    {
        // The count is read anew each round. The layer's lock lasts for one round, so what the
        // visitor is given from it must be a reference and not a pointer.
        for (uint16_t position = 0; position < bookOf(book_.record).list(list).count; position++) {
            ListEntry entry;
            TRY(BookListEntryAt(book_.record, list, &entry, position));
            const ObjectClass layerClass = list == LayerList::Pages ? ObjectClass::Page : ObjectClass::Background;
            TRY_SET(const RecordLock layer, lockRecord(book_.file, entry.layer, layerClass));
            TRY(visit(layer.op()));
        }
        return Status::Ok;
    }

    Status searchLayer(OP layer)
    {
        TRY(addIf(resourcesOfLayer(layer), layer));
        TRY(searchMembers(layer));
        // Of both kinds, which no container lists.
        for (const OP object : scriptedObjectsOf(layer))
            if (isHotword(classOf(object)))
                TRY(addIf(resourcesOfObject(object), object));
        return Status::Ok;
    }

    Status searchMembers(OP container)
    {
        // Made anew at each level of the recursion below. When its status is a failure, the search
        // ends instead of going deeper.
        const GroupNesting nesting;
        TRY(nesting.status());
        TRY_SET(const std::vector<OP> members, objectsOfContainer(container));
        for (const OP object : members) {
            // Kept for the test further down: a record field that was itself reported isn't
            // searched for again in the texts of the pages.
            const ResourcePlaces own = resourcesOfObject(object);
            TRY(addIf(own, object));
            if (isGroup(object))
                TRY(searchMembers(object));
            else if (classOf(object) == ObjectClass::RecordField && !isAmong(own)
                     && resource_.type <= ResourceType::Icon)
                TRY(forEachLayer(LayerList::Pages, [&](OP page) { return searchTextOf(object, page); }));
        }
        return Status::Ok;
    }

    // The user is the record field of that page.
    Status searchTextOf(OP recordField, OP page)
    {
        // All pages of the book come by here, and those on another background have no text for
        // this record field.
        if (pageOf(page).background != handleOfRecord(principalOf(recordField)))
            return Status::Ok;
        const uint32_t id = scriptedOf(recordField).id;
        // A page holds texts for several record fields, so the id is compared before the runs are
        // searched.
        const auto hasIt = [&](uint16_t offset) {
            const auto text = storedNear<RecordTextBlock>(page, offset);
            return text && (*text)->recordFieldId == id && isAmong(resourcesOfText(*text));
        };
        if (std::ranges::none_of(recordTextsOfPage(page), hasIt))
            return Status::Ok;
        // The record field lies on the background, so a plain reference to it wouldn't tell which
        // page uses the resource. It is therefore asked for by its id within the page.
        TRY_SET(const Reference ofPage, referenceTo(page));
        TRY_SET(const Reference field,
                askReference(CdbCreateGraphicRef, *ofPage, ObjectClass::RecordField, ObjectBy::Id, id));
        return visit_(*field);
    }

    bool isAmong(const ResourcePlaces& places) const
    {
        // Stored ids are one higher than the resource's id, which leaves 0 for none: id 0 is
        // stored as 1, id 41 as 42. The type must agree too, as the same number can occur under
        // another type.
        return std::ranges::any_of(places, [&](const ResourcePlace& place) {
            return place.type == resource_.type && *place.storedId == uint16_t(resource_.id + 1);
        });
    }

    static Result<Reference> referenceTo(OP record)
    {
        VALUE made;
        return CdbRefOfObject(record, &made) ? Result(Reference(made)) : Status::Failed;
    }

    Status addIf(const ResourcePlaces& places, OP user)
    {
        // A record is visited once, however many of its fields hold the resource.
        if (!isAmong(places))
            return Status::Ok;
        TRY_SET(const Reference reference, referenceTo(user));
        return visit_(*reference);
    }

    const RESREF resource_;
    BookEntry& book_;
    const std::function<Status(VALUE)> visit_;
};

Status forEachUser(const RESREF& resource, BookEntry& book, std::function<Status(VALUE)> visit)
{
    // Declared before the lock, so that it is destroyed after it: the earlier context returns when
    // the book has been given up.
    const SavedContext saved;
    const BookLock open(&book);
    setContextBook(book);
    STATUS status;
    answer(&status, [&]() -> Result<void> { return UserSearch(resource, book, std::move(visit)).run(); });
    return Status(status);
}

}

VALUE CdbResourceUsedBy(VALUE resource, VALUE bookValue, ENVPACKET* packet, CDBID)
{
    const HeapSection section(packet->heap);
    VALUE list;
    if (!VALUEnewSTACK(packet, &list, 0))
        return emptyValue;
    const RESREF wanted = resourceOfValue(packet, resource);
    BookEntry* const book = BookFindByNumber(fileOfRecord(CdbObjectOfHeapVALUE(packet, bookValue)));
    // A resource of another book gives the empty list, not an error.
    if (!book || bookEntryOf(bookOfResource(wanted)) != book)
        return list;
    // Those that were found before a failure are the answer.
    (void)forEachUser(wanted, *book, [&](VALUE user) {
        // The reference is turned into a value of the packet's heap before it is pushed. If either
        // fails, the search ends there.
        VALUE value;
        return VALUEfromCDBvalue(packet, &value, user) && STACKpushOne(packet, list, value) ? Status::Ok
                                                                                            : Status::NoMemory;
    });
    return list;
}

bool hasResourceUsers(const RESREF& resource)
{
    BookEntry* const book = bookEntryOf(bookOfResource(resource));
    // The visitor refuses the first user, which ends the search at once. A search that fails for
    // another reason also counts as in use; a resource whose book has no entry doesn't.
    return book && forEachUser(resource, *book, [](VALUE) { return Status::ResourceInUse; }) != Status::Ok;
}

}
