// How much of their work the long loops of tests do: they try one in a few of the places, and others each day.
// With VELLUMIA_STEPS they try all, and random work goes on for that many steps.
#pragma once

#include <cstdlib>
#include <ctime>
#include <ranges>

// Where today's loops and random work begin. VELLUMIA_SEED repeats those of another day.
inline unsigned daySeed()
{
    const char* const wanted = std::getenv("VELLUMIA_SEED");
    return wanted ? unsigned(std::atoi(wanted)) : unsigned(std::time(nullptr) / (24 * 60 * 60));
}

// `usual`, or what VELLUMIA_STEPS asks for.
inline int stepsOr(int usual)
{
    const char* const wanted = std::getenv("VELLUMIA_STEPS");
    return wanted ? std::atoi(wanted) : usual;
}

// Those of the places 0 to count - 1 that this run tries, one in `share`. An odd share comes to each byte of a record's
// numbers in turn.
inline auto placesToTry(size_t count, size_t share)
{
    const size_t stride = std::getenv("VELLUMIA_STEPS") ? 1 : share;
    return std::views::iota(size_t{0}, count)
        | std::views::filter([stride, first = daySeed() % stride](size_t place) { return place % stride == first; });
}
