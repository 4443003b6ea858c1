// What the files of the heap share. Read arenas.h for how it keeps its memory.
#pragma once

#include "base/value/arenas.h"

namespace base {

// A heap that grows by so much asks its client to collect, a large one by half of
// its size. Tests set 0: it asks before each object.
extern uint32_t collectAfter;

// 20 references to things in the store, with a mark for each. Behind them
// stands a word that no reference can be, by which a node is found from a slot.
struct SlotNode {
    static constexpr uint32_t slots = 20;
    static constexpr uint32_t slotsAt = 8, endAt = slotsAt + 4 * slots, bytes = endAt + 4;
    static constexpr uint32_t end = 0xFFFFFFFF;
};

// The frame's arena in that page, or null.
inline const HeapArena* findArena(const Heap& heap, uint16_t frame, uint16_t pageNumber)
{
    for (const HeapArena* arena : {&heap.arenas[frame], &heap.arenas[heapFrames + pageNumber]})
        if (arena->page && arena->frame == frame && arena->pageNumber == pageNumber)
            return arena;
    return nullptr;
}

// Numbers that may lie in a free block: no report of the address sanitizer.
uint16_t peek16(const std::byte* at);
uint32_t peek32(const std::byte* at);

// Whether a living block of this kind has its data there, which is aligned.
bool isLiveBlock(const Heap& heap, uint16_t pageNumber, uint32_t offset, uint16_t kind);

bool protect(Heap& heap, Addr32 entry);

// As allocateQuickly, but an open section protects it.
inline std::byte* allocateInSection(Heap& heap, uint16_t frame, uint16_t kind, uint32_t size, VALUE* value)
{
    const bool isProtected = heap.noCollectDepth != 0;
    if (isProtected && heap.protectedCount == heap.protectedList.size())
        return nullptr;
    std::byte* const data = allocateQuickly(heap, frame, kind, size, value);
    if (data && isProtected) {
        heap.protectedList[heap.protectedCount++] = AddrOf(data - 4);
        beginObject(data - blockHeader, kind, frame | protectedBit);
    }
    return data;
}

// Reference slots, for the sweep and for frames that close.
void sweepSlots(Heap& heap, uint16_t frame);
void markProtectedSlot(Heap& heap, Addr32 slot, uint16_t frame);
void releaseSlots(Heap& heap, uint16_t frame);
VALUE addStoreReference(VALUE reference);
void releaseStoreReference(VALUE reference);

// base/store/automation/extended.cpp: ends the C++ object whose number the heap object holds.
void endExtendedObject(void* data);

std::vector<Heap*>& allHeaps();

}
