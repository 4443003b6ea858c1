// Private heaps inside the address region.
//
// A heap owns slots. A slot is cut into chunks without gaps: 8 bytes that
// describe the chunk, then the block that a caller holds. Blocks above
// largestInPage bytes have slots of their own.
//
// Between calls:
// - Two free chunks never lie side by side. Small blocks that were given back
//   last don't count as free yet: the next one of their size takes them as they
//   are.
// - A bit in the slot's first bytes is set for each block in use, so that an
//   address that is none is refused, whatever lies in front of it.
// - Free blocks are poisoned for the address sanitizer, and so is what describes
//   the chunks; only functions marked UNCHECKED touch them.

#include "common/poison.h"
#include "platform/inner/handle.h"
#include "platform/inner/lock.h"
#include "platform/inner/memory.h"
#include "platform/test.h"

#include <array>
#include <bit>
#include <cstring>

#define UNCHECKED __attribute__((no_sanitize("address")))

namespace platform {
namespace {

constexpr uint32_t unitBytes = 16;             // every block begins at a multiple of it
constexpr uint32_t largestInPage = 32 * 1024;  // of heaps that may have more than one slot
constexpr uint32_t exactBins = 32;             // chunks of fewer units have a bin for each size
constexpr uint32_t binCount = 64;
constexpr uint32_t mostKept = 512;  // small blocks that wait for the next one of their size

// The units lead to the chunk behind, unitsBefore to the one in front, so neighbours are joined
// without a search.
struct Chunk {
    uint16_t units = 0;        // with these 8 bytes
    uint16_t unitsBefore = 0;  // of the chunk in front of it; 0: it is the first
    // At most 15, as sizes are rounded up to whole units. 100 bytes take 7 units: 112, less 8 for
    // the header, leaves a slack of 4.
    uint8_t slack = 0;         // bytes behind those that were asked for
    // Stays true while a small block waits in Heap::kept, which keeps freeChunk from joining it to
    // a neighbour.
    bool used = false;
    uint16_t mark = 0;
};
static_assert(sizeof(Chunk) == 8);

// Neighbours in the bin, kept in the free block itself.
struct Links {
    // 8 bytes, just what a block of one unit has room for: 16 less the header. 0 ends the list on
    // either side.
    Addr32 next = 0, previous = 0;
};

struct Page {
    std::array<uint64_t, slotBytes / unitBytes / 64> used;  // a bit for each place where a block begins
};

// Lies in the heap's first slot, whose number is part of the handle.
struct Heap {
    Page page;
    OwnedLock lock;
    HANDLE handle;
    size_t limit;  // bytes in slots; 0: none
    // Counted in whole slots, the heap's own included, so headers and free chunks count against
    // the limit too.
    size_t bytes;
    // Bit n is set while bins[n] holds a chunk, so there can't be more than 64 bins.
    uint64_t filledBins;
    std::array<Addr32, binCount> bins;
    std::array<Addr32, exactBins> kept;  // by units, the last one first
    uint32_t keptCount;
    uint16_t empty;      // a slot without blocks that is kept for the next ones
    uint16_t firstSlot;  // of those behind the heap's own
};

// What is known of each slot that a heap owns.
struct Owner {
    // Set only for the first slot of a large run, so an address in a later slot of it is no block.
    std::atomic<HANDLE> heap;
    uint16_t next, previous;  // slots of the same heap
    // A large block begins with its slot and has no Chunk in front that could keep the mark.
    uint16_t mark;            // of a large block
    uint8_t generation;       // of the heap's handle
    bool large;               // the slot begins a single block
};
constinit std::array<Owner, 65536> owners{};

constexpr uint32_t firstChunk(size_t header)
{
    // The chunk begins 8 bytes before a multiple of 16, so that its block lies on one. For a Page
    // of 512 bytes: 512 + 16 - 8 = 520, and the first block is at 528.
    return uint32_t((header + unitBytes - 1) / unitBytes * unitBytes + unitBytes - sizeof(Chunk));
}
constexpr uint32_t lastChunk = slotBytes - sizeof(Chunk);  // ends the row; never free

uint32_t binOf(uint32_t units)
{
    if (units < exactBins)
        return units;
    const uint32_t power = std::bit_width(units) - 1;  // 5 to 12
    // Each power of two has four bins, chosen by the two bits below the highest. For 100 units the
    // power is 6 and 100 >> 4 = 6, whose low bits are 2: bin 32 + 4 + 2 = 38, which holds 96 to
    // 111 units.
    return exactBins + (power - 5) * 4 + (units >> (power - 2) & 3);
}

// Rounds up with the header included: 0 to 8 bytes take 1 unit, 9 take 2, 100 take 7.
uint32_t unitsFor(size_t bytes) { return uint32_t((bytes + sizeof(Chunk) + unitBytes - 1) / unitBytes); }

Addr32 addressOf(const Chunk* chunk) { return AddrOf(chunk + 1); }

Chunk* chunkAt(Addr32 block) { return static_cast<Chunk*>(PtrOf(block)) - 1; }

Links* linksAt(Addr32 block) { return static_cast<Links*>(PtrOf(block)); }

UNCHECKED Chunk* behind(Chunk* chunk) { return chunk + chunk->units * (unitBytes / sizeof(Chunk)); }

Page* pageOf(Addr32 block) { return reinterpret_cast<Page*>(regionBase + (block & 0xFFFF0000)); }

UNCHECKED void insert(Heap& heap, Chunk* chunk)
{
    chunk->used = false;
    const uint32_t bin = binOf(chunk->units);
    const Addr32 block = addressOf(chunk);
    const Addr32 next = heap.bins[bin];
    Links* const links = linksAt(block);
    links->next = next;
    links->previous = 0;
    if (next)
        linksAt(next)->previous = block;
    heap.bins[bin] = block;
    heap.filledBins |= uint64_t{1} << bin;
}

// Must come before the chunk's units change, since they tell which bin it is in. Only the first of
// a bin has no previous one, so only then do the bin's head and perhaps its bit change.
UNCHECKED void unlink(Heap& heap, Chunk* chunk)
{
    const Links links = *linksAt(addressOf(chunk));
    if (links.next)
        linksAt(links.next)->previous = links.previous;
    if (links.previous) {
        linksAt(links.previous)->next = links.next;
        return;
    }
    const uint32_t bin = binOf(chunk->units);
    heap.bins[bin] = links.next;
    if (!links.next)
        heap.filledBins &= ~(uint64_t{1} << bin);
}

// Both chunks have to agree on the size, or freeChunk would step back to a wrong place.
UNCHECKED void setUnits(Chunk* chunk, uint32_t units)
{
    chunk->units = uint16_t(units);
    behind(chunk)->unitsBefore = uint16_t(units);
}

// Cuts off what is not needed.
UNCHECKED void trim(Heap& heap, Chunk* chunk, uint32_t units)
{
    // The chunk must have at least these units, and the one behind it must be in use, or two free
    // chunks would end up side by side.
    if (chunk->units == units)
        return;
    const uint32_t rest = chunk->units - units;
    setUnits(chunk, units);
    Chunk* const free = behind(chunk);
    setUnits(free, rest);
    insert(heap, free);
}

UNCHECKED void own(Heap& heap, uint16_t slot, bool large)
{
    Owner& owner = owners[slot];
    owner.large = large;
    owner.mark = 0;
    owner.previous = 0;
    owner.next = heap.firstSlot;
    if (heap.firstSlot)
        owners[heap.firstSlot].previous = slot;
    heap.firstSlot = slot;
    // Comes last, so that whoever sees the handle finds the other fields filled in.
    owner.heap = heap.handle;
}

UNCHECKED void disown(Heap& heap, uint16_t slot)
{
    const Owner& owner = owners[slot];
    if (owner.next)
        owners[owner.next].previous = owner.previous;
    (owner.previous ? owners[owner.previous].next : heap.firstSlot) = owner.next;
    owners[slot].heap = 0;
}

// Makes one free chunk of a slot's room behind its header.
UNCHECKED void layOut(Heap& heap, uint16_t slot, uint32_t first)
{
    auto* const start = static_cast<std::byte*>(SlotAddress(slot));
    auto* const chunk = reinterpret_cast<Chunk*>(start + first);
    auto* const last = reinterpret_cast<Chunk*>(start + lastChunk);
    // Its units stay 0, which relies on the slot being zeroed; freeChunk knows the end of a slot
    // by that. As it is in use, it is never joined to the chunk in front.
    last->used = true;
    setUnits(chunk, (lastChunk - first) / unitBytes);
    insert(heap, chunk);
    poison(start + first, slotBytes - first);
}

// A heap with a limit of one slot has reached it from the start, so it never gets a second one.
bool mayTake(const Heap& heap, size_t bytes) { return heap.limit == 0 || heap.bytes + bytes <= heap.limit; }

UNCHECKED bool addPage(Heap& heap)
{
    if (!mayTake(heap, slotBytes))
        return false;
    const uint16_t slot = takeSlots(slotBytes);
    if (!slot)
        return false;
    heap.bytes += slotBytes;
    own(heap, slot, false);
    layOut(heap, slot, firstChunk(sizeof(Page)));
    return true;
}

// The first of a bin that is large enough.
UNCHECKED Chunk* searchBin(const Heap& heap, uint32_t bin, uint32_t units, int most)
{
    // With -1 the count never comes to 0, and the whole bin is searched.
    for (Addr32 block = heap.bins[bin]; block && most != 0; block = linksAt(block)->next, most--)
        if (chunkAt(block)->units >= units)
            return chunkAt(block);
    return nullptr;
}

// For 100 units it looks at the first 8 chunks of bin 38, whose members may be too small, then
// takes the first chunk of the lowest filled bin from 39 on, and only then searches all of bin 38.
// Below 32 units a bin holds a single size, so its first chunk fits.
UNCHECKED Chunk* findFree(const Heap& heap, uint32_t units)
{
    const uint32_t bin = binOf(units);
    if (units >= exactBins)
        if (Chunk* const chunk = searchBin(heap, bin, units, 8))
            return chunk;
    const uint32_t sure = bin + (units >= exactBins);  // from here on all are large enough
    if (const uint64_t filled = heap.filledBins >> sure << sure)
        return chunkAt(heap.bins[std::countr_zero(filled)]);
    return units >= exactBins ? searchBin(heap, bin, units, -1) : nullptr;
}

UNCHECKED void* takeLarge(Heap& heap, size_t bytes)
{
    const size_t room = (bytes + slotBytes - 1) / slotBytes * slotBytes;
    // Rounding up a size close to the largest size_t wraps to a small room, which is refused here.
    if (room < bytes || !mayTake(heap, room))
        return nullptr;
    const uint16_t slot = takeSlots(bytes);
    if (!slot)
        return nullptr;
    heap.bytes += room;
    own(heap, slot, true);
    auto* const start = static_cast<std::byte*>(SlotAddress(slot));
    poison(start + bytes, room - bytes);
    return start;
}

// Joins it with its neighbours. A slot without blocks goes, except for one.
UNCHECKED void freeChunk(Heap& heap, Chunk* chunk)
{
    Chunk* const next = behind(chunk);
    if (!next->used) {
        // It leaves its bin before it is joined, for then its header is only bytes inside the
        // larger chunk.
        unlink(heap, next);
        setUnits(chunk, chunk->units + next->units);
    }
    if (chunk->unitsBefore) {
        Chunk* const before = chunk - chunk->unitsBefore * (unitBytes / sizeof(Chunk));
        if (!before->used) {
            unlink(heap, before);
            setUnits(before, before->units + chunk->units);
            chunk = before;
        }
    }
    const auto slot = uint16_t(addressOf(chunk) >> 16);
    // Nothing in front and the end of the row behind: the slot is one free chunk. The heap's own
    // slot is left out, because the Heap itself lies in it.
    if (chunk->unitsBefore == 0 && behind(chunk)->units == 0 && slot != uint16_t(heap.handle)) {
        if (heap.empty) {
            // Its chunk is in no bin at this point, so no list leads into the slot that goes.
            disown(heap, slot);
            heap.bytes -= slotBytes;
            SlotFree(slot);
            return;
        }
        heap.empty = slot;
    }
    insert(heap, chunk);
}

UNCHECKED void freeKept(Heap& heap)
{
    for (Addr32& first : heap.kept) {
        while (const Addr32 block = first) {
            // Read before freeChunk, which writes other links over this one or gives the whole
            // slot back.
            first = linksAt(block)->next;
            freeChunk(heap, chunkAt(block));
        }
    }
    heap.keptCount = 0;
}

// Tries a waiting block of the very size, then the bins, then the bins again after the waiting
// blocks were joined with their neighbours, and takes a new slot only when that fails. The bit in
// the page is left to take().
UNCHECKED Chunk* takeChunk(Heap& heap, uint32_t units)
{
    if (units < exactBins) {
        if (const Addr32 block = heap.kept[units]) {
            heap.kept[units] = linksAt(block)->next;
            heap.keptCount--;
            // It has the right size and still counts as used, so there is nothing to unlink or
            // trim.
            return chunkAt(block);
        }
    }
    Chunk* chunk = findFree(heap, units);
    if (!chunk && heap.keptCount) {
        freeKept(heap);
        chunk = findFree(heap, units);
    }
    if (!chunk && addPage(heap))
        chunk = findFree(heap, units);
    if (!chunk)
        return nullptr;
    // The spare slot is about to hold a block. If it were still noted as empty, the next slot to
    // become empty would be freed and no spare kept.
    if (heap.empty == addressOf(chunk) >> 16)
        heap.empty = 0;
    unlink(heap, chunk);
    trim(heap, chunk, units);
    chunk->used = true;
    return chunk;
}

UNCHECKED void* take(Heap& heap, size_t bytes)
{
    // A heap of one slot has no large blocks: it looks for any size up to 64 KB in its own slot,
    // and takeChunk fails for what doesn't fit beside the headers.
    if (heap.limit == slotBytes ? bytes > slotBytes : bytes > largestInPage)
        return heap.limit == slotBytes ? nullptr : takeLarge(heap, bytes);
    const uint32_t units = unitsFor(bytes);
    Chunk* const chunk = takeChunk(heap, units);
    if (!chunk)
        return nullptr;
    chunk->slack = uint8_t(units * unitBytes - sizeof(Chunk) - bytes);
    // A chunk that is used again still carries the mark of its last block.
    chunk->mark = 0;
    const Addr32 block = addressOf(chunk);
    // A block at 528 in its slot has place 33, which is bit 33 of word 0.
    const uint32_t place = uint16_t(block) / unitBytes;
    pageOf(block)->used[place / 64] |= uint64_t{1} << place % 64;
    unpoison(chunk + 1, bytes);
    return chunk + 1;
}

UNCHECKED size_t sizeOf(const void* block)
{
    const Addr32 address = AddrOf(block);
    if (owners[address >> 16].large)
        return SlotSize(uint16_t(address >> 16));
    const Chunk* const chunk = chunkAt(address);
    return chunk->units * unitBytes - sizeof(Chunk) - chunk->slack;
}

UNCHECKED void giveBack(Heap& heap, void* block)
{
    const Addr32 address = AddrOf(block);
    const auto slot = uint16_t(address >> 16);
    if (owners[slot].large) {
        disown(heap, slot);
        // Rounded as in takeLarge, and asked for while the run still exists.
        heap.bytes -= (SlotSize(slot) + slotBytes - 1) / slotBytes * slotBytes;
        SlotFree(slot);
        return;
    }
    const uint32_t place = uint16_t(address) / unitBytes;
    // From here on isBlock refuses the address, so a second HeapFree fails instead of putting the
    // block into a list twice.
    pageOf(address)->used[place / 64] &= ~(uint64_t{1} << place % 64);
    Chunk* const chunk = chunkAt(address);
    poison(block, chunk->units * unitBytes - sizeof(Chunk));
    if (chunk->units >= exactBins)
        return freeChunk(heap, chunk);
    linksAt(address)->next = heap.kept[chunk->units];
    heap.kept[chunk->units] = address;
    if (++heap.keptCount == mostKept)
        freeKept(heap);
}

UNCHECKED bool resizeLarge(Heap& heap, void** block, size_t bytes, bool inPlace)
{
    const auto slot = uint16_t(AddrOf(*block) >> 16);
    const size_t before = SlotSize(slot);
    const size_t roomBefore = (before + slotBytes - 1) / slotBytes * slotBytes;
    const size_t room = (bytes + slotBytes - 1) / slotBytes * slotBytes;
    if (room < bytes || (room > roomBefore && !mayTake(heap, room - roomBefore)))
        return false;
    auto* start = static_cast<std::byte*>(*block);
    // The old tail may become part of the block. If nothing changes, it is poisoned again below.
    unpoison(start, roomBefore);
    // own() clears the mark, so it is carried over by hand when the run moves.
    const uint16_t mark = owners[slot].mark;
    // A run that needs more slots may move, so such growth is refused when the block has to stay.
    const uint16_t now = inPlace && room > roomBefore ? 0 : resizeSlots(slot, bytes);
    if (!now) {
        poison(start + before, roomBefore - before);
        return false;
    }
    if (now != slot) {
        disown(heap, slot);
        own(heap, now, true);
        owners[now].mark = mark;
        start = static_cast<std::byte*>(SlotAddress(now));
        *block = start;
    }
    heap.bytes = heap.bytes - roomBefore + room;
    poison(start + bytes, room - bytes);
    return true;
}

// Without moving the block.
UNCHECKED bool resize(Heap& heap, void* block, size_t bytes)
{
    // Keeps unitsFor within its range; a block of this size can't lie in a page anyway.
    if (bytes > slotBytes)
        return false;
    Chunk* const chunk = chunkAt(AddrOf(block));
    const uint32_t units = unitsFor(bytes);
    Chunk* const next = behind(chunk);
    if (units > chunk->units) {
        // From 100 to 200 bytes means from 7 to 13 units, so the chunk behind must be free and
        // have at least 6.
        if (next->used || chunk->units + next->units < units)
            return false;
        unlink(heap, next);
        setUnits(chunk, chunk->units + next->units);
        trim(heap, chunk, units);
    } else if (units < chunk->units) {
        // A free chunk behind is taken in first, so that trim cuts off one free chunk instead of
        // leaving two side by side.
        if (!next->used) {
            unlink(heap, next);
            setUnits(chunk, chunk->units + next->units);
        }
        trim(heap, chunk, units);
    }
    chunk->slack = uint8_t(units * unitBytes - sizeof(Chunk) - bytes);
    unpoison(block, bytes);
    poison(static_cast<std::byte*>(block) + bytes, chunk->slack);
    if (Chunk* const rest = behind(chunk); !rest->used)
        poison(rest + 1, rest->units * unitBytes - sizeof(Chunk));
    return true;
}

UNCHECKED bool isBlock(HANDLE heap, const void* block)
{
    const Addr32 address = AddrOf(block);
    // An Addr32 drops the upper half of a pointer, so one from outside the region could pass for a
    // place in it. Null fails here too.
    if (static_cast<const std::byte*>(block) != regionBase + address)
        return false;
    const Owner& owner = owners[address >> 16];
    if (owner.heap.load(std::memory_order_relaxed) != heap)
        return false;
    if (owner.large)
        return uint16_t(address) == 0;
    const uint32_t place = uint16_t(address) / unitBytes;
    return address % unitBytes == 0 && (pageOf(address)->used[place / 64] >> place % 64 & 1);
}

// The heap with its lock held, or nothing when the handle is none.
class Held {
public:
    UNCHECKED explicit Held(HANDLE handle)
    {
        const auto slot = uint16_t(handle);
        // The entry of a slot without a heap is 0, so a handle of 0 would match it; hence the
        // separate test.
        if (handle == 0 || owners[slot].heap.load(std::memory_order_acquire) != handle) {
            SetLastError(ERROR_INVALID_HANDLE);
            return;
        }
        heap_ = reinterpret_cast<Heap*>(pageOf(Addr32(slot) << 16));
        asOwner_ = heap_->lock.lock();
    }
    ~Held()
    {
        if (heap_)
            heap_->lock.unlock(asOwner_);
    }
    Held(const Held&) = delete;
    Held& operator=(const Held&) = delete;

