// Letters and the order of words. Everything is a table of code page 1252:
// books hold what was hashed and sorted with it.

#include "platform/text.h"

#include <array>
#include <utility>

namespace platform {

namespace {

struct Letters {
    std::array<char, 256> lower{}, upper{};

    constexpr Letters()
    {
        for (int c = 0; c < 256; c++)
            lower[c] = upper[c] = char(c);
        for (int c = 'A'; c <= 'Z'; c++)
            pair(c, c + 32);
        for (int c = 0xC0; c <= 0xDE; c++)
            if (c != 0xD7)
                pair(c, c + 32);
        pair(0x8A, 0x9A);
        pair(0x8C, 0x9C);
        pair(0x8E, 0x9E);
        pair(0x9F, 0xFF);
    }

    constexpr void pair(int capital, int small)
    {
        lower[capital] = char(small);
        upper[small] = char(capital);
    }
};
constexpr Letters letters;

// Where a character stands in a word list.
struct Weight {
    uint8_t letter = 0;  // 0: a hyphen or apostrophe, which counts last
    uint8_t accent = 0;
    uint8_t capital = 0;
    uint8_t second = 0;  // letter that follows: the "e" of an ae
};

struct Weights {
    std::array<Weight, 256> of{};
    uint8_t next = 1;

    constexpr void single(std::string_view characters)
    {
        for (const char c : characters)
            of[uint8_t(c)].letter = next++;
    }

    // A letter and its accented forms, in lower case.
    constexpr void letter(std::string_view forms)
    {
        for (size_t i = 0; i < forms.size(); i++) {
            const char capital = letters.upper[uint8_t(forms[i])];
            of[uint8_t(capital)] = {next, uint8_t(i), 1};
            of[uint8_t(forms[i])] = {next, uint8_t(i)};
        }
        next++;
    }

    constexpr void two(char small, char first, char second)
    {
        const char capital = letters.upper[uint8_t(small)];
        of[uint8_t(capital)] = {of[uint8_t(first)].letter, 20, 1, of[uint8_t(second)].letter};
        of[uint8_t(small)] = {of[uint8_t(first)].letter, 20, 0, of[uint8_t(second)].letter};
    }

    constexpr Weights()
    {
        for (int c = 1; c < 32; c++)
            of[c].letter = next++;
        single("\x7F\x81\x8D\x8F\x90\x9D");
        letter(" \xA0");
        single("!\"#$%&()*,./:;?@[\\]^_`{|}~");
        single("\xA1\xA6\xA8\xAF\xB4\xB8\xBF\x88\x98\x91\x92\x82\x93\x94\x84\x8B\x9B\x96\x97");
        single("\xA2\xA3\xA4\xA5\x80+<=>\xB1\xAB\xBB\xD7\xF7\xA7\xA9\xAC\xAE\xB0\xB5\xB6\xB7\x95\x85\x86\x87\x89\x99");
        single("\xBC\xBD\xBE");
        single("0");
        letter("1\xB9");
        letter("2\xB2");
        letter("3\xB3");
        single("456789");
        letter("a\xE1\xE0\xE2\xE5\xE4\xE3\xAA");
        letter("b");
        letter("c\xE7");
        letter("d\xF0");
        letter("e\xE9\xE8\xEA\xEB");
        letter("f\x83");
        letter("g");
        letter("h");
        letter("i\xED\xEC\xEE\xEF");
        for (const char* c = "jklm"; *c; c++)
            letter({c, 1});
        letter("n\xF1");
        letter("o\xF3\xF2\xF4\xF6\xF5\xF8\xBA");
        for (const char* c = "pqr"; *c; c++)
            letter({c, 1});
        letter("s\x9A");
        letter("t");
        letter("u\xFA\xF9\xFB\xFC");
        for (const char* c = "vwx"; *c; c++)
            letter({c, 1});
        letter("y\xFD\xFF");
        letter("z\x9E");
        two('\xE6', 'a', 'e');
        two('\x9C', 'o', 'e');
        two('\xDF', 's', 's');
        two('\xFE', 't', 'h');
    }
};
constexpr Weights weights;
static_assert([] {
    for (int c = 1; c < 256; c++)
        if ((weights.of[c].letter == 0) != (c == '-' || c == '\'' || c == 0xAD))
            return false;
    return true;
}());

// Reads a text letter by letter, over hyphens and apostrophes.
class WordReader {
public:
    explicit WordReader(std::string_view text) : text_(text) {}

