// Heaps of records. Offsets in books depend on where a record is put, so the rules
// for that are fixed: the free block that was made last is tried first, and a free
// block takes in those that follow it, never the one before.

#include "base/objfile/inner/arena.h"

#include "common/poison.h"
#include "common/types.h"

#include <algorithm>
#include <cstring>

namespace base {
namespace {

// Places of the arena's own words.
constexpr uint32_t arenaSize = 8, firstFree = 10, lastBlock = 12, blockCount = 14;
// The top bit of the block count is a flag: set when the arena is laid out, cleared when the block
// at firstBlock is freed. Comparisons of the count mask it off with 0x7FFF.
constexpr uint16_t principalIsThere = 0x8000;
constexpr uint32_t smallestBlock = 6;  // free blocks hold three words

constexpr uint32_t tooLarge = 0x10000;

// What a payload of that size takes.
constexpr uint32_t payloadBytes(uint32_t size)
{
    // At least 4 bytes, so that with its link word a block can hold the three words it needs once
    // free. 1 takes 4 and 5 takes 6. The huge sizes are caught first because size + 1 could wrap
    // to 0.
    return size >= tooLarge - 1 ? tooLarge : std::max(4u, (size + 1) & ~1u);
}

bool isFree(const Arena& a, uint32_t block) { return !(a.word(block) & blockInUse); }

uint32_t roomOf(const Arena& a, uint32_t block) { return a.endOf(block) - block - 2; }

// The new block becomes the head of a doubly linked list, its neighbours kept in its second and
// third words. That overwrites the first four bytes of the payload. 0 ends the list either way.
void pushFree(const Arena& a, uint32_t block)
{
    const uint16_t next = a.word(firstFree);
    a.setWord(block + 2, next);
    a.setWord(block + 4, 0);
    if (next)
        a.setWord(next + 4, block);
    a.setWord(firstFree, block);
}

void takeFree(const Arena& a, uint32_t block)
{
    const uint16_t next = a.word(block + 2), previous = a.word(block + 4);
    a.setWord(previous ? previous + 2 : firstFree, next);
    if (next)
        a.setWord(next + 4, previous);
}

// Makes the free blocks that follow part of this one, free or in use.
void takeInFollowing(const Arena& a, uint32_t block)
{
    const uint16_t use = a.word(block) & blockInUse;
    uint32_t next = a.nextOf(block);
    while (next && isFree(a, next)) {
        // Unlinking leaves the swallowed block's own link word alone, so the next line can still
        // step on from it.
        takeFree(a, next);
        next = a.nextOf(next);
    }
    a.setWord(block, next | use);
    if (!next)
        a.setWord(lastBlock, block | use);
}

// Writing the bare link clears the in-use bit, which takeInFollowing then reads and keeps. That
// call also corrects the lastBlock word when nothing in use follows.
void makeFree(const Arena& a, uint32_t block, uint32_t next)
{
    a.setWord(block, next);
    pushFree(a, block);
    takeInFollowing(a, block);
}

// Makes a free block of what a block in use has too much of. What it keeps beyond
// the size is cleared: a record grows by zeros.
void cutTo(const Arena& a, uint32_t block, uint32_t size)
{
    // A cut leaves up to 6 spare bytes in the block, whereas ObjArenaAlloc already splits off a
    // rest of 6. With room for 16, a cut to 9 needs 10 and keeps all 16; with room for 18, the
    // last 8 become a free block.
    constexpr uint32_t keptAtMost = 6;
    const uint32_t payload = block + 2, behind = payload + payloadBytes(size), end = a.endOf(block);
    const bool keepsRest = end - behind <= keptAtMost;
    std::memset(a.memory + payload + size, 0, (keepsRest ? end : behind) - payload - size);
    if (keepsRest)
        return;
    const uint32_t next = a.nextOf(block);
    a.setWord(block, behind | blockInUse);
    makeFree(a, behind, next);
}

// The block that ends where this one begins; 0 for the first.
uint32_t blockBefore(const Arena& a, uint32_t block)
{
    if (block == firstBlock)
        return 0;
    // Blocks have no link backwards. The index knows only blocks in use, so the search starts at
    // the nearest of these, or at the first block, and walks over the free ones between.
    const uint32_t used = a.starts.lastUpTo(block - 2);
    uint32_t before = used ? used : firstBlock;
    while (a.nextOf(before) != block)
        before = a.nextOf(before);
    return before;
}

// End of the free blocks that follow.
uint32_t freeUpTo(const Arena& a, uint32_t block)
{
    uint32_t next = a.nextOf(block);
    while (next && isFree(a, next))
        next = a.nextOf(next);
    return next ? next : a.end();
}

}

void ObjArenaInit(const Arena& a, uint32_t size)
{
    size = (size + 1) & ~1u;
    unpoison(a.memory, arenaStart + size);
    // What lies beyond the arena's end stays poisoned until ObjArenaGrow opens it.
    poison(a.memory + arenaStart + size, 65536 - arenaStart - size);
    a.starts.clear(arenaStart + size);
    a.setWord(arenaSize, size);
    a.setWord(firstFree, firstBlock);
    a.setWord(lastBlock, firstBlock);
    a.setWord(blockCount, principalIsThere);
    // One free block fills the arena: no next block, and no neighbours in the free list.
    for (const uint32_t at : {0, 2, 4})
        a.setWord(firstBlock + at, 0);
}

// Leaves no free block and makes `last` the final one, in use. The block count, the index of
// starts and the links of earlier blocks are not touched here.
void setArenaFull(const Arena& a, uint32_t end, uint32_t last)
{
    a.setWord(arenaSize, end - arenaStart);
    a.setWord(firstFree, 0);
    a.setWord(lastBlock, last | blockInUse);
    a.setWord(last, blockInUse);
}

// First fit along the free list, not best fit. Returns the payload's offset, or 0 with nothing
// changed when no block has room; the arena doesn't grow by itself.
uint32_t ObjArenaAlloc(const Arena& a, uint32_t size)
{
    const uint32_t bytes = payloadBytes(size);
    uint32_t block = a.word(firstFree);
    while (block && roomOf(a, block) < bytes)
        block = a.word(block + 2);
    if (!block)
        return 0;
    // The rest becomes free before this block leaves the list.
    const uint32_t next = a.nextOf(block);
    const uint32_t rest = roomOf(a, block) - bytes;
    a.setWord(block, next | blockInUse);
    // A smaller rest couldn't hold a free block's words and stays with the record: with room for
    // 14, a size of 7 takes 8 and splits off 6; with room for 12, it keeps all 12.
    if (rest >= smallestBlock) {
        const uint32_t behind = block + 2 + bytes;
        a.setWord(block, behind | blockInUse);
        makeFree(a, behind, next);
    } else if (!next) {
        a.setWord(lastBlock, block | blockInUse);
    }
    // Must come before the clearing below, since the list's links lie in the payload.
    takeFree(a, block);
    a.setWord(blockCount, a.word(blockCount) + 1);
    a.starts.add(block);
    std::memset(a.memory + block + 2, 0, roomOf(a, block));
    return block + 2;
}

// False, with nothing changed, unless the payload belongs to a block that the index knows as in
// use; a second free of the same payload is refused this way.
bool ObjArenaFree(const Arena& a, uint32_t payload)
{
    const uint32_t block = payload - 2;
    if (!a.starts.has(block) || a.isEmpty())
        return false;
    const uint16_t count = a.word(blockCount) - 1;
    a.setWord(blockCount, block == firstBlock ? count & ~principalIsThere : count);
    a.starts.remove(block);
    makeFree(a, block, a.nextOf(block));
    return true;
}

// Tries in turn: the same place, another free block, the free blocks behind, and last the free
// block just before. The order decides offsets, so it must stay. The payload may move, and the
// caller must use the answer; 0 leaves the record as it was.
uint32_t ObjArenaRealloc(const Arena& a, uint32_t payload, uint32_t size)
{
    const uint32_t block = payload - 2, bytes = payloadBytes(size);
    if (!a.starts.has(block) || bytes == tooLarge)
        return 0;
    const uint32_t before = roomOf(a, block);
    if (bytes <= before) {
        cutTo(a, block, size);
        return payload;
    }
    if (const uint32_t moved = ObjArenaAlloc(a, size)) {
        std::memcpy(a.memory + moved, a.memory + payload, before);
        ObjArenaFree(a, payload);
        return moved;
    }
    const uint32_t end = freeUpTo(a, block);
    if (bytes <= end - payload) {
        takeInFollowing(a, block);
        // The swallowed blocks still hold old links and data. cutTo clears only what lies beyond
        // the new size, so the bytes between the old room and that size are cleared here.
        std::memset(a.memory + payload + before, 0, end - payload - before);
        cutTo(a, block, size);
        return payload;
    }
    const uint32_t lower = blockBefore(a, block);
    if (!lower || !isFree(a, lower) || bytes > end - lower - 2)
        return 0;
    takeInFollowing(a, block);
    // The lower block's list links must be read before the record is moved over them.
    takeFree(a, lower);
    const uint32_t next = a.nextOf(block);
    a.setWord(lower, next | blockInUse);
    if (!next)
        a.setWord(lastBlock, lower | blockInUse);
    a.starts.remove(block);
    a.starts.add(lower);
    // The two places may overlap, hence memmove. The old link word becomes part of the payload,
    // and the block count stays, as one block replaces another.
    std::memmove(a.memory + lower + 2, a.memory + payload, before);
    std::memset(a.memory + lower + 2 + before, 0, end - lower - 2 - before);
    cutTo(a, lower, size);
    return lower + 2;
}

// `size` is the whole new size, as ObjArenaNeeded tells it. A free last block grows just by the
// end moving; behind one in use a new free block is made, which takes at least 6 bytes.
void ObjArenaGrow(const Arena& a, uint32_t size)
{
    const uint32_t end = a.end();
    unpoison(a.memory + end, arenaStart + size - end);
    a.setWord(arenaSize, size);
    const uint16_t last = a.word(lastBlock);
    if (last & blockInUse) {
        a.setWord(last & ~uint32_t{blockInUse}, end | blockInUse);
        makeFree(a, end, 0);
    }
}

// The arena size with which an allocation, or a realloc of `payload` when that isn't 0, finds room
// at the end; 0 if that is over the limit. A null arena stands for a new one.
uint32_t ObjArenaNeeded(const Arena* a, uint32_t payload, uint32_t size)
{
    uint32_t begin = firstBlock, least = 0;
    if (a) {
        const uint16_t last = a->word(lastBlock);
        const uint32_t end = a->end();
        begin = last & blockInUse ? end : last;
        if (payload && freeUpTo(*a, payload - 2) == end)
            begin = payload - 2;
        // A block in use can't take in less than a free one.
        least = last & blockInUse ? end + smallestBlock : end;
    }
    // `least` counts when a last block in use grows a little: for one at 90 with the end at 100, a
    // size of 10 reaches only 102, but the new free block needs the end at 106.
    const uint32_t needed = std::max(least, begin + 2 + payloadBytes(size)) - arenaStart;
    return needed <= arenaGrowsTo ? needed : 0;
}

void joinFreeBlocks(const Arena& a)
{
    // Freeing never joins a block to a free one before it, so free neighbours can pile up. Going
    // upwards joins each run into its first block.
    for (uint32_t block = firstBlock; block; block = a.nextOf(block))
        if (isFree(a, block))
            takeInFollowing(a, block);
}

Result<uint32_t> ObjArenaUsed(const Arena& a)
{
    uint32_t used = firstBlock - arenaStart, count = 0;
    for (uint32_t block = firstBlock; block; block = a.nextOf(block)) {
        const uint32_t end = a.endOf(block);
        // Each block must end beyond its start, so a damaged link can't send the loop round in
        // circles.
        if (end < block + smallestBlock || end > a.end())
            return Status::Damaged;
        if (!isFree(a, block)) {
            used += end - block;
            count++;
        }
    }
    if (count != (a.word(blockCount) & 0x7FFFu))
        return Status::Damaged;
    return used;
}

// The bytes include each block's link word, so the largest payload that fits is 2 less than
// `largest`.
ArenaFree freeBytesOfArena(const Arena& a)
{
    ArenaFree free;
    for (uint32_t block = a.word(firstFree); block; block = a.word(block + 2)) {
        const uint32_t bytes = a.endOf(block) - block;
        free.all += bytes;
        free.largest = std::max(free.largest, bytes);
    }
    return free;
}

void clearFreeBlocks(const Arena& a)
{
    // The first three words stay, because they hold the links that this loop and the arena follow.
    for (uint32_t block = a.word(firstFree); block; block = a.word(block + 2))
        std::memset(a.memory + block + smallestBlock, 0, a.endOf(block) - block - smallestBlock);
}

Result<uint32_t> longestFreeRunOfArena(const Arena& a)
{
    const uint32_t end = a.end();
    uint32_t run = 0, largest = 0, behind = firstBlock;
    for (uint32_t block = firstBlock; block; block = a.nextOf(block)) {
        behind = a.endOf(block);
        if (behind <= block || behind > end)
            return Status::Damaged;
        run = isFree(a, block) ? run + behind - block : 0;
        largest = std::max(largest, run);
    }
    // A run that reaches the end can also use what the arena may still grow by: 20 free bytes
    // there and 100 of growth make 120. After a block in use, `run` is 0 and the growth counts
    // alone.
    const uint32_t growsBy = arenaGrowsTo - std::min(arenaGrowsTo, end - arenaStart);
    return std::max(largest, run + growsBy);
}

Result<void> checkArena(const Arena& a, uint32_t upTo)
{
    const uint32_t end = a.end();
    if (end % 2 || end < firstBlock + smallestBlock || end > 65536)
        return Status::Damaged;
    // The index of starts is rebuilt along the way, so after a failure it holds only the blocks
    // met until then.
    a.starts.clear(end);
    BlockStarts free;
    uint32_t used = 0, freeBlocks = 0, block = firstBlock;
    for (;;) {
        const uint16_t link = a.word(block);
        const uint32_t next = link & ~uint32_t{blockInUse};
        if ((next ? next : end) < block + smallestBlock || next > end - smallestBlock)
            return Status::Damaged;
        if (link & blockInUse) {
            a.starts.add(block);
            used++;
        } else {
            free.add(block);
            freeBlocks++;
        }
        if (!next)
            break;
        // An early end: blocks beyond `upTo` are not indexed, and neither the count nor the free
        // list is checked.
        if (next > upTo)
            return {};
        block = next;
    }
    if (used != (a.word(blockCount) & 0x7FFFu) || a.word(lastBlock) != (block | (a.word(block) & blockInUse)))
        return Status::Damaged;

    uint32_t previous = 0;
    for (uint32_t at = a.word(firstFree); at; at = a.word(at + 2)) {
        // Each entry must be a free block met above and point back to the one before it. Counting
        // down also ends a list that runs in a circle, and what is left over at the end is a free
        // block missing from the list.
        if (!free.has(at) || a.word(at + 4) != previous || freeBlocks-- == 0)
            return Status::Damaged;
        previous = at;
    }
    return freeBlocks == 0 ? Status::Ok : Status::Damaged;
}

Result<void> openArena(const Arena& a, uint32_t bytesRead)
{
    // The size word is read only once enough bytes are there for the arena's own words and one
    // smallest block.
    if (bytesRead < firstBlock - arenaStart + smallestBlock || a.word(arenaSize) > bytesRead)
        return Status::Damaged;
    TRY(checkArena(a, wholeArena));
    const uint32_t end = a.end();
    unpoison(a.memory, end);
    poison(a.memory + end, 65536 - end);
    return {};
}

uint32_t arenaBytesFrom(const Arena& a, uint32_t place, uint32_t headBytes)
{
    // Bytes from `place` to the end of its block in use, else 0. With a head of 2 and a block from
    // 40 to 60, 42 gives 18; 41 finds an earlier block, which ends by 40, and gives 0.
    const uint32_t block = place < firstBlock + headBytes ? 0 : a.starts.lastUpTo(place - headBytes);
    const uint32_t end = block ? a.endOf(block) : 0;
    return place < end ? end - place : 0;
}

}
