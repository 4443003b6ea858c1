// Shared ownership for what only one thread uses. A count of std::shared_ptr costs as much as a short call
// as soon as the process has a second thread.
#pragma once

#include <cstdint>

// The base of a T that is made by `new` and held by ComPtr (platform/com.h).
template<class T> class Counted {
public:
    Counted() = default;
    Counted(const Counted&) = delete;
    Counted& operator=(const Counted&) = delete;

    void AddRef() { ++count_; }
    void Release()
    {
        if (--count_ == 0)
            end();
    }

private:
    [[gnu::noinline]] void end() { delete static_cast<T*>(this); }

    uint32_t count_ = 0;
};
