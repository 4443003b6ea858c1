// The heap of script values. A client registers one and drives its collection:
// it marks what it still reaches (VALUEmark), then sweeps one frame.
//
// Frame 0 is global. Every running handler has a frame of its own, which is
// dropped as a whole when the handler returns: frames are strictly nested.
//
// An object's data may be 2 bytes off any larger alignment: read and write
// numbers in it with loadNumber and storeNumber.
#pragma once

#include "common/types.h"
#include "platform/memory.h"

#include <span>
#include <vector>

namespace base {

constexpr uint16_t heapFrames = 1024;
constexpr uint16_t heapPages = 1024;
constexpr uint32_t heapObjectLimit = 65462;  // bytes of data

// What clients may read.
struct VALUEHEAP {
    struct Frame {
        Addr32 owner;          // code of the handler that runs in it
        uint32_t callerFrame;  // as given to HeapCreateFrame
    };

    uint16_t frameCount = 0;  // frames open, the global one included
    uint16_t noCollectDepth = 0;
    uint32_t protectedCount = 0;
    uint32_t globalGrowth = 0;           // bytes that frame 0 has grown since it was swept
    ScriptError lastError{};             // of VLHeapAlloc: StringTooLong or NoMemory
    uint32_t reuses = 0;                 // changes before memory of an object is used again
    uint16_t pageTable[heapPages] = {};  // page number to slot of the address region; 0: free
    Frame frames[heapFrames] = {};
};

// Depth and count of a heap's no-collection sections.
struct HeapSectionRecord {
    uint16_t depth = 0;
    uint32_t count = 0;
};

// What a heap asks of its client:
//   0  memory is short: mark and sweep
//   1  a running handler moves: length << 16 | frame, new address or 0; answers its new address
//   3  a script has changed
//   4  a book was reverted: its number
using HEAPCALLBACK = ARG (*)(uint32_t message, ARG first, ARG second);

#pragma GCC visibility push(default)

VALUEHEAP* HeapRegister(HEAPCALLBACK callback);
// The one that the heap was registered with; may be null.
HEAPCALLBACK heapCallbackOf(const VALUEHEAP* heap);
int HeapDeregister(VALUEHEAP* heap);

// owner is the code of the handler that runs in the frame, callerFrame the
// machine's frame from which it was called. 0: no memory, or 1024 frames open.
int HeapCreateFrame(VALUEHEAP* heap, Addr32 owner, uint32_t callerFrame);
void HeapReleaseFrame(VALUEHEAP* heap);
Addr32 HeapGetHandler(const VALUEHEAP* heap, uint16_t frame);
uint32_t HeapGetBPFrame(const VALUEHEAP* heap, uint16_t frame);

// The object's data, or null and lastError.
void* VLHeapAlloc(VALUEHEAP* heap, uint16_t frame, uint16_t kind, uint32_t size);
int VLHeapFree(VALUEHEAP* heap, void* data);

// What is made between the two is safe from sweeps until the outermost section
// ends. The second takes what the first answered.
uint32_t HeapEnterCritSect(VALUEHEAP* heap);
void HeapLeaveCritSect(VALUEHEAP* heap, uint32_t count);
void VLHeapSaveCritSect(const VALUEHEAP* heap, HeapSectionRecord* saved);
void VLHeapRestoreCritSect(VALUEHEAP* heap, const HeapSectionRecord* saved);
void VLHeapClearCritSect(VALUEHEAP* heap);

VALUE HeapPointerToValue(const VALUEHEAP* heap, const void* data);
// Where the value's payload leads, whatever is there.
inline Addr32 addressOfHeapValue(const VALUEHEAP* heap, VALUE value)
{
    return uint32_t{heap->pageTable[value.word >> 16 & 1023]} << 16 | (value.word & 0xFFFF);
}
// Damaged code makes values that lead nowhere. Whoever follows one comes here, and
// the client ends the run with an exception. Where nothing runs, the user hears of
// an internal error, and the answer is an object of zeros: an empty text or list.
void* missingObjectOfHeap();
void onMissingObject(void (*endRun)());
// The object of a heap value, or null. What is in front of it tells that it lives
// and has the value's kind.
__attribute__((no_sanitize("address"))) inline void* HeapFindObject(const VALUEHEAP* heap, VALUE value)
{
    const Addr32 address = addressOfHeapValue(heap, value);
    uint32_t head = 0;
    if (address >= slotBytes + 6)
        __builtin_memcpy(&head, regionBase + address - 6, sizeof head);
    return (head & 0x7FFF0001) == (value.word >> 26 << 16 | 1) ? regionBase + address : nullptr;
}
// ... or missingObjectOfHeap.
inline void* HeapValueToPointer(const VALUEHEAP* heap, VALUE value)
{
    void* const object = HeapFindObject(heap, value);
    return object ? object : missingObjectOfHeap();
}
uint16_t HeapValueToFrame(const VALUEHEAP* heap, VALUE value);
int HeapValidateValue(const VALUEHEAP* heap, VALUE value);

void HeapMarkFrame(VALUEHEAP* heap, void* data);
// Marks the object of that frame in which the address lies; 0: there is none.
int HeapMarkPointer(VALUEHEAP* heap, uint16_t frame, Addr32 address);
// The same for many addresses, which are sorted. The data of the objects that were
// not marked before; what holds references to the store is left out.
std::vector<std::span<std::byte>> markHeapPointers(VALUEHEAP* heap, uint16_t frame, std::span<const Addr32> addresses);
void HeapSweepFrame(VALUEHEAP* heap, uint16_t frame);

// Objects of kind 34 have destructors that run when their frame closes.
int HeapAddToCleanupList(VALUEHEAP* heap, void* data);
int HeapRemoveFromCleanupList(VALUEHEAP* heap, void* data);

// References to books, layers and objects: the heap keeps them in slots and
// holds one count of the store for each. A slot's value has kind 20 to 22, what
// it holds kind 26 to 28.
int HeapFindCDBValue(VALUEHEAP* heap, uint16_t frame, VALUE reference, VALUE* out);
int HeapValueToCdbValue(const VALUEHEAP* heap, VALUE slot, VALUE* out);
uint16_t HeapCdbValueToFrame(const VALUEHEAP* heap, VALUE slot);
int HeapValidateCdbValue(const VALUEHEAP* heap, VALUE slot);
int HeapMarkCdbValue(VALUEHEAP* heap, VALUE slot, uint16_t frame);
int HeapCdbFree(VALUEHEAP* heap, VALUE slot);

// Told by the store, which lies above the heap: how it counts its references.
void countReferencesWith(VALUE (*add)(VALUE), void (*release)(VALUE));

// For all heaps.
void HeapOutOfMemory();
int HeapScanHdlrSegs(uint16_t segment, int relocate);
int HeapHandlerIsActive(Addr32 code, uint16_t length);
Addr32 HeapHandlerMoved(Addr32 code, uint16_t length, Addr32 moved);
void HeapChangedScript(ARG script);
void HeapRevertedBook(uint16_t book);
uint32_t HeapGetLastTime();
void HeapDumpStats(ARG, ARG);

// Runs of 64 KB slots of the address region.
uint16_t AlignedAlloc(uint32_t flags, uint32_t size);
uint16_t AlignedReAlloc(uint16_t slot, uint32_t size, uint32_t flags);
uint16_t AlignedFree(uint16_t slot);
void AlignedUnlock(uint16_t slot);
uint32_t AlignedSize(uint16_t slot);
uint16_t AlignedHandle(const void* address);

#pragma GCC visibility pop

// Keeps new objects of a heap safe from sweeps for the length of a scope.
class [[nodiscard]] HeapSection {
public:
    explicit HeapSection(VALUEHEAP* heap) : heap_(heap), count_(HeapEnterCritSect(heap)) {}
    ~HeapSection() { HeapLeaveCritSect(heap_, count_); }
    HeapSection(const HeapSection&) = delete;
    HeapSection& operator=(const HeapSection&) = delete;

private:
    VALUEHEAP* heap_;
    uint32_t count_;
};

}
