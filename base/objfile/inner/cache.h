// Which segments of open books are in memory, and which go when room is needed.
//
// Each has 64 KB of the address region. When there are too many, the one that
// was not used for longest goes: clean segments before changed ones, unless many
// of these are older, and a locked one never.
//
// A caller allocates the memory, fills it, and enters the segment. What is in it
// only its owner knows; the cache asks him through BlockOwner.
#pragma once

#include "common/result.h"
#include "common/types.h"

namespace base {

enum BlockFlags : uint16_t {
    BLOCK_DIRTY = 1,  // memory differs from what is stored
};

// Where a segment lies.
struct BlockSlot {
    uint32_t bookPos = 0;  // 0: none
    uint32_t tempPos = 0;  // of the newer copy in the temporary file; 0: none
    uint16_t flags = 0;    // BlockFlags
    uint16_t memory = 0;   // 0: not in memory
    uint64_t lastUse = 0;
    uint64_t listedUse = 0;  // the cache's own

    bool isEmpty() const { return !bookPos && !tempPos && !memory; }
};

class BlockOwner {
public:
    virtual ~BlockOwner() = default;

    // Not locked, and none of its records is in use elsewhere.
    virtual bool mayDrop(const BlockSlot& block) = 0;
    // Needed again soon; these go last.
    virtual bool isPreferred(const BlockSlot& block) = 0;
    // Writes what is changed to the temporary file, then takes the block out of the
    // cache and frees its memory. A status ends the search for room, 10 (disk full)
    // excepted.
    virtual void drop(STATUS* status, BlockSlot& block) = 0;
    // Whether somebody still reads this memory though its block is gone.
    virtual bool isRead(uint16_t) { return false; }
    // Asks others to give memory back.
    virtual void memoryIsShort() {}
};

// Sizes the cache for a machine with that much memory.
void startPool(BlockOwner* owner, uint64_t availableMemory);

// 64 KB, zeroed; NoMemory when no room can be made.
Result<uint16_t> ObjPoolAlloc();
void ObjPoolFreeBlock(BlockSlot& block);
void ObjPoolFree(uint16_t memory);

// The slot stays where it is while the block is entered.
void ObjPoolEnter(BlockSlot& block);
void ObjPoolLeave(BlockSlot& block);

// While a whole book is read once: the cache hardly grows.
class PassingThrough {
public:
    PassingThrough();
    ~PassingThrough();
    PassingThrough(const PassingThrough&) = delete;
    PassingThrough& operator=(const PassingThrough&) = delete;

private:
    size_t limitBefore_;
};

extern uint64_t useClock;

// On every lock and load.
inline void ObjPoolTouch(BlockSlot& block) { block.lastUse = ++useClock; }

}
