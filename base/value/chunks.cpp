// Finds, counts and removes the characters, items, lines and words of a text.
//
// Scripts walk through long texts item by item and word by word, so the search
// takes eight bytes at a time: a word of memory becomes a mask with the high
// bit of each byte that matters. Separators are below 0x30 and no second byte
// of a character is, so only characters and words care about double bytes.
//
// A NUL ends the text, except for single bytes.

#include "base/value/chunks.h"

#include "base/value/inner/chunks.h"
#include "common/records.h"
#include "platform/text.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <vector>

namespace base {

LeadBytes& leadBytes()
{
    static LeadBytes bytes = [] {
        LeadBytes made;
        for (int c = 0x80; c < 256; c++) {
            made.lead[size_t(c)] = IsDBCSLeadByte(uint8_t(c));
            made.any = made.any || made.lead[size_t(c)];
        }
        return made;
    }();
    return bytes;
}

namespace {

constexpr uint64_t ones = 0x0101010101010101, highs = ones << 7;
constexpr uint32_t all = 0xFFFFFFFF;

// High bits of the bytes that are this character.
constexpr uint64_t equal(uint64_t bytes, char character)
{
    const uint64_t x = bytes ^ ones * uint8_t(character);
    return ~(((x & ~highs) + ~highs) | x) & highs;
}

// Number of marks in a mask. Older processors have no instruction for it.
constexpr uint32_t countOf(uint64_t marks) { return uint32_t((marks >> 7) * ones >> 56); }

// Of words. The end of the text is one too.
constexpr uint64_t separators(uint64_t bytes)
{
    return equal(bytes, ' ') | equal(bytes, '\t') | equal(bytes, '\r') | equal(bytes, '\n') | equal(bytes, 0);
}

constexpr bool isSeparator(char c) { return c == ' ' || c == '\t' || c == '\r' || c == '\n'; }

struct Text {
    // Empty texts may have no address.
    Text(const char* text, uint32_t length) : bytes(length ? text : ""), size(length) {}

    const char* bytes;
    uint32_t size;

    // The eight bytes from there on, zeros behind the end.
    uint64_t eight(uint32_t at) const
    {
        if (at + 8 <= size)
            return loadNumber<uint64_t>(bytes + at);
        if (at >= size)
            return 0;
        if (size >= 8)
            return loadNumber<uint64_t>(bytes + size - 8) >> 8 * (at + 8 - size);
        uint64_t word = 0;
        for (uint32_t i = size; i-- > at;)
            word = word << 8 | uint8_t(bytes[i]);
        return word;
    }
};

// What a search can look for. Each answers the marks in the eight bytes at a
// place; those behind the text's end don't count.

// Long stretches are passed in larger steps, where marks are only counted: each is -1 there.
using Sixteen [[gnu::vector_size(16)]] = signed char;

Sixteen sixteenAt(const char* bytes)
{
    Sixteen sixteen;
    std::memcpy(&sixteen, bytes, sizeof sixteen);
    return sixteen;
}

uint32_t countOf(Sixteen marks)
{
    const auto halves = std::bit_cast<std::array<uint64_t, 2>>(-marks);
    return uint32_t((halves[0] + halves[1]) * ones >> 56);
}

// Commas outside quotes.
struct Commas {
    static Sixteen marksAt(const char* bytes) { return sixteenAt(bytes) == ','; }
    static Sixteen stopsAt(const char* bytes) { return (sixteenAt(bytes) == '"') | (sixteenAt(bytes) == 0); }

    uint64_t quoted = 0;  // all ones: the bytes so far end within quotes

    uint64_t operator()(const Text&, uint32_t, uint64_t bytes)
    {
        const uint64_t commas = equal(bytes, ',');
        const uint64_t quotes = equal(bytes, '"') >> 7;
        if ((quotes | quoted) == 0)
            return commas;
        // Each byte gets the number of quotes up to it; odd ones are inside.
        const uint64_t inside = (quotes * ones << 7 & highs) ^ (quoted & highs);
        quoted = inside >> 63 ? ~uint64_t{0} : 0;
        return commas & ~inside;
    }
};

struct LineEnds {
    static Sixteen marksAt(const char* bytes) { return (sixteenAt(bytes) == '\r') & (sixteenAt(bytes + 1) == '\n'); }
    static Sixteen stopsAt(const char* bytes) { return sixteenAt(bytes) == 0; }

