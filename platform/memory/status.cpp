// How much memory the machine has, and what this process takes of it.

#include "platform/inner/memory.h"
#include "platform/memory.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <ctime>
#include <mutex>
#include <string_view>

#include <malloc.h>

namespace platform {
namespace {

// In milliseconds. Scripts ask for it with each call.
int64_t coarseTime()
{
    timespec time;
    clock_gettime(CLOCK_MONOTONIC_COARSE, &time);
    return time.tv_sec * 1000 + time.tv_nsec / 1'000'000;
}

// Lines like "MemTotal:   16384 kB".
template<class Take> void readSizes(const char* path, Take take)
{
    std::FILE* const file = std::fopen(path, "r");
    if (!file)
        return;
    char line[128], name[32];
    unsigned long long kilobytes;
    // The width 31 leaves room in the name for the final zero. Lines without a number after the
    // colon are skipped.
    while (std::fgets(line, sizeof line, file))
        if (std::sscanf(line, "%31[^:]: %llu", name, &kilobytes) == 2)
            take(name, kilobytes * 1024);
    std::fclose(file);
}

// No older than so many milliseconds.
uint64_t memoryOfProcess(int64_t oldest)
{
    // Far enough back that the first call reads the file even when the clock has just begun.
    static std::atomic<int64_t> askedAt = -1'000'000;
    static std::atomic<uint64_t> last;
    const int64_t now = coarseTime();
    if (now - askedAt < oldest)
        return last;
    askedAt = now;
    uint64_t sum = 0;
    // Pages backed by files don't count, as the system can drop them. Swapped ones do, or the sum
    // would sink under pressure.
    readSizes("/proc/self/status", [&](std::string_view name, uint64_t bytes) {
        if (name == "RssAnon" || name == "RssShmem" || name == "VmSwap")
            sum += bytes;
    });
    return last = sum;
}

}

void GlobalMemoryStatus(MEMORYSTATUS* status)
{
    *status = {};
    uint64_t total = 0, available = 0;
    readSizes("/proc/meminfo", [&](std::string_view name, uint64_t bytes) {
        if (name == "MemTotal")
            total = bytes;
        else if (name == "MemAvailable")
            available = bytes;
    });
    status->dwTotalPhys = total;
    status->dwAvailPhys = available;
    // With 16 GB in all and 4 GB available: 100 - 25 = 75. The division rounds down, so the load
    // rounds up.
    status->dwMemoryLoad = total ? uint32_t(100 - available * 100 / total) : 0;
    // Without the first slot, which freeSlotBytes() doesn't count either.
    status->dwTotalVirtual = (size_t{1} << 32) - slotBytes;
    status->dwAvailVirtual = freeSlotBytes();
}

uint64_t MemoryOfProcess() { return memoryOfProcess(50); }

uint64_t MostMemory()
{
    static const uint64_t half = [] {
        constexpr uint64_t whenNobodyKnows = uint64_t{2} << 30;
        MEMORYSTATUS memory;
        GlobalMemoryStatus(&memory);
        return memory.dwTotalPhys ? memory.dwTotalPhys / 2 : whenNobodyKnows;
    }();
    return half;
}

bool IsMemoryShort()
{
    // The usual way out, without the lock.
    if (MemoryOfProcess() <= MostMemory())
        return false;
    // The heap may keep what is free again. Others wait until it is given back.
    constexpr int64_t millisecondsBetween = 1000;
    static int64_t givenBackAt = -millisecondsBetween;
    static std::mutex one;
    const std::lock_guard hold(one);
    if (coarseTime() - givenBackAt >= millisecondsBetween) {
        // The age 0 below forces a new reading; otherwise the last comparison could use a sum from
        // before the trim.
        malloc_trim(0);
        (void)memoryOfProcess(0);
        // Taken anew, so that the pause counts from the end of a slow trim.
        givenBackAt = coarseTime();
    }
    return MemoryOfProcess() > MostMemory();
}

}