    // Letter 0 is the end.
    Weight next()
    {
        if (second_)
            return {std::exchange(second_, uint8_t{0})};
        while (!text_.empty()) {
            const Weight weight = weights.of[uint8_t(text_.front())];
            text_.remove_prefix(1);
            if (weight.letter) {
                second_ = weight.second;
                return weight;
            }
        }
        return {};
    }

private:
    std::string_view text_;
    uint8_t second_ = 0;
};

// Of texts that differ in nothing else: the first place where only one of them
// has a hyphen or apostrophe, or another one.
int compareSkipped(std::string_view a, std::string_view b)
{
    const auto at = [](std::string_view text, size_t i) { return i < text.size() ? uint8_t(text[i]) : 0; };
    const auto skipped = [](uint8_t c) { return c != 0 && weights.of[c].letter == 0; };
    size_t i = 0, j = 0;
    while (i < a.size() || j < b.size()) {
        const uint8_t c = at(a, i), d = at(b, j);
        if (skipped(c) != skipped(d))
            return skipped(c) ? 1 : -1;
        if (skipped(c) && c != d)
            return c < d ? -1 : 1;
        i++;
        j++;
    }
    return 0;
}

int compareWords(std::string_view a, std::string_view b, bool withCase)
{
    if (a == b)
        return 0;
    WordReader left(a), right(b);
    int accent = 0, capital = 0;
    for (;;) {
        const Weight x = left.next(), y = right.next();
        if (x.letter != y.letter)
            return x.letter < y.letter ? -1 : 1;
        if (x.letter == 0)
            break;
        if (accent == 0)
            accent = x.accent - y.accent;
        if (capital == 0 && withCase)
            capital = x.capital - y.capital;
    }
    const int difference = accent ? accent : capital ? capital : compareSkipped(a, b);
    return (difference > 0) - (difference < 0);
}

// Second bytes of a character are no letters.
template<class Text> void change(Text& text, size_t length, const std::array<char, 256>& table)
{
    for (size_t i = 0; i < length; i++) {
        if (IsDBCSLeadByte(uint8_t(text[i])) && i + 1 < length)
            i++;
        else
            text[i] = table[uint8_t(text[i])];
    }
}

char* changed(char* text, const std::array<char, 256>& table)
{
    if (text)
        change(text, std::char_traits<char>::length(text), table);
    return text;
}

std::string changed(std::string_view text, const std::array<char, 256>& table)
{
    std::string result(text);
    change(result, result.size(), table);
    return result;
}

}

char CharLower(char character) { return letters.lower[uint8_t(character)]; }
char CharUpper(char character) { return letters.upper[uint8_t(character)]; }
char* CharLower(char* text) { return changed(text, letters.lower); }
char* CharUpper(char* text) { return changed(text, letters.upper); }
std::string CharLower(std::string_view text) { return changed(text, letters.lower); }
std::string CharUpper(std::string_view text) { return changed(text, letters.upper); }

bool IsCharUpper(char character) { return letters.lower[uint8_t(character)] != character; }

const char* CharNext(const char* text)
{
    if (*text == 0)
        return text;
    return text + (IsDBCSLeadByte(uint8_t(*text)) && text[1] ? 2 : 1);
}

const char* CharPrev(const char* start, const char* text)
{
    if (text <= start)
        return start;
    // Whether the byte before begins a character shows only from the row of
    // possible lead bytes in front of it.
    const char* first = text - 1;
    while (first > start && IsDBCSLeadByte(uint8_t(first[-1])))
        first--;
    return text - 1 - ((text - 1 - first) & 1);
}

int lstrcmp(std::string_view a, std::string_view b) { return compareWords(a, b, true); }

int lstrcmpi(std::string_view a, std::string_view b) { return compareWords(a, b, false); }

char AsciiLower(char character) { return character >= 'A' && character <= 'Z' ? char(character + 32) : character; }

std::string AsciiLower(std::string_view text)
{
    std::string result(text);
    for (char& c : result)
        c = AsciiLower(c);
    return result;
}

int AsciiCompare(std::string_view a, std::string_view b)
{
    for (size_t i = 0; i < a.size() && i < b.size(); i++)
        if (const int difference = uint8_t(AsciiLower(a[i])) - uint8_t(AsciiLower(b[i])))
            return difference < 0 ? -1 : 1;
    return (a.size() > b.size()) - (a.size() < b.size());
}

}
