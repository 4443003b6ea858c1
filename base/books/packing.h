// Compaction: the records of a segment are put one behind the other, without the
// room that freed ones have left. Whoever knows their classes names every place that
// holds a near offset (base/model/compaction.h).
//
// The segment changes only at the very end, and only when all of its records were
// named: one that nobody has named may belong to a class whose library is missing.
#pragma once

#include "base/objfile/objfile.h"
#include "common/result.h"
#include "common/stored.h"

#include <vector>

namespace base {

// A save in place puts up with more waste: there a segment that shrinks leaves a hole.
enum class SavedTo { Book, OtherFile };

#pragma GCC visibility push(default)

// Records and places are those of the segment as it is, banks included.
class Packing {
public:
    // The memory is 64 KB of the address region.
    Packing(ObjSegment& segment, std::byte* newMemory);

    OP principal() const;
    // Null until it was copied.
    OP copyOf(OP record) const;

    // The record is the next in the new arena, unless it is there already. Answers its copy.
    Result<OP> copy(OP record);
    // Copies the record that the place names, and lets the place name the copy. Answers the
    // record as it is; null for offset 0.
    Result<OP> follow(Stored<uint16_t>& place);
    // What the place holds afterwards. In the arena, its record has been copied before.
    Status set(Stored<uint16_t>& place, uint16_t value);

    // The new arena takes the place of the old one. False: records are left, and nothing has changed.
    bool finish();

private:
    ObjSegment& segment_;
    std::byte* memory_;
    uint32_t end_, lastBlock_ = 0, count_ = 0;
    std::vector<uint16_t> newOffsets_;  // by half the old one
    std::vector<std::pair<Stored<uint16_t>*, uint16_t>> changesInBanks_;
};

// When that is worth it. Nobody may hold a pointer or an offset into the segment. Whatever
// stands in the way, damage too, leaves the records where they are. True: some have moved.
bool compactSegment(ObjSegment* segment, SavedTo target);

#pragma GCC visibility pop

}
