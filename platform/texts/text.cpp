// Letters and the order of words, by the tables of the code page.

#include "platform/text.h"

#include "platform/inner/letters.h"

#include <utility>

namespace platform {
namespace {

// Reads a text letter by letter, over hyphens and apostrophes.
class WordReader {
public:
    // Keeps a view, so the text must outlive the reader.
    explicit WordReader(std::string_view text) : text_(text) {}

    // Letter 0 is the end.
    Weight next()
    {
        // A character may count as two letters. The second one was kept by the call before and
        // goes out now, before more text is read; the exchange clears it so that it comes once.
        if (second_)
            return {std::exchange(second_, uint16_t{0})};
        while (!text_.empty()) {
            const uint8_t first = uint8_t(text_.front());
            // A lead byte at the very end has no partner and is weighed as a single byte.
            const bool isPair = text_.size() > 1 && IsDBCSLeadByte(first);
            // A double-byte character has its own code as its letter: 0x83 0x41 gives 0x8341.
            const Weight weight = isPair ? Weight{uint16_t(first << 8 | uint8_t(text_[1]))} : weightOf(first);
            text_.remove_prefix(isPair ? 2 : 1);
            // Letter 0 marks what is to be read over, and the loop goes on to the next character.
            if (weight.letter) {
                second_ = weight.second;
                return weight;
            }
        }
        return {};
    }

private:
    std::string_view text_;
    uint16_t second_ = 0;
};

// Of texts that differ in nothing else: the first place where only one of them
// has a hyphen or apostrophe, or another one.
int compareSkipped(std::string_view a, std::string_view b)
{
    // 0 stands for the end, which lets the loop run to the end of the longer text without reading
    // past the shorter.
    const auto at = [](std::string_view text, size_t i) { return i < text.size() ? uint8_t(text[i]) : 0; };
    const auto skipped = [](uint8_t c) { return c != 0 && weightOf(c).letter == 0; };
    size_t i = 0, j = 0;
    while (i < a.size() || j < b.size()) {
        const uint8_t c = at(a, i), d = at(b, j);
        // The text with the extra mark comes later: "co-op" after "coop", decided at the third
        // place.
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
    // Saves the tables for equal texts; the result would be the same.
    if (a == b)
        return 0;
    WordReader left(a), right(b);
    int accent = 0, capital = 0;
    for (;;) {
        const Weight x = left.next(), y = right.next();
        // A different letter decides at once, even if an accent differed earlier. The end counts
        // as letter 0, so "car" comes before "cart".
        if (x.letter != y.letter)
            return x.letter < y.letter ? -1 : 1;
        if (x.letter == 0)
            break;
        // Only the first difference of accents is kept, and it counts only if the letters are
        // equal to the end. The same holds for capitals.
        if (accent == 0)
            accent = x.accent - y.accent;
        if (capital == 0 && withCase)
            capital = x.capital - y.capital;
    }
    // Accents outweigh capitals, and capitals outweigh hyphens. Without withCase, capital stays 0,
    // but "co-op" and "coop" still differ.
    const int difference = accent ? accent : capital ? capital : compareSkipped(a, b);
    return (difference > 0) - (difference < 0);
}

// Second bytes of a character are no letters.
template<char (*changed)(char)> void change(char* text, size_t length)
{
    for (size_t i = 0; i < length; i++) {
        // Steps over both bytes. In code page 932 the second byte of 0x8341 looks like "A", and
        // changing it would make another character.
        if (IsDBCSLeadByte(uint8_t(text[i])) && i + 1 < length)
            i++;
        else
            text[i] = changed(text[i]);
    }
}

}

char CharLower(char character) { return lowerOf(character); }
char CharUpper(char character) { return upperOf(character); }

// Works in place, as the length stays the same. Null is passed through.
char* CharLower(char* text)
{
    if (text)
        change<lowerOf>(text, std::char_traits<char>::length(text));
    return text;
}

char* CharUpper(char* text)
{
    if (text)
        change<upperOf>(text, std::char_traits<char>::length(text));
    return text;
}

std::string CharLower(std::string_view text)
{
    std::string result(text);
    change<lowerOf>(result.data(), result.size());
    return result;
}

std::string CharUpper(std::string_view text)
{
    std::string result(text);
    change<upperOf>(result.data(), result.size());
    return result;
}

bool IsCharUpper(char character) { return lowerOf(character) != character; }

const char* CharPrev(const char* start, const char* text)
{
    if (text <= start)
        return start;
    // Whether the byte before begins a character shows only from the row of
    // possible lead bytes in front of it.
    const char* first = text - 1;
    while (first > start && IsDBCSLeadByte(uint8_t(first[-1])))
        first--;
    // Counts the possible lead bytes directly before the last byte. If the number is odd, one is
    // left over to pair with the last byte, and the step is two bytes. If it is even, they pair
    // among themselves, and the step is one.
    return text - 1 - ((text - 1 - first) & 1);
}

int lstrcmp(std::string_view a, std::string_view b) { return compareWords(a, b, true); }

int lstrcmpi(std::string_view a, std::string_view b) { return compareWords(a, b, false); }

// Independent of the code page, so bytes beyond ASCII stay as they are.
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
    // Compared as unsigned, so bytes above 0x7F come after ASCII. If one text begins with the
    // other, the shorter comes first.
    for (size_t i = 0; i < a.size() && i < b.size(); i++)
        if (const int difference = uint8_t(AsciiLower(a[i])) - uint8_t(AsciiLower(b[i])))
            return difference < 0 ? -1 : 1;
    return (a.size() > b.size()) - (a.size() < b.size());
}

}
