// What concerns all heaps of the process: running handlers whose code moves,
// changed scripts, reverted books. And the slots of memory that others ask for.

#include "base/value/heaplayout.h"

#include <algorithm>
#include <bitset>

namespace base {

std::vector<Heap*>& allHeaps()
{
    static std::vector<Heap*> heaps;
    return heaps;
}

namespace {

// A handler's entry stands this far in front of its code.
constexpr uint32_t codeOffset = 29;

ARG tell(const Heap& heap, uint32_t message, ARG first, ARG second)
{
    return heap.callback ? heap.callback(message, first, second) : 0;
}

// Entry, name and NUL: all up to where the handler's own part ends.
uint32_t entryLength(Addr32 entry)
{
    if (!InRegion(entry, codeOffset))
        return 0;
    const uint32_t name = loadNumber<uint16_t>(regionBase + entry + 5);
    const auto text = TextAt(entry + name, 0x10000);
    return text ? name + uint32_t(text->size()) + 1 : 0;
}

// Asks the client for the new place of each handler that runs in a range of
// code, and tells it to all frames that run the same one.
template<class NewPlace> void relocate(Heap& heap, Addr32 from, uint64_t to, uint32_t length, NewPlace newPlace)
{
    std::bitset<heapFrames> done;
    for (uint32_t i = 0; i < heap.frameCount; i++) {
        const Addr32 before = heap.frames[i].owner;
        if (done[i] || before < from || before >= to || before == 0)
            continue;
        const uint32_t bytes = length ? length : entryLength(before - codeOffset);
        const Addr32 moved = newPlace(ARG(uint32_t{bytes << 16 | i}));
        for (uint32_t j = i; j < heap.frameCount; j++) {
            if (done[j] || heap.frames[j].owner != before)
                continue;
            done[j] = true;
            if (moved)
                heap.frames[j].owner = moved;
        }
    }
}

}

int HeapHandlerIsActive(Addr32 code, uint16_t length)
{
    for (const Heap* heap : allHeaps())
        for (uint32_t i = 0; i < heap->frameCount; i++)
            if (const Addr32 owner = heap->frames[i].owner; owner >= code && owner - code < length)
                return 1;
    return 0;
}

int HeapScanHdlrSegs(uint16_t segment, int relocateThem)
{
    const Addr32 from = Addr32{segment} << 16;
    if (!relocateThem) {
        for (const Heap* heap : allHeaps())
            for (uint32_t i = 0; i < heap->frameCount; i++)
                if (heap->frames[i].owner && heap->frames[i].owner >> 16 == segment)
                    return 1;
        return 0;
    }
    for (Heap* heap : allHeaps())
        relocate(*heap, from, uint64_t{from} + slotBytes, 0,
                 [&](ARG which) { return Addr32(tell(*heap, 1, which, 0)); });
    return 0;
}

Addr32 HeapHandlerMoved(Addr32 code, uint16_t length, Addr32 moved)
{
    if (length == 0)
        return moved;
    const uint64_t segmentEnd = (uint64_t{code >> 16} + 1) << 16;
    for (Heap* heap : allHeaps())
        relocate(*heap, code, std::min(uint64_t{code} + length, segmentEnd), length, [&](ARG which) {
            const Addr32 place = Addr32(tell(*heap, 1, which, moved));
            if (place)
                moved = place - codeOffset;
            return place;
        });
    return moved;
}

void HeapChangedScript(ARG script)
{
    for (const Heap* heap : std::vector(allHeaps().begin(), allHeaps().end()))
        tell(*heap, 3, script, 0);
}

void HeapRevertedBook(uint16_t book)
{
    for (const Heap* heap : std::vector(allHeaps().begin(), allHeaps().end()))
        tell(*heap, 4, book, 0);
}

uint32_t HeapGetLastTime() { return 0; }

void HeapDumpStats(ARG, ARG) {}

uint16_t AlignedAlloc(uint32_t, uint32_t size) { return SlotAlloc(size); }

uint16_t AlignedReAlloc(uint16_t slot, uint32_t size, uint32_t) { return SlotResize(slot, size); }

uint16_t AlignedFree(uint16_t slot)
{
    if (SlotSize(slot) == 0)
        return slot;
    SlotFree(slot);
    return 0;
}

void AlignedUnlock(uint16_t) {}

uint32_t AlignedSize(uint16_t slot) { return uint32_t(SlotSize(slot)); }

uint16_t AlignedHandle(const void* address) { return uint16_t(AddrOf(address) >> 16); }

}
