// Which blocks go when there is no room for another.

#include "base/objfile/inner/cache.h"

#include <doctest/doctest.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <set>
#include <vector>

using namespace objfile;

namespace {

// Blocks of 1000 bytes in a pool of 15.
struct Blocks final : BlockOwner {
    Blocks() { ObjPoolInit(this, 200'000); }
    ~Blocks() override
    {
        for (BlockSlot& block : slots) {
            ObjPoolLeave(block);
            ObjPoolFreeBlock(block);
        }
    }

    STATUS load(int i, BlockKind kind = BlockKind::Segment)
    {
        STATUS status;
        slots[i].bookPos = 1;
        slots[i].memory = ObjPoolAlloc(&status, 1000, Pool::Aligned, kind);
        if (slots[i].memory)
            ObjPoolEnter(nullptr, slots[i], kind);
        return status;
    }
    int indexOf(const BlockSlot& block) const { return int(&block - slots.data()); }

    bool mayDrop(ObjFileRecord*, const BlockSlot& block, BlockKind) override { return !locked.contains(indexOf(block)); }
    bool isPreferred(const BlockSlot& block, BlockKind) override { return preferred.contains(indexOf(block)); }
    void drop(STATUS* status, ObjFileRecord*, BlockSlot& block, BlockKind, DropChanged changed) override
    {
        if (block.flags & BLOCK_DIRTY) {
            CHECK(changed == DropChanged::Yes);
            // The place for it is looked up in a list that may not be in memory.
            if (!slots[39].memory)
                CHECK(load(39, BlockKind::FreeList) == 0);
            written.push_back(indexOf(block));
        }
        (void)status;
        ObjPoolLeave(block);
        ObjPoolFreeBlock(block);
        dropped.push_back(indexOf(block));
    }
    bool isRead(uint16_t memory) override { return memory == readElsewhere; }

    std::array<BlockSlot, 40> slots;
    std::set<int> locked, preferred;
    std::vector<int> dropped, written;
    uint16_t readElsewhere = 0;
};

}

TEST_CASE("the sixteenth segment takes the place of the one that was not used for longest")
{
    const struct { const char* name; std::set<int> locked, preferred, dirty; std::vector<int> dropped; } cases[] = {
        {"all alike", {}, {}, {}, {1, 2}},                          // 0 is touched
        {"locked ones stay", {1, 2, 4}, {}, {}, {3, 5}},
        {"preferred ones stay while others can go", {}, {1, 2, 3}, {}, {4, 5}},
        {"clean ones go before changed ones", {}, {}, {1, 2, 3}, {4, 5}},
        {"changed ones go when all are", {}, {}, {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14}, {1, 2}},
        {"preferred ones go when nothing else can", {0, 1, 2, 3, 4, 5, 6, 7, 8, 9}, {10, 11, 12, 13, 14}, {}, {10, 15}},
    };
    for (const auto& c : cases) {
        CAPTURE(std::string(c.name));
        Blocks blocks;
        blocks.locked = c.locked;
        blocks.preferred = c.preferred;
        for (int i = 0; i < 15; i++)
            REQUIRE(blocks.load(i) == 0);
        for (const int i : c.dirty)
            blocks.slots[i].flags |= BLOCK_DIRTY;
        ObjPoolTouch(blocks.slots[0]);
        CHECK(blocks.load(15) == 0);
        CHECK(blocks.load(16) == 0);
        blocks.dropped.resize(std::min<size_t>(blocks.dropped.size(), 2));
        CHECK(blocks.dropped == c.dropped);
        for (const int i : blocks.written)
            CHECK(c.dirty.contains(i));
    }
}

TEST_CASE("when every block is locked there is no room, and nothing is lost")
{
    Blocks blocks;
    for (int i = 0; i < 15; i++) {
        REQUIRE(blocks.load(i) == 0);
        blocks.locked.insert(i);
    }
    CHECK(blocks.load(15) == 13);
    CHECK(blocks.dropped.empty());
    blocks.locked.erase(7);
    CHECK(blocks.load(15) == 0);
    CHECK(blocks.dropped == std::vector{7});
}

TEST_CASE("a block that grows keeps its contents and doesn't go to make room for itself")
{
    Blocks blocks;
    REQUIRE(blocks.load(0) == 0);
    REQUIRE(blocks.load(1) == 0);
    std::memset(ObjPoolAddress(blocks.slots[0]), 'x', 1000);
    std::byte* const place = ObjPoolAddress(blocks.slots[0]);
    STATUS status;
    CHECK(ObjPoolRealloc(&status, blocks.slots[0], 65000));
    CHECK(ObjPoolAddress(blocks.slots[0]) == place);
    CHECK(place[999] == std::byte('x'));
    REQUIRE(blocks.load(2) == 0);
    blocks.locked = {0};
    CHECK(!ObjPoolRealloc(&status, blocks.slots[1], 65000));
    CHECK(status == 13);
    CHECK(ObjPoolAddress(blocks.slots[1]));
}

TEST_CASE("memory that is still read is freed later")
{
    Blocks blocks;
    REQUIRE(blocks.load(0) == 0);
    blocks.readElsewhere = blocks.slots[0].memory;
    std::byte* const place = ObjPoolAddress(blocks.slots[0]);
    *place = std::byte('x');
    ObjPoolLeave(blocks.slots[0]);
    ObjPoolFreeBlock(blocks.slots[0]);
    CHECK(*place == std::byte('x'));
    blocks.readElsewhere = 0;
}
