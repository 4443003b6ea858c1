// Which blocks of open books are in memory, and which go when room is needed.
//
// Segments lie in the address region, each in 64 KB of its own (pool Aligned);
// small blocks lie on the normal heap (pool Small). Each pool has a number of
// blocks and bytes that it may hold. What is needed for a new block goes oldest
// first: clean blocks before changed ones, a locked block never.
//
// A caller allocates the memory, fills it, and enters the block. What is in a
// block only its owner knows; the cache asks him through BlockOwner.
#pragma once

#include "common/types.h"

#include <cstddef>

struct ObjFileRecord;       // an open file of the store

namespace objfile {

enum BlockFlags : uint16_t {
    BLOCK_DIRTY = 1,                // memory differs from what is stored
    BLOCK_BUSY = 2,                 // an operation on it is under way
    BLOCK_SMALL = 4,                // its memory is of the small pool
    BLOCK_TEMPORARY_ONLY = 8,       // takes no space in the book
    BLOCK_HAS_TABLES = 1 << 14,     // of a segment: its tables follow the data
    BLOCK_UNREADABLE = 1 << 15,
};

// A piece of a book that is stored at a place of its own. 16 bytes when stored.
struct BlockSlot {
    uint32_t bookPos = 0;           // 0: none
    uint32_t tempPos = 0;           // of the newer copy in the temporary file; 0: none
    uint16_t flags = 0;             // BlockFlags
    uint16_t headBytes = 0;         // that memory holds in front of the stored data
    uint16_t dataSize = 0;          // 0 stands for 65536

    // Of this run only.
    uint16_t memory = 0;            // 0: not in memory
    BlockSlot* above = nullptr;     // the block of the directory that holds this slot
    uint64_t lastUse = 0;

    static constexpr void layout(auto& bytes, auto& s)
    {
        bytes.fields(s.bookPos, s.tempPos, s.flags, s.headBytes, s.dataSize);
        bytes.unused(2);
    }

    uint32_t size() const { return dataSize ? dataSize : 65536; }
    bool isEmpty() const { return !bookPos && !tempPos && !memory; }
};

enum class Pool : uint8_t { Aligned, Small };
enum class BlockKind : uint8_t { Directory, FreeList, Segment, HugePage };
enum class DropChanged : bool { No, Yes };

class BlockOwner {
public:
    virtual ~BlockOwner() = default;

    // Not locked, and none of its records is in use elsewhere.
    virtual bool mayDrop(ObjFileRecord* file, const BlockSlot& block, BlockKind kind) = 0;
    // Blocks that are needed again soon; they go last.
    virtual bool isPreferred(const BlockSlot& block, BlockKind kind) = 0;
    // Writes a changed block to the temporary file, takes it out of the cache and
    // frees its memory. Blocks below a directory block go first. A status ends
    // the search for room, 10 (disk full) excepted.
    virtual void drop(STATUS* status, ObjFileRecord* file, BlockSlot& block, BlockKind kind, DropChanged changed) = 0;
    // Whether somebody still reads this memory though its block is gone.
    virtual bool isRead(uint16_t) { return false; }
    // Asks others to give memory back.
    virtual void memoryIsShort(Pool) {}
};

// Sizes the pools for a machine with that much memory.
void ObjPoolInit(BlockOwner* owner, uint64_t availableMemory);

// Memory for a block, zeroed; 0 and status 13 or 15 when no room can be made.
uint16_t ObjPoolAlloc(STATUS* status, uint32_t size, Pool pool, BlockKind kind);
// Keeps the contents. 0: as it was. Memory of the aligned pool stays in place up
// to 64 KB.
uint16_t ObjPoolRealloc(STATUS* status, BlockSlot& block, uint32_t size);
std::byte* ObjPoolAddress(const BlockSlot& block);
void ObjPoolFreeBlock(BlockSlot& block);
void ObjPoolFree(uint16_t memory, Pool pool);

// The slot stays where it is while the block is entered.
void ObjPoolEnter(ObjFileRecord* file, BlockSlot& block, BlockKind kind);
void ObjPoolLeave(BlockSlot& block);

extern uint64_t useClock;

// On every lock and load. A directory block is never older than one below it.
inline void ObjPoolTouch(BlockSlot& block)
{
    for (BlockSlot* slot = &block; slot; slot = slot->above)
        slot->lastUse = ++useClock;
}

}
