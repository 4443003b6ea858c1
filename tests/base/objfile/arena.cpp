// The heap of a segment, against a plain model and with every byte of it damaged.

#include "base/objfile/inner/arena.h"
#include "platform/memory.h"

#include <doctest/doctest.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <random>
#include <string>

using namespace base;

namespace {

// An arena in a slot of 64 KB that grows on demand. The slot lives as long as the heap.
struct Heap {
    explicit Heap(uint32_t size) { ObjArenaInit(arena, size); }
    ~Heap() { platform::SlotFree(slot); }

    // Tries the arena as it is, then asks how much it must grow and tries once more. Returns 0
    // when growing can't help.
    uint32_t add(uint32_t size)
    {
        if (const uint32_t payload = ObjArenaAlloc(arena, size))
            return payload;
        // Payload 0 asks for a new block; resize passes the block that is to change.
        const uint32_t needed = ObjArenaNeeded(&arena, 0, size);
        if (!needed)
            return 0;
        ObjArenaGrow(arena, needed);
        return ObjArenaAlloc(arena, size);
    }
    uint32_t resize(uint32_t payload, uint32_t size)
    {
        if (const uint32_t moved = ObjArenaRealloc(arena, payload, size))
            return moved;
        const uint32_t needed = ObjArenaNeeded(&arena, payload, size);
        if (!needed)
            return 0;
        ObjArenaGrow(arena, needed);
        return ObjArenaRealloc(arena, payload, size);
    }
    uint32_t roomAt(uint32_t payload) const { return arenaBytesFrom(arena, payload, 2); }
    // Opens the arena anew from its bytes, with the size it has now, and tells whether that was
    // accepted.
    bool isSound() const { return bool(openArena(arena, arena.end() - arenaStart)); }

    // The order of these three matters: members are initialized as they are declared, and arena
    // needs both the slot's address and starts.
    uint16_t slot = platform::SlotAlloc(65536);
    BlockStarts starts;
    Arena arena{static_cast<std::byte*>(platform::SlotAddress(slot)), starts};
};

}

TEST_CASE("records keep their bytes while others come, go and change their size")
{
    for (int seed = 0; seed < 40; seed++) {
        CAPTURE(seed);
        std::mt19937 random(seed);
        Heap heap(random() % 2000 + 14);
        std::map<uint32_t, std::string> model;
        const auto at = [&](uint32_t payload) { return reinterpret_cast<char*>(heap.arena.memory + payload); };
        // Requires that the bytes from "from" on are zero, then fills them with random ones in the
        // model and in the heap. A new record passes 0, a resized one the number of bytes it kept.
        const auto fill = [&](uint32_t payload, uint32_t from, uint32_t size) {
            REQUIRE(heap.roomAt(payload) >= size);
            std::string& bytes = model[payload];
            bytes.resize(size);
            REQUIRE(std::all_of(at(payload) + from, at(payload) + size, [](char c) { return c == 0; }));
            std::generate(bytes.begin() + from, bytes.end(), [&] { return char(random()); });
            std::memcpy(at(payload), bytes.data(), size);
        };
        for (int step = 0; step < 1500; step++) {
            CAPTURE(step);
            // Nine times in ten the size is 1 to 60, otherwise 1 to 6000, so that small blocks mix
            // with a few that force growth.
            const uint32_t size = random() % (random() % 10 ? 60 : 6000) + 1;
            const auto any = model.empty() ? model.end() : std::next(model.begin(), random() % model.size());
            // Half of the steps add, a quarter resize and a quarter free; with no records yet, the
            // step adds.
            switch (any == model.end() ? 0 : random() % 4) {
            case 0:
            case 1:
                if (const uint32_t payload = heap.add(size)) {
                    // A payload that the model still knows would mean that a block in use was
                    // given out twice.
                    REQUIRE(!model.contains(payload));
                    fill(payload, 0, size);
                }
                break;
            case 2:
                // When the resize fails the model keeps its entry, so the old record must still be
                // there unchanged.
                if (const uint32_t moved = heap.resize(any->first, size)) {
                    std::string bytes = std::move(any->second);
                    model.erase(any);
                    // Going from 10 bytes to 16 keeps 10, and fill then expects bytes 10 to 15 to
                    // be zero. Going from 16 to 10 keeps 10, and fill only shortens the model's
                    // copy.
                    const auto kept = std::min<uint32_t>(size, uint32_t(bytes.size()));
                    REQUIRE(std::memcmp(at(moved), bytes.data(), kept) == 0);
                    model[moved] = bytes;
                    fill(moved, kept, size);
                }
                break;
            default:
                REQUIRE(ObjArenaFree(heap.arena, any->first));
                // Freeing the same block again has to be refused.
                REQUIRE(!ObjArenaFree(heap.arena, any->first));
                model.erase(any);
            }
            if (step % 10 == 0)
                REQUIRE(heap.isSound());
        }
        for (const auto& [payload, bytes] : model)
            REQUIRE(std::string(at(payload), bytes.size()) == bytes);
        const auto used = ObjArenaUsed(heap.arena);
        REQUIRE(used);
        uint32_t wasted = heap.arena.end() - arenaStart - *used;
        // What isn't counted as used must be counted as free, so no byte gets lost between blocks.
        CHECK(wasted == freeBytesOfArena(heap.arena).all);
    }
}

