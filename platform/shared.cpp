// Numbers that the processes of one user share.

#include "platform/inner/shared.h"

#include <map>
#include <mutex>

namespace platform {

// Gives out numbers from counters in this process, each under its own lock: WindowNumbers gives
// 1024, 2048 and so on to 64512, then 0, and SharedNumber one number per space and name.
uint16_t WindowNumbers()
{
    static std::mutex lock;
    static uint16_t next = 0;
    std::lock_guard hold(lock);
    return next < 63 ? uint16_t(++next * 1024) : 0;
}

uint16_t SharedNumber(const char* space, std::string_view name)
{
    static std::mutex lock;
    static std::map<std::string, uint16_t> numbers;
    std::lock_guard hold(lock);
    const auto [place, isNew] = numbers.try_emplace(std::string(space) + ":" + std::string(name), 0);
    // The size already includes the new entry, so the first name gets 0xC000.
    if (isNew)
        place->second = uint16_t(0xC000 + numbers.size() - 1);
    return place->second;
}

}
