// Something that ends once, with a code, and that others wait for.
#pragma once

#include "platform/process.h"

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <optional>

namespace platform {

// Holds an optional code under one mutex: tell() stores it and wakes all waiting threads, and as
// nothing clears it, later waits return at once.
class Ending {
public:
    void tell(uint32_t code)
    {
        std::lock_guard hold(lock_);
        code_ = code;
        changed_.notify_all();
    }

    std::optional<uint32_t> code()
    {
        std::lock_guard hold(lock_);
        return code_;
    }

    // As WaitForSingleObject answers.
    uint32_t wait(uint32_t milliseconds)
    {
        std::unique_lock hold(lock_);
        // Checked before sleeping too, so an end told earlier isn't missed.
        const auto isOver = [this] { return code_.has_value(); };
        // Taken as a number, INFINITE would run out after about 49 days.
        if (milliseconds == INFINITE)
            changed_.wait(hold, isOver);
        else if (!changed_.wait_for(hold, std::chrono::milliseconds(milliseconds), isOver))
            return WAIT_TIMEOUT;
        return WAIT_OBJECT_0;
    }

private:
    std::mutex lock_;
    std::condition_variable changed_;
    std::optional<uint32_t> code_;
};

}
