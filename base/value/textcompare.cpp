// Texts without regard to case, the order of people's names, and whole numbers in texts.

#include "base/value/textcompare.h"

#include "base/value/inner/chunks.h"
#include "platform/letters.h"
#include "platform/text.h"

#include <algorithm>
#include <cstring>
#include <vector>

namespace base {
namespace {

bool isBlank(char c) { return c == ' ' || c == '\t'; }

uint32_t characterBytes(const LeadBytes& pairs, const char* at) { return pairs.lead[uint8_t(*at)] && at[1] ? 2 : 1; }

// Whether the text begins like the pattern. Characters of two bytes have no case.
bool beginsLike(const char* text, const char* pattern, const ComparedLetters& letters, const LeadBytes& pairs)
{
    while (*pattern) {
        const uint32_t bytes = characterBytes(pairs, pattern);
        if (bytes == 2 ? text[0] != pattern[0] || text[1] != pattern[1] : !letters.isSame(*text, *pattern))
            return false;
        text += bytes;
        pattern += bytes;
    }
    return true;
}

// What all forms of a letter have in common: these bits are the same in each of them, and in few other characters.
struct CommonBits {
    uint8_t bits, value;

    CommonBits(char letter, const ComparedLetters& letters)
    {
        uint8_t differing = 0;
        for (int c = 0; c < 256; c++)
            differing |= letters.letter[size_t(c)] == letters.letter[uint8_t(letter)] ? uint8_t(c ^ letter) : 0;
        bits = uint8_t(~differing);
        value = uint8_t(letter & bits);
    }

    // 0: it may be the letter.
    uint8_t missing(char character) const { return uint8_t((character & bits) ^ value); }
};

// Skips what doesn't hold the pattern, but for its length and a block at the end. Each character has one byte here.
const char* skipWithout(const char* text, const char* pattern, const ComparedLetters& letters, const LeadBytes& pairs)
{
    constexpr int block = 64;
    // From its first to its last letter: many words begin alike.
    const size_t last = std::strlen(pattern) - 1, second = last / 3, third = last * 2 / 3;
    const CommonBits a(pattern[0], letters), b(pattern[second], letters), c(pattern[third], letters),
        d(pattern[last], letters);
    const char* const end = text + std::strlen(text);
    for (; size_t(end - text) > block + last; text += block) {
        // The compiler looks at 16 places at a time, as long as this is so plain.
        uint8_t least = 255;
        for (int i = 0; i < block; i++)
            least = std::min(least,
                             uint8_t(a.missing(text[i]) | b.missing((text + second)[i]) | c.missing((text + third)[i])
                                     | d.missing((text + last)[i])));
        for (int i = 0; least == 0 && i < block; i++)
            if (beginsLike(text + i, pattern, letters, pairs))
                return text + i;
    }
    return text;
}

// Words of the first line, each with the blanks behind it.
std::vector<std::string_view> wordsOf(const char* name)
{
    std::string_view text = name ? name : "";
    text = text.substr(0, text.find_first_of("\r\n"));
    std::vector<std::string_view> words;
    size_t start = text.find_first_not_of(" \t");
    while (start != text.npos) {
        const size_t next = text.find_first_not_of(" \t", text.find_first_of(" \t", start));
        words.push_back(text.substr(start, next - start));
        start = next;
    }
    if (words.empty())
        words.emplace_back();
    return words;
}

}

const char* VALUEstrstri(const char* text, const char* pattern)
{
    if (!text || !pattern)
        return nullptr;
    const ComparedLetters& letters = LettersOfTexts();
    const LeadBytes& pairs = leadBytes();
    const char first = letters.letter[uint8_t(*pattern)];
    constexpr int shortText = 256;  // is looked through before the way for long ones has begun
    for (int passed = 0;; text += characterBytes(pairs, text), passed++) {
        if (passed == shortText && !pairs.any)
            text = skipWithout(text, pattern, letters, pairs);
        if ((first == 0 || letters.letter[uint8_t(*text)] == first) && beginsLike(text, pattern, letters, pairs))
            return text;
        if (*text == 0)
            return nullptr;
    }
}

int compareStringValues(const char* a, const char* b)
{
    const ComparedLetters& letters = LettersOfTexts();
    const LeadBytes& pairs = leadBytes();
    for (;;) {
        const uint32_t bytes = characterBytes(pairs, a);
        int order = 0;
        if (*a != *b && !letters.isSame(*a, *b)) {
            order = uint8_t(letters.letter[uint8_t(*a)]) - uint8_t(letters.letter[uint8_t(*b)]);
            order = order ? order : letters.forms[uint8_t(*a)] - letters.forms[uint8_t(*b)];
        }
        if (order == 0 && bytes == 2)
            order = uint8_t(a[1]) - uint8_t(b[1]);
        if (order || *a == 0)
            return order;
        a += bytes;
        b += bytes;
    }
}

char* VALUEcleanSTRING(char* out, uint32_t size, const char* text, uint32_t length)
{
    std::string_view rest(text, length ? length : std::strlen(text));
    rest = rest.substr(0, size - 1);
    while (!rest.empty() && isBlank(rest.front()))
        rest.remove_prefix(1);
    while (!rest.empty() && isBlank(rest.back()))
        rest.remove_suffix(1);
    std::memmove(out, rest.data(), rest.size());
    out[rest.size()] = 0;
    return out;
}

int32_t VALUEatol(const char* text)
{
    while (isBlank(*text))
        text++;
    const bool negative = *text == '-';
    text += *text == '-' || *text == '+';
    uint32_t number = 0;
    for (; *text >= '0' && *text <= '9'; text++)
        number = number * 10 + uint32_t(*text - '0');
    while (isBlank(*text))
        text++;
    return *text ? 0 : int32_t(negative ? -number : number);
}

int CompareAsNAME(const char* a, const char* b)
{
    const auto x = wordsOf(a), y = wordsOf(b);
    // The one that has no word at this place comes first.
    const auto ends = [&](size_t words) { return int(y.size() == words) - int(x.size() == words); };
    if (const int order = lstrcmpi(x[std::min<size_t>(x.size(), 3) - 1], y[std::min<size_t>(y.size(), 3) - 1]))
        return order;
    if (x.size() == 1 || y.size() == 1)
        return ends(1);
    if (const int order = lstrcmpi(x[0], y[0]))
        return order;
    if (x.size() == 2 || y.size() == 2)
        return ends(2);
    return lstrcmpi(x[1], y[1]);
}

}
