// Parameters of DDE messages: two values in one.

#include "platform/process.h"

namespace platform {

namespace {

// Atoms and handles have at most 32 bits, so both fit without memory of their own.
bool holdsWhole(uint32_t message) { return message == 994 || message == 996 || message == 997 || message == 999; }

constexpr uint32_t execute = 1000;

}

LPARAM PackDDElParam(uint32_t message, uintptr_t low, uintptr_t high)
{
    if (message == execute)
        return LPARAM(high);
    return holdsWhole(message) ? LPARAM(uint64_t{uint32_t(low)} | uint64_t{uint32_t(high)} << 32)
                               : LPARAM(MAKELONG(low, high));
}

bool UnpackDDElParam(uint32_t message, LPARAM packed, uintptr_t* low, uintptr_t* high)
{
    const auto value = uint64_t(packed);
    const bool whole = holdsWhole(message);
    if (low)
        *low = message == execute ? 0 : whole ? uint32_t(value) : LOWORD(value);
    if (high)
        *high = message == execute ? value : whole ? uint32_t(value >> 32) : HIWORD(value);
    return true;
}

bool FreeDDElParam(uint32_t, LPARAM) { return true; }

}
