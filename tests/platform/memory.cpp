/*
 * Drives the heap, global-block and address-probe calls and compares memory with what it ought to
 * hold. The two long tests draw their calls from a generator with a fixed seed, so a failure
 * repeats, and keep a Model record per live block. After a successful change the record is updated
 * and the block refilled; a refused change must leave the old contents in place. Shorter tests
 * cover wrong addresses, the ends of blocks, chosen failures, two threads at once and the
 * process's memory figure.
 */
#include "platform/memory.h"
#include "platform/process.h"
#include "platform/test.h"

#include <doctest/doctest.h>

#include <cstring>
#include <random>
#include <thread>
#include <vector>

using namespace platform;

namespace {

// A block as the caller believes it to be: every byte is known.
struct Model {
    uint32_t handle = 0;  // 0: a heap block
    // For a global block this is the place seen at the last lock, and it binds the block only
    // while locks is above 0.
    std::byte* address = nullptr;
    size_t size = 0;
    uint8_t fill = 0;
    int locks = 0;
};

void fill(Model& m, uint8_t value)
{
    m.fill = value;
    std::memset(m.address, value, m.size);
}

// Checks from up to but not including to. An empty range passes, which callers rely on for blocks
// of size 0.
bool holds(const std::byte* bytes, size_t from, size_t to, int value)
{
    for (size_t i = from; i < to; i++)
        if (bytes[i] != std::byte(value))
            return false;
    return true;
}

// 17 draws in 20 stay below 500 bytes; one in 20 may reach 299,999, one 39,999, and one is 0.
size_t randomSize(std::mt19937& random)
{
    switch (random() % 20) {
    case 0:
        return random() % 300'000;
    case 1:
        return random() % 40'000;
    case 2:
        return 0;
    default:
        return random() % 500;
    }
}

}

