// Texts without regard to case, the order of people's names, and whole numbers in texts.

#include "base/value/textcompare.h"

#include "base/value/inner/chunks.h"
#include "platform/letters.h"
#include "platform/text.h"

#include <cstring>
#include <vector>

namespace base {
namespace {

bool isBlank(char c) { return c == ' ' || c == '\t'; }

uint32_t characterBytes(const char* at) { return leadBytes().lead[uint8_t(*at)] && at[1] ? 2 : 1; }

// Whether the text begins like the pattern. Characters of two bytes have no case.
bool beginsLike(const char* text, const char* pattern, const char* lower)
{
    while (*pattern) {
        const uint32_t bytes = characterBytes(pattern);
        if (bytes == 2 ? text[0] != pattern[0] || text[1] != pattern[1]
                       : lower[uint8_t(*text)] != lower[uint8_t(*pattern)])
            return false;
        text += bytes;
        pattern += bytes;
    }
    return true;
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
    const char* const lower = LowerLetters();
    const char first = lower[uint8_t(*pattern)];
    for (;; text += characterBytes(text)) {
        if ((first == 0 || lower[uint8_t(*text)] == first) && beginsLike(text, pattern, lower))
            return text;
        if (*text == 0)
            return nullptr;
    }
}

int compareStringValues(const char* a, const char* b)
{
    const char* const lower = LowerLetters();
    for (;;) {
        const uint32_t bytes = characterBytes(a);
        int order = uint8_t(lower[uint8_t(*a)]) - uint8_t(lower[uint8_t(*b)]);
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
