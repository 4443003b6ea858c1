// Locks for a few instructions, where a mutex would cost more than the work
// that it guards.
#pragma once

#include <atomic>
#include <cstdint>

namespace platform {

class ShortLock {
public:
    void lock()
    {
        while (taken_.exchange(true, std::memory_order_acquire))
            wait(taken_);
    }
    void unlock() { taken_.store(false, std::memory_order_release); }

    // Until it is false, or for a moment.
    static void wait(const std::atomic<bool>& taken);

private:
    std::atomic<bool> taken_ = false;
};

// Costs its first user next to nothing, as long as no other thread comes: most
// heaps have one thread for their whole life. All zeros is a free lock.
class OwnedLock {
public:
    // True: as the owner, which unlock must be told. The owner says that it is
    // inside and looks again whether the lock is still its own. No barrier is
    // needed for that: who takes it away makes all threads pass one.
    bool lock()
    {
        const auto me = reinterpret_cast<uintptr_t>(__builtin_thread_pointer());
        if (owner_.load(std::memory_order_relaxed) == me) {
            ownerInside_.store(true, std::memory_order_relaxed);
            std::atomic_signal_fence(std::memory_order_seq_cst);
            if (owner_.load(std::memory_order_relaxed) == me)
                return true;
            ownerInside_.store(false, std::memory_order_release);
        }
        return enter(me);
    }
    void unlock(bool asOwner)
    {
        if (asOwner)
            ownerInside_.store(false, std::memory_order_release);
        else
            shared_.unlock();
    }

    class Hold {
    public:
        explicit Hold(OwnedLock& lock) : lock_(lock), asOwner_(lock.lock()) {}
        ~Hold() { lock_.unlock(asOwner_); }
        Hold(const Hold&) = delete;
        Hold& operator=(const Hold&) = delete;

    private:
        OwnedLock& lock_;
        const bool asOwner_;
    };

private:
    static constexpr uintptr_t everybody = 1;

    bool enter(uintptr_t thread);

    std::atomic<uintptr_t> owner_ = 0;  // thread; 0: nobody has used the lock yet
    std::atomic<bool> ownerInside_ = false;
    ShortLock shared_;  // of all others, and of all once the owner lost it
};

}
