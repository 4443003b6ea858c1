// The walk through the resources of a book. A table leads it to its segments and records.
// A repair drops the entries whose records are beyond help, and mends names.

#include "base/books/inner/resources.h"

namespace base {
namespace {

// Follows the resources of a book from table to records, in one of three ways: collecting reports
// what is there, translating passes the handles through the walk's link, and checking tests and
// may repair. walkTable chooses among them, while walkSegment works for checks only and finds its
// records through the table of its type. walkRecord is where each route ends, and tests a record's
// fields and data. The Walk carries mode, context and the type being walked, and these names label
// its findings.
constexpr const char* typeNames[] = {
    // clang-format off
    "CURSOR",      "BITMAP",  "ICON",       "MENU",      "DIALOG",     "STRING",    "FONTDIR",
    "FONT",        "ACCELERATOR", "SCRIPT", "SCRIPTTEXT", "FIELDTEXT", "RFIELDTEXT", "FONTTABLE",
    "PALETTE",     "SOUND",   "CLIP",       "SCORE",     "USER",       "SHAREDSCRIPTS",
    // clang-format on
};
// The type is the index into the names, so there must be one for each.
static_assert(std::size(typeNames) == resourceTypeCount);

constexpr size_t segmentBytes = 65536;
constexpr uint16_t mostCapacity = 16383;

Walk named(const Walk& walk, ResourceType type)
{
    return walk.in(int(type) < resourceTypeCount ? typeNames[int(type)] : nullptr);
}

bool checksType(const Walk& walk) { return walk.mode() & WALK_CHECKS_RESOURCE_TYPE; }

// The type is compared with the walk's own only when the mode asks for it.
Status requireType(const Walk& walk, ResourceType type)
{
    return walk.require(int(type) <= resourceTypeCount && (!checksType(walk) || type == walk.context().walkedType));
}

Status requireVersion(const Walk& walk, uint16_t version)
{
    return walk.require(version == ResourceRecord::oldVersion || version == ResourceRecord::currentVersion);
}

// Any version but the old one counts as current here, so the version has to be checked separately.
size_t recordSizeIn(uint16_t version)
{
    return version == ResourceRecord::oldVersion ? sizeof(ResourceRecord) : sizeof(CurrentResourceRecord);
}

Result<Table> readTable(const Walk& walk)
{
    TRY_SET(const ResourceTableRecord* const head, walk.record<ResourceTableRecord>());
    // The entries must fit the capacity: 5 entries in a table with room for 4 are refused. The
    // capacity is also what the name list is measured by in the next step.
    TRY(walk.require(head->capacity >= 1 && head->capacity >= head->count && head->capacity <= mostCapacity));
    TRY(walk.block(blockOf(head, head->nameList), head->capacity * sizeof(ResourceNameEntry)));
    const Result<Table> table = tableAt(walk.op());
    if (!table || head->capacity >= capacityLimit)
        return walk.fail(WalkFinding::NoOwner);
    return table;
}

// A table without a segment list passes unchecked. Otherwise the number of slots is bounded by
// what 64 KB can hold before the block is measured with it.
Result<std::span<ResourceSegmentSlot>> readSegments(const Walk& walk, const ResourceTableRecord& table)
{
    if (table.segmentList) {
        TRY(walk.require(table.segmentSlots <= segmentBytes / sizeof(ResourceSegmentSlot)));
        TRY(walk.block(blockOf(&table, table.segmentList), table.segmentSlots * sizeof(ResourceSegmentSlot)));
    }
    return segmentsOf(table);
}

// An answer of 0 from the context means that it did not take the reference, and that ends the walk
// as damage.
Status report(const Walk& walk, ObjectClass reporterClass, OH reporter, WalkReference kind, uint32_t value)
{
    TRY_SET(const uint32_t taken, walk.context().reportReference(reporterClass, reporter, kind, value));
    return taken ? Status::Ok : Status::Damaged;
}

Status collect(const Walk& walk, const Table& table, std::span<ResourceSegmentSlot> slots)
{
    const auto type = uint16_t(walk.context().walkedType);
    // The low word is the type and the high word the number of entries.
    TRY(report(walk, ObjectClass::ResourceTable, handleOfRecord(table.head), WalkReference::ResourceTable,
               MAKELONG(type, table.head->count)));
    for (const ResourceSegmentSlot& slot : slots)
        if (slot.inUse)
            TRY(report(walk, ObjectClass::ResourceSegment, slot.segment, WalkReference::Segment, 0));
    for (const ResourceEntry& entry : table.entries) {
        // By its stored id, as those who use it name it.
        TRY(report(walk, ObjectClass::Resource, entry.record, WalkReference::Resource,
                   MAKELONG(type, uint16_t(entry.id + 1))));
        TRY(walk.visit(entry.record));
    }
    return Status::Ok;
}

Status translate(const Walk& walk, const Table& table, std::span<ResourceSegmentSlot> slots)
{
    for (ResourceSegmentSlot& slot : slots)
        if (slot.inUse)
            TRY(walk.link(slot.segment));
    // The remembered segment is cleared and not translated.
    table.head->lastSegment = 0;
    walk.touch();
    for (ResourceEntry& entry : table.entries) {
        // The link comes first, because the visit goes by the handle that it leaves in the entry.
        TRY(walk.link(entry.record));
        TRY(walk.visit(entry.record));
    }
    return Status::Ok;
}

// From the last to the first: removing one moves those behind it. Goes on after damage.
Status checkEntries(const Walk& walk, Table& table, auto check)
{
    Status outcome = Status::Ok;
    // With three entries the positions are 2, 1, 0, and an empty table gives none. A removal
    // therefore never shifts an entry that is still to be checked.
    for (size_t i = table.entries.size(); i-- > 0;) {
        const Status found = check(i);
        // In a repair a damaged entry is removed and no longer counts against the outcome. Without
        // repair it is remembered and the loop goes on, while any other error ends it at the TRY
        // below.
        if (found == Status::Damaged && walk.mayRepair()) {
            removeEntry(table, i);
            walk.touch();
        } else if (found == Status::Damaged) {
            outcome = found;
        } else {
            TRY(found);
        }
    }
    return outcome;
}

// The handle must open as a resource before it is visited, and the lock keeps the record in place
// meanwhile.
Status checkRecordOf(const Walk& walk, const ResourceEntry& entry)
{
    const Result<RecordLock> lock = lockRecord(walk.context().file, entry.record, ObjectClass::Resource);
    return lock ? walk.visit(entry.record) : walk.fail(WalkFinding::BadHandle, entry.record);
}

Status checkEntry(const Walk& walk, const Table& table, size_t position, std::span<ResourceSegmentSlot> slots)
{
    ResourceEntry& entry = table.entries[position];
    const bool isLast = position + 1 == table.entries.size();
    // Ids must rise strictly, and each is compared with the one behind it, which was checked
    // before. Of 5, 9, 9 the middle one fails, as 9 < 9 is false.
    TRY(walk.require(entry.id >= firstId && (isLast || entry.id < table.entries[position + 1].id)));
    TRY(walk.link(entry.record));
    // The high word of a handle tells its segment, so it must match that of a slot in use. A
    // record at 0x00120034 needs a segment whose high word is 0x0012.
    TRY(walk.require(std::ranges::any_of(slots, [&](const ResourceSegmentSlot& slot) {
        return slot.inUse && HIWORD(slot.segment) == HIWORD(entry.record);
    })));
    TRY(checkRecordOf(walk, entry));
    return checksType(walk) ? walk.resource(walk.context().walkedType, uint16_t(entry.id + 1)) : Status::Ok;
}

Status checkName(const Walk& walk, ResourceNameEntry& name)
{
    // A name without a block must have hash 0, and a repair simply sets it.
    if (name.block == 0)
        return walk.requireOrMend(name.hash == 0, [&] { name.hash = 0; });
    // The block holds a 16-bit count and then the characters, their closing zero included.
    const auto counted = storedAt<Stored<uint16_t>>(blockOf(walk.op(), name.block));
    const auto stored = counted ? storedBehind<char>(*counted, **counted) : Status::Damaged;
    if (!stored)
        return walk.mayRepair() ? walk.requireOrMend(false, [&] { name = {}; }) : walk.fail(WalkFinding::Unreadable);

    const std::string text(stored->begin(), std::ranges::find(*stored, '\0'));
    // For "abc" the count must be 4: three characters and the zero. A zero in the middle makes the
    // text shorter and the test fail.
    if (text.size() + 1 == stored->size() && name.hash == hashOf(text))
        return Status::Ok;
    // From here on the name is readable but wrong, and only a repair may continue.
    TRY(walk.require(walk.mayRepair()));
    // An empty name is given up along with its block, and so is one whose length with the zero
    // would not fit the 16-bit count.
    if (text.empty() || text.size() >= UINT16_MAX) {
        freeBlock(walk.op(), std::exchange(name, {}).block);
    } else {
        // For "abc" this is 2 + 3 + 1 = 6 bytes, and the zero goes to index 5.
        const size_t size = sizeof(uint16_t) + text.size() + 1;
        TRY(ObjReallocNearHandle(walk.op(), name.block, uint32_t(size)));
        // The address is taken after the reallocation, which may have moved the block.
        auto* const block = static_cast<char*>(blockOf(walk.op(), name.block));
        storeNumber<uint16_t>(block, uint16_t(text.size() + 1));
        block[size - 1] = '\0';
        name.hash = hashOf(text);
    }
    walk.touch();
    return Status::Ok;
}

Status check(const Walk& walk, Table table, std::span<ResourceSegmentSlot> slots)
{
    // A next id out of range is only a warning and does not change the outcome.
    if (table.head->nextId < firstId || table.head->nextId > lastId)
        walk.warn("Invalid Next ID in Res Seg", table.head->nextId);
    for (ResourceSegmentSlot& slot : slots)
        if (slot.inUse)
            TRY(walk.link(slot.segment));
    // The outcome is kept until the names are checked too, so damaged entries do not hide damaged
    // names. The lambda refers to the same table from which checkEntries removes.
    const Status entries = checkEntries(walk, table, [&](size_t i) { return checkEntry(walk, table, i, slots); });
    for (ResourceNameEntry& name : table.names)
        TRY(checkName(walk, name));
    return entries;
}

// The records of one segment, as its table knows them.
Status checkRecordsIn(const Walk& segment, ResourceType type)
{
    const ObjFile file = fileOfRecord(segment.op());
    // A segment has no list of its records that is used here; its type leads to the table, which
    // has one.
    const Result<OH> handle = ResMgrGetTypeDir(file, type);
    const Result<RecordLock> lock = handle ? lockRecord(file, *handle, ObjectClass::ResourceTable) : handle.status();
    TRY(segment.require(bool(lock)));

    const Walk walk = named(Walk(lock->op(), segment.mode() | WALK_ONE_RESOURCE_SEGMENT, segment.context()), type);
    TRY_SET(Table table, readTable(walk));
    return checkEntries(walk, table, [&](size_t i) {
        const ResourceEntry& entry = table.entries[i];
        // Records of other segments are passed as good without a look, so a repair cannot remove
        // them on this occasion.
        return HIWORD(entry.record) == HIWORD(handleOfRecord(segment.op())) ? checkRecordOf(walk, entry) : Status::Ok;
    });
}

}

Status walkTable(const Walk& whole)
{
    const Walk walk = named(whole, whole.context().walkedType);
    // A table that was entered before is not walked again.
    TRY_SET(const bool isFirstVisit, walk.enter());
    if (!isFirstVisit)
        return Status::Ok;
    TRY_SET(const Table table, readTable(walk));
    TRY_SET(const auto slots, readSegments(walk, *table.head));
    if (walk.collects())
        return collect(walk, table, slots);
    return walk.translates() ? translate(walk, table, slots) : check(walk, table, slots);
}

Status walkSegment(const Walk& whole)
{
    if (!whole.checks())
        return Status::Ok;
    TRY_SET(const ResourceSegmentHead* const head, whole.record<ResourceSegmentHead>());
    const Walk walk = named(whole, head->type);
    // The version comes first, since the size of a record in the next test depends on it.
    TRY(requireVersion(walk, head->version));
    TRY(walk.require(head->count <= segmentBytes / recordSizeIn(head->version)));
    TRY(requireType(walk, head->type));
    return checkRecordsIn(walk, head->type);
}

Status walkRecord(const Walk& whole)
{
    // If the type cannot be found, the walk's own type serves for the name. That becomes a failure
    // only at the end, and only when types are checked.
    const Result<ResourceType> type = typeOf(whole.op());
    const Walk walk = named(whole, type ? *type : whole.context().walkedType);
    TRY_SET(ResourceRecord* const record, walk.record<ResourceRecord>());
    // Outside a check, huge data is all there is to follow, as near data lies in the record's own
    // segment.
    if (!walk.checks())
        return record->isHuge ? walk.hugeData(record->data, record->size) : Status::Ok;

    TRY(requireVersion(walk, record->version));
    TRY(walk.block(record, recordSizeIn(record->version)));
    TRY(walk.require(record->uses <= mostUses));
    // Data beside the record lies within one segment, so a size above 65535 cannot be true. Huge
    // data has no such limit.
    if (record->data == 0 || (!record->isHuge && record->size > UINT16_MAX))
        return walk.fail(WalkFinding::Unreadable);
    TRY(record->isHuge ? walk.hugeData(record->data, record->size)
                       : walk.block(blockOf(record, record->data), record->size));
    if (!checksType(walk))
        return Status::Ok;
    return type ? requireType(walk, *type) : walk.fail(WalkFinding::NoOwner);
}

}
