// Builds a segment's arena anew beside the old one.
//
// Blocks are copied whole, so the new arena is as large as those in use, and no
// record's size needs to be known.

#include "base/books/packing.h"

#include "base/model/compaction.h"
#include "base/objfile/segments.h"
#include "common/guards.h"

#include <cstring>

namespace base {
namespace {

// Copies the records of a segment one behind the other into a borrowed slot, and then back over
// the old arena. compactSegment decides whether that pays, and packArena starts from the principal
// record, from which copySegmentRecords goes on. copy notes each record's new offset, and follow
// and set put those offsets into the copies. The old segment stays as it was until finish finds
// that as many blocks were copied as are in use, so giving up before that costs nothing.
bool isWorthIt(const Arena& arena, SavedTo target)
{
    const auto used = ObjArenaUsed(arena);
    if (!used)
        return false;
    const uint32_t waste = arena.end() - arenaStart - *used;
    // Beside 1000 used bytes, a waste of 200 makes 10 * 200 / 1000 = 2 and is worth it for a book,
    // while 199 gives 1 and isn't. From 512 bytes on the share doesn't matter.
    return target == SavedTo::Book ? waste >= 512 || 10 * waste / *used >= 2 : waste >= 50;
}

Result<bool> packArena(ObjSegment& segment)
{
    const uint16_t slot = SlotAlloc(slotBytes);
    if (!slot)
        return Status::NoMemory;
    // Classes ask which book a copy belongs to.
    segmentOfSlot[slot] = &segment;
    // The slot goes on success too, as finish copies its content back into the segment.
    const AtExit free([&] {
        segmentOfSlot[slot] = nullptr;
        SlotFree(slot);
    });
    Packing packing(segment, static_cast<std::byte*>(SlotAddress(slot)));
    TRY(packing.copy(packing.principal()));
    TRY(copySegmentRecords(packing));
    return packing.finish();
}

}

// One entry for every two bytes, as records start at even offsets; 0 means not copied yet.
Packing::Packing(ObjSegment& segment, std::byte* newMemory)
    : segment_(segment), memory_(newMemory), end_(firstBlock), newOffsets_(segment.end / 2)
{
}

OP Packing::principal() const { return segment_.memory + principalRecord; }

OP Packing::copyOf(OP record) const
{
    const ptrdiff_t offset = static_cast<std::byte*>(record) - segment_.memory;
    const bool isRecord = offset > 0 && offset < segment_.end && segment_.hasRecord(uint32_t(offset));
    return isRecord ? ObjNearToOP(memory_, newOffsets_[size_t(offset) / 2]) : nullptr;
}

Result<OP> Packing::copy(OP record)
{
    // A record that several places refer to is copied once, and a ring of references comes to an
    // end here.
    if (const OP known = copyOf(record))
        return known;
    const ptrdiff_t offset = static_cast<std::byte*>(record) - segment_.memory;
    if (offset < 0 || offset >= segment_.end || !segment_.hasRecord(uint32_t(offset)))
        return Status::Damaged;
    const uint32_t bytes = recordHead + arenaBytesFrom(segment_.arena(), uint32_t(offset), recordHead);
    std::memcpy(memory_ + end_, segment_.memory + offset - recordHead, bytes);
    lastBlock_ = end_;
    end_ += bytes;
    count_++;
    // A block's head holds where the block ends, not its length, so it has to be written anew for
    // the new position. The mark for use shares the same word.
    storeNumber<uint16_t>(memory_ + lastBlock_, uint16_t(end_ | blockInUse));
    newOffsets_[size_t(offset) / 2] = uint16_t(lastBlock_ + recordHead);
    return OP(memory_ + lastBlock_ + recordHead);
}

Result<OP> Packing::follow(Stored<uint16_t>& place)
{
    const OP record = ObjNearToOP(segment_.memory, place);
    if (record) {
        TRY_SET(const OP copied, copy(record));
        TRY(set(place, uint16_t(static_cast<std::byte*>(copied) - memory_)));
    }
    // Answers the old record, not the copy, so the caller reads on in memory where the offsets are
    // still the old ones.
    return record;
}

Status Packing::set(Stored<uint16_t>& place, uint16_t value)
{
    if (segment_.bytesFrom(&place) < sizeof place)
        return Status::Damaged;
    const ptrdiff_t at = reinterpret_cast<std::byte*>(&place) - segment_.memory;
    if (at < 0 || at >= segment_.end) {
        // Banks aren't copied, so a change to them waits until finish can no longer give up.
        changesInBanks_.emplace_back(&place, value);
        return Status::Ok;
    }
    // Finds the record around the place, to change the same spot in its copy: 10 bytes into the
    // old record is 10 bytes into the new one. The record must have been copied before.
    const uint32_t record = segment_.starts.lastUpTo(uint32_t(at) - recordHead) + recordHead;
    auto* const copied = static_cast<std::byte*>(copyOf(segment_.memory + record));
    if (!copied)
        return Status::Damaged;
    storeNumber<uint16_t>(copied + (at - record), value);
    return Status::Ok;
}

bool Packing::finish()
{
    const Arena arena = segment_.arena();
    // A block in use that no reference led to would be lost, so the segment is left alone.
    if (count_ != arena.blocksInUse())
        return false;
    std::memcpy(segment_.memory + firstBlock, memory_ + firstBlock, end_ - firstBlock);
    std::memset(segment_.memory + end_, 0, segment_.end - end_);
    setArenaFull(arena, end_, lastBlock_);
    [[maybe_unused]] const auto opened = segment_.open(end_ - imageStart);
    assert(opened);
    for (const auto& [place, value] : changesInBanks_)
        *place = value;
    markChanged(segment_);
    return true;
}

bool compactSegment(ObjSegment* segment, SavedTo target)
{
    // Banks that need it have the arena packed even without waste, and are compacted themselves
    // whether or not that worked.
    const bool banksNeedIt = segment->needsCompaction();
    if (segment->mainClass() == 0 || !(banksNeedIt || isWorthIt(segment->arena(), target)))
        return false;
    STATUS ignored;  // a segment with waste is as good
    const bool packed = answer(&ignored, [&] { return packArena(*segment); });
    if (banksNeedIt)
        answer(&ignored, [&] { return segment->compactBanks(); });
    return packed || banksNeedIt;
}

}