    explicit operator bool() const { return heap_; }
    Heap& operator*() const { return *heap_; }

private:
    Heap* heap_ = nullptr;
    bool asOwner_ = false;
};

class HeapTable : public AnyTable {
public:
    HeapTable() : AnyTable(Kind::Heap) {}
    bool alive(uint32_t handle) const override { return handle && owners[uint16_t(handle)].heap == handle; }
    bool close(uint32_t handle) override { return HeapDestroy(handle); }
    size_t count() const override
    {
        size_t blocks = 0;
        for (uint32_t slot = 1; slot < owners.size(); slot++) {
            const HANDLE handle = owners[slot].heap;
            if (!handle)
                continue;
            const Held heap(handle);
            if (owners[slot].large)
                blocks++;
            else
                for (const uint64_t bits : pageOf(slot << 16)->used)
                    blocks += size_t(std::popcount(bits));
        }
        return blocks;
    }
} heapTable;

}

constinit std::atomic<int> allocationsToFailure = 0;

void TestFailAllocation(int n) { allocationsToFailure = n; }

UNCHECKED HANDLE HeapCreate(uint32_t, size_t, size_t maximum)
{
    const uint16_t slot = allocationFails() ? 0 : takeSlots(slotBytes);
    if (!slot) {
        SetLastError(ERROR_NOT_ENOUGH_MEMORY);
        return 0;
    }
    Owner& owner = owners[slot];
    // Makes the handles of an earlier heap in this slot stale.
    owner.generation++;
    owner.large = false;
    // Bins, counts and bits aren't set here; they rely on the slot being zeroed.
    Heap& heap = *static_cast<Heap*>(SlotAddress(slot));
    heap.handle = uint32_t(Kind::Heap) << 24 | uint32_t(owner.generation) << 16 | slot;
    // 1 to 65,536 bytes become one slot, 65,537 become two, and 0 stays 0 for no limit.
    heap.limit = (maximum + slotBytes - 1) / slotBytes * slotBytes;
    heap.bytes = slotBytes;
    const HANDLE handle = heap.handle;
    layOut(heap, slot, firstChunk(sizeof(Heap)));
    // Last, and with release: Held reads it with acquire and so finds a complete heap.
    owner.heap.store(handle, std::memory_order_release);
    return handle;
}

UNCHECKED bool HeapDestroy(HANDLE handle)
{
    uint16_t slot;
    {
        const Held heap(handle);
        if (!heap)
            return false;
        // Later calls with this handle fail. The lock lies in the heap's own slot, so the block
        // ends here to let go of it before that slot is freed.
        owners[uint16_t(handle)].heap = 0;
        slot = (*heap).firstSlot;
    }
    while (slot != 0) {
        // Read while the slot still belongs to this heap; once freed, it may get another owner.
        const uint16_t next = owners[slot].next;
        owners[slot].heap = 0;
        SlotFree(slot);
        slot = next;
    }
    SlotFree(uint16_t(handle));
    return true;
}

void* HeapAlloc(HANDLE handle, uint32_t flags, size_t bytes)
{
    void* block = nullptr;
    // The lock is held only to the end of this if statement, so the zeroing below runs without it.
    if (Held heap(handle); heap && !allocationFails())
        block = take(*heap, bytes);
    else if (!heap)
        return nullptr;
    if (!block)
        SetLastError(ERROR_NOT_ENOUGH_MEMORY);
    else if (flags & HEAP_ZERO_MEMORY)
        std::memset(block, 0, bytes);
    return block;
}

// Keeps the address if it can, else takes a new block, copies and gives the old one back. That
// happens only once the new one is there, so a failure leaves the old block whole.
void* HeapReAlloc(HANDLE handle, uint32_t flags, void* block, size_t bytes)
{
    Held heap(handle);
    if (!heap)
        return nullptr;
    if (!isBlock(handle, block)) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return nullptr;
    }
    const size_t before = sizeOf(block);
    const bool inPlace = flags & HEAP_REALLOC_IN_PLACE_ONLY;
    const bool large = owners[AddrOf(block) >> 16].large;
    bool done = false;
    // Shrinking never asks allocationFails, so a test can't make it fail that way.
    if (bytes <= before || !allocationFails()) {
        done = large ? resizeLarge(*heap, &block, bytes, inPlace) : resize(*heap, block, bytes);
        if (!done && inPlace && !large) {
            // The neighbour may be a small block in kept, which still counts as used. Once it is
            // really free, the block may grow into it.
            freeKept(*heap);
            done = resize(*heap, block, bytes);
        }
        if (!done && !inPlace) {
            if (void* const moved = take(*heap, bytes)) {
                std::memcpy(moved, block, std::min(before, bytes));
                // take() starts with mark 0; without this GlobalHandle wouldn't find the block at
                // its new address.
                if (const uint16_t mark = markOfBlock(block))
                    markBlock(moved, mark);
                giveBack(*heap, block);
                block = moved;
                done = true;
            }
        }
    }
    if (!done) {
        SetLastError(ERROR_NOT_ENOUGH_MEMORY);
        return nullptr;
    }
    // The growth may lie where an earlier block was, so zeros have to be written.
    if (flags & HEAP_ZERO_MEMORY && bytes > before)
        std::memset(static_cast<std::byte*>(block) + before, 0, bytes - before);
    return block;
}

