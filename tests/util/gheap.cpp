/*
 * Drives the heap with random requests and keeps a map from block number to expected contents as
 * the model to compare with. Each allocation, resize and release changes heap and model together,
 * so a block that overlaps another shows up when it is next checked. At the end all blocks are
 * freed and one huge block must fit.
 */
#include "util/gheap.h"

#include "platform/memory.h"

#include <doctest/doctest.h>

#include <cstring>
#include <map>
#include <random>
#include <string>

TEST_CASE("blocks of a small heap keep their contents, and gaps are used again from below")
{
    void* const heap = gheapCreate(0, 0x8000, 66);
    REQUIRE(heap);
    REQUIRE(AddrOf(heap) % 65536 == 0);

    // The fixed seed makes every run take the same steps, so a failure can be repeated.
    std::mt19937 random(7);
    std::map<uint16_t, std::string> blocks;
    const auto check = [&](uint16_t block) {
        const std::string& text = blocks[block];
        REQUIRE(gheapSize(heap, block) == text.size());
        REQUIRE(std::string_view(static_cast<char*>(gheapPointer(heap, block)), text.size()) == text);
    };
    for (int step = 0; step < 20000; step++) {
        // Sizes stay below 200, zero included, except at each 97th step, where they may reach
        // 8999.
        const uint16_t size = uint16_t(random() % (step % 97 ? 200 : 9000));
        const auto chosen = blocks.lower_bound(uint16_t(random()));
        if (chosen == blocks.end() || random() % 3 == 0) {
            const uint16_t block = gheapAlloc(heap, GHEAP_ZEROED, size);
            // A full heap is an expected answer here, and the model stays as it is.
            if (!block)
                continue;
            REQUIRE(block % 2 == 0);
            blocks[block] = std::string(size, '\0');
            check(block);
            blocks[block] = std::string(size, char(step));
            std::memset(gheapPointer(heap, block), char(step), size);
        } else if (random() % 2) {
            check(chosen->first);
            REQUIRE(gheapFree(heap, chosen->first));
            REQUIRE(gheapSize(heap, chosen->first) == 0);
            blocks.erase(chosen);
        } else if (const uint16_t moved = gheapReAlloc(heap, chosen->first, size, GHEAP_ZEROED)) {
            // The old entry goes before the new one is stored, because the block may keep its
            // number and would otherwise be erased again. Growing the string adds NULs, just as
            // GHEAP_ZEROED must.
            std::string text = std::move(chosen->second);
            blocks.erase(chosen);
            text.resize(size);
            blocks[moved] = std::move(text);
            check(moved);
        } else {
            // A resize that failed must leave the block with its old size and contents.
            check(chosen->first);
        }
    }
    for (const auto& [block, text] : blocks) {
        check(block);
        REQUIRE(gheapFree(heap, block));
    }
    // This fits only if the freed pieces were joined again. It leaves at most 36 of 65536 bytes,
    // so 100 more find no room.
    const uint16_t first = gheapAlloc(heap, 0, 65500);
    CHECK(first == 16);
    CHECK(gheapAlloc(heap, 0, 100) == 0);
    CHECK(gheapDelete(heap));
}
