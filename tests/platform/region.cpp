/*
 * Checks the memory that is handed out in slots of 64 KB, where a slot's number is the upper half
 * of its 32-bit address. The cases allocate, resize and free slots and look at the bytes through
 * the addresses they get. Freed numbers carry over from case to case, so the checks compare slots
 * with each other and expect no fixed numbers.
 */
#include "platform/memory.h"

#include <doctest/doctest.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <span>
#include <utility>
#include <vector>

using namespace platform;

TEST_CASE("a slot keeps its place and contents while it grows, and is zeros when used again")
{
    const uint16_t slot = SlotAlloc(10);
    REQUIRE(slot != 0);
    auto* const bytes = static_cast<char*>(SlotAddress(slot));
    CHECK(AddrOf(bytes) == uint32_t(slot) << 16);
    std::memset(bytes, 'x', 10);

    CHECK(SlotResize(slot, slotBytes) == slot);
    CHECK(bytes[9] == 'x');
    CHECK(bytes[10] == 0);
    CHECK(SlotSize(slot) == slotBytes);

    // Byte 100 lies beyond the 50 that are kept, so growing to 200 must show it cleared and not
    // the old 'y'.
    bytes[100] = 'y';
    CHECK(SlotResize(slot, 50) == slot);
    CHECK(SlotResize(slot, 200) == slot);
    CHECK(bytes[100] == 0);

    SlotFree(slot);
    CHECK(SlotSize(slot) == 0);
    CHECK(SlotAlloc(10) != slot);  // freed numbers come last
}

TEST_CASE("a freed slot waits for its turn, and is all zeros then")
{
    std::map<uint16_t, int> lastRounds;
    for (int round = 0; round < 200; round++) {
        const uint16_t slot = SlotAlloc(10);
        const std::span bytes(static_cast<char*>(SlotAddress(slot)), slotBytes);
        REQUIRE(std::ranges::count(bytes, 0) == slotBytes);
        // A number freed in round 3 may come back in round 19 at the earliest.
        if (lastRounds.contains(slot))
            CHECK(round - lastRounds[slot] > 15);
        lastRounds[slot] = round;
        // The last round writes at 199 * 327 = 65073, still inside the slot.
        bytes[size_t(round) * 327] = bytes.back() = 'x';
        SlotFree(slot);
    }
}

TEST_CASE("a run that cannot grow in place moves with its contents")
{
    const uint16_t run = SlotAlloc(3 * slotBytes);
    // Starts right behind the three slots of the first run and so blocks a fourth.
    const uint16_t behind = SlotAlloc(2 * slotBytes);
    REQUIRE(behind == run + 3);
    static_cast<char*>(SlotAddress(run))[3 * slotBytes - 1] = 'z';

    const uint16_t moved = SlotResize(run, 4 * slotBytes);
    CHECK(moved != run);
    CHECK(SlotSize(run) == 0);
    CHECK(static_cast<char*>(SlotAddress(moved))[3 * slotBytes - 1] == 'z');
    SlotFree(moved);
    SlotFree(behind);
}

TEST_CASE("only what is handed out counts as readable")
{
    const uint16_t slot = SlotAlloc(slotBytes + 1);
    const Addr32 start = Addr32(slot) << 16;
    // One byte more than a slot takes two whole slots, readable to their end.
    CHECK(InRegion(start, 2 * slotBytes));
    CHECK(InRegion(start + slotBytes, slotBytes));
    CHECK_FALSE(InRegion(start + 1, 2 * slotBytes));
    CHECK_FALSE(InRegion(start - 1, 1));
    CHECK_FALSE(InRegion(0, 1));

    std::strcpy(static_cast<char*>(PtrOf(start + 5)), "text");
    CHECK(TextAt(start + 5, 100) == "text");
    // The limit counts the closing zero, so four letters need 5.
    CHECK(TextAt(start + 5, 5) == "text");
    CHECK_FALSE(TextAt(start + 5, 4).has_value());
    SlotFree(slot);
    CHECK_FALSE(InRegion(start, 1));
    CHECK_FALSE(TextAt(start + 5, 100).has_value());
}

TEST_CASE("a freed slot that a neighbour has grown into is not given out again")
{
    std::vector<uint16_t> held(200);
    for (uint16_t& slot : held)
        slot = SlotAlloc(10);
    const uint16_t run = SlotAlloc(2 * slotBytes);
    for (int i = 0; i < 5; i++)
        SlotFree(std::exchange(held[size_t(i)], uint16_t{0}));
    // Giving up the second slot and taking it back leaves run + 1 freed once but in use again.
    REQUIRE(SlotResize(run, slotBytes) == run);
    REQUIRE(SlotResize(run, 2 * slotBytes) == run);
    for (uint16_t& slot : held) {
        SlotFree(slot);
        slot = SlotAlloc(10);
        REQUIRE(slot != run + 1);
    }
    std::ranges::for_each(held, SlotFree);
    SlotFree(run);
}