bool HeapFree(HANDLE handle, uint32_t, void* block)
{
    Held heap(handle);
    if (!heap)
        return false;
    if (!block)
        return true;
    if (!isBlock(handle, block)) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return false;
    }
    giveBack(*heap, block);
    return true;
}

size_t HeapSize(HANDLE handle, uint32_t, const void* block)
{
    const Held heap(handle);
    return heap && isBlock(handle, block) ? sizeOf(block) : size_t(-1);
}

bool HeapValidate(HANDLE handle, uint32_t, const void* block)
{
    const Held heap(handle);
    return heap && (!block || isBlock(handle, block));
}

HANDLE GetProcessHeap()
{
    // Made once, at the first call, even when several threads come together.
    static const HANDLE heap = HeapCreate(0, 0, 0);
    return heap;
}

// Neither locks nor checks: the caller has to pass the start of a live block.
UNCHECKED void markBlock(void* block, uint16_t mark)
{
    Owner& owner = owners[AddrOf(block) >> 16];
    (owner.large ? owner.mark : chunkAt(AddrOf(block))->mark) = mark;
}

UNCHECKED uint16_t markOfBlock(const void* block)
{
    const Owner& owner = owners[AddrOf(block) >> 16];
    const HANDLE heap = owner.heap;
    // The address must be the start of a live block before the bytes in front of it are read as a
    // Chunk.
    if (heap == 0 || !isBlock(heap, block))
        return 0;
    return owner.large ? owner.mark : chunkAt(AddrOf(block))->mark;
}