    uint64_t operator()(const Text& text, uint32_t at, uint64_t bytes) const
    {
        const uint64_t returns = equal(bytes, '\r');
        return returns ? returns & equal(text.eight(at + 1), '\n') : 0;
    }
};

struct WordStarts {
    uint64_t before = 0x80;  // the byte in front is a separator

    uint64_t operator()(const Text&, uint32_t, uint64_t bytes)
    {
        const uint64_t found = separators(bytes);
        const uint64_t starts = ~found & (found << 8 | before) & highs;
        before = found >> 56;
        return starts;
    }
};

// The separator behind each word, or the end of the text.
struct WordEnds {
    uint64_t before = 0;

    uint64_t operator()(const Text&, uint32_t, uint64_t bytes)
    {
        const uint64_t found = separators(bytes);
        const uint64_t ends = found & ~(found << 8 | before);
        before = found >> 56;
        return ends;
    }
};

struct Place {
    uint32_t passed;  // marks found, at most those wanted
    uint32_t at;      // of the last one; where the text ends when it has fewer
    uint32_t last;    // of the last one, in any case
};

template<class Marks> Place search(const Text& text, uint32_t from, uint32_t wanted, Marks marks)
{
    uint32_t passed = 0, last = from;
    for (uint32_t at = from;; at += 8) {
        const uint64_t bytes = text.eight(at);
        uint64_t found = marks(text, at, bytes);
        const uint64_t end = equal(bytes, 0);
        if (end)  // the end itself can be a mark: that of the last word
            found &= end ^ (end - 1);
        const uint32_t count = countOf(found);
        if (passed + count >= wanted) {
            for (uint32_t skip = wanted - passed; --skip;)
                found &= found - 1;
            last = at + uint32_t(std::countr_zero(found)) / 8;
            return {wanted, last, last};
        }
        passed += count;
        if (found)
            last = at + uint32_t(63 - std::countl_zero(found)) / 8;
        if (end)
            return {passed, at + uint32_t(std::countr_zero(end)) / 8, last};
    }
}

// Where the search for so many marks may begin; they become fewer by those in front of that place.
template<class Marks> uint32_t skipTowards(const Text& text, uint32_t at, uint32_t* wanted)
{
    constexpr uint32_t half = sizeof(Sixteen);
    for (; at + 2 * half < text.size; at += 2 * half) {
        const char* const bytes = text.bytes + at;
        const uint32_t count = countOf(Marks::marksAt(bytes) + Marks::marksAt(bytes + half));
        if (count >= *wanted || countOf(Marks::stopsAt(bytes) | Marks::stopsAt(bytes + half)))
            break;
        *wanted -= count;
    }
    return at;
}

uint32_t endOf(const Text& text) { return uint32_t(strnlen(text.bytes, text.size)); }

}

void findItemEnds(std::string_view bytes, std::vector<uint16_t>& out)
{
    const Text text{bytes.data(), uint32_t(bytes.size())};
    const uint32_t size = endOf(text);
    Commas commas;
    out.clear();
    for (uint32_t at = 0; at < size; at += 8)
        for (uint64_t found = commas(text, at, text.eight(at)); found; found &= found - 1)
            out.push_back(uint16_t(at + uint32_t(std::countr_zero(found)) / 8));
    out.push_back(uint16_t(size));
}

namespace {

void report(FoundChunk* out, uint32_t found, uint32_t start, uint32_t end, uint32_t missing = 0)
{
    *out = {0, uint16_t(found), uint16_t(start), uint16_t(end - start), uint16_t(missing)};
}

// Scripts ask for item 1, item 2, item 3 ... of a long text. The last chunk found
// is remembered with all that stands in front of it: to see that this is still
// the same takes a tenth of the time of a search.
class Remembered {
public:
    // A chunk from which the search can go on; at first there is only the text's beginning.
    struct Chunk {
        uint32_t number = 1, start = 0;
    };

