// What a segment holds in its own 64 KB: the number, and the arena with the records
// that keep their place.

#include "base/objfile/segments.h"

#include "base/objfile/banks.h"

namespace base {

// Keeps records in a segment's arena, each behind its class number, and hands out 16-bit offsets
// to them. A segment is set up by create or open, which also set its end. After that, newRecord
// and resizeRecord get their room through place, which may grow the arena, and freeRecord gives
// room back. These three mark the segment as changed, but only once they have succeeded.
ObjSegment* segmentOfSlot[65536];

namespace {

// Stands in front of each record: a payload at 0x100 has its class number there and its record at
// 0x102, the offset that callers hold.
constexpr uint32_t classBytes = 2;

// More than any arena holds, and far from the end of 32 bits.
constexpr bool isTooLarge(uint32_t recordSize) { return recordSize > arenaAtMost; }

// A new payload, or one that is to have another size (0: none yet).
Result<uint32_t> place(ObjSegment& segment, uint32_t payload, uint32_t size)
{
    const Arena arena = segment.arena();
    const auto take = [&] { return payload ? ObjArenaRealloc(arena, payload, size) : ObjArenaAlloc(arena, size); };
    uint32_t placed = take();
    // No growth is asked for, yet nothing was found: joining free blocks may make one that is
    // large enough.
    if (!placed && !ObjArenaNeeded(&arena, payload, size)) {
        joinFreeBlocks(arena);
        placed = take();
    }
    if (placed)
        return placed;
    const uint32_t needed = ObjArenaNeeded(&arena, payload, size);
    if (!needed)
        return Status::TooLarge;
    ObjArenaGrow(arena, needed);
    // The segment's own end must follow the arena whenever it grows.
    segment.end = arena.end();
    return take();
}

}

ObjSegment::ObjSegment() = default;
ObjSegment::~ObjSegment() = default;

Result<uint32_t> ObjSegment::imageBytesFor(uint32_t recordSize)
{
    // Tested before the addition, which could wrap: 0xFFFFFFFF + 2 would pass as 1.
    const uint32_t arena = isTooLarge(recordSize) ? 0 : ObjArenaNeeded(nullptr, 0, recordSize + classBytes);
    if (!arena)
        return Status::TooLarge;
    return arenaStart - imageStart + arena;
}

Result<void> ObjSegment::create(uint16_t number, uint32_t imageBytes, uint16_t classNumber, uint32_t recordSize)
{
    const Arena arena = this->arena();
    ObjArenaInit(arena, imageStart + imageBytes - arenaStart);
    end = arena.end();
    storeNumber<uint16_t>(memory + imageStart, number);
    const uint32_t payload = ObjArenaAlloc(arena, recordSize + classBytes);
    // The first record must lie exactly here, because mainClass looks for it at this fixed offset.
    if (payload + classBytes != principalRecord)
        return Status::Damaged;
    arena.setWord(payload, classNumber);
    return {};
}

Result<void> ObjSegment::open(uint32_t imageBytes)
{
    constexpr uint32_t numberBytes = arenaStart - imageStart;
    const Arena arena = this->arena();
    // Without this, the unsigned subtraction below would turn a short image into a huge arena.
    if (imageBytes < numberBytes)
        return Status::Damaged;
    TRY(openArena(arena, imageBytes - numberBytes));
    end = arena.end();
    return {};
}

uint16_t ObjSegment::mainClass() const
{
    return arena().hasPrincipal() && hasRecord(principalRecord)
        ? loadNumber<uint16_t>(memory + principalRecord - classBytes)
        : uint16_t(0);
}

bool ObjSegment::isEmpty() const { return arena().isEmpty(); }

Result<uint16_t> ObjSegment::newRecord(uint16_t classNumber, uint32_t size)
{
    if (isTooLarge(size))
        return Status::TooLarge;
    TRY_SET(const uint32_t payload, place(*this, 0, size + classBytes));
    arena().setWord(payload, classNumber);
    markChanged(*this);
    return uint16_t(payload + classBytes);
}

Result<uint16_t> ObjSegment::resizeRecord(uint16_t nearOffset, uint32_t size)
{
    if (!hasRecord(nearOffset))
        return Status::Damaged;
    if (isTooLarge(size))
        return Status::TooLarge;
    // The record may move, so callers must go on with the offset returned.
    TRY_SET(const uint32_t payload, place(*this, nearOffset - classBytes, size + classBytes));
    markChanged(*this);
    return uint16_t(payload + classBytes);
}

Result<void> ObjSegment::freeRecord(uint16_t nearOffset)
{
    if (!hasRecord(nearOffset) || !ObjArenaFree(arena(), nearOffset - classBytes))
        return Status::Damaged;
    markChanged(*this);
    return {};
}

}
