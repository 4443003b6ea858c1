// How a heap keeps its memory, for its own files and for the machine, whose loop can't
// afford a call for each number and text that it makes.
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

#include "common/poison.h"
#include "common/records.h"

#include <algorithm>
#include <memory>
#include <vector>

namespace base {

constexpr uint16_t blockHeader = 6;  // also the smallest block
constexpr uint16_t pageHeader = 8;   // the page's number is in the first 2 bytes
constexpr uint16_t pageEnd = 65520;
constexpr uint16_t markBit = 0x8000;
constexpr uint16_t protectedBit = 0x8000;
constexpr uint16_t growingBit = 0x4000;  // a text that only one variable holds
constexpr uint16_t frameMask = heapFrames - 1;
constexpr uint16_t slotNodeKind = 0x4DBF;

struct HeapArena {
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
    HeapArena* current = nullptr;  // the one that had room last
    uint32_t savedProtectedCount = 0;
    uint32_t slotNodes = 0;       // page << 16 | offset of the first node of reference slots
    uint32_t roomyNode = 0;       // one that had a free slot
    std::vector<Addr32> cleanup;  // its extended objects
};

struct Heap : VALUEHEAP {
    HEAPCALLBACK callback = nullptr;
    int64_t easySize = 0;         // up to this size an allocation needs no further thought
    HeapArena* recent = nullptr;  // where the last object was made: the next one dropped is often that
    // The node of slots that was found last, and `reuses` at that time.
    mutable uint32_t recentNode = 0, recentNodeAt = UINT32_MAX;
    uint32_t committedBytes = 0;
    uint32_t triggerMark = 0;  // committedBytes when the clients were asked to collect
    uint16_t pageHint = 0;     // no free page number below it
    // Memory of pages that were dropped: new pages take it without asking the
    // system. A sweep leaves a few.
    static constexpr uint16_t mostSpares = 64, sparesKept = 32;
    uint16_t spareCount = 0;
    uint16_t sparePages[mostSpares] = {};
    uint16_t committed[heapPages] = {};

    // Places of kind words, or of slots with bit 0 set. Each entry below
    // protectedCount is 0 or alive, and made while its frame was open: an entry
    // below a frame's savedProtectedCount is never that frame's.
    std::vector<Addr32> protectedList;

    FrameState state[heapFrames];
    HeapArena arenas[heapFrames + heapPages];  // first arena of each frame, then those that are whole pages
};

inline Heap& heapOf(VALUEHEAP* heap) { return static_cast<Heap&>(*heap); }
inline const Heap& heapOf(const VALUEHEAP* heap) { return static_cast<const Heap&>(*heap); }

constexpr int lastList = HeapArena::lists - 1;

constexpr uint32_t blockSize(uint32_t dataSize) { return (dataSize + blockHeader + 1) & ~1u; }
constexpr int listOf(uint32_t size) { return int(std::min<uint32_t>((size - blockHeader) / 2, lastList)); }

inline std::byte* take(std::byte* block, uint32_t size)
{
    unpoison(block, size);
    storeNumber<uint16_t>(block, uint16_t(size | 1));
    return block;
}

// A free block of this size, or one at the top; null: neither.
inline std::byte* takeQuickly(HeapArena& a, uint32_t size)
{
    const int list = listOf(size);
    if (a.free[list] && list != lastList) {
        std::byte* const block = a.page + a.free[list];
        a.free[list] = loadNumber<uint16_t>(block + 2);
        a.loose = uint16_t(a.loose - size);
        return take(block, size);
    }
    if (uint32_t(a.end - a.top) >= size) {
        std::byte* const block = a.page + a.top;
        a.top = uint16_t(a.top + size);
        return take(block, size);
    }
    return nullptr;
}

// Says whose block it is; answers the data.
inline std::byte* beginObject(std::byte* block, uint16_t kind, uint16_t frameWord)
{
    storeNumber<uint16_t>(block + 2, kind);
    storeNumber<uint16_t>(block + 4, frameWord);
    return block + blockHeader;
}

// The data of a new object that no section protects, and its value. Null: that takes more, perhaps a collection.
inline std::byte* allocateQuickly(Heap& heap, uint16_t frame, uint16_t kind, uint32_t size, VALUE* value)
{
    HeapArena& a = *heap.state[frame].current;
    std::byte* const block = int64_t{size} <= heap.easySize ? takeQuickly(a, blockSize(size)) : nullptr;
    if (!block)
        return nullptr;
    a.used++;
    value->word = uint32_t{kind} << 26 | uint32_t{a.pageNumber} << 16 | uint16_t(AddrOf(block) + blockHeader);
    return beginObject(block, kind, frame);
}

// What stands in front of an object's data.
inline uint16_t frameOfObject(const void* data)
{
    return loadNumber<uint16_t>(static_cast<const std::byte*>(data) - 2) & frameMask;
}
inline uint32_t roomOfObject(const void* data)
{
    return (loadNumber<uint16_t>(static_cast<const std::byte*>(data) - blockHeader) & ~1u) - blockHeader;
}
__attribute__((no_sanitize("address"))) inline bool isGrowing(const void* data)
{
    return static_cast<const uint16_t*>(data)[-1] & growingBit;
}
inline void setGrowing(void* data, bool grows)
{
    std::byte* const place = static_cast<std::byte*>(data) - 2;
    const uint16_t frame = loadNumber<uint16_t>(place);
    storeNumber<uint16_t>(place, uint16_t(grows ? frame | growingBit : frame & ~growingBit));
}

// A text: its length, the characters, NUL.
constexpr uint32_t lengthWord = 2;
constexpr uint32_t longestString = heapObjectLimit - 4;

}
