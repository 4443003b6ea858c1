// The slow ways through the short locks.

#include "platform/inner/lock.h"

#include <linux/membarrier.h>
#include <sched.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace platform {
namespace {

// Whether this process may ask for a barrier in all its threads.
bool canStopOthers()
{
    static const bool can = syscall(SYS_membarrier, MEMBARRIER_CMD_REGISTER_PRIVATE_EXPEDITED, 0, 0) == 0;
    return can;
}

}

void ShortLock::wait(const std::atomic<bool>& taken)
{
    for (int i = 0; i < 100; i++)
        if (!taken.load(std::memory_order_acquire))
            return;
    sched_yield();
}

// True: as the owner.
bool OwnedLock::enter(uintptr_t thread)
{
    shared_.lock();
    const uintptr_t owner = owner_.load(std::memory_order_relaxed);
    if (owner == 0 && canStopOthers()) {
        ownerInside_.store(true, std::memory_order_relaxed);
        owner_.store(thread, std::memory_order_relaxed);
        shared_.unlock();
        return true;
    }
    if (owner != everybody) {
        owner_.store(everybody, std::memory_order_relaxed);
        if (owner != 0)
            syscall(SYS_membarrier, MEMBARRIER_CMD_PRIVATE_EXPEDITED, 0, 0);
        while (ownerInside_.load(std::memory_order_acquire))
            ShortLock::wait(ownerInside_);
    }
    return false;
}

}
