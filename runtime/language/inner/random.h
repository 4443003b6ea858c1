// The random numbers of scripts: always the same row after the same seed.
#pragma once

#include <cstdint>

namespace runtime {

inline uint32_t randomState = 1;  // what the command "seed" sets

// 0 to 32767.
inline int nextRandom()
{
    randomState = randomState * 214013 + 2531011;
    return int(randomState >> 16 & 0x7FFF);
}

}
