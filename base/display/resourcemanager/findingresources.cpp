// Finding resources and reading them, and the counts of their uses.

#include "base/display/inner/resources.h"

#include "base/model/book.h"
#include "base/model/loaded.h"
#include "base/model/storedclip.h"
#include "base/store/objectvalues.h"
#include "base/store/trust.h"
#include "base/tables/objectclass.h"
#include "base/tables/storemessage.h"
#include "platform/text.h"

namespace base {
namespace {

// Turns a reference of book, type and id into a locked record, its bytes or its name, and counts
// uses. The book number leads to an open file, the type's table in that file finds the record, and
// the record answers messages about its data and uses. Objects keep a stored id, which is the id
// plus one, with 0 for no resource. That is why "none" is 0xFFFF here: adding one wraps it to 0.
constexpr uint16_t noId = 0xFFFF;

Result<RecordLock> lockAsItIs(const Place& place)
{
    TRY_SET(const ARG record, sendToTable(place.file, place.type, StoreMessage::GetResourceRecord, place.id));
    TRY_SET(RecordLock lock, lockRecord(place.file, OH(record), ObjectClass::Resource));
    // Fails for a record that isn't a ResourceRecord; the unchecked cast in isCurrent relies on
    // this.
    TRY(lock.as<ResourceRecord>());
    return lock;
}

bool isCurrent(const RecordLock& lock)
{
    return static_cast<const ResourceRecord*>(lock.op())->version == ResourceRecord::currentVersion;
}

Result<GlobalBlock> copyOf(const RecordLock& lock)
{
    TRY_SET(const ARG block, sendMessage(lock.op(), StoreMessage::CopyResourceData));
    return GlobalBlock(HGLOBAL(block));
}

Result<ARG> sendToRecord(const Place& place, StoreMessage message)
{
    // The record stays locked until it has answered.
    TRY_SET(const RecordLock lock, lockResource(place));
    return sendMessage(lock.op(), message);
}

// Gives the file a resource to refer to and counts one use of it. A null source or one with id 0
// gives noId and counts nothing.
Result<RESREF> bind(ObjFile file, ResourceType type, bool forceCopy, const RESREF* source)
{
    if (!source || source->id == 0)
        return RESREF{.id = noId};
    RESREF bound = *source;
    const uint16_t book = bookOfFile(file);
    if (!forceCopy && source->type != type)
        return Status::BadResource;
    // A forced copy may change the type, and it skips the search for an equal resource that
    // findOrCopy makes.
    if (forceCopy) {
        TRY(ask(ResMgrAddResource, &bound, book, type, nullptr, ResourceSource::OtherBook, toArg(source)));
    } else if (source->book != book) {
        TRY_SET(const uint16_t storedId, findOrCopy(book, *source));
        // Back from the stored id to the id: 5 becomes 4.
        bound = {type, uint16_t(storedId - 1), book};
    }
    TRY(sendToRecord({file, type, bound.id}, StoreMessage::AddResourceUse));
    return bound;
}

Result<GlobalBlock> extract(const RESREF& resource)
{
    // Book 0 stands for the stock resources, which the filter makes from the id alone.
    if (resource.book == 0)
        return blockFromFilter({.type = resource.type, .message = FilterMessage::FromStock, .data = resource.id});
    TRY_SET(const Place place, placeOf(resource));
    return copyData(place);
}

}

Result<BookEntry*> bookEntryOf(uint16_t book)
{
    if (BookEntry* const entry = bookEntryOf(bookOfResource({.book = book})))
        return entry;
    return Status::NotFound;
}

Result<Place> placeOf(const RESREF& resource)
{
    // Opens the book's file if need be, so even a mere lookup can fail with a file error.
    TRY_SET(const ObjFile file, ask(ResMgrOpenBookFile, resource.book));
    return Place{file, resource.type, resource.id};
}

uint16_t bookOfFile(ObjFile file)
{
    const BookEntry* const book = BookFindByNumber(file);
    // 0 when the file belongs to no known book.
    return book ? book->number : 0;
}

Result<ARG> sendToTable(ObjFile file, ResourceType type, StoreMessage message, Argument first, Argument second)
{
    TRY_SET(const OH table, ResMgrGetTypeDir(file, type));
    // The table is locked only while it handles the message.
    TRY_SET(const RecordLock lock, lockRecord(file, table, ObjectClass::ResourceTable));
    return sendMessage(lock.op(), message, first, second);
}

Result<RecordLock> lockResource(const Place& place)
{
    // An error is passed on as it is, and a current record needs no more work. The lock of an old
    // record ends with this statement, before the table is asked to upgrade it.
    if (Result<RecordLock> lock = lockAsItIs(place); !lock || isCurrent(*lock))
        return lock;
    // Looking at an old book doesn't change it.
    const KeepUnchanged unchanged(place.file);
    TRY_SET(const ARG upgraded, sendToTable(place.file, place.type, StoreMessage::UpgradeResource, place.id));
    // The record is looked up anew after the upgrade. An answer of 0 means that it could not be
    // upgraded.
    return upgraded ? lockAsItIs(place) : Status::Damaged;
}

Result<HeldData> holdData(const Place& place)
{
    HeldData data;
    TRY_SET(data.lock, lockResource(place));
    TRY_SET(data.bytes, nearDataOfResource(data.lock.op()));
    // Without bytes at hand in the record, the data is fetched as a copy. The result holds both
    // lock and copy, since the bytes point into one of them and are good only as long as it lives.
    if (data.bytes.empty()) {
        TRY_SET(data.copy, copyOf(data.lock));
        data.bytes = data.copy.bytes();
    }
    return data;
}

Result<GlobalBlock> copyData(const Place& place)
{
    TRY_SET(const RecordLock lock, lockResource(place));
    return copyOf(lock);
}

Result<GlobalBlock> copyDataFor(uint16_t book, const Place& place)
{
    TRY_SET(const BookEntry* const target, bookEntryOf(book));
    // Asked before anything is copied, so a script that must stay in its book is never read for
    // another one.
    if (place.type == ResourceType::SharedScript && mustLeaveScripts(*BookFindByNumber(place.file), *target))
        return Status::Protected;
    TRY_SET(GlobalBlock data, copyData(place));
    const BookEntry* const from = BookFindByNumber(place.file);
    auto clip = place.type == ResourceType::Clip ? StoredClip::read(data.bytes()) : Status::NotAClip;
    // Only a clip that names a file, from a book that isn't remote, needs a change; all other data
    // goes out as it was copied.
    if (!clip || clip->stored.isFile == 0 || from->isRemote)
        return data;
    // The file name is worked out anew from the places of both books, as the clip will be read
    // from the target.
    clip->nameFile(clipFileFrom(*target, target->path, *from, clip->source));
    return clip->data();
}

Result<std::string> nameOf(const Place& place)
{
    std::string name;
    TRY(sendToTable(place.file, place.type, StoreMessage::GetResourceName, place.id, &name));
    return name;
}

// Stored id 5 gives id 4 in the file's book. Stored id 0 gives an empty reference and the answer
// false.
bool ResMgrMakeRef(ObjFile file, ResourceType type, uint16_t storedId, RESREF* out)
{
    *out = storedId ? RESREF{type, uint16_t(storedId - 1), bookOfFile(file)} : RESREF();
    return storedId != 0;
}

void ResMgrAddRef(STATUS* status, ObjFile file, ResourceType type, uint16_t storedId)
{
    answer(status, [&] { return sendToRecord(Place::stored(file, type, storedId), StoreMessage::AddResourceUse); });
}

void ResMgrReleaseRef(STATUS* status, ObjFile file, ResourceType type, uint16_t storedId, int deleteWhenUnused)
{
    answer(status, [&]() -> Result<void> {
        const Place place = Place::stored(file, type, storedId);
        TRY_SET(const ARG uses, sendToRecord(place, StoreMessage::DropResourceUse));
        // At zero uses the resource still stays in the book unless the caller asked for its
        // deletion.
        if (uses != 0 || !deleteWhenUnused)
            return {};
        TRY(sendToTable(file, type, StoreMessage::DeleteResource, place.id));
        // Viewers hear of it only after the deletion has succeeded.
        tellViewers(place);
        return {};
    });
}

Result<void> ResMgrAssignRef(ObjFile file, StoredResourceRef* held, ResourceType type, int forceCopy,
                             const RESREF* source)
{
    // The new use is counted before the old one is dropped. If this fails, the held reference is
    // unchanged and still counted.
    TRY_SET(const RESREF bound, bind(file, type, forceCopy, source));
    // One that has gone missing must still be replaceable.
    if (held->storedId != 0)
        (void)ask(ResMgrReleaseRef, file, held->type, held->storedId, 0);
    held->type = bound.type;
    // For noId, 0xFFFF + 1 is cut to 16 bits and gives 0, no resource.
    held->storedId = uint16_t(bound.id + 1);
    return {};
}

Result<OP> ResMgrLockRecord(ObjFile file, ResourceType type, uint16_t storedId)
{
    TRY_SET(RecordLock lock, lockResource(Place::stored(file, type, storedId)));
    TRY_SET(const std::span<std::byte> data, nearDataOfResource(lock.op()));
    // Data that doesn't lie in the record gives a null pointer without an error, and no lock is
    // left behind.
    if (data.empty())
        return OP();
    // The record stays locked for the caller, whose pointer leads into it.
    lock.release();
    return OP(data.data());
}

ObjFile ResMgrOpenBookFile(STATUS* status, uint16_t book)
{
    return answer(status, [&]() -> Result<ObjFile> {
        TRY_SET(BookEntry* const entry, bookEntryOf(book));
        // Must come before the file is read from the entry, which may not have been open until
        // now.
        TRY(BookEnsureOpen(entry));
        return entry->file;
    });
}

Result<void> ResMgrLookup(uint16_t book, RESREF* out, ResourceType type, ResourceBy by, ARG key)
{
    TRY_SET(const ObjFile file, ask(ResMgrOpenBookFile, book));
    // The caller's reference is written only when this succeeds.
    TRY_SET(const ARG id, sendToTable(file, type, StoreMessage::FindResourceId, by, key));
    *out = {type, uint16_t(id), book};
    return {};
}

int ResMgrEnum(STATUS* status, ResourceType type, uint16_t book, ResMgrEnumCallback callback, void* user,
               int withBookReference)
{
    return answer(status, [&]() -> Result<int> {
        if (!callback)
            return 0;
        TRY_SET(BookEntry* const entry, bookEntryOf(book));
        // One reference to the book serves the whole walk and ends with it, so a callback must not
        // keep it.
        const Reference reference(withBookReference ? BookNewRefVALUE(entry) : noValue);
        for (int position = 0;; position++) {
            RESREF resource;
            const Result<void> found = ResMgrLookup(book, &resource, type, ResourceBy::Position, position);
            // The end of the walk, not an error. With three resources, position 3 isn't found and
            // the answer is 3.
            if (found.status() == Status::NotFound)
                return position;
            TRY(found);
            // The resource at which the callback stops is counted: stopping at position 1 answers
            // 2.
            if (!callback(&resource, user, *reference))
                return position + 1;
        }
    });
}

int ResMgrGetName(STATUS* status, char* name, uint32_t size, ResourceType type, uint16_t id, uint16_t book)
{
    return answer(status, [&]() -> Result<int> {
        TRY_SET(const Place place, placeOf({type, id, book}));
        TRY_SET(const std::string whole, nameOf(place));
        CopyText(name, size, whole);
        // 0 tells the caller that the resource has no name, which is no error.
        return !whole.empty();
    });
}

HGLOBAL ResMgrExtract(STATUS* status, ResourceType type, uint16_t id, uint16_t book)
{
    return answer(status, [&]() -> Result<HGLOBAL> {
        TRY_SET(GlobalBlock data, extract({type, id, book}));
        // The block now belongs to the caller, who has to free it.
        return data.release();
    });
}

HANDLE ResMgrExtractGDI(STATUS* status, ResourceType type, uint16_t id, uint16_t book)
{
    return answer(status, [&]() -> Result<HANDLE> {
        // The block is freed on return, so the object must not depend on it.
        TRY_SET(const GlobalBlock data, extract({type, id, book}));
        return makeObject(type, data.bytes());
    });
}

}
