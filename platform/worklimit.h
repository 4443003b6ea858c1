// For work that holds up whoever waits for it, while a file of some kilobytes may hold minutes of it. Counted is the
// processor's time in this thread: a busy machine refuses nothing.
#pragma once

#include <algorithm>
#include <chrono>
#include <ctime>
#include <optional>

namespace platform {

// In tests, which must go the same way on any machine: each look at a limit costs so much, and no work counts.
#pragma GCC visibility push(default)
inline std::chrono::nanoseconds testCostOfLook{0};
#pragma GCC visibility pop

class WorkLimit {
public:
    WorkLimit() = default;  // none
    explicit WorkLimit(std::chrono::nanoseconds most) : end_(now() + most), soonest_(Clock::now() + most) {}
    std::chrono::nanoseconds left() const { return end_ - now(); }
    // To ask for the processor's time costs much more than to ask how late it is, and drawing asks for each object.
    bool isOver() const { return (Clock::now() >= soonest_ || testCostOfLook.count()) && now() >= end_; }

private:
    using Clock = std::chrono::steady_clock;

    static std::chrono::nanoseconds now()
    {
        static thread_local std::chrono::nanoseconds looked{0};
        if (testCostOfLook.count())
            return looked += testCostOfLook;
        timespec time{};
        clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
        return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
    }

    const std::chrono::nanoseconds end_ = std::chrono::nanoseconds::max();
    const Clock::time_point soonest_ = Clock::time_point::max();
};

// For what is begun all the time and nearly always short: to ask for the processor's time costs as much as to draw a
// line of text, or to go to a small page. So it counts from a moment after the first question on.
class LateWorkLimit {
public:
    explicit LateWorkLimit(std::chrono::nanoseconds most) : most_(most) {}
    bool isOver()
    {
        constexpr auto moment = std::chrono::milliseconds(10);
        const Clock::time_point now = Clock::now();
        begun_ = std::min(begun_, now);
        if (!limit_ && (now - begun_ > moment || testCostOfLook.count()))
            limit_.emplace(most_);
        return limit_ && limit_->isOver();
    }

private:
    using Clock = std::chrono::steady_clock;

    const std::chrono::nanoseconds most_;
    Clock::time_point begun_ = Clock::time_point::max();
    std::optional<WorkLimit> limit_;
};

}
