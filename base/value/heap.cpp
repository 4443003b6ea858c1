// Making, dropping and sweeping the objects of a heap, frame by frame.

#include "base/value/heaplayout.h"

#include "base/value/value.h"
#include "common/guards.h"
#include "common/poison.h"
#include "generated/scripterror.h"
#include "util/config.h"

#include <algorithm>
#include <cassert>
#include <cstdlib>
#include <malloc.h>

namespace base {

#ifdef VELLUMIA_ASAN
#define NOT_SANITIZED __attribute__((noinline, no_sanitize("address", "undefined")))
#else
#define NOT_SANITIZED
#endif

// Leaves out the address checks, because isLiveBlock reads at places that may hold no block and
// may lie in poisoned memory.
NOT_SANITIZED uint16_t peek16(const std::byte* at) { return *reinterpret_cast<const uint16_t*>(at); }

// Put together from two halves, the low one first, so the address need only be even. The halves
// 0x5678 and 0x1234 give 0x12345678.
NOT_SANITIZED uint32_t peek32(const std::byte* at) { return uint32_t{peek16(at)} | uint32_t{peek16(at + 2)} << 16; }

// The least growth in committed bytes before an allocation asks the clients to collect.
// countCommitted takes a multiple of it for larger heaps.
uint32_t collectAfter = 256 * 1024;

namespace {

constexpr uint32_t firstCommit = 4096, commitStep = 8192;
constexpr uint32_t smallHeap = 512 * 1024;
constexpr uint16_t shareableRest = 44;  // less isn't worth a frame's arena

uint16_t number16(const std::byte* at) { return loadNumber<uint16_t>(at); }

// The first four bytes of a free block hold its size and the offset of the next one in its list.
// An even size tells that it is free, since a block in use has the lowest bit set. Offset 0 ends a
// list, as the page header lies there.
void putInList(HeapArena& a, uint32_t at, uint32_t size)
{
    uint16_t& first = a.free[listOf(size)];
    storeNumber<uint16_t>(a.page + at, uint16_t(size));
    storeNumber<uint16_t>(a.page + at + 2, first);
    first = uint16_t(at);
    a.loose = uint16_t(a.loose + size);
}

// A part of a larger free block. Those above 66 bytes are in one list, of which
// only the beginning is searched as long as there is memory elsewhere.
std::byte* takeLarger(HeapArena& a, uint32_t size, int patience)
{
    int list = listOf(size);
    // An empty list is passed over for the next one with larger blocks; the loop stops at the last
    // list even if that is empty too.
    while (list != lastList && a.free[list] == 0)
        list++;
    uint32_t before = 0, at = a.free[list];
    while (at && number16(a.page + at) < size) {
        before = at;
        // With a patience of 16 the search gives up after 16 blocks that are too small. With 0 the
        // first decrement gives -1, which never counts down to 0 here, so the whole list is
        // searched.
        at = --patience ? number16(a.page + at + 2) : 0;
    }
    if (at == 0)
        return nullptr;
    const uint16_t next = number16(a.page + at + 2);
    if (before)
        storeNumber<uint16_t>(a.page + before + 2, next);
    else
        a.free[list] = next;

    const uint32_t found = number16(a.page + at);
    a.loose = uint16_t(a.loose - found);
    // A rest shorter than a block header could not stand as a block, so the caller gets it too.
    // With a header of 6 bytes, a request for 90 takes all of a block of 94, but leaves a free
    // block of 10 from one of 100.
    if (found - size < blockHeader) {
        size = found;
    } else {
        // putInList writes the size and the link of the rest into these four bytes, which are
        // still poisoned as the inside of the old block.
        unpoison(a.page + at + size, 4);
        putInList(a, at + size, found - size);
    }
    return take(a.page + at, size);
}

// Joins free blocks that lie side by side, after freeing those that isDead
// tells. Free space before the top becomes part of what was never used.
template<class Test> void tidy(HeapArena& a, Test isDead)
{
    // The lists are built anew from the walk, which goes from block to block by their sizes. The
    // walk therefore needs a valid size in every block below the top, free or not.
    std::ranges::fill(a.free, 0);
    a.loose = a.scattered = 0;
    // Offset of the first block of the current free run. 0 means that there is none, which no
    // block can have because of the page header.
    uint32_t run = 0;
    for (uint32_t at = a.start, size; at < a.top; at += size) {
        size = number16(a.page + at);
        bool isFree = !(size & 1);
        size &= ~1u;
        // isDead is asked once for each block in use and not for free ones. HeapSweepFrame relies
        // on this, as its test also takes the mark away.
        if (!isFree && isDead(a.page + at)) {
            isFree = true;
            a.used--;
        }
        if (isFree) {
            if (run == 0)
                run = at;
        } else if (run) {
            // Neighbours become one block under the header of the first. Free blocks of 20, 30 and
            // 50 bytes in a row end up as one of 100, and only its size and link stay readable.
            putInList(a, run, at - run);
            poison(a.page + run + 4, at - run - 4);
            run = 0;
        }
    }
    if (run) {
        poison(a.page + run, a.top - run);
        a.top = uint16_t(run);
    }
}

void countCommitted(Heap& heap, int32_t bytes, bool global)
{
    // A negative change wraps around in unsigned arithmetic and so is subtracted.
    heap.committedBytes += uint32_t(bytes);
    if (global)
        heap.globalGrowth = uint32_t(std::max(int64_t{0}, int64_t{heap.globalGrowth} + bytes));
    // When memory shrinks the mark follows it down, so growth is measured from the lowest level
    // since clients were last asked.
    heap.triggerMark = std::min(heap.triggerMark, heap.committedBytes);
    // The allowed growth rises with the heap: up to a mark of 1 MB it is 256 KB, at 1.5 MB it is
    // three times that. easySize is what remains of it. With a mark of 100 KB and 300 KB
    // committed, that is 56 KB less 4 bytes.
    const int64_t growth = int64_t{collectAfter} * std::max(1u, heap.triggerMark / smallHeap);
    heap.easySize = std::min<int64_t>(heapObjectLimit, growth - 4 + heap.triggerMark - heap.committedBytes);
}

// Size of a page that holds so many bytes; 0: none does.
uint32_t pageSizeFor(uint32_t bytes)
{
    if (bytes > pageEnd)
        return 0;
    // Rounds up to whole steps above the first 4096 bytes: 5000 bytes need one step, which makes
    // 12288, and 12289 need two, which makes 20480. The last step may be cut short by pageEnd.
    const uint32_t steps = bytes <= firstCommit ? 0 : (bytes - firstCommit + commitStep - 1) / commitStep;
    return std::min<uint32_t>(firstCommit + steps * commitStep, pageEnd);
}

// Number of a new page with room for a block; -1: no memory, or no pages are left.
int makePage(Heap& heap, uint16_t frame, uint32_t room)
{
    // No number below the hint is free, since dropPage lowers it again. The search therefore finds
    // the lowest free number without starting from 0.
    while (heap.pageHint < heapPages && heap.pageTable[heap.pageHint])
        heap.pageHint++;
    const uint16_t number = heap.pageHint;
    const uint32_t size = pageSizeFor(pageHeader + room);
    if (number == heapPages || size == 0)
        return -1;
    const uint16_t slot = heap.spareCount ? heap.sparePages[--heap.spareCount] : SlotAlloc(slotBytes);
    if (slot == 0)
        return -1;

    heap.pageTable[number] = slot;
    heap.committed[number] = uint16_t(size);
    countCommitted(heap, int32_t(size), frame == 0);
    auto* const page = static_cast<std::byte*>(SlotAddress(slot));
    unpoison(page, pageHeader);
    // The page carries its own number at its beginning. arenaOf and HeapPointerToValue read it
    // there to get from an address back to the page.
    storeNumber<uint16_t>(page, number);
    poison(page + pageHeader, slotBytes - pageHeader);
    return number;
}

// Arenas below heapFrames are the first ones of their frames, under the frame's number. Those for
// further pages follow at heapFrames plus the page number. An arena starts as a ring of its own;
// takeRoom links further ones into the ring of the frame.
void beginArena(Heap& heap, uint16_t index, uint16_t frame, uint16_t pageNumber, uint16_t start, uint16_t end)
{
    HeapArena& a = heap.arenas[index];
    a.page = static_cast<std::byte*>(SlotAddress(heap.pageTable[pageNumber]));
    a.frame = frame;
    a.pageNumber = pageNumber;
    a.start = a.top = start;
    a.end = end;
    a.used = a.loose = a.scattered = 0;
    a.next = a.previous = index;
    std::ranges::fill(a.free, 0);
}

// The slot is kept for the next makePage while there is room among the spares, and is poisoned
// either way. The arenas on the page are left to the caller.
void dropPage(Heap& heap, uint16_t number, bool global)
{
    const uint16_t slot = heap.pageTable[number];
    poison(SlotAddress(slot), slotBytes);
    if (heap.spareCount < Heap::mostSpares)
        heap.sparePages[heap.spareCount++] = slot;
    else
        SlotFree(slot);
    heap.pageTable[number] = 0;
    heap.pageHint = std::min(heap.pageHint, number);
    countCommitted(heap, -int32_t(heap.committed[number]), global);
}

void dropOverflow(Heap& heap, HeapArena& a)
{
    FrameState& state = heap.state[a.frame];
    heap.arenas[a.previous].next = a.next;
    heap.arenas[a.next].previous = a.previous;
    if (state.current == &a)
        state.current = &heap.arenas[a.next];
    dropPage(heap, a.pageNumber, a.frame == 0);
    // heap.recent may still point to this arena. Without a page it matches no block, so VLHeapFree
    // looks the right one up.
    a.page = nullptr;
}

// A frame's first arena may share a page with that of the frame before, so the page number alone
// doesn't lead to it. It is compared first; all other arenas have a page to themselves.
HeapArena* arenaOf(Heap& heap, uint16_t frame, const std::byte* page)
{
    HeapArena& first = heap.arenas[frame];
    return first.page == page ? &first : &heap.arenas[heapFrames + number16(page)];
}

// The last block is gone.
[[gnu::noinline]] void clearArena(Heap& heap, HeapArena& a)
{
    // A further page goes back at once. The first arena stays as long as its frame and is only
    // emptied.
    if (&a != &heap.arenas[a.frame]) {
        dropOverflow(heap, a);
    } else {
        poison(a.page + a.start, a.top - a.start);
        a.top = a.start;
        a.loose = a.scattered = 0;
        std::ranges::fill(a.free, 0);
    }
}

// Only the arena at the end of a page can grow.
bool growPage(Heap& heap, HeapArena& a, uint32_t size)
{
    uint16_t& committed = heap.committed[a.pageNumber];
    const uint32_t wanted = pageSizeFor(a.top + size);
    // An end below the committed size means that a newer frame has the rest of the page. A wanted
    // size of 0, for more than a page can hold, is refused by the second test.
    if (a.end != committed || wanted <= committed)
        return false;
    countCommitted(heap, int32_t(wanted - committed), a.frame == 0);
    committed = a.end = uint16_t(wanted);
    return true;
}

// Normal limits the search of the last list and puts off joining free blocks. Last searches
// everything and joins whenever the loose bytes could be enough.
enum class Effort { Normal, Last };

std::byte* takeFrom(Heap& heap, HeapArena& a, uint32_t size, Effort effort)
{
    const int patience = effort == Effort::Last ? 0 : 16;
    const auto search = [&] {
        std::byte* const block = takeQuickly(a, size);
        return block ? block : takeLarger(a, size, patience);
    };
    if (std::byte* const block = search())
        return block;
    // Joining pieces means a walk over all blocks, so it waits until a good part
    // of the arena was freed; only when memory runs out every byte counts.
    const uint32_t worthIt = effort == Effort::Last ? 0 : (a.end - a.start) / 4u;
    // loose is what the lists hold now, scattered what was freed below the top since the last
    // joining. An arena of 4000 bytes is joined only after 1000 were freed, and tidy sets the
    // count back, so failing requests don't repeat the walk each time.
    if (a.loose >= size && a.scattered >= worthIt) {
        tidy(a, [](std::byte*) { return false; });
        if (std::byte* const block = search())
            return block;
    }
    return growPage(heap, a, size) ? takeQuickly(a, size) : nullptr;
}

// Goes once around the frame's arenas, beginning with the one that served last, and makes a new
// page only when none has room. The size includes the block header.
std::byte* takeRoom(Heap& heap, uint16_t frame, uint32_t size, Effort effort)
{
    FrameState& state = heap.state[frame];
    HeapArena* arena = state.current;
    do {
        if (std::byte* const block = takeFrom(heap, *arena, size, effort)) {
            state.current = arena;
            arena->used++;
            return block;
        }
        arena = &heap.arenas[arena->next];
    } while (arena != state.current);

    const int number = makePage(heap, frame, size);
    if (number < 0)
        return nullptr;
    const uint16_t index = uint16_t(heapFrames + number);
    beginArena(heap, index, frame, uint16_t(number), pageHeader, heap.committed[number]);
    HeapArena& a = heap.arenas[index];
    HeapArena& first = heap.arenas[frame];
    // The new arena goes in at the end of the ring, just before the first one. The old last arena
    // must be linked to it before first.previous is overwritten.
    a.next = frame;
    a.previous = first.previous;
    heap.arenas[first.previous].next = index;
    first.previous = index;
    state.current = &a;
    a.used++;
    // The page was made large enough for its header and this block, so the block fits here.
    return takeQuickly(a, size);
}

void (*endDamagedRun)() = nullptr;

// Clients may allocate while they collect and so come back here through takeCarefully. Such an
// inner call does nothing.
void askClients()
{
    static bool running = false;
    if (running)
        return;
    const Replaced once(running, true);
    // A client may end its heap, or begin one, while it collects.
    const std::vector<Heap*> heaps = allHeaps();
    for (Heap* heap : heaps)
        if (heap->callback && std::ranges::find(allHeaps(), heap) != allHeaps().end())
            heap->callback(0, 0, 0);
}

std::byte* takeCarefully(Heap& heap, uint16_t frame, uint32_t dataSize)
{
    if (dataSize > heapObjectLimit) {
        heap.lastError = ScriptError::StringTooLong;
        return nullptr;
    }
    // easySize never exceeds heapObjectLimit and can be negative once the heap has outgrown its
    // allowance; then even an object of size 0 makes clients collect. Afterwards the mark is set
    // to what is still committed, and a new allowance counts from there.
    if (int64_t{dataSize} > heap.easySize) {
        askClients();
        heap.triggerMark = heap.committedBytes;
        countCommitted(heap, 0, false);
    }
    const uint32_t size = blockSize(dataSize);
    if (std::byte* const block = takeRoom(heap, frame, size, Effort::Normal))
        return block;
    // Clients may have freed much by now, so the second attempt also joins small pieces that the
    // first one left alone.
    HeapOutOfMemory();
    if (std::byte* const block = takeRoom(heap, frame, size, Effort::Last))
        return block;
    heap.lastError = ScriptError::NoMemory;
    return nullptr;
}

// Apart from VLHeapAlloc, so that the usual case there saves no registers.
[[gnu::noinline]] void* allocateCarefully(Heap& heap, uint16_t frame, uint16_t kind, uint32_t size)
{
    std::byte* const block = takeCarefully(heap, frame, size);
    if (!block)
        return nullptr;
    // The header is written without the protected bit first. If the list can't grow, VLHeapFree
    // then gives the block back without looking for an entry that was never made.
    void* const data = beginObject(block, kind, frame);
    if (heap.noCollectDepth) {
        // An entry is the address of the object's kind word, which is even. Entries for slots have
        // the lowest bit set, and HeapSweepFrame tells the two apart by that.
        if (!protect(heap, AddrOf(block + 2))) {
            VLHeapFree(&heap, data);
            heap.lastError = ScriptError::NoMemory;
            return nullptr;
        }
        beginObject(block, kind, frame | protectedBit);
    }
    return data;
}

void setProtectedCount(Heap& heap, uint32_t count)
{
    if (count > heap.protectedCount) {
        // What an entry held before may be gone.
        if (count > heap.protectedList.size())
            heap.protectedList.resize(count);
        std::fill(heap.protectedList.begin() + heap.protectedCount, heap.protectedList.begin() + count, 0);
    }
    heap.protectedCount = count;
    // A frame must not remember more entries than there are, or its release would raise the count
    // again and bring old entries back. Saved counts don't fall from older to newer frames, so the
    // loop can stop at the first that fits.
    for (int frame = heap.frameCount - 1; frame > 0 && heap.state[frame].savedProtectedCount > count; frame--)
        heap.state[frame].savedProtectedCount = count;
}

void unprotect(Heap& heap, Addr32 entry)
{
    // Entries below this count were there before the newest frame, whose release returns to it.
    // The list isn't cut further than that.
    const uint32_t older = heap.state[heap.frameCount - 1].savedProtectedCount;
    for (uint32_t i = heap.protectedCount; i-- > 0;) {
        if (heap.protectedList[i] != entry)
            continue;
        // An entry in the middle becomes 0, which a sweep skips, and zeros at the end are cut off.
        // From A, B, 0, C the removal of C leaves A, B, if the newest frame began with no more
        // than two entries.
        heap.protectedList[i] = 0;
        while (heap.protectedCount > older && heap.protectedList[heap.protectedCount - 1] == 0)
            heap.protectedCount--;
        return;
    }
}

void endExtendedObjects(Heap& heap, uint16_t frame)
{
    // An object's end may end others of this frame.
    std::vector<Addr32>& list = heap.state[frame].cleanup;
    while (!list.empty()) {
        void* const data = PtrOf(list.back());
        // Off the list before it ends, so that whatever its end sets off doesn't meet it here
        // again.
        list.pop_back();
        endExtendedObject(data);
    }
}

// Slots and extended objects go first, while the memory of the frame is still there. Frames must
// be dropped from the newest down, because a shared page is given back to the frame just before.
void dropFrame(Heap& heap, uint16_t frame)
{
    if (heap.state[frame].slotNodes)
        releaseSlots(heap, frame);
    endExtendedObjects(heap, frame);
    HeapArena& a = heap.arenas[frame];
    while (a.next != frame)
        dropOverflow(heap, heap.arenas[a.next]);
    if (frame > 0 && heap.arenas[frame - 1].page == a.page) {
        poison(a.page + a.start, a.end - a.start);
        // The older frame gets the present end, not the one it gave away, since the page may have
        // grown in the meantime.
        heap.arenas[frame - 1].end = a.end;
    } else {
        dropPage(heap, a.pageNumber, frame == 0);
    }
    a.page = nullptr;
}

}

bool protect(Heap& heap, Addr32 entry)
{
    try {
        // The list can be longer than the count, because lowering the count doesn't shorten it.
        // Old entries are then overwritten.
        if (heap.protectedCount == heap.protectedList.size())
            heap.protectedList.push_back(entry);
        else
            heap.protectedList[heap.protectedCount] = entry;
    } catch (const std::bad_alloc&) {
        return false;
    }
    heap.protectedCount++;
    return true;
}

// Tells whether a value from anywhere names an object in use. The page and offset are tested
// before anything is read, then the size and kind. Last, the block must lie wholly between start
// and top of an arena that belongs to the frame it names.
bool isLiveBlock(const Heap& heap, uint16_t pageNumber, uint32_t offset, uint16_t kind)
{
    if (heap.pageTable[pageNumber] == 0 || offset < pageHeader + blockHeader || offset > heap.committed[pageNumber]
        || offset % 2 != 0)
        return false;
    const uint32_t at = offset - blockHeader;
    const std::byte* const block = regionBase + (uint32_t{heap.pageTable[pageNumber]} << 16 | at);
    const uint16_t size = peek16(block);
    if (!(size & 1) || (peek16(block + 2) & ~markBit) != kind)
        return false;
    const uint16_t frame = peek16(block + 4) & frameMask;
    const HeapArena* const a = frame < heap.frameCount ? findArena(heap, frame, pageNumber) : nullptr;
    return a && at >= a->start && at + (size & ~1u) <= a->top;
}

VALUEHEAP* HeapRegister(HEAPCALLBACK callback)
{
    auto heap = std::unique_ptr<Heap>(new (std::nothrow) Heap);
    if (!heap)
        return nullptr;
    // Nothing is committed yet; this works out the first easySize.
    countCommitted(*heap, 0, true);
    const int number = makePage(*heap, 0, 0);
    if (number < 0)
        return nullptr;
    beginArena(*heap, 0, 0, uint16_t(number), pageHeader, heap->committed[number]);
    heap->state[0].current = heap->recent = &heap->arenas[0];
    heap->frameCount = 1;
    heap->callback = callback;
    allHeaps().push_back(heap.get());
    return heap.release();
}

HEAPCALLBACK heapCallbackOf(const VALUEHEAP* heap) { return heapOf(heap).callback; }

int HeapDeregister(VALUEHEAP* clientHeap)
{
    const std::unique_ptr<Heap> heap(&heapOf(clientHeap));
    // Newest first, as dropFrame needs it, with frame 0 last. The spares that this leaves behind
    // are given back after that, and the heap itself is deleted on return.
    while (heap->frameCount > 1)
        HeapReleaseFrame(heap.get());
    dropFrame(*heap, 0);
    while (heap->spareCount)
        SlotFree(heap->sparePages[--heap->spareCount]);
    std::erase(allHeaps(), heap.get());
    return 0;
}

int HeapCreateFrame(VALUEHEAP* clientHeap, Addr32 owner, uint32_t callerFrame)
{
    Heap& heap = heapOf(clientHeap);
    const uint16_t frame = heap.frameCount;
    if (frame == heapFrames)
        return 0;
    HeapArena& before = heap.arenas[frame - 1];
    // The new frame begins in the unused rest of the older one's first arena if that has at least
    // 44 bytes. With a top of 1000 and an end of 4096 it gets 1000 to 4096, and the older arena
    // ends at 1000. Frame 0 shares nothing, so its first arena can go on growing while other
    // frames exist.
    if (frame > 1 && before.end - before.top >= shareableRest) {
        beginArena(heap, frame, frame, before.pageNumber, before.top, before.end);
        before.end = before.top;
    } else {
        const int number = makePage(heap, frame, 0);
        if (number < 0)
            return 0;
        beginArena(heap, frame, frame, uint16_t(number), pageHeader, heap.committed[number]);
    }
    FrameState& state = heap.state[frame];
    state.current = &heap.arenas[frame];
    // HeapReleaseFrame returns to this count, which ends all protection that was added while the
    // frame existed.
    state.savedProtectedCount = heap.protectedCount;
    state.slotNodes = state.roomyNode = 0;
    heap.frames[frame] = {owner, callerFrame};
    heap.frameCount++;
    return 1;
}

void HeapReleaseFrame(VALUEHEAP* clientHeap)
{
    Heap& heap = heapOf(clientHeap);
    assert(heap.frameCount > 1);
    const uint16_t frame = heap.frameCount - 1;
    heap.reuses++;
    // The frame is still counted while its extended objects end, so values in it can be looked up
    // and freed until then.
    dropFrame(heap, frame);
    heap.frameCount = frame;
    heap.protectedCount = heap.state[frame].savedProtectedCount;
}

Addr32 HeapGetHandler(const VALUEHEAP* heap, uint16_t frame) { return heap->frames[frame].owner; }

uint32_t HeapGetBPFrame(const VALUEHEAP* heap, uint16_t frame) { return heap->frames[frame].callerFrame; }

void* VLHeapAlloc(VALUEHEAP* clientHeap, uint16_t frame, uint16_t kind, uint32_t size)
{
    Heap& heap = heapOf(clientHeap);
    assert(frame < heap.frameCount);
    VALUE unused;
    std::byte* const data = allocateInSection(heap, frame, kind, size, &unused);
    if (!data)
        return allocateCarefully(heap, frame, kind, size);
    // Remembered for VLHeapFree, which tries this arena first. It is only a guess and is checked
    // there.
    heap.recent = heap.state[frame].current;
    return data;
}

int VLHeapFree(VALUEHEAP* clientHeap, void* data)
{
    Heap& heap = heapOf(clientHeap);
    std::byte* const block = static_cast<std::byte*>(data) - blockHeader;
    const uint32_t size = number16(block) & ~1u;
    const uint16_t frameWord = number16(block + 4);
    const uint16_t frame = frameWord & frameMask;
    if ((number16(block) & 1) == 0)
        return 0;  // it is free already: damaged code has freed it
    heap.reuses++;
    if (frameWord & protectedBit)
        unprotect(heap, AddrOf(block + 2));

    // Slots begin at multiples of 64 KB, so clearing the low 16 bits gives the page.
    auto* const page = reinterpret_cast<std::byte*>(reinterpret_cast<uintptr_t>(block) & ~uintptr_t{0xFFFF});
    const uint32_t at = uint32_t(block - page);
    HeapArena* a = heap.recent;
    // The page alone isn't enough, as several frames may have arenas on it.
    if (a->page != page || at < a->start || at >= a->end)
        a = arenaOf(heap, frame, page);
    a->used--;
    // The topmost block just lowers the top. Free blocks right below it stay in their lists until
    // tidy joins them.
    if (at + size == a->top) {
        a->top = uint16_t(at);
        poison(block, size);
    } else {
        putInList(*a, at, size);
        // Bytes that are reused and freed again count each time, so the sum could outgrow 16 bits
        // without the limit.
        a->scattered = uint16_t(std::min<uint32_t>(a->scattered + size, pageEnd));
        poison(block + 4, size - 4);
    }
    // Without free blocks below it, the top is at the start already.
    if (a->used == 0 && (a->loose || a != &heap.arenas[a->frame]))
        clearArena(heap, *a);
    return 0;
}

// Until the matching HeapLeaveCritSect, new objects are protected from sweeps. The caller keeps
// the answer and hands it back there.
uint32_t HeapEnterCritSect(VALUEHEAP* heap)
{
    if (heap->noCollectDepth < 0xFFFF)
        heap->noCollectDepth++;
    return heap->protectedCount;
}

void HeapLeaveCritSect(VALUEHEAP* heap, uint32_t count)
{
    // Only the outermost section ends protection. If it began at 5 entries and an inner one at 8,
    // leaving the inner one with 12 keeps all 12, and leaving the outer one goes back to 5. A
    // count that has dropped below the given one is filled up with empty entries.
    if (heap->noCollectDepth == 1 || heap->protectedCount < count)
        setProtectedCount(heapOf(heap), count);
    if (heap->noCollectDepth)
        heap->noCollectDepth--;
}

void VLHeapSaveCritSect(const VALUEHEAP* heap, HeapSectionRecord* saved)
{
    *saved = {heap->noCollectDepth, heap->protectedCount};
}

void VLHeapRestoreCritSect(VALUEHEAP* heap, const HeapSectionRecord* saved)
{
    heap->noCollectDepth = saved->depth;
    // While the restored state is still inside a section, entries added since then are kept.
    if (saved->depth == 0 || saved->count > heap->protectedCount)
        setProtectedCount(heapOf(heap), saved->count);
}

void VLHeapClearCritSect(VALUEHEAP* heap)
{
    heap->noCollectDepth = 0;
    setProtectedCount(heapOf(heap), 0);
}

VALUE HeapPointerToValue(const VALUEHEAP*, const void* data)
{
    const Addr32 address = AddrOf(data);
    const uint32_t kind = number16(static_cast<const std::byte*>(data) - 4) & ~uint32_t{markBit};
    const uint32_t page = number16(regionBase + (address & 0xFFFF0000));
    // Kind in the top 6 bits, page number in the next 10, offset of the data in the low 16. Kind
    // 34 on page 3 at 0x120 becomes 0x88030120.
    return {kind << 26 | page << 16 | (address & 0xFFFF)};
}

void* missingObjectOfHeap()
{
    if (endDamagedRun)
        endDamagedRun();
    VellumiaFatal("value/heap", 211, 1);
    // Reached only if the calls above return. The zeros are written anew each time, and the
    // pointer lies 64 bytes inside, so that reading the header in front of it finds zeros too.
    constexpr uint32_t room = 64;  // for what stands in front of an object
    static const uint16_t slot = SlotAlloc(slotBytes);
    void* const zeros = SlotAddress(slot);
    return static_cast<std::byte*>(std::memset(zeros, 0, slotBytes)) + room;
}

void onMissingObject(void (*endRun)()) { endDamagedRun = endRun; }

uint16_t HeapValueToFrame(const VALUEHEAP* heap, VALUE value)
{
    return number16(static_cast<std::byte*>(HeapValueToPointer(heap, value)) - 2) & frameMask;
}

int HeapValidateValue(const VALUEHEAP* heap, VALUE value)
{
    return isLiveBlock(heapOf(heap), value.word >> 16 & 1023, value.word & 0xFFFF, uint16_t(value.word >> 26));
}

// The mark lasts until the next sweep of the object's frame, which takes it away again.
void HeapMarkFrame(VALUEHEAP*, void* data)
{
    std::byte* const kind = static_cast<std::byte*>(data) - 4;
    storeNumber<uint16_t>(kind, number16(kind) | markBit);
}

int HeapMarkPointer(VALUEHEAP* clientHeap, uint16_t frame, Addr32 address)
{
    const Heap& heap = heapOf(clientHeap);
    if (frame >= heap.frameCount)
        return 0;
    uint16_t index = frame;
    do {
        const HeapArena& a = heap.arenas[index];
        if (AddrOf(a.page) >> 16 == address >> 16) {
            const uint32_t wanted = address & 0xFFFF;
            for (uint32_t at = a.start, size; at < a.top && at <= wanted; at += size) {
                const uint16_t head = number16(a.page + at);
                size = head & ~1u;
                if (wanted >= at + size)
                    continue;
                // A free block or an address in the size word marks nothing. From the kind word
                // on, any address within the block counts.
                if (!(head & 1) || wanted < at + 2)
                    return 0;
                HeapMarkFrame(clientHeap, a.page + at + blockHeader);
                return 1;
            }
        }
        index = a.next;
    } while (index != frame);
    return 0;
}

// The addresses must be sorted upwards and the frame must exist. One walk over each arena serves
// them all. The answer holds the data of objects marked just now, so a caller can go on searching
// in these without meeting one twice.
std::vector<std::span<std::byte>> markHeapPointers(VALUEHEAP* clientHeap, uint16_t frame,
                                                   std::span<const Addr32> addresses)
{
    const Heap& heap = heapOf(clientHeap);
    std::vector<std::span<std::byte>> found;
    uint16_t index = frame;
    do {
        const HeapArena& a = heap.arenas[index];
        const Addr32 page = AddrOf(a.page);
        auto wanted = std::ranges::lower_bound(addresses, page + a.start);
        for (uint32_t at = a.start, size; wanted != addresses.end() && *wanted < page + a.top; at += size) {
            const uint16_t head = number16(a.page + at);
            size = head & ~1u;
            if (*wanted >= page + at + size)
                continue;
            std::byte* const data = a.page + at + blockHeader;
            const uint16_t kind = number16(data - 4);
            if (head & 1 && !(kind & markBit) && kind != slotNodeKind) {
                HeapMarkFrame(clientHeap, data);
                found.emplace_back(data, size - blockHeader);
            }
            // Passes over further addresses in the same block: three of them in one object still
            // give one entry.
            wanted = std::lower_bound(wanted, addresses.end(), page + at + size);
        }
        index = a.next;
    } while (index != frame);
    return found;
}

void HeapSweepFrame(VALUEHEAP* clientHeap, uint16_t frame)
{
    Heap& heap = heapOf(clientHeap);
    if (frame >= heap.frameCount)
        return;
    heap.reuses++;
    if (frame == 0)
        heap.globalGrowth = 0;

    // Protected objects count as marked, but only those of this frame. A mark set elsewhere would
    // stay and keep its object through that frame's next sweep.
    for (uint32_t i = 0; i < heap.protectedCount; i++) {
        const Addr32 entry = heap.protectedList[i];
        if (entry & 1) {
            markProtectedSlot(heap, entry - 1, frame);
        } else if (entry) {
            auto* const kind = static_cast<std::byte*>(PtrOf(entry));
            if ((number16(kind + 2) & frameMask) == frame)
                storeNumber<uint16_t>(kind, number16(kind) | markBit);
        }
    }
    sweepSlots(heap, frame);

    // Before the blocks are walked: an object's end may free other values.
    std::vector<Addr32>& extended = heap.state[frame].cleanup;
    for (size_t i = 0; i < extended.size();) {
        auto* const data = static_cast<std::byte*>(PtrOf(extended[i]));
        if (number16(data - 4) & markBit) {
            i++;
            continue;
        }
        // The last entry takes this place and is looked at next, so the index stays. The entry is
        // gone before its object ends.
        extended[i] = extended.back();
        extended.pop_back();
        endExtendedObject(data);
    }

    heap.state[frame].current = &heap.arenas[frame];
    const auto isDead = [](std::byte* block) {
        const uint16_t kind = number16(block + 2);
        // Taking the mark away while testing it leaves the survivors unmarked for the next sweep.
        storeNumber<uint16_t>(block + 2, kind & ~markBit);
        return !(kind & markBit);
    };
    uint16_t index = frame;
    do {
        HeapArena& a = heap.arenas[index];
        const uint16_t next = a.next;
        tidy(a, isDead);
        if (a.used == 0 && index != frame)
            dropOverflow(heap, a);
        index = next;
    } while (index != frame);
    while (heap.spareCount > Heap::sparesKept)
        SlotFree(heap.sparePages[--heap.spareCount]);
}

int HeapAddToCleanupList(VALUEHEAP* clientHeap, void* data)
{
    // Null is accepted and changes nothing; a value of another kind is refused with 0. An object
    // is listed once, as a second entry would end it twice.
    if (!data)
        return 1;
    auto* const object = static_cast<std::byte*>(data);
    if ((number16(object - 4) & ~markBit) != KindExtended)
        return 0;
    std::vector<Addr32>& list = heapOf(clientHeap).state[number16(object - 2) & frameMask].cleanup;
    if (std::ranges::find(list, AddrOf(data)) == list.end())
        list.push_back(AddrOf(data));
    return 1;
}

int HeapRemoveFromCleanupList(VALUEHEAP* clientHeap, void* data)
{
    if (data) {
        auto* const object = static_cast<std::byte*>(data);
        std::erase(heapOf(clientHeap).state[number16(object - 2) & frameMask].cleanup, AddrOf(data));
    }
    return 1;
}

void HeapOutOfMemory()
{
    constexpr uint32_t grownEnough = 1u << 31;
    malloc_trim(0);
    // A full frame 0 can't grow, and yet may hold much that nobody uses any more.
    for (Heap* const heap : allHeaps())
        heap->globalGrowth = grownEnough;
    askClients();
}

}
