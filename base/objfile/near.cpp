// Looks at the heap of a segment: whether it is whole, and how much of it is free.

#include "base/objfile/near.h"

#include "base/objfile/segments.h"

namespace base {
namespace {

void report(const NearCensus* census, OP record, const char* what, uint32_t value)
{
    if (census && census->report)
        census->report(census->context, record, what, value);
}

// Walks the chain of blocks from the first one and asks the census about the class of each block
// that is in starts. A null census or isClass accepts all classes. It needs a table of starts that
// checkArena has filled, and an empty one would let every class pass.
bool knowsClasses(const ObjSegment::Heap& heap, uint32_t upTo, const NearCensus* census)
{
    if (!census || !census->isClass)
        return true;
    uint32_t next = 0;
    for (uint32_t block = firstBlock; block && block <= upTo; block = next) {
        next = heap.arena.nextOf(block);
        // The class number is the last word of a block's head, so it lies two bytes in front of
        // the record.
        if (heap.arena.starts.has(block)
            && !census->isClass(census->context, heap.arena.word(block + heap.headBytes - 2)))
            return false;
    }
    return true;
}

Result<void> checkHeap(ObjSegment::Heap heap, OP record, uint32_t upTo, uint32_t flags, const NearCensus* census)
{
    constexpr uint32_t lastBlock = 12;
    Arena& arena = heap.arena;
    if (arena.end() > heap.end) {
        report(census, record, "ArenaSize to Big", arena.end() - arenaStart);
        if (!(flags & nearRepairsSize))
            return Status::Damaged;
        // The size counts from arenaStart, so this makes the arena end just where the heap does.
        // The checks below then run on the corrected size.
        arena.setWord(arenaStart, heap.end - arenaStart);
    }
    if (arena.word(lastBlock) >= arena.end()) {
        report(census, record, "ArenaSize to Small", arena.end() - arenaStart);
        return Status::Damaged;
    }
    // What the segment knows of its blocks is not asked: the heap itself is checked.
    BlockStarts found;
    // Shares the segment's memory but has a table of starts of its own, empty until checkArena has
    // run.
    const ObjSegment::Heap checked{{arena.memory, found}, heap.end, heap.headBytes};
    TRY(checkArena(checked.arena, upTo));
    // The low 16 bits of the pointer are the record's offset in its segment, and its block begins
    // one head earlier. With a head of 4 bytes, offset 0x120 would belong to block 0x11C.
    const uint32_t block = uint16_t(reinterpret_cast<uintptr_t>(record)) - heap.headBytes;
    if (!found.has(block) || !knowsClasses(checked, upTo, census))
        return Status::Damaged;
    return {};
}

}

Result<uint32_t> ObjSegNearHeapFree(ObjFile file, OH record)
{
    TRY_SET(const ObjSegment* const segment, ObjSegOfOH(file, record));
    if (!segment)
        return 0;
    TRY_SET(const uint32_t run, longestFreeRunOfArena(segment->arena()));
    // The division drops the fraction, so a run of less than one per cent gives 0, as does a
    // missing segment.
    return run * 100 / arenaGrowsTo;
}

Result<void> ObjNearCheck(OP record, uint32_t minimumSize, int walkAll, uint32_t flags, const NearCensus* census)
{
    const ObjSegment* const segment = segmentOf(record);
    if (!segment)
        return Status::Damaged;
    // A record that lies in no heap skips this part, and just its size is checked.
    if (const auto heap = segment->heapOf(record)) {
        const uint32_t upTo = walkAll ? wholeArena : uint16_t(reinterpret_cast<uintptr_t>(record));
        TRY(checkHeap(*heap, record, upTo, flags, census));
    }
    const uint32_t size = segment->bytesFrom(record);
    // A size of 0 counts as damage even when the caller asks for no minimum.
    if (size == 0 || size < minimumSize)
        return Status::Damaged;
    return {};
}

}