TEST_CASE("heap blocks keep their contents, sizes and places through ten thousand random calls")
{
    for (const size_t maximum : {size_t{0}, size_t{65535}, size_t{1} << 20}) {
        CAPTURE(maximum);
        std::mt19937 random(7);
        const HANDLE heap = HeapCreate(0, 512, maximum);
        // This block stays for the whole run and marks the low end of the heap. With the limit
        // 65535, later blocks must lie above it and less than 65536 bytes away.
        auto* const base = static_cast<std::byte*>(HeapAlloc(heap, HEAP_ZERO_MEMORY, 4));
        std::vector<Model> blocks;
        size_t refused = 0;
        for (int i = 0; i < 10'000; i++) {
            const uint32_t zero = random() % 2 ? HEAP_ZERO_MEMORY : 0;
            const size_t size = randomSize(random);
            // Below 40 blocks an allocation is forced. From then on about a third of the rounds
            // allocate, a third resize and a third free.
            if (blocks.size() < 40 || random() % 3 == 0) {
                Model m{.address = static_cast<std::byte*>(HeapAlloc(heap, zero, size)), .size = size};
                if (!m.address) {
                    REQUIRE(maximum != 0);
                    refused++;
                    continue;
                }
                REQUIRE(AddrOf(m.address) % 16 == 0);
                REQUIRE((maximum != 65535 || (m.address > base && m.address < base + 65536)));
                REQUIRE((!zero || holds(m.address, 0, size, 0)));
                fill(m, uint8_t(random()));
                blocks.push_back(m);
                continue;
            }
            const size_t index = random() % blocks.size();
            Model& m = blocks[index];
            REQUIRE(HeapSize(heap, 0, m.address) == m.size);
            REQUIRE(holds(m.address, 0, m.size, m.fill));
            if (random() % 2) {
                const uint32_t inPlace = random() % 4 ? 0 : HEAP_REALLOC_IN_PLACE_ONLY;
                auto* const moved = static_cast<std::byte*>(HeapReAlloc(heap, zero | inPlace, m.address, size));
                if (!moved) {
                    // A heap without a limit has one excuse to refuse a resize: the demand to stay
                    // in place. The record is kept, since the old block must still be whole.
                    REQUIRE((maximum != 0 || inPlace));
                    REQUIRE(holds(m.address, 0, m.size, m.fill));
                    continue;
                }
                REQUIRE((!inPlace || moved == m.address));
                // From 100 to 300 bytes, bytes 0 to 99 keep the fill and, if zeroing was asked
                // for, bytes 100 to 299 read 0. From 300 to 100, the first 100 are compared and
                // the zero check is skipped.
                REQUIRE(holds(moved, 0, std::min(size, m.size), m.fill));
                REQUIRE((!zero || size < m.size || holds(moved, m.size, size, 0)));
                m.address = moved;
                m.size = size;
                fill(m, uint8_t(random()));
            } else {
                REQUIRE(HeapFree(heap, 0, m.address));
                // Tried at once, before a new block could get the same address and make the second
                // free a valid one.
                REQUIRE_FALSE(HeapFree(heap, 0, m.address));
                m = blocks.back();
                blocks.pop_back();
            }
        }
        CHECK((refused > 0) == (maximum != 0));
        for (const Model& m : blocks)
            REQUIRE(HeapFree(heap, 0, m.address));
        // Nothing is lost to fragments: one block takes all that was given back.
        CHECK((maximum != 65535 || HeapAlloc(heap, 0, 64'000)));
        CHECK(HeapDestroy(heap));
        CHECK_FALSE(HeapAlloc(heap, 0, 1));
        CHECK_FALSE(HeapValidate(heap, 0, nullptr));
    }
}

TEST_CASE("global blocks keep their handle, and their address while they are locked")
{
    std::mt19937 random(11);
    std::vector<Model> blocks;
    std::vector<uint32_t> stale;
    for (int i = 0; i < 10'000; i++) {
        const uint32_t zero = random() % 2 ? GMEM_ZEROINIT : 0;
        const size_t size = randomSize(random);
        if (blocks.size() < 40 || random() % 4 == 0) {
            Model m{.handle = GlobalAlloc(GMEM_MOVEABLE | zero, size), .size = size};
            REQUIRE(m.handle != 0);
            m.address = static_cast<std::byte*>(GlobalLock(m.handle));
            REQUIRE((!zero || holds(m.address, 0, size, 0)));
            fill(m, uint8_t(random()));
            GlobalUnlock(m.handle);
            blocks.push_back(m);
            continue;
        }
        Model& m = blocks[random() % blocks.size()];
        REQUIRE(GlobalSize(m.handle) == m.size);
        REQUIRE(GlobalFlags(m.handle) == uint32_t(m.locks));
        auto* const address = static_cast<std::byte*>(GlobalLock(m.handle));
        REQUIRE((m.locks == 0 || address == m.address));
        REQUIRE(holds(address, 0, m.size, m.fill));
        REQUIRE(GlobalHandle(address) == m.handle);
        REQUIRE(GlobalHandle(address + 1) == 0);
        m.address = address;
        m.locks++;
        // A quarter of the rounds keep the new lock, a quarter free the block and half resize it;
        // half of those drop the locks first, so resizing meets locked and unlocked blocks.
        switch (random() % 4) {
        case 0:
            break;  // stays locked
        case 1:
            // GlobalUnlock tells whether the block is still locked: from two locks, the first call
            // returns true and the second false.
            while (m.locks)
                REQUIRE(GlobalUnlock(m.handle) == (--m.locks != 0));
            REQUIRE(GlobalFree(m.handle) == 0);
            stale.push_back(m.handle);
            m = blocks.back();
            blocks.pop_back();
            break;
        default:
            if (random() % 2)
                while (m.locks)
                    REQUIRE(GlobalUnlock(m.handle) == (--m.locks != 0));
            // Refusal is accepted just for a locked block, which may not move, and its old
            // contents must stand.
            if (GlobalReAlloc(m.handle, size, GMEM_MOVEABLE | zero) == 0) {
                REQUIRE(m.locks != 0);
                REQUIRE(holds(m.address, 0, m.size, m.fill));
                break;
            }
            // The handle outlives the resize but the address may change. This pair of calls reads
            // the address and leaves the lock count as it was.
            auto* const now = static_cast<std::byte*>(GlobalLock(m.handle));
            GlobalUnlock(m.handle);
            REQUIRE((m.locks == 0 || now == m.address));
            REQUIRE(holds(now, 0, std::min(size, m.size), m.fill));
            REQUIRE((!zero || size < m.size || holds(now, m.size, size, 0)));
            m.address = now;
            m.size = size;
            fill(m, uint8_t(random()));
        }
    }
    // Freed handles must stay unknown after thousands of later allocations: were one given to a
    // block still alive, GlobalLock would return its address. GlobalFree reports failure by
    // returning the handle, success by 0.
    for (const uint32_t handle : stale) {
        REQUIRE(GlobalLock(handle) == nullptr);
        REQUIRE(GlobalReAlloc(handle, 10, 0) == 0);
        REQUIRE(GlobalSize(handle) == 0);
        REQUIRE(GlobalFlags(handle) == GMEM_INVALID_HANDLE);
        REQUIRE(GlobalFree(handle) == handle);
    }
    for (const Model& m : blocks)
        REQUIRE(GlobalFree(m.handle) == 0);
}

TEST_CASE("an address that is no block of the heap is refused")
{
    const HANDLE heap = HeapCreate(0, 0, 0);
    const HANDLE other = HeapCreate(0, 0, 0);
    auto* const block = static_cast<char*>(HeapAlloc(heap, 0, 100));
    char local[16];
    // An address inside the block, one on the stack, and the block's own with its low 16 bits
    // cleared, as 0x00451230 becomes 0x00450000.
    for (void* const wrong :
         {static_cast<void*>(block + 16), static_cast<void*>(local), PtrOf(AddrOf(block) & 0xFFFF0000)}) {
        CHECK_FALSE(HeapFree(heap, 0, wrong));
        CHECK_FALSE(HeapValidate(heap, 0, wrong));
        CHECK(HeapReAlloc(heap, 0, wrong, 10) == nullptr);
        CHECK(HeapSize(heap, 0, wrong) == size_t(-1));
    }
    CHECK_FALSE(HeapFree(other, 0, block));
    CHECK(HeapValidate(heap, 0, nullptr));
    CHECK(HeapFree(heap, 0, block));
    HeapDestroy(heap);
    HeapDestroy(other);
}

TEST_CASE("a probe ends where the heap block does")
{
    const HANDLE heap = HeapCreate(0, 0, 0);
    for (const size_t size : {size_t{24}, size_t{100'000}}) {
        auto* const block = static_cast<char*>(HeapAlloc(heap, 0, size));
        // With no zero byte in the block, TextAt has to stop at the block's end and report no
        // text.
        std::memset(block, 'x', size);
        const Addr32 address = AddrOf(block);
        CHECK(InRegion(address, size));
        CHECK(InRegion(address + 20, size - 20));
        CHECK_FALSE(InRegion(address + 20, size));
        CHECK_FALSE(TextAt(address, 1'000'000).has_value());
        block[size - 1] = 0;
        // The terminator is now the last byte. In 24 bytes, text from offset 10 covers offsets 10
        // to 22, which is 13 characters, or 24 - 11.
        CHECK(TextAt(address + 10, 1'000'000)->size() == size - 11);
        HeapFree(heap, 0, block);
        CHECK_FALSE(InRegion(address, 1));
        CHECK_FALSE(TextAt(address, 10).has_value());
    }
    HeapDestroy(heap);
}

TEST_CASE("the allocation that a test chose fails, and nothing is changed by it")
{
    const HGLOBAL block = GlobalAlloc(GMEM_MOVEABLE, 10);
    // Counting starts here: first is allocation 1 and succeeds, the GlobalReAlloc after it is
    // number 2 and fails. The same call then works, so the failure happens once.
    TestFailAllocation(2);
    const HGLOBAL first = GlobalAlloc(GMEM_MOVEABLE, 10);
    CHECK(first != 0);
    CHECK(GlobalReAlloc(block, 20, GMEM_MOVEABLE) == 0);
    CHECK(GlobalSize(block) == 10);
    CHECK(GlobalReAlloc(block, 20, GMEM_MOVEABLE) == block);
    TestFailAllocation(1);
    CHECK(SlotAlloc(1) == 0);
    GlobalFree(first);
    GlobalFree(block);
}

TEST_CASE("a second thread may come to a heap at any moment")
{
    const auto work = [](HANDLE heap, uint8_t value) {
        uint8_t* blocks[10] = {};
        bool good = true;
        for (int i = 0; i < 500; i++) {
            // Steps of 7 modulo 10 visit the slots as 0, 7, 4, 1, 8, 5, 2, 9, 6, 3 and over again.
            // From the eleventh step on, the block made ten steps before is checked and freed;
            // until then the slot is null.
            uint8_t*& block = blocks[i * 7 % 10];
            good = good && (!block || *block == value);
            HeapFree(heap, 0, block);
            block = static_cast<uint8_t*>(HeapAlloc(heap, 0, 1 + size_t(i % 5) * 16));
            *block = value;
        }
        return good;
    };
    for (int round = 0; round < 200; round++) {
        const HANDLE heap = HeapCreate(0, 0, 0);
        HeapFree(heap, 0, HeapAlloc(heap, 0, 1));  // the heap belongs to this thread now
        bool otherGood = false;
        std::thread other([&] { otherGood = work(heap, 1); });
        REQUIRE(work(heap, 2));
        other.join();
        REQUIRE(otherGood);
        HeapDestroy(heap);
    }
}

TEST_CASE("threads share global blocks")
{
    const auto work = [](unsigned seed) {
        std::mt19937 random(seed);
        std::vector<std::pair<HGLOBAL, uint8_t>> mine;
        for (int i = 0; i < 20'000; i++) {
            if (mine.size() < 50) {
                // At least one byte, since the mark goes into the first one. The lock taken for it
                // is not given back; GlobalFree below has to accept a locked block.
                const HGLOBAL block = GlobalAlloc(GMEM_MOVEABLE, 1 + random() % 300);
                *static_cast<uint8_t*>(GlobalLock(block)) = uint8_t(i);
                mine.emplace_back(block, uint8_t(i));
            } else {
                auto& one = mine[random() % mine.size()];
                REQUIRE(*static_cast<uint8_t*>(GlobalLock(one.first)) == one.second);
                REQUIRE(GlobalFree(one.first) == 0);
                one = mine.back();
                mine.pop_back();
            }
        }
        for (const auto& one : mine)
            GlobalFree(one.first);
    };
    std::thread other(work, 1);
    work(2);
    other.join();
}

TEST_CASE("what the process takes of the machine's memory is known soon")
{
    constexpr size_t bytes = 64 << 20;
    const uint64_t before = MemoryOfProcess();
    // Writing to the whole vector makes the system back its pages with real memory, which a mere
    // reservation need not do.
    const std::vector<char> taken(bytes, 'x');
    Sleep(100);
    CHECK(MemoryOfProcess() - before > bytes / 2);
}
