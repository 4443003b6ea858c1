// Segments of open books: loaded when somebody asks for a record, kept while
// somebody holds a lock, written to the temporary file when memory is short.
//
// Between calls:
// - A segment in memory is entered in the cache, and segmentOfSlot knows it.
// - What memory holds and no file does is marked as changed.
// - A segment that was given up while somebody held a lock has no slot; its
//   memory goes with the last lock.

#include "base/objfile/changes.h"
#include "base/objfile/file.h"
#include "base/tables/storemessage.h"
#include "common/guards.h"

#include <algorithm>

namespace base {
namespace {

// Main classes whose segments the cache should keep longest; startCache replaces the list.
std::vector<uint16_t> preferred;

// Where the newest copy goes that isn't in the book.
Result<void> takeTemporarySpace(ObjFileRecord& file, SegmentSlot& slot, uint32_t bytes)
{
    // A copy of the same length is overwritten where it lies.
    if (slot.tempPos != 0 && slot.inTemporary.bytes == bytes)
        return {};
    // The new range is taken before the old one is given back: when there is no room, the slot
    // still has its old copy.
    TRY_SET(const uint32_t position, file.temporarySpace.take(bytes));
    file.temporarySpace.give(slot.tempPos, slot.inTemporary.bytes);
    slot.tempPos = position;
    slot.inTemporary = {};
    return {};
}

Result<void> writeToTemporary(ObjFileRecord& file, SegmentSlot& slot)
{
    const ObjSegment& segment = *slot.segment;
    const StoredSize size = sizeOf(segment);
    TRY(takeTemporarySpace(file, slot, size.bytes));
    // Set before the write, so that the range can be given back with its right length even if the
    // write fails.
    slot.inTemporary = size;
    StreamReader temporary(*file.temporary);
    FileRun run(temporary, slot.tempPos);
    TRY(segment.write(run));
    // Only after a complete write. Until then memory holds the one good copy, and the mark makes
    // the next drop write it again.
    slot.flags &= uint16_t(~BLOCK_DIRTY);
    return {};
}

// Answers the cache's questions about segments. The casts rely on each block it is asked about
// being a SegmentSlot with its segment in memory, which is why enter fills the slot before the
// cache learns of it.
class SegmentOwner final : public BlockOwner {
public:
    bool mayDrop(const BlockSlot& block) override
    {
        const ObjSegment* const segment = static_cast<const SegmentSlot&>(block).segment;
        return segment->lockCount == 0 && !isRead(block.memory);
    }
    bool isPreferred(const BlockSlot& block) override
    {
        return std::ranges::find(preferred, static_cast<const SegmentSlot&>(block).mainClass) != preferred.end();
    }
    // A clean segment is just forgotten, as a file holds the same. If a changed one can't be
    // written, it stays in the cache, still marked, and the cache gets the status.
    void drop(STATUS* status, BlockSlot& block) override
    {
        auto& slot = static_cast<SegmentSlot&>(block);
        *status = 0;
        if (slot.flags & BLOCK_DIRTY)
            if (auto done = writeToTemporary(*slot.segment->file, slot); !done) {
                *status = STATUS(done.status());
                return;
            }
        dropSegment(slot);
    }
    bool isRead(uint16_t memory) override { return hooks.isRead && hooks.isRead(SlotAddress(memory)); }
    void memoryIsShort() override
    {
        if (hooks.memoryIsShort)
            hooks.memoryIsShort();
    }
};

// Neither the cache nor the slot knows the segment yet. Its 64 KB don't go with the unique_ptr:
// whoever gives it up must free them as well, as loadCopy does.
Result<std::unique_ptr<ObjSegment>> makeEmpty(ObjFileRecord& file, SegmentSlot& slot)
{
    auto segment = std::make_unique<ObjSegment>();
    TRY_SET(const uint16_t memory, ObjPoolAlloc());
    segment->memory = static_cast<std::byte*>(SlotAddress(memory));
    segment->slot = &slot;
    segment->file = &file;
    return segment;
}

// The slot takes over ownership here; dropSegment ends it, or unlock if the slot was given up
// before.
void enter(SegmentSlot& slot, std::unique_ptr<ObjSegment> segment)
{
    slot.memory = slotOf(segment->memory);
    segmentOfSlot[slot.memory] = segment.get();
    slot.segment = segment.release();
    ObjPoolEnter(slot);
}

enum class Copy { Newest, Saved };

// Those with tables tell their length themselves. In a damaged book each might hold the rest of the file, and all of
// them more than memory does.
Result<void> countRead(ObjFileRecord& file, uint32_t bytes)
{
    const uint64_t read = file.bytesRead + bytes;
    // The length of the book is asked for again only when the known one doesn't suffice. With
    // 990000 bytes read of 1000000, a segment of 20000 makes 1010000: Damaged, unless the book has
    // grown that far. A refused segment isn't counted.
    if (read > file.bytesThere) {
        TRY_SET(file.bytesThere, bytesOfBook(file.number));
    }
    if (read > file.bytesThere)
        return Status::Damaged;
    file.bytesRead = read;
    return {};
}

// Fills the segment's memory from one of its copies and notes how long that copy is with its
// tables. The slot's segment and memory are left to loadCopy.
Result<void> readImage(ObjFileRecord& file, SegmentSlot& slot, ObjSegment& segment, Copy copy)
{
    StreamReader temporary(*file.temporary);
    BookReader book(file);
    const bool isTemporary = copy == Copy::Newest && slot.tempPos != 0;
    StoredSize& size = isTemporary ? slot.inTemporary : slot.inBook;
    const uint32_t position = isTemporary ? slot.tempPos : slot.bookPos;
    FileRun run(isTemporary ? static_cast<BookLocatorReader&>(temporary) : book, position);
    // Checked before the read, which would otherwise run past the end of the segment's memory.
    if (size.imageBytes > slotBytes - imageStart)
        return Status::Damaged;
    TRY(run.read(segment.memory + imageStart, size.imageBytes));
    // The image carries its own number; another one means that the entry leads to the wrong place.
    if (segment.number() != slot.number)
        return Status::Damaged;
    TRY(segment.open(size.imageBytes));
    if (size.withTables)
        TRY(segment.readTables(run));
    const uint32_t bytes = run.position() - position;
    // A length of 0 says that this copy was never measured, so a segment that is loaded again
    // isn't counted twice.
    if (!isTemporary && size.bytes == 0)
        TRY(countRead(file, bytes));
    size.bytes = bytes;
    return {};
}

Result<ObjSegment*> loadCopy(ObjFileRecord& file, SegmentSlot& slot, Copy copy)
{
    TRY_SET(auto segment, makeEmpty(file, slot));
    const auto read = readImage(file, slot, *segment, copy);
    // A script that heard of a part of the book may have wanted the same segment meanwhile.
    if (!read || slot.segment) {
        // The place must be noted while the segment still exists. The segment that came first
        // stays, since others may already point to it.
        const uint16_t memory = slotOf(segment->memory);
        segment.reset();
        ObjPoolFree(memory);
        TRY(read);
        return slot.segment;
    }
    slot.mainClass = segment->mainClass();
    enter(slot, std::move(segment));
    return slot.segment;
}

// Its class may refuse what was read.
Result<void> tellLoaded(ObjSegment& segment)
{
    if (!hooks.send || !segment.file->classTable || segment.mainClass() == 0)
        return {};
    // The lock keeps the cache from dropping the segment while its class works on it, perhaps
    // loading others.
    segment.lockCount++;
    const AtExit release([&] { segment.lockCount--; });
    STATUS status = 0;
    hooks.send(&status, 0, segment.memory + principalRecord, int(StoreMessage::Loaded), 0, 0);
    return Status(status);
}

}

void startCache(std::span<const uint16_t> preferredClasses, uint64_t availableMemory)
{
    // The cache keeps the pointer, so the owner must outlive this call.
    static SegmentOwner owner;
    preferred.assign(preferredClasses.begin(), preferredClasses.end());
    startPool(&owner, availableMemory);
}

// Only a refusal by the class leads to a second try, with the copy in the book; a failed read is
// answered at once. If the second try fails too, the caller gets the reason of the first.
Result<ObjSegment*> loadSegment(ObjFileRecord& file, SegmentSlot& slot)
{
    if (slot.segment)
        return slot.segment;
    if (slot.isUnreadable)
        return Status::ReadFailed;
    TRY_SET(ObjSegment* const segment, loadCopy(file, slot, Copy::Newest));
    const Status reason = tellLoaded(*segment).status();
    if (reason == Status::Ok)
        return segment;
    const bool hasOther = slot.tempPos != 0 && slot.bookPos != 0;
    dropSegment(slot);
    if (!hasOther)
        return reason;
    const auto saved = loadCopy(file, slot, Copy::Saved);
    if (!saved)
        return reason;
    if (auto done = tellLoaded(**saved); !done) {
        dropSegment(slot);
        return reason;
    }
    // The slot still names the refused temporary copy. Marked as changed, the segment replaces
    // that copy when it is dropped; otherwise the next load would find the refused one again.
    markChanged(**saved);
    return saved;
}

Result<ObjSegment*> loadSegment(ObjFileRecord& file, uint16_t number)
{
    TRY_SET(SegmentSlot* const slot, file.directory.find(number));
    return loadSegment(file, *slot);
}

// A copy with tables shows its length only when read, so an unmeasured one is loaded and dropped
// at once. Its class isn't told.
Result<uint32_t> measureInBook(ObjFileRecord& file, SegmentSlot& slot)
{
    if (slot.inBook.bytes == 0) {
        // The drop below writes nothing, so changes of a segment already in memory would be lost.
        assert(!slot.segment);
        TRY(loadCopy(file, slot, Copy::Saved));
        dropSegment(slot);
    }
    return slot.inBook.bytes;
}

Result<ObjSegment*> makeSegment(ObjFileRecord& file)
{
    TRY_SET(SegmentSlot* const slot, file.directory.findFree());
    TRY_SET(auto segment, makeEmpty(file, *slot));
    enter(*slot, std::move(segment));
    // Last, so that a failure to get memory leaves the entry free.
    file.directory.added(slot->number);
    return slot->segment;
}

// Writes nothing: changes that should survive must be stored before, as SegmentOwner::drop does.
// Without a segment in memory it does nothing.
void dropSegment(SegmentSlot& slot)
{
    if (!slot.segment)
        return;
    countChangeOfStructure();
    ObjPoolLeave(slot);
    segmentOfSlot[slot.memory] = nullptr;
    delete std::exchange(slot.segment, nullptr);
    ObjPoolFreeBlock(slot);
}

// Gives back the space of both copies and the number. Memory that is locked stays readable for its
// holders: the segment loses its slot, and the last unlock deletes it.
void freeSegment(ObjFileRecord& file, SegmentSlot& slot)
{
    file.temporarySpace.give(slot.tempPos, slot.inTemporary.bytes);
    giveInBook(file, slot.bookPos, slot.inBook.bytes);
    if (ObjSegment* const segment = slot.segment; segment && segment->lockCount > 0) {
        ObjPoolLeave(slot);
        segment->slot = nullptr;
    } else {
        dropSegment(slot);
    }
    // Clearing the slot wipes the number too, and the directory still needs it.
    const uint16_t number = slot.number;
    slot = {};
    file.directory.removed(number);
    markChanged(file);
}

// A segment with a slot stays in memory after its last lock, until the cache wants the room. One
// without a slot has no other owner left and goes here.
void unlock(ObjSegment& segment)
{
    if (--segment.lockCount > 0 || segment.slot)
        return;
    const uint16_t memory = slotOf(segment.memory);
    segmentOfSlot[memory] = nullptr;
    delete &segment;
    ObjPoolFree(memory);
}

// An image of 3000 bytes with tables of 500 gives 3000 and 3500.
StoredSize sizeOf(const ObjSegment& segment)
{
    return {segment.imageBytes(), segment.imageBytes() + segment.tableBytes(), segment.hasTables};
}

// A segment that has lost its slot will not be stored again, so only its file is marked.
void markChanged(ObjSegment& segment)
{
    if (segment.slot)
        segment.slot->flags |= BLOCK_DIRTY;
    markChanged(*segment.file);
}

}
