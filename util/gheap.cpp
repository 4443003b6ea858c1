// Heaps of 64 KB, each in one slot of the address region, so that the lower half
// of a block's address is its place.
//
// Between calls:
// - Blocks lie one behind the other from firstBlock to the end of the slot, each
//   with a head of 8 bytes in front; no two free ones touch.
// - No free block lies before the place in the heap's own head.

#include "util/gheap.h"

#include "platform/memory.h"

#include <cstring>
#include <mutex>
#include <sanitizer/asan_interface.h>

namespace util {
namespace {

constexpr uint16_t heapMark = 0x4748, usedMark = 0x5542, freeMark = 0x4642;
constexpr uint32_t unit = 8, firstBlock = 8;

struct HeapHead {
    uint16_t mark;
    uint16_t lowestFree;  // or any place before it
    uint32_t unused;
};

struct BlockHead {
    uint16_t mark;
    uint16_t units;        // with the head
    uint16_t unitsBefore;  // of the block in front, 0 for the first
    uint16_t size;         // as asked
};
static_assert(sizeof(HeapHead) == unit && sizeof(BlockHead) == unit);

// The store's threads share heaps.
std::mutex lock;

class Heap {
public:
    explicit Heap(void* base) : base_(static_cast<char*>(base)) {}

    bool valid() const { return base_ && AddrOf(base_) % slotBytes == 0 && head().mark == heapMark; }
    HeapHead& head() const { return *reinterpret_cast<HeapHead*>(base_); }
    BlockHead& at(uint32_t place) const { return *reinterpret_cast<BlockHead*>(base_ + place); }

    void makeEmpty()
    {
        head() = {heapMark, firstBlock, 0};
        at(firstBlock) = {freeMark, uint16_t((slotBytes - firstBlock) / unit), 0, 0};
        ASAN_POISON_MEMORY_REGION(base_ + firstBlock + unit, slotBytes - firstBlock - unit);
    }

    // The head of a block that is in use, or 0. A stale place may lie in free
    // memory by now, which the sanitizer must let us look at.
    __attribute__((no_sanitize("address"))) uint32_t used(uint16_t block) const
    {
        const bool possible = valid() && block % unit == 0 && block >= firstBlock + unit;
        return possible && at(block - unit).mark == usedMark ? block - unit : 0;
    }

    uint16_t alloc(uint16_t size)
    {
        const uint32_t units = unitsFor(size);
        bool lowest = true;
        for (uint32_t place = head().lowestFree; place < slotBytes; place += at(place).units * unit) {
            if (at(place).mark != freeMark)
                continue;
            if (lowest)
                head().lowestFree = uint16_t(place);
            lowest = false;
            if (at(place).units >= units) {
                take(place, units, size);
                return uint16_t(place + unit);
            }
        }
        return 0;
    }

    void free(uint32_t place)
    {
        ASAN_POISON_MEMORY_REGION(base_ + place + unit, (at(place).units - 1) * unit);
        at(place).mark = freeMark;
        const uint32_t behind = place + at(place).units * unit;
        if (behind < slotBytes && at(behind).mark == freeMark)
            join(place, behind);
        if (const uint32_t before = at(place).unitsBefore * unit; before && at(place - before).mark == freeMark) {
            join(place - before, place);
            place -= before;
        }
        head().lowestFree = uint16_t(std::min<uint32_t>(head().lowestFree, place));
    }

    // Takes room from the free block behind, or gives some back.
    bool resizeInPlace(uint32_t place, uint16_t size)
    {
        const uint32_t units = unitsFor(size);
        const uint32_t behind = place + at(place).units * unit;
        const bool joined = units > at(place).units && behind < slotBytes && at(behind).mark == freeMark
            && at(place).units + at(behind).units >= units;
        if (joined)
            join(place, behind);
        if (units > at(place).units)
            return false;
        take(place, units, size);
        return true;
    }

    char* data(uint32_t place) const { return base_ + place + unit; }

private:
    static uint32_t unitsFor(uint16_t size) { return 1 + std::max<uint32_t>(1, (size + unit - 1) / unit); }

    void setBefore(uint32_t place)
    {
        const uint32_t behind = place + at(place).units * unit;
        if (behind < slotBytes)
            at(behind).unitsBefore = at(place).units;
    }

    void join(uint32_t place, uint32_t behind)
    {
        if (head().lowestFree == behind)
            head().lowestFree = uint16_t(place);
        at(place).units = uint16_t(at(place).units + at(behind).units);
        at(behind).mark = 0;
        ASAN_POISON_MEMORY_REGION(base_ + behind, unit);
        setBefore(place);
    }

    // Makes the block one in use of so many units; the rest becomes free.
    void take(uint32_t place, uint32_t units, uint16_t size)
    {
        const uint32_t rest = at(place).units - units;
        at(place).mark = usedMark;
        at(place).size = size;
        if (rest) {
            at(place).units = uint16_t(units);
            const uint32_t behind = place + units * unit;
            ASAN_UNPOISON_MEMORY_REGION(base_ + behind, unit);
            at(behind) = {usedMark, uint16_t(rest), uint16_t(units), 0};
            setBefore(behind);
            free(behind);
        }
        ASAN_POISON_MEMORY_REGION(data(place), (units - 1) * unit);
        ASAN_UNPOISON_MEMORY_REGION(data(place), size);
    }

    char* base_;
};

}
}

using util::Heap;

void* gheapCreate(uint16_t, uint16_t, uint16_t)
{
    const uint16_t slot = SlotAlloc(slotBytes);
    if (!slot)
        return nullptr;
    void* base = SlotAddress(slot);
    Heap(base).makeEmpty();
    return base;
}

int gheapDelete(void* base)
{
    const std::lock_guard guard(util::lock);
    if (!Heap(base).valid())
        return 0;
    ASAN_UNPOISON_MEMORY_REGION(base, slotBytes);
    Heap(base).head().mark = 0;
    SlotFree(uint16_t(AddrOf(base) >> 16));
    return 1;
}

uint16_t gheapAlloc(void* base, uint8_t flags, uint16_t size)
{
    const std::lock_guard guard(util::lock);
    Heap heap(base);
    const uint16_t block = heap.valid() ? heap.alloc(size) : 0;
    if (block && flags & GHEAP_ZEROED)
        std::memset(gheapPointer(base, block), 0, size);
    return block;
}

int gheapFree(void* base, uint16_t block)
{
    const std::lock_guard guard(util::lock);
    Heap heap(base);
    const uint32_t place = heap.used(block);
    if (place)
        heap.free(place);
    return place != 0;
}

uint16_t gheapSize(void* base, uint16_t block)
{
    const std::lock_guard guard(util::lock);
    const Heap heap(base);
    const uint32_t place = heap.used(block);
    return place ? heap.at(place).size : 0;
}

uint16_t gheapReAlloc(void* base, uint16_t block, uint16_t size, uint8_t flags)
{
    const std::lock_guard guard(util::lock);
    Heap heap(base);
    const uint32_t place = heap.used(block);
    if (!place)
        return 0;
    const uint16_t before = heap.at(place).size;
    if (!heap.resizeInPlace(place, size)) {
        const uint16_t moved = heap.alloc(size);
        if (!moved)
            return 0;
        std::memcpy(gheapPointer(base, moved), heap.data(place), before);
        heap.free(place);
        block = moved;
    }
    if (flags & GHEAP_ZEROED && size > before)
        std::memset(static_cast<char*>(gheapPointer(base, block)) + before, 0, size - before);
    return block;
}
