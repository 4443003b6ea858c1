// The heap that holds the records of a segment, inside its 64 KB of memory.
//
//      8   u16 bytes of the arena, from here on; even
//     10   u16 first free block
//     12   u16 last block; bit 0: it is in use
//     14   u16 blocks in use; bit 15: the principal record is there
//     16   blocks, up to the arena's end
//
// A block begins with the place of the next one (the last has 0), bit 0 set while
// it is in use. The bytes behind that word are its payload. Free blocks form a
// list there: u16 next, u16 previous. What is stored is this, as it lies in memory.
//
// A payload is named by its offset in the 64 KB; 0 is none.
#pragma once

#include "base/objfile/format.h"

#include <algorithm>
#include <bit>
#include <vector>

namespace base {

// Where blocks in use begin: a bit for each even place. It is made when an arena
// is checked and never stored. Offsets from books are tested against it. It takes no more than its arena needs: most
// pages have few records, and thousands of them are in memory.
class BlockStarts {
public:
    bool has(uint32_t at) const
    {
        return at % 2 == 0 && at / 128 < words_.size() && words_[at / 128] >> at / 2 % 64 & 1;
    }
    void add(uint32_t at)
    {
        if (at / 128 >= words_.size())
            words_.resize(at / 128 + 1);
        words_[at / 128] |= uint64_t{1} << at / 2 % 64;
    }
    void remove(uint32_t at) { words_[at / 128] &= ~(uint64_t{1} << at / 2 % 64); }
    // Of an arena that ends there.
    void clear(uint32_t end) { words_.assign((end + 127) / 128, 0); }
    // The last one at this place or before it; 0: none.
    uint32_t lastUpTo(uint32_t at) const
    {
        size_t i = std::min<size_t>(at / 128, words_.size());
        uint64_t word = i < words_.size() ? words_[i] & ~uint64_t{0} >> (63 - at / 2 % 64) : 0;
        while (word == 0 && i > 0)
            word = words_[--i];
        return word ? uint32_t(i) * 128 + 2 * (63 - uint32_t(std::countl_zero(word))) : 0;
    }

private:
    std::vector<uint64_t> words_;
};

constexpr uint32_t firstBlock = 16;
constexpr uint16_t blockInUse = 1;
constexpr uint32_t arenaGrowsTo = 0xFFF0;

struct Arena {
    std::byte* memory;  // 64 KB
    BlockStarts& starts;

    uint16_t word(uint32_t at) const { return loadNumber<uint16_t>(memory + at); }
    void setWord(uint32_t at, uint32_t value) const { storeNumber<uint16_t>(memory + at, uint16_t(value)); }
    uint32_t end() const { return arenaStart + word(arenaStart); }
    uint32_t blocksInUse() const { return word(14) & 0x7FFF; }
    bool isEmpty() const { return blocksInUse() == 0; }
    bool hasPrincipal() const { return word(14) & 0x8000; }

    // 0 for the last block, which ends where the arena does.
    uint32_t nextOf(uint32_t block) const { return word(block) & ~uint32_t{blockInUse}; }
    uint32_t endOf(uint32_t block) const
    {
        const uint32_t next = nextOf(block);
        return next ? next : end();
    }
};

// An arena of that size with one free block.
void ObjArenaInit(const Arena& arena, uint32_t size);
// Its blocks in use have been put one behind the other: it ends with the last of them.
void setArenaFull(const Arena& arena, uint32_t end, uint32_t last);
// Zeroed. The first free block that is large enough; 0 when there is none.
uint32_t ObjArenaAlloc(const Arena& arena, uint32_t size);
// False: no such block is in use.
bool ObjArenaFree(const Arena& arena, uint32_t payload);
// The payload's new place; 0 when it can't grow, and nothing has changed.
uint32_t ObjArenaRealloc(const Arena& arena, uint32_t payload, uint32_t size);
void ObjArenaGrow(const Arena& arena, uint32_t size);
// Size of an arena that has room for the request: a new block, or a payload that is
// to have another size. 0: there can be none.
uint32_t ObjArenaNeeded(const Arena* arena, uint32_t payload, uint32_t size);
// One that is freed takes in what is free behind it and leaves what is free in front, so a full arena may have room that
// no block shows. Only then: where records lie depends on it.
void joinFreeBlocks(const Arena& arena);
// Bytes that the blocks in use would take without any waste.
Result<uint32_t> ObjArenaUsed(const Arena& arena);
// Bytes of free blocks, in all and of the largest one.
struct ArenaFree {
    uint32_t all = 0, largest = 0;
};
ArenaFree freeBytesOfArena(const Arena& arena);
// What freed records have left behind must not get into a file.
void clearFreeBlocks(const Arena& arena);

// Bytes that are free in a row, with those by which the arena can still grow.
Result<uint32_t> longestFreeRunOfArena(const Arena& arena);

// Whether all is as described above; makes `starts`. A check up to a block leaves
// out what can only be told at the end.
constexpr uint32_t wholeArena = 65536;
Result<void> checkArena(const Arena& arena, uint32_t upTo);
// Makes an arena that was read from a file safe to work with, or answers Damaged.
Result<void> openArena(const Arena& arena, uint32_t bytesRead);
// Bytes from a place to the end of the record that holds it, 0 when none does. The
// data of records begin that many bytes behind the start of their block.
uint32_t arenaBytesFrom(const Arena& arena, uint32_t place, uint32_t headBytes);

}
