// The address region and its slots.
//
// Between calls:
// - The first slot is never used and cannot be touched: addresses below 64 KB
//   are error numbers and offsets, and 0 is null.
// - All other memory of the region may be read and written, also the rest of a
//   block's last slot, so that a damaged 16-bit offset hits nothing foreign.
// - Slots that nobody holds read as zeros. They take no memory, but for a few spare ones: on
//   a virtual machine a new page from the system costs a hundred times what it takes to clear
//   an old one, and small books are opened and closed all the time.
// - A freed slot waits before it is given out again, so a stale address isn't soon a good one.

#include "common/poison.h"
#include "platform/inner/memory.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <span>
#include <sys/mman.h>

namespace platform {
namespace {

constexpr size_t regionBytes = size_t{1} << 32;
constexpr size_t guardBytes = size_t{16} << 20;
constexpr uint32_t slotCount = regionBytes / slotBytes;
constexpr size_t sparesAtMost = 32, pageBytes = 4096;

[[noreturn]] void endWithoutRoom()
{
    std::fputs("There is no room for 4 GB of addresses.\n", stderr);
    std::abort();
}

std::byte* mapRegion()
{
    // Twice the room, so that a 4 GiB boundary lies in it; the rest is given back.
    void* room =
        mmap(nullptr, 2 * regionBytes + guardBytes, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (room == MAP_FAILED)
        endWithoutRoom();
    auto* const start = static_cast<std::byte*>(room);
    const size_t before = -reinterpret_cast<uintptr_t>(start) % regionBytes;
    auto* const base = start + before;
    if (before)
        munmap(start, before);
    // What stays behind the end is never readable: an index that is too large ends there.
    munmap(base + regionBytes + guardBytes, regionBytes - before);
    // Only now they count where the data of a process are limited.
    if (mprotect(base + slotBytes, regionBytes - slotBytes, PROT_READ | PROT_WRITE) != 0)
        endWithoutRoom();
    return base;
}

// Changed under the lock, read without it: the machine checks addresses all the
// time, and the answer counts only for blocks that somebody holds.
struct Slot {
    std::atomic<uint32_t> bytes = 0;  // asked for; 0 unless a run begins here
    std::atomic<uint32_t> first = 0;  // slot where the run begins that this one belongs to; 0: free
    bool hasPages = false;            // reading it causes no fault
};

struct Slots {
    std::mutex lock;
    std::array<Slot, slotCount> slots;
    uint32_t last = 0;                            // of the run given out last: the search begins behind it
    std::array<uint16_t, sparesAtMost> spares{};  // free, with their pages; the oldest first
    size_t spareCount = 0;
};

Slots& all()
{
    static Slots slots;
    return slots;
}

uint32_t slotsFor(size_t bytes) { return uint32_t((bytes + slotBytes - 1) / slotBytes); }

bool isRun(const Slots& s, uint32_t slot) { return slot != 0 && s.slots[slot].bytes != 0; }

bool isFree(const Slots& s, uint32_t from, uint32_t count)
{
    if (from + count > slotCount)
        return false;
    for (uint32_t i = from; i < from + count; i++)
        if (s.slots[i].first)
            return false;
    return true;
}

uint32_t findFree(const Slots& s, uint32_t count)
{
    const auto search = [&](uint32_t from, uint32_t to) -> uint32_t {
        uint32_t length = 0;
        for (uint32_t i = from; i < to; i++) {
            length = s.slots[i].first ? 0 : length + 1;
            if (length == count)
                return i + 1 - count;
        }
        return 0;
    };
    if (const uint32_t found = search(s.last + 1, slotCount))
        return found;
    return search(1, std::min(slotCount, s.last + count));
}

void take(Slots& s, uint32_t first, uint32_t from, uint32_t count)
{
    for (uint32_t i = from; i < from + count; i++)
        s.slots[i].first = first;
    const auto isTaken = [&](uint16_t spare) { return s.slots[spare].first != 0; };
    s.spareCount -= std::ranges::remove_if(std::span(s.spares).first(s.spareCount), isTaken).size();
    unpoison(regionBase + size_t{from} * slotBytes, size_t{count} * slotBytes);
}

// Pages that were never written stay so, and take no memory.
void clearUsedPages(std::byte* slot)
{
    static constexpr std::byte zeros[pageBytes] = {};
    unpoison(slot, slotBytes);
    for (std::byte* page = slot; page < slot + slotBytes; page += pageBytes)
        if (std::memcmp(page, zeros, pageBytes) != 0)
            std::memset(page, 0, pageBytes);
}

void giveBack(Slots& s, uint32_t from, uint32_t count)
{
    if (count == 0)
        return;
    std::byte* const start = regionBase + size_t{from} * slotBytes;
    const bool isSpare = count == 1 && s.spareCount < sparesAtMost;
    if (isSpare) {
        // One call instead of a fault for each page that is looked at.
        if (!s.slots[from].hasPages)
            madvise(start, slotBytes, MADV_POPULATE_READ);
        clearUsedPages(start);
        s.spares[s.spareCount++] = uint16_t(from);
    } else {
        madvise(start, size_t{count} * slotBytes, MADV_DONTNEED);
    }
    poison(start, size_t{count} * slotBytes);
    for (uint32_t i = from; i < from + count; i++) {
        s.slots[i].first = s.slots[i].bytes = 0;
        s.slots[i].hasPages = isSpare;
    }
}

uint16_t allocate(Slots& s, size_t bytes)
{
    if (bytes == 0 || bytes > regionBytes - slotBytes)
        return 0;
    const uint32_t count = slotsFor(bytes);
    const bool takesSpare = count == 1 && s.spareCount > sparesAtMost / 2;
    const uint32_t first = takesSpare ? s.spares[0] : findFree(s, count);
    if (first == 0)
        return 0;
    take(s, first, first, count);
    s.slots[first].bytes = uint32_t(bytes);
    if (!takesSpare)
        s.last = first + count - 1;
    return uint16_t(first);
}

// Readable bytes from here on: to the end of a heap's block, or of a run's last
// slot.
size_t roomAt(Addr32 address)
{
    if (const auto room = roomInHeap(address))
        return *room;
    const Slots& s = all();
    const uint32_t first = s.slots[address >> 16].first.load(std::memory_order_relaxed);
    if (first == 0)
        return 0;
    const uint32_t bytes = s.slots[first].bytes.load(std::memory_order_relaxed);
    const size_t end =
        size_t{first} * slotBytes + (isLargeBlock(uint16_t(first)) ? bytes : size_t{slotsFor(bytes)} * slotBytes);
    return address < end ? end - address : 0;
}

}

std::byte* const regionBase = mapRegion();

uint16_t SlotAlloc(size_t bytes) { return allocationFails() ? 0 : takeSlots(bytes); }

uint16_t SlotResize(uint16_t slot, size_t bytes)
{
    return bytes > SlotSize(slot) && allocationFails() ? 0 : resizeSlots(slot, bytes);
}

uint16_t takeSlots(size_t bytes)
{
    Slots& s = all();
    std::lock_guard hold(s.lock);
    return allocate(s, bytes);
}

uint16_t resizeSlots(uint16_t slot, size_t bytes)
{
    Slots& s = all();
    std::lock_guard hold(s.lock);
    if (!isRun(s, slot) || bytes == 0 || bytes > regionBytes - slotBytes)
        return 0;
    Slot& run = s.slots[slot];
    const uint32_t before = slotsFor(run.bytes);
    const uint32_t after = slotsFor(bytes);
    if (after > before && !isFree(s, slot + before, after - before)) {
        const uint32_t size = run.bytes;
        const uint16_t moved = allocate(s, bytes);
        if (moved == 0)
            return 0;
        std::memcpy(regionBase + size_t{moved} * slotBytes, regionBase + size_t{slot} * slotBytes, size);
        giveBack(s, slot, before);
        return moved;
    }
    if (after > before)
        take(s, slot, slot + before, after - before);
    else
        giveBack(s, slot + after, before - after);
    // What lay behind the new end must not come back when the block grows again.
    const size_t room = size_t{after} * slotBytes;
    if (bytes < run.bytes)
        std::memset(regionBase + size_t{slot} * slotBytes + bytes, 0, room - bytes);
    run.bytes = uint32_t(bytes);
    return slot;
}

void SlotFree(uint16_t slot)
{
    Slots& s = all();
    std::lock_guard hold(s.lock);
    if (isRun(s, slot))
        giveBack(s, slot, slotsFor(s.slots[slot].bytes));
}

size_t SlotSize(uint16_t slot)
{
    Slots& s = all();
    std::lock_guard hold(s.lock);
    return isRun(s, slot) ? s.slots[slot].bytes.load() : 0;
}

size_t freeSlotBytes()
{
    Slots& s = all();
    std::lock_guard hold(s.lock);
    size_t count = 0;
    for (uint32_t i = 1; i < slotCount; i++)
        count += s.slots[i].first == 0;
    return count * slotBytes;
}

void* SlotAddress(uint16_t slot) { return PtrOf(Addr32(slot) << 16); }

bool InRegion(Addr32 address, size_t bytes)
{
    const size_t room = roomAt(address);
    return room != 0 && bytes <= room;
}

bool InHeapBlock(Addr32 address, size_t bytes)
{
    const uint32_t first = all().slots[address >> 16].first.load(std::memory_order_relaxed);
    return InRegion(address, bytes) && (isLargeBlock(uint16_t(first)) || roomInHeap(address));
}

std::optional<std::string_view> TextAt(Addr32 address, size_t limit)
{
    const size_t room = std::min(limit, roomAt(address));
    if (room == 0)
        return std::nullopt;
    const auto* const text = reinterpret_cast<const char*>(regionBase + address);
    const void* const end = std::memchr(text, 0, room);
    return end ? std::optional(std::string_view(text, static_cast<const char*>(end) - text)) : std::nullopt;
}

}
