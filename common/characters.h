// Letters as names are folded and hashed. Books and compiled scripts hold these
// hashes, so the table is fixed and never follows the locale of a machine.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

struct CharacterInfo {
    enum : uint8_t { Letter = 1, Decimal = 2, Hexadecimal = 4, Octal = 8, Binary = 16 };

    uint8_t flags = 0;
    uint8_t folded = 0;  // the lower-case form
};

constexpr std::array<CharacterInfo, 256> makeCharacterTable()
{
    using I = CharacterInfo;
    std::array<I, 256> table{};
    for (int c = 0; c < 256; c++)
        table[c].folded = uint8_t(c);
    for (int c = '0'; c <= '9'; c++)
        table[c].flags = I::Decimal | I::Hexadecimal | (c < '8' ? I::Octal : 0) | (c < '2' ? I::Binary : 0);
    const auto letters = [&](int upper, int lower) {
        table[upper] = {I::Letter, uint8_t(lower)};
        table[lower].flags = I::Letter;
    };
    for (int c = 'A'; c <= 'Z'; c++)
        letters(c, c + 32);
    for (int c = 'A'; c <= 'F'; c++)
        table[c].flags = table[c + 32].flags = I::Letter | I::Hexadecimal;
    letters(0x8A, 0x9A);
    letters(0x8C, 0x9C);
    for (int c = 0xC0; c <= 0xDE; c++)
        if (c != 0xD7)
            letters(c, c + 32);
    letters(0x9F, 0xFF);
    table[0xDF].flags = I::Letter;
    return table;
}

inline constexpr std::array<CharacterInfo, 256> characterTable = makeCharacterTable();

// Hash of a name in symbol tables, which keep its low 16 bits. Letters from
// 0x80 on count as negative numbers.
constexpr uint32_t nameHash(std::string_view name)
{
    uint32_t sum = 0;
    for (const char c : name) {
        const int folded = int8_t(characterTable[uint8_t(c)].folded);
        sum += uint32_t(folded * folded);
    }
    return sum;
}
static_assert(nameHash("Book") == 0xB27F);
