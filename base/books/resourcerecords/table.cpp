// The table of the resources of one type: their ids, names and records.
//
// Between calls:
// - Entries stand in the order of their ids, and entry n has name n.
// - What fails leaves the table as it was.

#include "base/books/inner/resources.h"

#include "base/model/answer.h"
#include "base/model/blocks.h"
#include "base/model/book.h"
#include "base/model/builtins.h"
#include "base/model/loaded.h"
#include "base/model/scripthandlers.h"
#include "base/objfile/format.h"
#include "base/tables/storemessage.h"
#include "common/guards.h"
#include "platform/letters.h"
#include "platform/text.h"
#include "util/names.h"

namespace base {
namespace {

// Keeps two parallel arrays, entries and names, in blocks inside the table record, and answers the
// messages by which resources are added, found, renamed, replaced and deleted. A message first
// passes through tableAt, which checks the blocks and gives a view of them; the data itself is
// placed and discarded through the segments. Views point straight into blocks that may move, so
// after an allocation in the table they are fetched again. Changes build the new part first and
// give up the old one last, with a guard to undo the first steps. The file's header holds one
// table handle for each type, made on first use.
constexpr uint16_t firstCapacity = 8, moreCapacity = 512;
constexpr size_t lengthBytes = sizeof(uint16_t);

uint16_t idOf(const ResourceEntry& entry) { return entry.id; }

// A null name and an empty one mean the same: no name.
std::string_view textIn(ARG name) { return name ? pointerIn<const char>(name) : ""; }

// The tables' handles lie side by side in the header, in the order of the types: type 3 is three
// handles behind HDR_ROOTS.
Result<uint16_t> headerIndexOf(ResourceType type)
{
    if (int(type) >= resourceTypeCount)
        return Status::BadResource;
    return uint16_t(HDR_ROOTS + sizeof(OH) * size_t(type));
}

// Clearing the record leaves segmentList at 0, so the list of segments comes into being with the
// first enterSegment. capacity is set last, when both blocks exist.
Status initTable(ResourceTableRecord& table)
{
    table = {};
    TRY_SET(table.entryList, newHandleBlock(&table, firstCapacity * sizeof(ResourceEntry)));
    TRY_SET(table.nameList, newHandleBlock(&table, firstCapacity * sizeof(ResourceNameEntry)));
    table.capacity = firstCapacity;
    table.nextId = firstId;
    touchQuietly(&table);
    return Status::Ok;
}

// Names

Result<std::string_view> nameAt(const Table& table, size_t position)
{
    // Block 0 stands for no name, which is an answer and not a failure.
    if (table.names[position].block == 0)
        return std::string_view();
    TRY_SET(auto* const length, storedAt<Stored<uint16_t>>(blockOf(table.head, table.names[position].block)));
    return storedText(length + 1);
}

// A block holds a 16-bit length, the text and a zero, and the length includes that zero: "abc"
// takes 2 + 3 + 1 = 6 bytes and stores 4. So 65534 characters are the most the length could
// express. An empty text gets no block.
Result<ResourceNameEntry> makeName(OP table, std::string_view text)
{
    if (text.empty())
        return ResourceNameEntry();
    if (text.size() >= UINT16_MAX)
        return Status::TooLarge;
    TRY_SET(const uint16_t handle, newHandleBlock(table, lengthBytes + text.size() + 1));
    auto* const block = static_cast<char*>(blockOf(table, handle));
    storeNumber<uint16_t>(block, uint16_t(text.size() + 1));
    *std::ranges::copy(text, block + lengthBytes).out = '\0';
    return ResourceNameEntry{handle, hashOf(text)};
}

// Upper and lower case count as equal. A name that can't be read matches nothing, so a search
// passes over it.
bool hasName(const Table& table, size_t position, std::string_view text)
{
    const auto name = nameAt(table, position);
    return name && lstrcmpi(*name, text) == 0;
}

// Looking up

size_t placeOfId(const Table& table, uint16_t id)
{
    // Gives the first place whose id isn't lower, which is also where a new id belongs: among 3,
    // 5, 9 the id 5 gives 1, 6 gives 2, and 10 gives 3, the end.
    return size_t(std::ranges::lower_bound(table.entries, id, {}, idOf) - table.entries.begin());
}

Result<size_t> findId(const Table& table, ARG id)
{
    // Only the search uses the id cut to 16 bits; the comparison takes it whole. So 65541, which
    // cuts to 5, doesn't find the resource 5.
    if (const size_t place = placeOfId(table, uint16_t(id));
        place < table.entries.size() && table.entries[place].id == id)
        return place;
    // A table whose ids once went round may be out of order.
    const auto found = std::ranges::find(table.entries, id, idOf);
    if (found == table.entries.end())
        return Status::NotFound;
    return size_t(found - table.entries.begin());
}

// The hash spares reading most names that differ. For names where HashTellsName says it can't be
// relied on, each name is compared. An empty name is never found, though unnamed resources exist,
// and of equal names the first in the table wins.
Result<size_t> findName(const Table& table, std::string_view name)
{
    const uint16_t hash = hashOf(name);
    const bool anyHash = !HashTellsName(name);
    for (size_t i = 0; i < table.names.size() && !name.empty(); i++)
        if ((table.names[i].hash == hash || anyHash) && hasName(table, i, name))
            return i;
    return Status::NotFound;
}

Result<size_t> find(const Table& table, ResourceBy by, ARG key)
{
    if (by == ResourceBy::Id)
        return findId(table, key);
    if (by == ResourceBy::Name)
        return findName(table, textIn(key));
    if (by == ResourceBy::Position && size_t(key) < table.entries.size())
        return size_t(key);
    return Status::NotFound;
}

// The check with as<ResourceRecord>() is what permits the unchecked cast in recordIn, so use that
// only on locks from here or on records just placed.
Result<RecordLock> lockResource(const Table& table, size_t position)
{
    TRY_SET(RecordLock lock, lockRecord(table.file(), table.entries[position].record, ObjectClass::Resource));
    TRY(lock.as<ResourceRecord>());
    return lock;
}

ResourceRecord& recordIn(const RecordLock& lock) { return *static_cast<ResourceRecord*>(lock.op()); }

// Without a name in the likeness only unnamed resources match. Name and size are compared first
// because the data has to be copied out to be compared. A resource with the right name that can't
// be locked or copied ends the search with its failure.
Result<uint16_t> findEqual(const Table& table, const ResourceLikeness& like)
{
    for (size_t i = 0; i < table.entries.size(); i++) {
        if (!hasName(table, i, like.name ? like.name : ""))
            continue;
        TRY_SET(const RecordLock lock, lockResource(table, i));
        if (recordIn(lock).size != like.data.size())
            continue;
        TRY_SET(const GlobalBlock data, copyData(lock.op()));
        if (std::ranges::equal(data.bytes(), like.data))
            return table.entries[i].id.get();
    }
    return Status::NotFound;
}

// Changes

uint16_t idBehind(uint16_t id) { return id >= lastId ? firstId : uint16_t(id + 1); }

// The stored nextId is brought into range first, then ids are tried upwards, from lastId on to
// firstId. Coming back to the start means that all are taken. A failed findId is the sign of a
// free id.
Result<uint16_t> freeId(const Table& table)
{
    const uint16_t start = std::clamp(table.head->nextId.get(), firstId, lastId);
    uint16_t id = start;
    while (findId(table, id))
        if (id = idBehind(id); id == start)
            return Status::TooManyResources;
    return id;
}

// Room grows from 8 to 520, then 1032. capacity is raised only when both blocks have grown; if the
// second fails, the old capacity still holds for both.
Status ensureRoom(ResourceTableRecord& table)
{
    if (table.count < table.capacity)
        return Status::Ok;
    const uint32_t capacity = table.capacity + moreCapacity;
    if (capacity >= capacityLimit)
        return Status::TooLarge;
    TRY(ObjReallocNearHandle(&table, table.entryList, uint32_t(capacity * sizeof(ResourceEntry))));
    TRY(ObjReallocNearHandle(&table, table.nameList, uint32_t(capacity * sizeof(ResourceNameEntry))));
    table.capacity = uint16_t(capacity);
    return Status::Ok;
}

// The id and the place are worked out before anything is allocated, while the view passed in still
// holds. They stay right afterwards, being numbers and not pointers.
Result<uint16_t> addEntry(Table table, std::string_view text, OH record)
{
    ResourceTableRecord& head = *table.head;
    TRY_SET(const uint16_t id, freeId(table));
    const size_t place = placeOfId(table, id);
    TRY_SET(const ResourceNameEntry name, makeName(&head, text));
    AtExit undo([&] { freeBlock(&head, name.block); });
    TRY(ensureRoom(head));
    undo.cancel();

    // Counting first gives the new view one spare entry at its end for the shift to use. Adding id
    // 6 to 3, 5, 9 has place 2: the count becomes 4, 9 moves to position 3, and 6 goes in at 2.
    // Both arrays must shift alike, or names would pass to other resources.
    ++head.count;
    TRY_SET(table, tableAt(&head));
    std::shift_right(table.entries.begin() + place, table.entries.end(), 1);
    std::shift_right(table.names.begin() + place, table.names.end(), 1);
    table.entries[place] = {0, 0, record, id};
    table.names[place] = name;
    // The next search starts behind this id, so the id of a resource deleted right away isn't
    // given out again until the ids have gone round.
    head.nextId = idBehind(id);
    touch(&head);
    return id;
}

// The inner block ends the lock before the record is freed. The entry goes only after
// discardRecord succeeds, so it doesn't vanish while its record stays.
Status deleteResource(Table table, size_t position)
{
    {
        TRY_SET(const RecordLock lock, lockResource(table, position));
        if (recordIn(lock).uses != 0)
            return Status::ResourceInUse;
    }
    TRY(discardRecord(*table.head, table.entries[position].record));
    removeEntry(table, position);
    touch(table.head);
    return Status::Ok;
}

// The new name is made before the old block is freed, so a failure keeps the old name. An empty
// text takes the name away.
Status rename(Table table, size_t position, std::string_view text)
{
    TRY_SET(const ResourceNameEntry name, makeName(table.head, text));
    TRY_SET(table, tableAt(table.head));
    freeBlock(table.head, std::exchange(table.names[position], name).block);
    touch(table.head);
    return Status::Ok;
}

// The layers list their objects that want to be notified, also by way of a shared script.
Result<bool> changesNotifyHandlers(OP oldRecord, HGLOBAL newScript)
{
    TRY_SET(const GlobalBlock oldScript, copyData(oldRecord));
    HGLOBAL names = 0;
    // One that is damaged must still be replaceable.
    if (!CdbScriptHandlerSignature(oldScript.handle(), &names, 1))
        return true;
    const GlobalBlock owned(names);
    TRY_SET(const HandlerSignature outcome, CdbScriptHandlerSignature(newScript, &names, 0));
    // If the old script gave names, only Same means no change; if it gave none, only None does.
    return outcome != (names ? HandlerSignature::Same : HandlerSignature::None);
}

// The entry keeps its id, name and position, and the new record takes over the count of uses, so
// what refers to the resource by id goes on working. Old and new record exist side by side for a
// while, which needs room for both.
Status replaceData(Table table, size_t position, HGLOBAL data)
{
    const ObjFile file = table.file();
    TRY_SET(const RecordLock old, lockResource(table, position));
    TRY_SET(const ResourceType type, typeOf(old.op()));
    bool notifiesOthers = false;
    // This has to read the old data, so it comes before the change, and a failure here costs
    // nothing. A script with no uses is skipped.
    if (type == ResourceType::SharedScript && recordIn(old).uses != 0) {
        TRY_SET(notifiesOthers, changesNotifyHandlers(old.op(), data));
    }

    TRY_SET(const OH fresh, placeRecord(*table.head, type, LockedGlobal(data).bytes()));
    AtExit undo([&] { (void)discardRecord(*table.head, fresh); });
    TRY_SET(const RecordLock lock, lockRecord(file, fresh));
    // placeRecord may have enlarged the list of segments and moved the entries. discardRecord
    // below resizes no block of the table, so entry stays valid across it.
    TRY_SET(table, tableAt(table.head));
    recordIn(lock).uses = recordIn(old).uses;
    ResourceEntry& entry = table.entries[position];
    TRY(discardRecord(*table.head, entry.record));
    undo.cancel();
    entry.record = fresh;
    entry.changeCount++;
    touch(table.head);

    if (const OP book = BookRecordOfFile(file); book && notifiesOthers)
        (void)BookBumpCounter(book);
    return Status::Ok;
}

// Answers false, with nothing changed, unless the record has the old version. The types named here
// go through upgradedData, the others are stored again as they are. As the work is done by
// replaceData, the resource's change count rises too.
Result<bool> upgrade(const Table& table, size_t position)
{
    using enum ResourceType;
    TRY_SET(const RecordLock lock, lockResource(table, position));
    if (recordIn(lock).version != ResourceRecord::oldVersion)
        return false;
    TRY_SET(const ResourceType type, typeOf(lock.op()));
    const bool hasHeader = type <= Menu || type == Clip || type == SharedScript;
    TRY_SET(const GlobalBlock data, hasHeader ? upgradedData(lock.op()) : copyData(lock.op()));
    TRY(replaceData(table, position, data.handle()));
    return true;
}

Answer done(Status status) { return {int(status == Status::Ok), status}; }

// Those whose first argument is an id.
Answer answerAbout(const Table& table, StoreMessage message, ARG id, ARG argument)
{
    TRY_SET(const size_t position, findId(table, id));
    switch (message) {
    case StoreMessage::DeleteResource:
        return done(deleteResource(table, position));
    case StoreMessage::SetResourceName:
        return done(rename(table, position, textIn(argument)));
    case StoreMessage::GetResourceName: {
        // The text is copied into the caller's string, as the view would not survive a change of
        // the table.
        TRY_SET(*pointerIn<std::string>(argument), nameAt(table, position));
        return 1;
    }
    case StoreMessage::ReplaceResourceData:
        return done(replaceData(table, position, HGLOBAL(argument)));
    case StoreMessage::UpgradeResource:
        return upgrade(table, position);
    case StoreMessage::GetResourceChanges:
        return table.entries[position].changeCount;
    // Of the messages that answerMessage passes on, only GetResourceRecord is left for this case.
    default:
        return table.entries[position].record;
    }
}

// Weighting by id + 1 makes equal numbers of changes to different resources count differently, and
// lets id 0 count too: 2 changes of id 4 and 1 of id 5 give 2 * 5 + 1 * 6 = 16. Different changes
// can still give the same sum.
uint32_t changesOfAll(const Table& table)
{
    uint32_t changes = 0;
    for (const ResourceEntry& entry : table.entries)
        changes += entry.changeCount * (entry.id + 1u);
    return changes;
}

Answer answerMessage(OP record, StoreMessage message, ARG first, ARG second)
{
    // This comes before tableAt, which would look for blocks that a new record doesn't have yet.
    if (message == StoreMessage::Initialise) {
        TRY_SET(ResourceTableRecord* const head, storedAt<ResourceTableRecord>(record));
        return initTable(*head);
    }
    // Only the messages that need it fail when it is damaged.
    const Result<Table> table = tableAt(record);
    switch (message) {
    case StoreMessage::AddResourceEntry:
        return table ? addEntry(*table, textIn(first), OH(second)) : table.status();
    case StoreMessage::AddResourceSegment:
        return table ? enterSegment(*table->head, OH(first)) : table.status();
    case StoreMessage::FindEqualResource:
        return table ? findEqual(*table, *pointerIn<const ResourceLikeness>(first)) : table.status();
    case StoreMessage::FindResourceId:
    case StoreMessage::FindResourceRecord: {
        TRY_SET(const size_t position, table ? find(*table, ResourceBy(first), second) : table.status());
        const ResourceEntry& entry = table->entries[position];
        return message == StoreMessage::FindResourceId ? Answer(entry.id) : Answer(entry.record);
    }
    case StoreMessage::DeleteResource:
    case StoreMessage::GetResourceRecord:
    case StoreMessage::SetResourceName:
    case StoreMessage::GetResourceName:
    case StoreMessage::ReplaceResourceData:
    case StoreMessage::UpgradeResource:
    case StoreMessage::GetResourceChanges:
        if (table && message == StoreMessage::GetResourceChanges && first == allResources)
            return changesOfAll(*table);
        return table ? answerAbout(*table, message, first, second) : table.status();
    default:
        return 0;
    }
}

}

// The blocks are checked for the full capacity and then cut to the count. The count must be
// compared first, as taking more than a span holds is undefined.
Result<Table> tableAt(OP record)
{
    TRY_SET(ResourceTableRecord* const head, storedAt<ResourceTableRecord>(record));
    TRY_SET(const auto entries, storedArray<ResourceEntry>(blockOf(head, head->entryList), head->capacity));
    TRY_SET(const auto names, storedArray<ResourceNameEntry>(blockOf(head, head->nameList), head->capacity));
    if (head->count > head->capacity)
        return Status::Damaged;
    return Table{head, entries.first(head->count), names.first(head->count)};
}

Result<std::span<ResourceSegmentSlot>> segmentsOf(const ResourceTableRecord& table)
{
    // Without a list there are 0 slots, whatever segmentSlots says, so a new table reads as an
    // empty list.
    return storedArray<ResourceSegmentSlot>(blockOf(&table, table.segmentList),
                                            table.segmentList ? table.segmentSlots.get() : 0);
}

uint16_t hashOf(std::string_view name)
{
    return name.empty() ? 0 : uint16_t(SymHash(uint16_t(name.size()), name.data()));
}

// Takes only the entry and its name; the record is the caller's to discard, and so is the touch.
// The block of the name is noted first because the shift overwrites it. The caller's view is
// shortened along with the count.
void removeEntry(Table& table, size_t position)
{
    const uint16_t nameBlock = table.names[position].block;
    std::shift_left(table.entries.begin() + position, table.entries.end(), 1);
    std::shift_left(table.names.begin() + position, table.names.end(), 1);
    --table.head->count;
    table.entries = table.entries.first(table.head->count);
    table.names = table.names.first(table.head->count);
    freeBlock(table.head, nameBlock);
}

Result<OH> ResMgrGetTypeDir(ObjFile file, ResourceType type)
{
    TRY_SET(const uint16_t index, headerIndexOf(type));
    TRY_SET(const OH table, ask(ObjGetHdrLong, file, index));
    if (table == 0)
        return Status::NotFound;
    return table;
}

Result<void> ResMgrSetTypeDir(ObjFile file, ResourceType type, OH table)
{
    TRY_SET(const uint16_t index, headerIndexOf(type));
    return ObjSetHdrLong(file, index, table).status();
}

Result<OH> ResMgrGetOrCreateTypeDir(ObjFile file, ResourceType type)
{
    // Only NotFound leads to a new table. With another failure a table may well exist, and a new
    // one would replace it in the header.
    if (const Result<OH> found = ResMgrGetTypeDir(file, type); found.status() != Status::NotFound)
        return found;
    TRY_SET(const OH table, IconResTabNew(file));
    AtExit undo([&] { (void)ask(ObjFreeSeg, file, table); });
    TRY(ResMgrSetTypeDir(file, type, table));
    undo.cancel();
    return table;
}

Result<OH> IconResTabNew(ObjFile file)
{
    TRY_SET(const OH table, ask(ObjNewSeg, file, uint16_t(ObjectClass::ResourceTable), sizeof(ResourceTableRecord)));
    AtExit undo([&] { (void)ask(ObjFreeSeg, file, table); });
    TRY(sendMessage(file, table, StoreMessage::Initialise));
    undo.cancel();
    return table;
}

// The record is placed first because the entry needs its handle. If no entry can be made, the
// guard discards the record, which also frees a segment that was added for it alone. The lock
// keeps the table in place for the guard as well.
Result<uint16_t> IconResNew(ObjFile file, ResourceType type, const char* name, uint32_t size, const void* data)
{
    TRY_SET(const OH handle, ResMgrGetOrCreateTypeDir(file, type));
    TRY_SET(const RecordLock lock, lockRecord(file, handle, ObjectClass::ResourceTable));
    TRY_SET(ResourceTableRecord* const table, lock.as<ResourceTableRecord>());
    TRY_SET(const OH record, placeRecord(*table, type, {static_cast<const std::byte*>(data), size}));
    AtExit undo([&] { (void)discardRecord(*table, record); });
    TRY_SET(const ARG id, sendMessage(table, StoreMessage::AddResourceEntry, name, record));
    undo.cancel();
    return uint16_t(id);
}

ARG IconResTabMsgProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second)
{
    if (message == StoreMessage::WalkReferences)
        return answerWalk(status, record, first, second, walkTable);
    return deliver(status, [&] { return answerMessage(record, message, first, second); });
}

}
