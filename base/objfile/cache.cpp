// The blocks of open books that are in memory.
//
// Between calls:
// - Each block that is entered has memory, and its bytes are charged to its pool.
// - A list of free space is let in beyond every limit: giving up a changed block
//   takes space in the temporary file, which needs that list.

#include "base/objfile/inner/cache.h"

#include "common/guards.h"
#include "platform/memory.h"
#include "util/config.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <vector>

namespace objfile {

uint64_t useClock;

namespace {

struct Entry {
    ObjFileRecord* file;
    BlockSlot* block;
    BlockKind kind;
};

struct PoolState {
    size_t entriesAtMost;
    uint64_t budget;
    Status whenFull;
    uint64_t charged = 0;
    std::vector<Entry> entries = {};
};

PoolState pools[] = {{100, UINT64_MAX, Status::NoMemory}, {100, 65530, Status::TableFull}};

BlockOwner* owner;
bool isPurging;
std::vector<uint16_t> stillRead;        // aligned memory to free later

// Memory of small blocks; its number is the place here, 0 is none.
struct SmallBlock {
    std::unique_ptr<std::byte[]> bytes;
    uint32_t size = 0;
};
std::vector<SmallBlock> smallBlocks(1);
std::vector<uint16_t> freeNumbers;

PoolState& stateOf(Pool pool)
{
    return pools[size_t(pool)];
}

Pool poolOf(const BlockSlot& block)
{
    return block.flags & BLOCK_SMALL ? Pool::Small : Pool::Aligned;
}

uint32_t sizeOf(uint16_t memory, Pool pool)
{
    return pool == Pool::Aligned ? uint32_t(SlotSize(memory)) : smallBlocks[memory].size;
}

uint16_t allocateSmall(uint32_t size)
{
    if (freeNumbers.empty() && smallBlocks.size() > UINT16_MAX)
        return 0;
    SmallBlock block = {std::unique_ptr<std::byte[]>(new (std::nothrow) std::byte[size]()), size};
    if (!block.bytes)
        return 0;
    if (freeNumbers.empty()) {
        smallBlocks.push_back(std::move(block));
        return uint16_t(smallBlocks.size() - 1);
    }
    const uint16_t number = freeNumbers.back();
    freeNumbers.pop_back();
    smallBlocks[number] = std::move(block);
    return number;
}

uint16_t resizeSmall(uint16_t memory, uint32_t size)
{
    SmallBlock& block = smallBlocks[memory];
    std::unique_ptr<std::byte[]> bytes(new (std::nothrow) std::byte[size]());
    if (!bytes)
        return 0;
    std::memcpy(bytes.get(), block.bytes.get(), std::min(size, block.size));
    block = {std::move(bytes), size};
    return memory;
}

void freeUnread()
{
    std::erase_if(stillRead, [](uint16_t memory) {
        if (owner->isRead(memory))
            return false;
        ObjPoolFree(memory, Pool::Aligned);
        return true;
    });
}

// What a search for room may take.
struct Pass {
    DropChanged changed;
    bool preferredToo;
};

// Answers how many went. A status other than "disk full" ends it.
template<class Enough> int runPass(STATUS* status, PoolState& pool, const Pass& pass, Enough enough)
{
    std::vector<Entry> oldestFirst = pool.entries;
    std::ranges::stable_sort(oldestFirst, {}, [](const Entry& e) { return e.block->lastUse; });
    int dropped = 0;
    for (const Entry& e : oldestFirst) {
        if (enough())
            break;
        // Those below a directory block have gone with it.
        if (std::ranges::find(pool.entries, e.block, &Entry::block) == pool.entries.end())
            continue;
        if (e.block->isEmpty()) {
            VellumiaFatal(__FILE__, 2531, 1);
            ObjPoolLeave(*e.block);
            continue;
        }
        const bool isChanged = e.block->flags & BLOCK_DIRTY;
        const bool isSpared = e.kind == BlockKind::FreeList || owner->isPreferred(*e.block, e.kind);
        if ((isChanged && pass.changed == DropChanged::No) || (isSpared && !pass.preferredToo))
            continue;
        if (e.block->flags & BLOCK_BUSY || !owner->mayDrop(e.file, *e.block, e.kind))
            continue;
        const size_t before = pool.entries.size();
        owner->drop(status, e.file, *e.block, e.kind, pass.changed);
        dropped += pool.entries.size() < before;
        if (*status && *status != STATUS(Status::DiskFull))
            break;
        *status = 0;
    }
    return dropped;
}

template<class Enough> void purge(PoolState& pool, Enough enough)
{
    const Replaced purging(isPurging, true);
    STATUS status = 0;
    freeUnread();
    const int clean = runPass(&status, pool, {DropChanged::No, false}, enough);
    if (!status && clean == 0)
        runPass(&status, pool, {DropChanged::Yes, false}, enough);
    for (const DropChanged changed : {DropChanged::No, DropChanged::Yes})
        if (!status)
            runPass(&status, pool, {changed, true}, enough);
}

// Makes room until the memory can be had: twice, with the help of others between.
template<class Allocate> uint16_t allocateWithin(STATUS* status, Pool which, uint32_t growth, bool isNew, BlockKind kind,
                                                 Allocate allocate)
{
    *status = 0;
    PoolState& pool = stateOf(which);
    uint16_t memory = 0;
    // Giving up a block may take a page of huge data; then there is no room to wait for.
    const bool isFree = kind == BlockKind::FreeList || isPurging;
    if (isPurging && kind != BlockKind::FreeList && kind != BlockKind::HugePage)
        VellumiaFatal(__FILE__, 2346, 1);
    const auto isDone = [&] {
        const bool fits = pool.charged + growth < pool.budget && (!isNew || pool.entries.size() < pool.entriesAtMost);
        if (!memory && (isFree || fits))
            memory = allocate();
        return memory != 0;
    };
    if (isDone())
        return memory;
    for (int round = 0; round < 2 && owner && !isPurging; round++) {
        if (round > 0)
            owner->memoryIsShort(which);
        purge(pool, isDone);
        if (isDone())
            return memory;
    }
    *status = STATUS(pool.whenFull);
    return 0;
}

}

void ObjPoolInit(BlockOwner* blockOwner, uint64_t available)
{
    owner = blockOwner;
    PoolState& aligned = stateOf(Pool::Aligned);
    if (available <= 0x3FFFF)
        aligned.entriesAtMost = 15, aligned.budget = 71680;
    else if (available <= 0xFFFFF)
        aligned.entriesAtMost = 50, aligned.budget = 512000;
    else
        // 100 segments are 6 MB: where that is nothing, a whole book may stay in memory.
        aligned.entriesAtMost = available < (64 << 20) ? 100 : 4096, aligned.budget = available / 4 * 3;
}

uint16_t ObjPoolAlloc(STATUS* status, uint32_t size, Pool pool, BlockKind kind)
{
    const uint16_t memory = allocateWithin(status, pool, size, true, kind, [&] {
        return pool == Pool::Aligned ? SlotAlloc(size) : allocateSmall(size);
    });
    if (memory)
        stateOf(pool).charged += size;
    return memory;
}

uint16_t ObjPoolRealloc(STATUS* status, BlockSlot& block, uint32_t size)
{
    const Pool pool = poolOf(block);
    const uint32_t before = sizeOf(block.memory, pool);
    const AtExit free([&, busy = block.flags & BLOCK_BUSY] { block.flags = uint16_t((block.flags & ~BLOCK_BUSY) | busy); });
    block.flags |= BLOCK_BUSY;          // it must not go to make room for itself
    const uint16_t memory = allocateWithin(status, pool, size > before ? size - before : 0, false, BlockKind::Segment, [&] {
        return pool == Pool::Aligned ? SlotResize(block.memory, size) : resizeSmall(block.memory, size);
    });
    if (!memory)
        return 0;
    stateOf(pool).charged += int64_t{size} - before;
    return block.memory = memory;
}

std::byte* ObjPoolAddress(const BlockSlot& block)
{
    if (!block.memory)
        return nullptr;
    return poolOf(block) == Pool::Aligned ? static_cast<std::byte*>(SlotAddress(block.memory))
                                          : smallBlocks[block.memory].bytes.get();
}

void ObjPoolFreeBlock(BlockSlot& block)
{
    if (!block.memory)
        return;
    if (poolOf(block) == Pool::Aligned && owner && owner->isRead(block.memory))
        stillRead.push_back(block.memory);
    else
        ObjPoolFree(block.memory, poolOf(block));
    block.memory = 0;
}

void ObjPoolFree(uint16_t memory, Pool pool)
{
    if (!memory)
        return;
    stateOf(pool).charged -= sizeOf(memory, pool);
    if (pool == Pool::Aligned) {
        SlotFree(memory);
    } else {
        smallBlocks[memory] = {};
        freeNumbers.push_back(memory);
    }
}

void ObjPoolEnter(ObjFileRecord* file, BlockSlot& block, BlockKind kind)
{
    stateOf(poolOf(block)).entries.push_back({file, &block, kind});
    ObjPoolTouch(block);
}

void ObjPoolLeave(BlockSlot& block)
{
    std::erase_if(stateOf(poolOf(block)).entries, [&](const Entry& e) { return e.block == &block; });
}

}