TEST_CASE("where a record is put follows the rules that stored offsets depend on")
{
    Heap heap(14);
    const uint32_t a = heap.add(1), b = heap.add(4), c = heap.add(5), d = heap.add(20), e = heap.add(30),
                   last = heap.add(8);
    CHECK(a == 18);
    CHECK(b == a + 6);  // at least 4 bytes, always even
    // Two bytes lie between neighbours: 4 + 2 is 6, then 5 is rounded up to 6 and gives 8, and 20
    // gives 22.
    CHECK(c == b + 6);
    CHECK(d == c + 8);
    CHECK(e == d + 22);

    // What follows is taken in, what lies before is not.
    ObjArenaFree(heap.arena, d);
    ObjArenaFree(heap.arena, e);
    // d and e together would have 20 + 2 + 30 = 52 bytes. As e didn't join the free block before
    // it, the new block has to go behind the last one.
    CHECK(heap.add(52) > last);
    CHECK(heap.add(30) == e);  // freed last, tried first
    ObjArenaFree(heap.arena, e);
    CHECK(heap.add(14) == e);
    // The 14 bytes and the 2 before the next block take 16 of e's room, so the rest starts at e +
    // 16 and has 14 bytes, enough for 12.
    CHECK(heap.add(12) == e + 16);  // the rest of it, before the other one
    ObjArenaFree(heap.arena, c);
    // c has 6 bytes and the freed d behind it 20; with the 2 between them that makes 28.
    CHECK(heap.add(28) == c);  // took in the free block behind it
}

TEST_CASE("a damaged heap is refused, or nothing leaves it")
{
    const auto fill = [](Heap& heap) {
        uint32_t payloads[12];
        for (uint32_t i = 0; i < 12; i++)
            payloads[i] = heap.add(4 + i);
        // Blocks 5 and 6 are neighbours, and 5 is freed first, so they stay two free blocks side
        // by side.
        for (const int i : {2, 5, 6, 9})
            ObjArenaFree(heap.arena, payloads[i]);
    };
    int refused = 0;
    for (uint32_t at = arenaStart;; at++) {
        Heap heap(60);
        fill(heap);
        // The end is known only once a heap is filled, so the loop stops here and not in its head.
        if (at == heap.arena.end())
            break;
        for (int bit = 0; bit < 8; bit++) {
            CAPTURE(at);
            CAPTURE(bit);
            Heap damaged(60);
            fill(damaged);
            // Taken before the damage, so that openArena is told the true size.
            const uint32_t stored = damaged.arena.end() - arenaStart;
            damaged.arena.memory[at] ^= std::byte(1 << bit);
            if (!openArena(damaged.arena, stored)) {
                refused++;
                continue;
            }
            // Memory behind the end is poisoned.
            std::mt19937 random(at);
            for (int step = 0; step < 200; step++) {
                // Rounds a random offset down to an even one, finds the last block that starts
                // there or before, and steps over 2 bytes to its payload. Free blocks can be hit
                // too, and the calls may refuse.
                const uint32_t place = damaged.arena.starts.lastUpTo(random() % damaged.arena.end() & ~1u) + 2;
                switch (random() % 3) {
                case 0:
                    damaged.add(random() % 40);
                    break;
                case 1:
                    damaged.resize(place, random() % 40);
                    break;
                default:
                    ObjArenaFree(damaged.arena, place);
                }
                REQUIRE(damaged.isSound());
            }
        }
    }
    // Without this the test would also pass if openArena accepted all damage.
    CHECK(refused > 200);
}
