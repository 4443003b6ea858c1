// The segments into which the records of one type of resources are packed.
//
// Between calls:
// - A segment counts its records, and goes with the last one.
// - The table of the type lists each of its segments.

#include "base/books/inner/resources.h"

#include "base/model/answer.h"
#include "base/model/blocks.h"
#include "base/model/builtins.h"
#include "base/tables/storemessage.h"
#include "common/guards.h"
#include "pcode/property.h"

namespace base {
namespace {

// Finds room for a record by trying the listed segments in turn, and makes a new segment when none
// takes it. Removal goes the other way: the record is freed, the count of its segment falls, and
// at zero the segment leaves the list and is freed. The list is a block inside the table that
// grows but never shrinks, with emptied slots filled again later. Since placing a record may
// enlarge that list, a caller must fetch its views of the table again afterwards.
constexpr uint16_t firstSlots = 8, moreSlots = 512;

void initSegment(ResourceSegmentHead& head, ResourceType type)
{
    head = {ResourceRecord::currentVersion, 0, type};
    touchQuietly(&head);
}

// The sum is taken as an int and held at 0, so lowering a count of 0 gives 0 and not 65535.
// discardRecord relies on the returned count to learn that the segment is empty.
uint16_t countBy(ResourceSegmentHead& head, int change)
{
    head.count = uint16_t(std::max(head.count + change, 0));
    touchQuietly(&head);
    return head.count;
}

Result<OH> placeIn(ResourceSegmentHead& segment, Bytes data)
{
    TRY_SET(const uint16_t offset,
            ask(ObjNewNear, &segment, uint16_t(ObjectClass::Resource), sizeof(CurrentResourceRecord)));
    // The object isn't counted until initRecord has succeeded, so undoing only has to free it.
    AtExit undo([&] { (void)ask(ObjFreeNear, &segment, offset); });
    const OP record = ObjNearToOP(&segment, offset);
    TRY(initRecord(record, data));
    undo.cancel();
    countBy(segment, +1);
    return handleOfRecord(record);
}

// A failure of any kind isn't final here: placeRecord drops it and goes on to the next slot.
Result<OH> placeInListed(ObjFile file, OH segment, Bytes data)
{
    TRY_SET(const RecordLock lock, lockRecord(file, segment, ObjectClass::ResourceSegment));
    TRY_SET(ResourceSegmentHead* const head, lock.as<ResourceSegmentHead>());
    return placeIn(*head, data);
}

Result<OH> placeInNew(ResourceTableRecord& table, ResourceType type, Bytes data)
{
    const ObjFile file = fileOfRecord(&table);
    TRY_SET(const OH segment,
            ask(ObjNewSeg, file, uint16_t(ObjectClass::ResourceSegment), sizeof(ResourceSegmentHead)));
    // Guards run in reverse order on failure: the record goes first, then the lock, and the
    // segment last, when this function no longer locks it.
    AtExit freeSegment([&] { (void)ask(ObjFreeSeg, file, segment); });
    TRY_SET(const RecordLock lock, lockRecord(file, segment));
    auto& head = *static_cast<ResourceSegmentHead*>(lock.op());
    initSegment(head, type);
    TRY_SET(const OH record, placeIn(head, data));
    // Huge data would outlive the segment.
    AtExit freeRecord([&] { (void)ask(ObjFree, file, record); });
    TRY(enterSegment(table, segment));
    table.lastSegment = segment;
    freeRecord.cancel();
    freeSegment.cancel();
    return record;
}

// A table without a list gets 8 slots, and later calls add 512: 8, 520, 1032. The block's size in
// bytes must fit 16 bits. segmentSlots rises only once the block has grown, so a failed allocation
// leaves the old list in force.
Status addSlots(ResourceTableRecord& table)
{
    const size_t before = table.segmentList ? table.segmentSlots.get() : 0;
    const size_t after = before + (table.segmentList ? moreSlots : firstSlots);
    if (after > UINT16_MAX / sizeof(ResourceSegmentSlot))
        return Status::TooLarge;
    if (table.segmentList) {
        TRY(ObjReallocNearHandle(&table, table.segmentList, uint32_t(after * sizeof(ResourceSegmentSlot))));
    } else {
        TRY_SET(table.segmentList, newHandleBlock(&table, after * sizeof(ResourceSegmentSlot)));
    }
    table.segmentSlots = uint16_t(after);
    TRY_SET(const auto slots, segmentsOf(table));
    // Slots before this point are in use and must be kept. The new ones need clearing, as
    // enterSegment takes an inUse of 0 for a free slot.
    std::ranges::fill(slots.subspan(before), ResourceSegmentSlot());
    return Status::Ok;
}

}

Result<OH> placeRecord(ResourceTableRecord& table, ResourceType type, Bytes data)
{
    TRY_SET(const auto slots, segmentsOf(table));
    for (const ResourceSegmentSlot& slot : slots)
        if (slot.inUse)
            if (const Result<OH> record = placeInListed(fileOfRecord(&table), slot.segment, data))
                return record;
    return placeInNew(table, type, data);
}

Status discardRecord(ResourceTableRecord& table, OH record)
{
    const ObjFile file = fileOfRecord(&table);
    TRY_SET(const auto slots, segmentsOf(table));
    TRY_SET(const RecordLock lock, lockRecord(file, record, ObjectClass::Resource));
    // Called for its check alone: the cast below needs the principal to be a resource segment with
    // a readable head.
    TRY(typeOf(lock.op()));
    auto& head = *static_cast<ResourceSegmentHead*>(principalOf(lock.op()));
    TRY(ask(ObjFree, file, record));
    if (countBy(head, -1) != 0)
        return Status::Ok;

    const OH segment = handleOfRecord(&head);
    // The slot is emptied in place, so the list keeps its length and enterSegment can fill the
    // gap.
    for (ResourceSegmentSlot& slot : slots)
        if (slot.segment == segment)
            slot = {};
    if (table.lastSegment == segment)
        table.lastSegment = 0;
    touchQuietly(&table);
    return ask(ObjFreeSeg, file, segment).status();
}

Status enterSegment(ResourceTableRecord& table, OH segment)
{
    TRY_SET(auto slots, segmentsOf(table));
    const auto free = size_t(
        std::ranges::find(slots, 0, [](const ResourceSegmentSlot& slot) { return slot.inUse.get(); }) - slots.begin());
    // With 8 slots all in use, free is 8: the list grows to 520 and slots[8] is the first new one.
    // The view is fetched again because it still has the old length and the block may have moved.
    if (free == slots.size()) {
        TRY(addSlots(table));
        TRY_SET(slots, segmentsOf(table));
    }
    slots[free] = {1, segment};
    touchQuietly(&table);
    return Status::Ok;
}

Result<ResourceType> typeOf(OP record)
{
    TRY_SET(const ResourceSegmentHead* const head, storedAt<ResourceSegmentHead>(principalOf(record)));
    if (classOf(head) != ObjectClass::ResourceSegment)
        return Status::Damaged;
    return head->type.get();
}

// CountResourceOut answers the new count but, unlike discardRecord, leaves a segment that reaches
// 0 in place.
ARG IconResSegMsgProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second)
{
    if (message == StoreMessage::WalkReferences)
        return answerWalk(status, record, first, second, walkSegment);
    return deliver(status, [&]() -> Answer {
        TRY_SET(ResourceSegmentHead* const head, storedAt<ResourceSegmentHead>(record));
        if (message == StoreMessage::Initialise)
            initSegment(*head, ResourceType(first));
        else if (message == StoreMessage::CountResourceIn)
            return countBy(*head, +1);
        else if (message == StoreMessage::CountResourceOut)
            return countBy(*head, -1);
        else if (message == StoreMessage(Property::ClassNumber))
            return head->type;
        return 0;
    });
}

}