bool isLargeBlock(uint16_t slot) { return owners[slot].heap && owners[slot].large; }

// No value: the slot is no page of a heap. 0: it is one, but the address lies in no live block.
// Otherwise the bytes from the address to the end of its block.
UNCHECKED std::optional<size_t> roomInHeap(Addr32 address)
{
    const auto slot = uint16_t(address >> 16);
    const HANDLE handle = owners[slot].heap;
    if (handle == 0)
        return std::nullopt;
    const Held heap(handle);
    if (!heap || owners[slot].large)
        return std::nullopt;
    // The nearest block that begins here or before.
    const uint32_t place = uint16_t(address) / unitBytes;
    const Page& page = *pageOf(address);
    // Keeps the bits up to the address's own place. For 560 in the slot that is place 35, so bits
    // 0 to 35 stay; with a block at 528 the highest one set may be 33.
    uint64_t bits = page.used[place / 64] & ~uint64_t{0} >> (63 - place % 64);
    uint32_t word = place / 64;
    while (bits == 0 && word != 0)
        bits = page.used[--word];
    if (bits == 0)
        return 0;
    const Addr32 block = Addr32(slot) << 16 | (word * 64 + 63 - std::countl_zero(bits)) * unitBytes;
    const size_t end = block + sizeOf(PtrOf(block));
    // If that block has 100 bytes, 528 + 100 - 560 = 68 are left. In slack, a header or free room
    // behind it the answer is 0.
    return address < end ? end - address : 0;
}

}
