// A book tells its pages, backgrounds, viewers or resources to a call-back, one by one. That
// may run scripts and change the book, so nothing that points into it is kept across a call.

#include "base/books/inner/bookparts.h"

#include "base/books/inner/pagelist.h"
#include "base/model/classes.h"
#include "base/model/loaded.h"
#include "base/model/requests.h"
#include "base/model/resources.h"
#include "base/model/viewer.h"
#include "base/tables/storemessage.h"
#include "pcode/property.h"

#include <vector>

namespace base {
namespace {

// Lists the parts of a book to a call-back, or counts its viewers. enumerate wraps the call-back
// and its record in a Listener and picks the way: layers are looked up again by position each
// time, viewers by ids gathered beforehand, and resources come from ResMgrEnum. An answer of 0
// from the call-back ends the listing without an error. BookCountWindows goes its own way, with
// countedWindows as the total that EnumWinsOfBook adds to.
uint32_t countedWindows = 0;

// The record may be null, and the call-back then learns just the id. With a record, fetchName has
// to run before tell, because the call-back reads the name from there.
struct Listener {
    BookEnumCallback callback;
    BookEnumeration* record;

    bool wantsName() const { return record && record->wantsName && record->name && record->nameSize > 0; }

    Status fetchName(ObjFile file, OH item) const
    {
        if (!wantsName())
            return Status::Ok;
        // Emptied first, so an item whose name can't be had doesn't show the one before it.
        record->name[0] = 0;
        return getProperty(file, item, Property::Name, record->name, record->nameSize).status();
    }

    // False: no more.
    bool tell(uint32_t id, uint16_t kind, bool isLayer) const
    {
        if (record) {
            record->id = id;
            record->kind = kind;
            record->isLayer = isLayer;
        }
        return callback(record, id) != 0;
    }
};

Result<std::pair<ListEntry, uint16_t>> nextLayer(OP book, LayerList which, uint32_t background, uint32_t from)
{
    // The list is opened anew for each step and the entry returned as a copy, so nothing here
    // points into the book while the call-back runs.
    TRY_SET(const PageList list, PageList::of(book, which));
    const auto wanted = [&](const ListEntry& entry) {
        return background == noLayerNumber || entry.background == background;
    };
    TRY_SET(const ListPlace place, list.find(wanted, from));
    return std::pair(place.entry(), place.position);
}

Status enumerateLayers(OP book, LayerList which, uint32_t background, const Listener& listener)
{
    for (uint32_t from = 0;;) {
        const auto next = nextLayer(book, which, background, from);
        // NotFound is the normal end, also for a book without a matching layer; other errors are
        // passed on.
        if (!next)
            return next.status() == Status::NotFound ? Status::Ok : next.status();
        const auto& [entry, position] = *next;
        TRY(listener.fetchName(fileOfRecord(book), entry.layer));
        if (!listener.tell(entry.number, uint16_t(shapeOf(which).layerClass), true))
            return Status::Ok;
        // Counted in 32 bits, so position 65535 is followed by 65536 and not by 0 again.
        from = position + 1u;
    }
}

Status enumerateViewers(OP book, const Listener& listener)
{
    const ObjFile file = fileOfRecord(book);
    std::vector<uint32_t> ids;
    TRY_SET(const RecordLock segment, lockRecord(file, bookOf(book).windowSegment, ObjectClass::WindowSegment));
    // The ids are gathered before the first call-back, which may add or remove viewers. One that
    // is added during the listing isn't told.
    TRY(forEachObject(segment.op(), {}, [&](OP viewer) {
        if (storedAt<ViewerRecord>(viewer))
            ids.push_back(viewerOf(viewer).id);
        return false;
    }));
    for (const uint32_t id : ids) {
        TRY_SET(const ARG viewer, sendMessage(segment.op(), StoreMessage::FindMember, FindBy::Id, id));
        // This viewer has gone since the ids were gathered.
        if (LOWORD(viewer) == 0)
            continue;
        TRY(listener.fetchName(file, OH(viewer)));
        if (!listener.tell(id, uint16_t(ObjectClass::Viewer), false))
            break;
    }
    return Status::Ok;
}

Status enumerateResources(OP book, std::initializer_list<ResourceType> types, const Listener& listener)
{
    struct Progress {
        const Listener& listener;
        // Turns false when the call-back has had enough or a name can't be fetched; status tells
        // the two apart.
        bool goesOn = true;
        STATUS status = 0;
    } progress{listener};
    const auto tell = [](const RESREF* resource, void* user, VALUE) -> int {
        auto& [listener, goesOn, status] = *static_cast<Progress*>(user);
        if (listener.wantsName())
            ResMgrGetName(&status, listener.record->name, listener.record->nameSize, resource->type, resource->id,
                          resource->book);
        // After a failed name the call-back isn't called. The result is kept in goesOn as well,
        // because it must also stop the types that follow.
        return goesOn = status == Status::Ok && listener.tell(resource->id, uint16_t(resource->type), false);
    };

    const BookEntry* const entry = BookFindByNumber(fileOfRecord(book));
    if (!entry)
        return Status::Failed;
    // The types are asked for in the order given. Once goesOn is false, the rest are passed over
    // and the stored status is returned.
    for (const ResourceType type : types)
        if (progress.goesOn)
            TRY(ask(ResMgrEnum, type, entry->number, +tell, &progress, 0));
    return Status(progress.status);
}

}

Status enumerate(OP book, StoreMessage which, BookEnumCallback callback, BookEnumeration* record)
{
    using enum ResourceType;
    const Listener listener{callback, record};
    if (record)
        record->listsBackgrounds = which == StoreMessage::EnumBackgrounds;
    switch (which) {
    case StoreMessage::EnumPages:
        return enumerateLayers(book, LayerList::Pages, noLayerNumber, listener);
    case StoreMessage::EnumPagesOfBackground:
        // The number of the background comes in the record, so without one there is nothing to
        // select by.
        return record ? enumerateLayers(book, LayerList::Pages, record->background, listener) : Status::BadValue;
    case StoreMessage::EnumBackgrounds:
        return enumerateLayers(book, LayerList::Backgrounds, noLayerNumber, listener);
    case StoreMessage::EnumViewers:
        return enumerateViewers(book, listener);
    case StoreMessage::EnumResources:
        return enumerateResources(book, {Cursor, Bitmap, Icon, Menu}, listener);
    default:
        // Any message not named above lists the clips.
        return enumerateResources(book, {Clip}, listener);
    }
}

Result<uint32_t> BookCountWindows(OP book)
{
    // EnumWinsOfBook has no access to this function's variables, so the total is kept outside and
    // has to start from 0 for each count.
    countedWindows = 0;
    const ObjectEnumeration counting{.visit = EnumWinsOfBook};
    TRY(sendMessage(fileOfRecord(book), bookOf(book).windowSegment, StoreMessage::EnumObjects, &counting));
    return countedWindows;
}

// The table of a book's viewers doesn't stop at that answer.
bool EnumWinsOfBook(OP, void*)
{
    countedWindows++;
    return true;
}

}
