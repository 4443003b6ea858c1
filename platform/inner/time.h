// Times as the kernel tells them.
#pragma once

#include "platform/time.h"

#include <ctime>

namespace platform {

constexpr uint64_t stepsPerSecond = 10'000'000;
constexpr int64_t secondsTo1970 = 11'644'473'600;  // from 1601

constexpr FILETIME fileTimeOf(const timespec& time)
{
    // What is below a step of 100 nanoseconds is cut off: 250 becomes 2 steps, and comes back as
    // 200.
    return FILETIME::of(uint64_t(time.tv_sec + secondsTo1970) * stepsPerSecond + uint64_t(time.tv_nsec / 100));
}

constexpr timespec timespecOf(FILETIME time)
{
    // Before 1970 only the seconds are negative, since the remainder is taken from unsigned steps:
    // 0 steps give -11,644,473,600 seconds and 0 nanoseconds.
    return {time_t(time.steps() / stepsPerSecond) - secondsTo1970, long(time.steps() % stepsPerSecond * 100)};
}

}
