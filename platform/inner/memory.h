// What heaps, global blocks and the region's slots know of each other.
#pragma once

#include "platform/memory.h"

#include <atomic>

namespace platform {

#pragma GCC visibility push(default)

// Counts down to the allocation that a test wants to fail; 0: none.
extern std::atomic<int> allocationsToFailure;

#pragma GCC visibility pop

// Asked once by each public function that takes memory.
inline bool allocationFails()
{
    return allocationsToFailure.load(std::memory_order_relaxed) != 0 && allocationsToFailure.fetch_sub(1) == 1;
}

// SlotAlloc and SlotResize for the layer itself: a test doesn't count them.
uint16_t takeSlots(size_t bytes);
uint16_t resizeSlots(uint16_t slot, size_t bytes);
size_t freeSlotBytes();

// A number that stays with a live block of a heap; 0: none, or no such block.
void markBlock(void* block, uint16_t mark);
uint16_t markOfBlock(const void* block);

// Bytes from here to the end of the live block around it, 0 in free space.
// Nothing when the slot belongs to no heap or holds a single block.
std::optional<size_t> roomInHeap(Addr32 address);
// Whether a heap's single block begins with this slot.
bool isLargeBlock(uint16_t slot);

}