    Chunk before(const Text& text, uint32_t number) const
    {
        const bool isSame = last_.start && last_.number <= number && last_.start <= text.size
            && std::memcmp(front_.data(), text.bytes, last_.start) == 0;
        return isSame ? last_ : Chunk();
    }

    // known: what the search began with.
    void keep(const Text& text, Chunk found, Chunk known)
    {
        constexpr uint32_t worthIt = 512;
        if (found.start < worthIt)
            return;
        front_.resize(std::max<size_t>(front_.size(), found.start));
        std::copy(text.bytes + known.start, text.bytes + found.start, front_.data() + known.start);
        last_ = found;
    }

private:
    Chunk last_;
    std::vector<char> front_;
};

template<class Marks>
void findBetween(const Text& text, uint32_t separator, uint32_t first, uint32_t count, FoundChunk* out)
{
    static Remembered remembered;
    const Remembered::Chunk known = remembered.before(text, first);
    uint32_t start = known.start;
    if (uint32_t wanted = first - known.number) {
        start = skipTowards<Marks>(text, start, &wanted);
        const Place before = search(text, start, wanted, Marks());
        if (before.passed < wanted)
            return report(out, 0, before.at, before.at, wanted - before.passed);
        start = before.at + separator;
        remembered.keep(text, {first, start}, known);
    }
    const Place behind = search(text, start, count, Marks());
    report(out, behind.passed < count ? behind.passed + 1 : count, start, behind.at);
}

void findWords(const Text& text, uint32_t first, uint32_t count, FoundChunk* out)
{
    static Remembered remembered;
    const Remembered::Chunk known = remembered.before(text, first);
    const uint32_t wanted = first - known.number + 1;
    const Place start = search(text, known.start, wanted, WordStarts());
    if (start.passed < wanted)
        return report(out, 0, start.at, start.at);
    remembered.keep(text, {first, start.at}, known);
    const Place end = search(text, start.at, count, WordEnds());
    report(out, end.passed, start.at, end.last);
}

// With characters of two bytes.

uint32_t characterBytes(const Text& text, uint32_t at)
{
    return leadBytes().lead[uint8_t(text.bytes[at])] && at + 1 < text.size ? 2 : 1;
}

// A character of two bytes is a word by itself.
uint32_t chunkEnd(uint16_t type, const Text& text, uint32_t start)
{
    uint32_t at = start + characterBytes(text, start);
    if (type == ChunkCharacter || at == start + 2)
        return at;
    while (at < text.size && text.bytes[at] && !isSeparator(text.bytes[at]) && characterBytes(text, at) == 1)
        at++;
    return at;
}

// Calls back with start and end of each character or word until told to stop.
template<class Visit> void walk(uint16_t type, const Text& text, Visit visit)
{
    for (uint32_t at = 0; at < text.size;) {
        if (type == ChunkWord && isSeparator(text.bytes[at])) {
            at++;
            continue;
        }
        const uint32_t end = chunkEnd(type, text, at);
        if (!visit(at, end))
            return;
        at = end;
    }
}

void findDouble(uint16_t type, const Text& text, uint32_t first, uint32_t count, FoundChunk* out)
{
    uint32_t number = 0, start = text.size, end = text.size;
    walk(type, text, [&](uint32_t from, uint32_t to) {
        if (++number == first)
            start = from;
        if (number >= first)
            end = to;
        return number < first + count - 1;
    });
    report(out, number < first ? 0 : number - first + 1, start, end);
}

uint32_t countCharacters(const Text& text)
{
    if (!leadBytes().any)
        return text.size;
    uint32_t count = 0;
    walk(ChunkCharacter, text, [&](uint32_t, uint32_t) { return ++count, true; });
    return count;
}

}

uint16_t CdbCHUNKend(uint16_t type, const char* bytes, uint16_t length)
{
    const Text text{bytes, length};
    if (length == 0 || type == ChunkByte)
        return length != 0;
    if (*bytes == 0)
        return 0;
    switch (type) {
    case ChunkItem:
        return uint16_t(search(text, 0, 1, Commas()).at);
    case ChunkLine:
        return uint16_t(search(text, 0, 1, LineEnds()).at);
    case ChunkWord:
        if (isSeparator(*bytes))
            return 0;
        if (!leadBytes().any)
            return uint16_t(search(text, 0, 1, WordEnds()).at);
        break;
    }
    return uint16_t(chunkEnd(type, text, 0));
}

uint16_t CdbSkipSep(uint16_t type, const char* text, uint16_t length)
{
    switch (type) {
    case ChunkItem:
        return std::min<uint16_t>(length, 1);
    case ChunkLine:
        return std::min<uint16_t>(length, 2);
    case ChunkWord:
        return uint16_t(std::find_if_not(text, text + length, isSeparator) - text);
    default:
        return 0;
    }
}

int CdbCHUNKfind(uint16_t type, uint16_t first, uint16_t extra, const char* bytes, uint16_t length, FoundChunk* out)
{
    first = std::max<uint16_t>(first, 1);
    const uint32_t count = uint32_t{extra} + 1;
    Text text{bytes, length};
    if (type == ChunkCharacter)
        text.size = uint32_t(strnlen(text.bytes, std::min<size_t>(length, 2 * (size_t{first} + count))));
    if (type == ChunkByte || (type == ChunkCharacter && !leadBytes().any)) {
        const uint32_t start = std::min(first - 1u, text.size);
        report(out, std::min(count, text.size - start), start, start + std::min(count, text.size - start));
    } else if (length == 0 || *bytes == 0) {
        report(out, 0, 0, 0, type == ChunkItem || type == ChunkLine ? first - 1u : 0);
    } else if (type == ChunkItem) {
        findBetween<Commas>(text, 1, first, count, out);
    } else if (type == ChunkLine) {
        findBetween<LineEnds>(text, 2, first, count, out);
    } else if (type == ChunkWord && !leadBytes().any) {
        findWords(text, first, count, out);
    } else {
        findDouble(type, {bytes, endOf(text)}, first, count, out);
    }
    return out->found >= count;
}

void CdbCHUNKlast(uint16_t type, const char* bytes, uint16_t length, LastChunk* out)
{
    *out = {};
    if (type == ChunkByte) {
        if (length)
            *out = {0, length, uint16_t(length - 1), 1};
        return;
    }
    const Text text{bytes, endOf({bytes, length})};
    if (text.size == 0)
        return;
    uint32_t count = 0, start = 0;
    if (type == ChunkItem) {
        const Place last = search(text, 0, all, Commas());
        count = last.passed + 1;
        start = last.passed ? last.last + 1 : 0;
    } else if (type == ChunkLine) {
        // Behind a line end at the very end there is no further line.
        const bool ended = text.size >= 2 && std::memcmp(bytes + text.size - 2, "\r\n", 2) == 0;
        const Place last = search({bytes, text.size - (ended ? 2 : 0)}, 0, all, LineEnds());
        count = last.passed + 1;
        start = last.passed ? last.last + 2 : 0;
    } else if (type == ChunkWord && !leadBytes().any) {
        const Place last = search(text, 0, all, WordStarts());
        count = last.passed;
        start = last.last;
    } else if (type == ChunkCharacter && !leadBytes().any) {
        count = text.size;
        start = text.size - 1;
    } else {
        walk(type, text, [&](uint32_t from, uint32_t) { return count++, start = from, true; });
    }
    if (count)
        *out = {0, uint16_t(count), uint16_t(start), uint16_t(countCharacters({bytes + start, text.size - start}))};
}

uint32_t CdbCHUNKremove(uint16_t type, const char* text, uint16_t length, uint16_t start, uint16_t chunkLength)
{
    uint32_t from = start, end = uint32_t{start} + chunkLength;
    if (type == ChunkWord && chunkLength == 0) {
        // The text has no such word.
    } else if (end < length) {
        if (type == ChunkWord)
            while (end < length && text[end] == ' ')
                end++;
        else
            end += CdbSkipSep(type, text + end, uint16_t(length - end));
    } else if (type == ChunkItem) {
        from -= from >= 1 && text[from - 1] == ',';
    } else if (type == ChunkLine) {
        from -= from >= 2 && std::memcmp(text + from - 2, "\r\n", 2) == 0 ? 2 : 0;
    } else if (type == ChunkWord) {
        while (from > 0 && text[from - 1] == ' ')
            from--;
    }
    return (end - from) << 16 | from;
}

}
