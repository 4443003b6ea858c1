// Resources that travel with objects: the target book gets each of them once.

#include "base/display/resourcetransfer.h"

#include "base/display/inner/resources.h"
#include "base/model/requests.h"
#include "base/tables/storemessage.h"

namespace base {
namespace {

// The stored id, counted as a use. `bring` answers the stored id of a resource in the target.
Result<uint16_t> remap(ObjFile target, RESREMAP* table, ResourceType type, uint16_t oldStoredId, auto bring)
{
    if (type == ResourceType::Font)
        return Status::Damaged;  // no object holds one, and a stranger's would be installed as the book's own
    // The key doesn't name the source book, so one table may serve only one source: id 5 of two
    // books would be taken for the same resource.
    const std::pair key(type, oldStoredId);
    TRY_SET(const uint16_t storedId, table && table->storedIds.contains(key) ? Result(table->storedIds[key]) : bring());
    // Counted on every call, also for a resource found in the table. Three objects with the same
    // picture give one copy and three uses.
    TRY(ask(ResMgrAddRef, target, type, storedId));
    // Noted only once the use is counted, so a failure leaves no entry.
    if (table)
        table->storedIds[key] = storedId;
    return storedId;
}

// Id 4 becomes stored id 5; an error passes through.
Result<uint16_t> storedIdOf(Result<uint16_t> id) { return id ? Result(uint16_t(*id + 1)) : id; }

}

Result<uint16_t> findOrCopy(uint16_t book, const RESREF& source)
{
    if (source.book == book)
        return uint16_t(source.id + 1);
    const Result<uint16_t> found = ResMgrFindCopy(book, &source);
    // Only NotFound leads to a copy. Any other error is returned, as a copy made then could be a
    // duplicate.
    return found.status() == Status::NotFound ? storedIdOf(ask(ResMgrCopy, book, &source)) : found;
}

// Null when memory is short; remap then works without remembering earlier resources.
RESREMAP* ResMgrNewRemapTable() { return new (std::nothrow) RESREMAP; }

void ResMgrFreeRemapTable(RESREMAP* table) { delete table; }

Result<uint16_t> ResMgrFindByContent(uint16_t book, const ResourceLikeness* like)
{
    TRY_SET(const ObjFile file, ask(ResMgrOpenBookFile, book));
    TRY_SET(const ARG id, sendToTable(file, like->type, StoreMessage::FindEqualResource, like));
    return uint16_t(id + 1);
}

Result<uint16_t> ResMgrFindCopy(uint16_t book, const RESREF* original)
{
    TRY_SET(const Place place, placeOf(*original));
    TRY_SET(const std::string name, nameOf(place));
    TRY_SET(const HeldData data, holdData(place));
    // Only points at the name and the bytes, so both must be held until the search is over.
    const ResourceLikeness like{place.type, name.c_str(), data.bytes};
    return ResMgrFindByContent(book, &like);
}

uint16_t ResMgrRemapRef(STATUS* status, ObjFile target, RESREMAP* table, const RESREF* source)
{
    return answer(status, [&] {
        return remap(target, table, source->type, uint16_t(source->id + 1),
                     [&] { return findOrCopy(bookOfFile(target), *source); });
    });
}

Result<uint16_t> remapResourceBlock(ObjFile target, RESREMAP* table, ResourceType type, uint16_t oldStoredId,
                                    HGLOBAL data)
{
    // The block stays locked until addData returns. It is added without a name and without a
    // search for an equal resource.
    return remap(target, table, type, oldStoredId,
                 [&] { return storedIdOf(addData(target, type, nullptr, LockedGlobal(data).bytes())); });
}

}
