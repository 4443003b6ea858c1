// Every character is shifted by a letter of the key; those from "A" to "z" go round among themselves.

#include "util/scramble.h"

#include "util/config.h"

#include <algorithm>

namespace {

constexpr const char* usualKey = "KTQKTQKTQ";
constexpr size_t keyLength = 9;
constexpr int ring = 'z' - 'A' + 1;
constexpr int insteadOfNul = 27;

std::string scrambleKey()
{
    char text[keyLength + 2] = "";
    GetVlkIniProfileString("Vellumia", "ScrambleKey", usualKey, text, sizeof text);
    const std::string key = text;
    return key.size() == keyLength && std::ranges::all_of(key, [](char c) { return c >= 'A' && c <= 'Z'; }) ? key
                                                                                                            : usualKey;
}

std::string shifted(std::string_view text, int (*shift)(int character, int by))
{
    const std::string key = scrambleKey();
    std::string result;
    for (const char character : text)
        result += char(shift(uint8_t(character), key[result.size() % keyLength] - 'A'));
    return result;
}

}

std::string ScramblePassword(std::string_view text)
{
    return shifted(text, [](int c, int by) {
        if (c <= 'z')
            return (c - 'A' + by) % ring + 'A';
        return uint8_t(c + by) == 0 ? insteadOfNul : c + by;
    });
}

std::string UnscramblePassword(std::string_view scrambled)
{
    return shifted(scrambled, [](int c, int by) {
        if (c >= 'A' && c <= 'z')
            return (c - 'A' - by + ring) % ring + 'A';
        return (c == insteadOfNul ? 0 : c) - by;
    });
}
