// The letters of a code page: their case, and where they stand in a word list.
//
// The lower half is the same in every page and needs no table of one: the layer's own settings are read with it, before
// the page is known.
#pragma once

#include "platform/letters.h"

#include <array>

namespace platform {

struct Letters {
    std::array<char, 256> lower{}, upper{};

    constexpr Letters()
    {
        for (int c = 0; c < 256; c++)
            lower[c] = upper[c] = char(c);
        for (int c = 'A'; c <= 'Z'; c++)
            pair(c, c + 32);
    }

    constexpr void pair(int capital, int small)
    {
        lower[capital] = char(small);
        upper[small] = char(capital);
    }
};

// Where a character stands in a word list.
struct Weight {
    uint16_t letter = 0;  // 0: a hyphen or apostrophe, which counts last
    uint8_t accent = 0;
    uint8_t capital = 0;
    uint16_t second = 0;  // letter that follows: the "e" of an ae
};

struct PageLetters {
    Letters cases;    // of what programs read: an ASCII letter has the same small one everywhere
    Letters written;  // as people of the language write them
    ComparedLetters compared;
    std::array<char, 256> altKeys;
    std::array<Weight, 256> weights;
    std::array<CharacterInfo, 256> names;
};

extern const std::array<Weight, 128> asciiWeights;
// Of the system's code page.
const PageLetters& pageLetters();
void forgetPageLetters();  // the page has changed

// In lower case, without its accent: "l" of a Polish one. Other characters are their own.
char16_t plainLetter(char16_t character);

inline constexpr Letters asciiLetters;

inline char lowerOf(char c)
{
    return uint8_t(c) < 128 ? asciiLetters.lower[uint8_t(c)] : pageLetters().cases.lower[uint8_t(c)];
}
inline char upperOf(char c)
{
    return uint8_t(c) < 128 ? asciiLetters.upper[uint8_t(c)] : pageLetters().cases.upper[uint8_t(c)];
}
inline const Weight& weightOf(uint8_t c) { return c < 128 ? asciiWeights[c] : pageLetters().weights[c]; }

}
