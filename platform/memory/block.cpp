// Global and local blocks: numbers for blocks of the process heap.
//
// A block keeps its index as its mark in the heap, so an address leads back to
// the handle.

#include "platform/inner/handle.h"
#include "platform/inner/lock.h"
#include "platform/inner/memory.h"

#include <algorithm>
#include <array>

namespace platform {
namespace {

// An index stays bound to one heap block from GlobalAlloc to GlobalFree, while the address may
// change in GlobalReAlloc. Afterwards the entry waits in the list of free indexes, and its
// generation tells old handles from new ones.
struct Block {
    void* address;  // null: the index is free
    uint32_t locks;
    uint16_t nextFree;
    uint8_t generation;
};

struct Blocks {
    OwnedLock lock;
    std::array<Block, 65536> items;  // the first is never used: 0 is no mark
    uint32_t fresh;                  // indexes up to here have been used
    uint16_t firstFree, lastFree;    // the one freed longest ago is used first
};
constinit Blocks blocks{};

// Index 5 in its third use has generation 2, so the lower 24 bits are 0x020005, under the kind in
// the top byte. The generation has 8 bits, so after 256 releases of an index its first handle
// would match again.
HGLOBAL handleOf(uint32_t index)
{
    return uint32_t(Kind::Block) << 24 | uint32_t(blocks.items[index].generation) << 16 | index;
}

// With the lock held; null for a stale or foreign handle.
Block* find(HGLOBAL handle)
{
    Block& block = blocks.items[uint16_t(handle)];
    if (block.address && handleOf(uint16_t(handle)) == handle)
        return &block;
    SetLastError(ERROR_INVALID_HANDLE);
    return nullptr;
}

// With the lock held. Indexes 1 to 65,535 are each used once before a freed one comes back, which
// keeps stale handles recognizable for long. 0 means that all are taken.
uint32_t takeIndex()
{
    if (blocks.fresh + 1 < blocks.items.size())
        return ++blocks.fresh;
    const uint16_t index = blocks.firstFree;
    if (index)
        blocks.firstFree = blocks.items[index].nextFree;
    return index;
}

void giveBackIndex(uint16_t index)
{
    blocks.items[index].generation++;
    // It becomes the end of the list. When the list is empty, lastFree is out of date, so the next
    // line goes by firstFree.
    blocks.items[index].nextFree = 0;
    (blocks.firstFree ? blocks.items[blocks.lastFree].nextFree : blocks.firstFree) = index;
    blocks.lastFree = index;
}

class BlockTable : public AnyTable {
public:
    BlockTable() : AnyTable(Kind::Block) {}
    bool alive(uint32_t handle) const override
    {
        const OwnedLock::Hold hold(blocks.lock);
        return find(handle);
    }
    bool close(uint32_t handle) override { return GlobalFree(handle) == 0; }
    size_t count() const override
    {
        const OwnedLock::Hold hold(blocks.lock);
        return size_t(std::ranges::count_if(blocks.items, [](const Block& block) { return block.address; }));
    }
} blockTable;

uint32_t heapFlags(uint32_t flags) { return flags & GMEM_ZEROINIT ? HEAP_ZERO_MEMORY : 0; }

}

HGLOBAL GlobalAlloc(uint32_t flags, size_t bytes)
{
    void* const address = HeapAlloc(GetProcessHeap(), heapFlags(flags), bytes);
    if (!address)
        return 0;
    // The heap has taken and dropped its own lock by now. Where both are held, as for the HeapFree
    // below, this one comes first; the other order could deadlock.
    const OwnedLock::Hold hold(blocks.lock);
    const uint32_t index = takeIndex();
    if (index == 0) {
        HeapFree(GetProcessHeap(), 0, address);
        SetLastError(ERROR_NOT_ENOUGH_MEMORY);
        return 0;
    }
    blocks.items[index].address = address;
    blocks.items[index].locks = 0;
    markBlock(address, uint16_t(index));
    return handleOf(index);
}

HGLOBAL GlobalReAlloc(HGLOBAL handle, size_t bytes, uint32_t flags)
{
    const OwnedLock::Hold hold(blocks.lock);
    Block* const block = find(handle);
    if (!block)
        return 0;
    if (flags & GMEM_MODIFY)
        return handle;
    const uint32_t stay = block->locks ? HEAP_REALLOC_IN_PLACE_ONLY : 0;
    void* const address = HeapReAlloc(GetProcessHeap(), heapFlags(flags) | stay, block->address, bytes);
    if (!address)
        return 0;
    // HeapReAlloc takes the mark along when it moves a block, so the handle needs no change.
    block->address = address;
    return handle;
}

HGLOBAL GlobalFree(HGLOBAL handle)
{
    if (handle == 0)
        return 0;
    const OwnedLock::Hold hold(blocks.lock);
    Block* const block = find(handle);
    if (!block)
        return handle;
    // The lock count isn't asked: a locked block goes as well.
    HeapFree(GetProcessHeap(), 0, block->address);
    block->address = nullptr;
    giveBackIndex(uint16_t(handle));
    return 0;
}

void* GlobalLock(HGLOBAL handle)
{
    const OwnedLock::Hold hold(blocks.lock);
    Block* const block = find(handle);
    if (!block)
        return nullptr;
    block->locks++;
    return block->address;
}

bool GlobalUnlock(HGLOBAL handle)
{
    const OwnedLock::Hold hold(blocks.lock);
    Block* const block = find(handle);
    if (!block || block->locks == 0)
        return false;
    return --block->locks != 0;
}

size_t GlobalSize(HGLOBAL handle)
{
    const OwnedLock::Hold hold(blocks.lock);
    const Block* const block = find(handle);
    return block ? HeapSize(GetProcessHeap(), 0, block->address) : 0;
}

HGLOBAL GlobalHandle(const void* address)
{
    const OwnedLock::Hold hold(blocks.lock);
    const uint16_t index = markOfBlock(address);
    // The mark alone is no proof: the address must still be the one that this index holds. Marks
    // start at 0, so a block straight from HeapAlloc is refused.
    if (index && blocks.items[index].address == address)
        return handleOf(index);
    SetLastError(ERROR_INVALID_HANDLE);
    return 0;
}

uint32_t GlobalFlags(HGLOBAL handle)
{
    const OwnedLock::Hold hold(blocks.lock);
    const Block* const block = find(handle);
    // The count itself may go beyond 255, but the answer stops there and can't run into the value
    // for an invalid handle.
    return block ? std::min(block->locks, GMEM_LOCKCOUNT) : GMEM_INVALID_HANDLE;
}

}
