// Records of open books: locks, and what can be done with the records of a
// segment that is locked.

#include "base/objfile/file.h"

#include "base/objfile/changes.h"
#include "base/objfile/near.h"
#include "base/tables/classkinds.h"
#include "base/tables/storemessage.h"
#include "common/guards.h"
#include "pcode/property.h"

#include <algorithm>
#include <cstring>

namespace base {
namespace {

// Turns handles, offsets and pointers into locked records, and creates, resizes, copies and frees
// records and whole segments. A handle holds the segment's number in its high 16 bits and the
// record's offset in the low 16; ObjLock loads the segment and gives an address, from which
// segmentOf finds the segment again for the near functions. Locks are counted for each segment,
// not for each record, so every lock needs its own unlock. Changes go through markChanged, and
// deletions and touches may first call the hook in hooks.send.
constexpr uint8_t locksAtMost = 255;

// Segments begin at multiples of 64 KB, so the low 16 bits of an address are the offset in its
// segment: 0x12340040 gives 0x0040.
uint16_t offsetOf(const void* place) { return uint16_t(reinterpret_cast<uintptr_t>(place)); }

// Fails at 255 and leaves the count as it was. A new lock also counts as a use in the pool, but
// only while the segment still has a slot.
Result<void> addLock(ObjSegment& segment)
{
    if (segment.lockCount == locksAtMost)
        return Status::BadLockCount;
    segment.lockCount++;
    if (segment.slot)
        ObjPoolTouch(*segment.slot);
    return {};
}

// The segment of a pointer: none is no failure, the result is 0 then.
template<class Work> auto withSegment(STATUS* status, const void* place, Work work)
{
    using Answer = decltype(work(*segmentOf(place)));
    return answer(status, [&] {
        ObjSegment* const segment = segmentOf(place);
        // work never sees a null segment. The dereference in the decltype above is not evaluated,
        // it only yields the type.
        return segment ? work(*segment) : Answer(0);
    });
}

// Another record of the segment may be what a caller asks about; its place is
// told by an offset that may come from a book.
Result<OP> recordAt(const ObjSegment& segment, uint16_t offset)
{
    if (!segment.hasRecord(offset))
        return Status::Damaged;
    return OP(segment.memory + offset);
}

// The offset is checked before the lock is counted, so a bad one leaves no lock behind that nobody
// would release.
Result<OP> lockOffset(ObjSegment& segment, uint16_t offset)
{
    TRY_SET(const OP record, recordAt(segment, offset));
    TRY(addLock(segment));
    return record;
}

// Gives 1 when the record is gone and 0 when the hook refuses, which is no error. The last record
// takes its segment with it, unless the segment has lost its slot already.
Result<int> freeRecord(ObjSegment& segment, uint16_t offset)
{
    TRY_SET(const OP record, recordAt(segment, offset));
    // An offset can pass hasRecord and still have no bytes behind it; such a place must not reach
    // the hook or be freed.
    if (segment.bytesFrom(record) == 0)
        return Status::Damaged;
    TRY_SET(const bool allowed, mayFree(record));
    if (!allowed)
        return 0;
    TRY(segment.freeRecord(offset));
    if (segment.isEmpty() && segment.slot)
        freeSegment(*segment.file, *segment.slot);
    return 1;
}

// Tells the hook to set a property. Its status is dropped, so a failing handler doesn't stop the
// caller.
void ObjSendPropMsgOP(OP record, Property property, ARG value, ARG extra)
{
    constexpr int setProperty = 2;
    STATUS ignored = 0;
    if (hooks.send)
        hooks.send(&ignored, setProperty, record, int(property), value, extra);
}

// The class number stands in the two bytes right before the record's address.
uint16_t classWord(const void* record) { return loadNumber<uint16_t>(static_cast<const std::byte*>(record) - 2); }

}

// Asks the hook whether a record may go; without a hook everything may. Any answer but 0 is a
// refusal, and a failed call counts as an error, whatever it answered.
Result<bool> mayFree(OP record)
{
    if (!hooks.send)
        return true;
    // In a damaged book a record may be one of its own parts.
    static std::vector<OP> asked;
    // The list holds the records whose question is still open. If freeing A asks about its part B,
    // and B names A as a part again, A is found here and the recursion ends with Damaged.
    if (std::ranges::find(asked, record) != asked.end())
        return Status::Damaged;
    asked.push_back(record);
    // Taken off on every way out, also after an error, or the record would look damaged at the
    // next question.
    const AtExit answered([] { asked.pop_back(); });
    STATUS status = 0;
    const ARG refused = hooks.send(&status, 0, record, int(StoreMessage::Free), 0, 0);
    if (status)
        return Status(status);
    return refused == 0;
}

OP ObjLock(STATUS* status, ObjFile file, OH record)
{
    *status = 0;
    // What is in memory already is answered in a few nanoseconds.
    if (const ObjFileRecord* const open = fileOfNumber[file]) {
        // Handle 0x00050020 means segment 5, offset 0x20.
        SegmentSlot* const slot = open->directory.findLoaded(uint16_t(record >> 16));
        if (slot && slot->segment) {
            ObjSegment& segment = *slot->segment;
            // Whatever fails here, a bad offset or a full lock count, falls through to the slow
            // path, which finds the proper status for it.
            if (segment.hasRecord(uint16_t(record)) && segment.lockCount < locksAtMost) {
                segment.lockCount++;
                slot->lastUse = ++useClock;
                return segment.memory + uint16_t(record);
            }
        }
    }
    return answer(status, [&]() -> Result<OP> {
        TRY_SET(ObjFileRecord* const open, fileOf(file));
        TRY_SET(ObjSegment* const segment, loadSegment(*open, uint16_t(record >> 16)));
        return lockOffset(*segment, uint16_t(record));
    });
}

// Locks the segment by its principal record, so it fails for a segment that has no record at that
// offset.
OP ObjLockSeg(STATUS* status, ObjFile file, uint16_t segment)
{
    return ObjLock(status, file, OH(segment) << 16 | principalRecord);
}

OP ObjLockNear(STATUS* status, OP record, uint16_t nearOffset)
{
    return withSegment(status, record, [&](ObjSegment& segment) { return lockOffset(segment, nearOffset); });
}

void ObjUnlock(STATUS* status, OP record)
{
    *status = 0;
    ObjSegment* const segment = segmentOf(record);
    if (!segment)
        return;
    if (segment->lockCount == 0)
        *status = STATUS(Status::BadLockCount);
    else if (segment->lockCount > 1 || segment->slot)
        segment->lockCount--;
    else
        unlock(*segment);
}

int ObjGetSegLockCount(OP record)
{
    const ObjSegment* const segment = segmentOf(record);
    return segment ? segment->lockCount : 0;
}

ObjFile ObjGetFile(STATUS* status, OP record)
{
    return withSegment(status, record, [](ObjSegment& segment) { return Result<ObjFile>(segment.file->number); });
}

OH ObjOPtoOH(STATUS* status, OP record) { return ObjOOtoOH(status, record, offsetOf(record)); }

// Segment 0x12 and offset 0x40 give 0x00120040. The offset isn't checked, and a segment without a
// slot has no number to give, so the answer is 0.
OH ObjOOtoOH(STATUS* status, OP anyOfSegment, uint16_t nearOffset)
{
    return withSegment(status, anyOfSegment, [&](ObjSegment& segment) {
        return Result<OH>(segment.slot ? OH(segment.number()) << 16 | nearOffset : 0);
    });
}

// Swaps only the low 16 bits of the address: 0x12340088 with offset 0x40 gives 0x12340040. Nothing
// is checked or locked here; for an offset that may be damaged, ObjLockNear is the one that
// checks.
OP ObjNearToOP(OP anyOfSegment, uint16_t nearOffset)
{
    const auto place = reinterpret_cast<uintptr_t>(anyOfSegment) & ~uintptr_t{0xFFFF};
    return nearOffset ? reinterpret_cast<OP>(place | nearOffset) : nullptr;
}

uint16_t ObjPrincipalOO(STATUS* status, OP anyOfSegment)
{
    *status = 0;
    return offsetOf(ObjPrincipalOP(anyOfSegment));
}

// Null when the segment has no main class, and ObjPrincipalOO then gives 0.
OP ObjPrincipalOP(OP anyOfSegment)
{
    const ObjSegment* const segment = segmentOf(anyOfSegment);
    return segment && segment->mainClass() ? segment->memory + principalRecord : nullptr;
}

uint16_t ObjNewNear(STATUS* status, OP anyOfSegment, uint16_t classNumber, uint32_t size)
{
    return withSegment(status, anyOfSegment, [&](ObjSegment& segment) { return segment.newRecord(classNumber, size); });
}

uint16_t ObjReallocNear(STATUS* status, OP anyOfSegment, uint16_t nearOffset, uint32_t size)
{
    return withSegment(status, anyOfSegment,
                       [&](ObjSegment& segment) { return segment.resizeRecord(nearOffset, size); });
}

int ObjFreeNear(STATUS* status, OP anyOfSegment, uint16_t nearOffset)
{
    return withSegment(status, anyOfSegment, [&](ObjSegment& segment) { return freeRecord(segment, nearOffset); });
}

// The lock brings the segment into memory and keeps it there while the record goes. A result of 0
// may be a refusal or a failure; only the status tells which.
int ObjFree(STATUS* status, ObjFile file, OH record)
{
    const OP op = ObjLock(status, file, record);
    if (!op)
        return 0;
    // Freed while it is locked: the memory goes with this lock.
    const AtExit release([&] { unlock(*segmentOf(op)); });
    return ObjFreeNear(status, op, uint16_t(record));
}

uint32_t ObjNearSize(OP record)
{
    // Asked before nearly every look at a record.
    const ObjSegment* const segment = segmentOf(record);
    return segment ? segment->bytesFrom(record) : 0;
}

// Gives 1 only when the tag was there already; a new tag and a refused one both give 0. Outside
// any segment the tag is still written, but there is nothing to mark as changed.
int ObjSetNearTag(OP record, uint16_t classNumber)
{
    if (classWord(record) == classNumber)
        return 1;
    ObjSegment* const segment = segmentOf(record);
    const bool isPrincipal = segment && record == segment->memory + principalRecord && segment->mainClass();
    // Only a damaged offset makes somebody take it for a plain block, and all else in the segment needs it.
    if (isPrincipal && ObjectClass(classNumber) == ObjectClass::MemoryBlock)
        return 0;
    storeNumber<uint16_t>(static_cast<std::byte*>(record) - 2, classNumber);
    if (segment) {
        // The slot keeps a copy of the principal record's class, which must follow the tag in
        // memory.
        if (segment->slot && record == segment->memory + principalRecord)
            segment->slot->mainClass = classNumber;
        markChanged(*segment);
    }
    return 0;
}

// Marks the segment as changed, and with notify first sends ChangedBits for it. A resource is told
// itself, each time; for other classes it is the principal record, and then the book's record if
// the header names one.
OP ObjTouch(OP record, int notify)
{
    ObjSegment* const segment = segmentOf(record);
    if (!segment)
        return record;
    const ObjectClass classNumber{classWord(record)};
    const bool tells = notify && isBuiltIn(classNumber) && classNumber != ObjectClass::WindowSegment
        && classNumber != ObjectClass::Viewer;
    // They would only set the same bits again.
    const bool isToldAlready = segment->toldAt == bookChanges.ofStructure && classNumber != ObjectClass::Resource;
    if (tells && !isToldAlready) {
        // Noted before the message goes out, so that a touch of this segment from within the hook
        // finds it told already.
        if (classNumber != ObjectClass::Resource && bookChanges.onlyValues)
            segment->toldAt = bookChanges.ofStructure;
        STATUS ignored = 0;
        ObjSendPropMsgOP(classNumber == ObjectClass::Resource ? record : segment->memory + principalRecord,
                         Property::ChangedBits, -1, 0);
        const OH book = segment->file->header.number(HDR_BOOK);
        // The book's record may lie in a segment that isn't loaded, hence the lock. If it can't be
        // had, the book isn't told and the touch goes on.
        if (classNumber != ObjectClass::Book && book != 0)
            if (const OP bookRecord = ObjLock(&ignored, segment->file->number, book)) {
                ObjSendPropMsgOP(bookRecord, Property::ChangedBits, -1, 0);
                ObjUnlock(&ignored, bookRecord);
            }
    }
    markChanged(*segment);
    return record;
}

Result<uint16_t> ObjNewNearHandle(OP anyOfSegment, uint16_t classNumber, uint32_t size)
{
    ObjSegment* const segment = segmentOf(anyOfSegment);
    return segment ? segment->newHandle(classNumber, size) : noNearHandle;
}

Result<uint16_t> ObjReallocNearHandle(OP anyOfSegment, uint16_t handle, uint32_t size)
{
    ObjSegment* const segment = segmentOf(anyOfSegment);
    if (!segment)
        return noNearHandle;
    TRY(segment->resizeHandle(handle, size));
    // The handle stays the same whatever happens to the bytes, while ObjReallocNear answers with
    // an offset that the caller must use from then on.
    return handle;
}

Result<int> ObjFreeNearHandle(OP anyOfSegment, uint16_t handle)
{
    ObjSegment* const segment = segmentOf(anyOfSegment);
    if (!segment)
        return 0;
    TRY_SET(const bool isFree, segment->freeHandle(handle));
    return isFree;
}

OP ObjNearHandleToOP(OP anyOfSegment, uint16_t handle)
{
    const ObjSegment* const segment = segmentOf(anyOfSegment);
    return segment && handle != noNearHandle ? segment->handleAddress(handle) : nullptr;
}

std::span<std::byte> recordOfNearHandle(OP anyOfSegment, uint16_t handle)
{
    const ObjSegment* const segment = segmentOf(anyOfSegment);
    return segment ? segment->recordOf(handle) : std::span<std::byte>();
}

// Copies the first size bytes under a new handle, with the class of the original. Of a 40-byte
// record and size 24, the last 16 bytes are left out; a size of 41 is Damaged, before anything is
// allocated.
Result<uint16_t> ObjCopyNearToHandle(OP anyOfSegment, uint16_t nearOffset, uint32_t size)
{
    ObjSegment* const segment = segmentOf(anyOfSegment);
    if (!segment)
        return noNearHandle;
    TRY_SET(const OP record, recordAt(*segment, nearOffset));
    if (segment->bytesFrom(record) < size)
        return Status::Damaged;
    TRY_SET(const uint16_t copy, segment->newHandle(classWord(record), size));
    std::memcpy(segment->handleAddress(copy), record, size);
    return copy;
}

Result<uint16_t> ObjCopyHandleToNear(OP anyOfSegment, uint16_t handle, uint32_t size)
{
    ObjSegment* const segment = segmentOf(anyOfSegment);
    if (!segment)
        return 0;
    const auto record = segment->recordOf(handle);
    if (!record.data() || record.size() < size)
        return Status::Damaged;
    const auto copy = segment->newRecord(classWord(record.data()), size);
    // The source address is asked for again, since the span from before newRecord may no longer be
    // where the bytes are.
    if (copy)
        std::memcpy(segment->memory + *copy, segment->handleAddress(handle), size);
    return copy;
}

// Segments

OH ObjNewSeg(STATUS* status, ObjFile file, uint16_t classNumber, uint32_t size)
{
    return answer(status, [&]() -> Result<OH> {
        TRY_SET(ObjFileRecord* const open, fileOf(file));
        TRY_SET(const uint32_t bytes, ObjSegment::imageBytesFor(size));
        // Room is reserved before there is a segment, so a failure here leaves none to take back.
        TRY(reserveInBook(*open, bytes));
        TRY_SET(ObjSegment* const segment, makeSegment(*open));
        if (const auto done = segment->create(segment->slot->number, bytes, classNumber, size); !done) {
            // The slot exists already, and without this a segment with no contents would stay in
            // the directory.
            freeSegment(*open, *segment->slot);
            return done.status();
        }
        segment->slot->mainClass = classNumber;
        markChanged(*segment);
        return OH(segment->number()) << 16 | principalRecord;
    });
}

// Only the segment's number in the handle counts; the offset is ignored, and the hook isn't asked.
void ObjFreeSeg(STATUS* status, ObjFile file, OH record)
{
    answer(status, [&]() -> Result<void> {
        TRY_SET(ObjFileRecord* const open, fileOf(file));
        TRY_SET(SegmentSlot* const slot, open->directory.find(uint16_t(record >> 16)));
        // Only a segment that was loaded knows the place that its tables take. One
        // that can't be loaded goes without them.
        (void)loadSegment(*open, *slot);
        freeSegment(*open, *slot);
        return {};
    });
}

Result<OH> ObjCopySeg(ObjFile from, OH record, ObjFile to)
{
    TRY_SET(ObjFileRecord* const source, fileOf(from));
    TRY_SET(ObjFileRecord* const target, fileOf(to));
    TRY_SET(ObjSegment* const original, loadSegment(*source, uint16_t(record >> 16)));
    // Making room for the copy could otherwise push the original out of memory while it is being
    // read.
    TRY(addLock(*original));  // the copy needs room too
    const AtExit release([&] { unlock(*original); });
    TRY(reserveInBook(*target, sizeOf(*original).bytes));
    TRY_SET(ObjSegment* const copy, makeSegment(*target));
    // The copy has a number of its own, which its image must carry.
    storeNumber<uint16_t>(copy->memory + imageStart, copy->slot->number);
    if (const auto done = original->copyTo(*copy); !done) {
        freeSegment(*target, *copy->slot);
        return done.status();
    }
    copy->slot->mainClass = copy->mainClass();
    markChanged(*copy);
    // Records keep their offsets in the copy, so only the high half changes: 0x00050040 copied to
    // segment 9 becomes 0x00090040.
    return OH(copy->number()) << 16 | uint16_t(record);
}

bool ObjIsSegDirty(OP record)
{
    const ObjSegment* const segment = segmentOf(record);
    // The dirty flag belongs to the slot, so a segment that has lost its slot counts as unchanged.
    return segment && segment->slot && segment->slot->flags & BLOCK_DIRTY;
}

uint32_t ObjSegSize(OP record)
{
    const ObjSegment* const segment = segmentOf(record);
    return segment ? segment->handleTableBytes() : 0;
}

Result<ObjSegment*> ObjSegOfOH(ObjFile file, OH record) { return ObjSegOfNumber(file, uint16_t(record >> 16)); }

// Loads the segment but takes no lock. Whoever keeps the pointer while other segments are loaded
// needs ObjSegLock first.
Result<ObjSegment*> ObjSegOfNumber(ObjFile file, uint16_t segment)
{
    TRY_SET(ObjFileRecord* const open, fileOf(file));
    return loadSegment(*open, segment);
}

// The address is the start of the segment's memory, not that of its principal record.
Result<OP> ObjSegLock(ObjSegment* segment)
{
    TRY(addLock(*segment));
    return OP(segment->memory);
}

Result<void> ObjSegUnlock(ObjSegment* segment)
{
    if (segment->lockCount == 0)
        return Status::BadLockCount;
    unlock(*segment);
    return {};
}

}
