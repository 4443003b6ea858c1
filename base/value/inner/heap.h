// How a heap keeps its memory.
//
// An arena is a stretch of one page that belongs to one frame. A frame begins
// with an arena of its own, cut off the end of its caller's when there is room,
// and gets whole pages when that is full. What describes arenas lies outside
// the pages, so that a value overrun by a fault of ours can't break the heap.
//
// Objects lie side by side from an arena's start to its top. In front of the
// data: u16 size of the whole block (even; bit 0: in use), u16 kind (bit 15:
// marked), u16 frame (bit 15: may be in the protected list, bit 14: a text that
// may grow). A free block has
// its size and the place of the next free one; the rest of it is poisoned.
#pragma once

#include "base/value/heap.h"

#include "common/records.h"

#include <memory>
#include <vector>

namespace value {

constexpr uint16_t blockHeader = 6;  // also the smallest block
constexpr uint16_t pageHeader = 8;   // the page's number is in the first 2 bytes
constexpr uint16_t pageEnd = 65520;
constexpr uint16_t markBit = 0x8000;
constexpr uint16_t protectedBit = 0x8000;
constexpr uint16_t growingBit = 0x4000;  // a text that only one variable holds
constexpr uint16_t frameMask = heapFrames - 1;
constexpr uint16_t slotNodeKind = 0x4DBF;

// A heap that grows by so much asks its client to collect, a large one by half of
// its size. Tests set 0: it asks before each object.
extern uint32_t collectAfter;

struct Arena {
    std::byte* page = nullptr;
    uint16_t frame = 0;
    uint16_t pageNumber = 0;
    uint16_t start = 0;
    uint16_t top = 0;  // from here on never used
    uint16_t end = 0;
    uint16_t used = 0;       // blocks
    uint16_t loose = 0;      // bytes in free blocks below top
    uint16_t scattered = 0;  // bytes of them freed since neighbours were joined
    uint16_t next = 0;       // ring of the frame's arenas
    uint16_t previous = 0;

    // First free blocks by size, from 6 bytes up in steps of 2; all larger ones
    // are in the last list.
    static constexpr int lists = 32;
    uint16_t free[lists] = {};
};

struct FrameState {
    Arena* current = nullptr;  // the one that had room last
    uint32_t savedProtectedCount = 0;
    uint32_t slotNodes = 0;       // page << 16 | offset of the first node of reference slots
    uint32_t roomyNode = 0;       // one that had a free slot
    std::vector<Addr32> cleanup;  // its extended objects
};

// 20 references to things in the store, with a mark for each. Behind them
// stands a word that no reference can be, by which a node is found from a slot.
struct SlotNode {
    static constexpr uint32_t slots = 20;
    static constexpr uint32_t slotsAt = 8, endAt = slotsAt + 4 * slots, bytes = endAt + 4;
    static constexpr uint32_t end = 0xFFFFFFFF;
};

struct Heap : VALUEHEAP {
    HEAPCALLBACK callback = nullptr;
    int64_t easySize = 0;     // up to this size an allocation needs no further thought
    Arena* recent = nullptr;  // where the last object was made: the next one dropped is often that
    // The node of slots that was found last, and `reuses` at that time.
    mutable uint32_t recentNode = 0, recentNodeAt = UINT32_MAX;
    uint32_t committedBytes = 0;
    uint32_t triggerMark = 0;  // committedBytes when the clients were asked to collect
    uint16_t pageHint = 0;     // no free page number below it
    // Memory of pages that were dropped: new pages take it without asking the
    // system. A sweep leaves a few.
    static constexpr uint16_t mostSpares = 64, sparesKept = 5;
    uint16_t spareCount = 0;
    uint16_t sparePages[mostSpares] = {};
    uint16_t committed[heapPages] = {};

    // Places of kind words, or of slots with bit 0 set. Each entry below
    // protectedCount is 0 or alive, and made while its frame was open: an entry
    // below a frame's savedProtectedCount is never that frame's.
    std::vector<Addr32> protectedList;

    FrameState state[heapFrames];
    Arena arenas[heapFrames + heapPages];  // first arena of each frame, then those that are whole pages
};

inline Heap& heapOf(VALUEHEAP* heap) { return static_cast<Heap&>(*heap); }
inline const Heap& heapOf(const VALUEHEAP* heap) { return static_cast<const Heap&>(*heap); }

// The frame's arena in that page, or null.
inline const Arena* findArena(const Heap& heap, uint16_t frame, uint16_t pageNumber)
{
    for (const Arena* arena : {&heap.arenas[frame], &heap.arenas[heapFrames + pageNumber]})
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

// Reference slots, for the sweep and for frames that close.
void sweepSlots(Heap& heap, uint16_t frame);
void markProtectedSlot(Heap& heap, Addr32 slot, uint16_t frame);
void releaseSlots(Heap& heap, uint16_t frame);
VALUE addStoreReference(VALUE reference);
void releaseStoreReference(VALUE reference);

// extended.cpp: ends the C++ object whose number the heap object holds.
void endExtendedObject(void* data);

std::vector<Heap*>& allHeaps();

}
