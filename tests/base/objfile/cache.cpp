// Which segments go when there is no room for another.

#include "base/objfile/inner/cache.h"
#include "platform/memory.h"

#include <doctest/doctest.h>

#include <set>
#include <string>
#include <utility>
#include <vector>

namespace {

// With the memory that Blocks asks for by default, slots 0 to 6 fit, and one more segment needs
// the place of another.
constexpr int room = 7;

// Plays the owner of the pool's blocks: the pool asks it what may go, and it answers from sets
// that a test fills and notes the order in which blocks are dropped.
struct Blocks final : BlockOwner {
    explicit Blocks(uint64_t memory = 1'000'000, size_t count = 10) : slots(count) { startPool(this, memory); }
    ~Blocks() override
    {
        // Memory that still counts as read is not freed at once, so this has to be cleared before
        // the slots are given back. Slots that were not loaded go through the same two calls.
        readElsewhere = 0;
        for (BlockSlot& block : slots) {
            ObjPoolLeave(block);
            ObjPoolFreeBlock(block);
        }
        // The pool must not keep an owner that is about to be gone.
        startPool(nullptr, UINT32_MAX);
    }

    Status load(int i)
    {
        const auto memory = ObjPoolAlloc();
        if (memory) {
            slots[i].memory = *memory;
            ObjPoolEnter(slots[i]);
        }
        return memory.status();
    }
    int indexOf(const BlockSlot& block) const { return int(&block - slots.data()); }

    bool mayDrop(const BlockSlot& block) override
    {
        // Counts the questions, so that a test can tell how long the pool searches without
        // measuring time.
        looks++;
        return !locked.contains(indexOf(block));
    }
    bool isPreferred(const BlockSlot& block) override { return preferred.contains(indexOf(block)); }
    void drop(STATUS*, BlockSlot& block) override
    {
        ObjPoolLeave(block);
        ObjPoolFreeBlock(block);
        dropped.push_back(indexOf(block));
    }
    bool isRead(uint16_t memory) override { return memory == readElsewhere; }

    std::vector<BlockSlot> slots;
    std::set<int> locked, preferred;
    std::vector<int> dropped;
    uint16_t readElsewhere = 0;
    int looks = 0;
};

}

TEST_CASE("a new segment takes the place of the one that was not used for longest")
{
    const struct {
        std::string name;
        std::set<int> locked, preferred, dirty;
        std::vector<int> dropped;
    } cases[] = {
        {"all alike", {}, {}, {}, {1, 2}},  // 0 was used again
        {"locked ones stay", {1, 2, 4}, {}, {}, {3, 5}},
        {"preferred ones stay while others can go", {}, {1, 2, 3}, {}, {4, 5}},
        {"clean ones go before changed ones", {}, {}, {1, 2, 3}, {4, 5}},
        {"changed ones go when all are", {}, {}, {0, 1, 2, 3, 4, 5, 6, 7}, {1, 2}},
        {"preferred ones go when nothing else can", {0, 1, 2, 3}, {4, 5, 6, 7}, {}, {4, 5}},
    };
    for (const auto& c : cases) {
        CAPTURE(c.name);
        Blocks blocks;
        blocks.locked = c.locked;
        blocks.preferred = c.preferred;
        // Flags are set before anything is loaded, and for slot 7 too, which comes in later.
        for (const int i : c.dirty)
            blocks.slots[i].flags = BLOCK_DIRTY;
        for (int i = 0; i < room; i++)
            REQUIRE(blocks.load(i) == Status::Ok);
        // Makes slot 0 the latest one. With nothing locked, 1 and 2 are then the oldest, and
        // loading 7 and 8 drops them in this order.
        ObjPoolTouch(blocks.slots[0]);
        CHECK(blocks.load(room) == Status::Ok);
        CHECK(blocks.load(room + 1) == Status::Ok);
        CHECK(blocks.dropped == c.dropped);
    }
}

TEST_CASE("room for a new segment is found as fast when all others have been changed, or are locked")
{
    constexpr int count = 767;
    for (const bool areLocked : {false, true}) {
        Blocks blocks(64 << 20, count + 100);
        for (int i = 0; i < count + 100; i++) {
            REQUIRE(blocks.load(i) == Status::Ok);
            blocks.slots[size_t(i)].flags = BLOCK_DIRTY;
            // Locks the 757 oldest, so that the search for room meets them first.
            if (areLocked && i < count - 10)
                blocks.locked.insert(i);
        }
        CHECK(blocks.dropped.size() == 100);
        // Allows fewer than 100 looks for each of the 100 drops on average. Passing 757 locked
        // blocks each time would take 75,700.
        CHECK(blocks.looks < 100 * 100);
    }
}

TEST_CASE("when every segment is locked there is no room, and nothing is lost")
{
    Blocks blocks;
    for (int i = 0; i < room; i++) {
        REQUIRE(blocks.load(i) == Status::Ok);
        blocks.locked.insert(i);
    }
    CHECK(blocks.load(room) == Status::NoMemory);
    CHECK(blocks.dropped.empty());
    // Now 5 is the one block that can go, so it has to be found among six locked ones.
    blocks.locked.erase(5);
    CHECK(blocks.load(room) == Status::Ok);
    CHECK(blocks.dropped == std::vector{5});
}

TEST_CASE("memory that is still read is freed later")
{
    Blocks blocks;
    REQUIRE(blocks.load(0) == Status::Ok);
    blocks.readElsewhere = blocks.slots[0].memory;
    auto* const place = static_cast<char*>(SlotAddress(blocks.slots[0].memory));
    *place = 'x';
    ObjPoolLeave(blocks.slots[0]);
    ObjPoolFreeBlock(blocks.slots[0]);
    CHECK(*place == 'x');
    // Somebody needs the room, and nobody reads it any more.
    const uint16_t memory = std::exchange(blocks.readElsewhere, uint16_t(0));
    // Seven loads fill the pool, which works without a drop only if the memory whose freeing was
    // put off is taken back.
    for (int i = 1; i <= room; i++)
        CHECK(blocks.load(i) == Status::Ok);
    CHECK(SlotSize(memory) == 0);
    CHECK(blocks.dropped.empty());
}
