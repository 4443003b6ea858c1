/*
 * Checks the search for characters, items, lines, words and bytes in a text against a slow search
 * that goes character by character. chunksOf lists the chunks of a whole text, and the random
 * tests work out from this list what CdbCHUNKfind, CdbCHUNKlast and CdbCHUNKend must return.
 * Tables of fixed cases add what the list doesn't model: text with a zero byte inside, removal
 * along with a separator, and characters of two bytes. Chunk numbers start at 1, while positions
 * in the text start at 0.
 */
#include "base/value/chunks.h"

#include "base/value/inner/chunks.h"
#include "common/guards.h"

#include <doctest/doctest.h>

#include <algorithm>
#include <random>
#include <string>
#include <vector>

namespace {

// The end is exclusive, so an empty item has start and end alike.
struct Chunk {
    size_t start, end;
};

// All chunks of a text, found one character after the other.
std::vector<Chunk> chunksOf(uint16_t type, std::string_view text)
{
    const auto isBlank = [&](size_t i) { return std::string_view(" \t\r\n").find(text[i]) != std::string_view::npos; };
    std::vector<Chunk> chunks;
    bool quoted = false;
    size_t start = 0, i = 0;
    for (; i < text.size(); i++) {
        // Quotes matter for items alone: a comma between them separates nothing. The quotes
        // themselves stay part of the item.
        if (text[i] == '"')
            quoted = !quoted;
        if (type == ChunkCharacter || type == ChunkByte) {
            chunks.push_back({i, i + 1});
        } else if (type == ChunkItem && text[i] == ',' && !quoted) {
            chunks.push_back({start, i});
            start = i + 1;
        } else if (type == ChunkLine && text.substr(i, 2) == "\r\n") {
            chunks.push_back({start, i});
            // Steps over the line feed too, so the next line starts behind both characters. In
            // "a\r\nb" the first line is 0 to 1 and the second starts at 3.
            start = ++i + 1;
        } else if (type == ChunkWord && !isBlank(i) && (i + 1 == text.size() || isBlank(i + 1))) {
            // A word is noticed at its last character and then followed back to its first. In "a
            // b" that happens at 0 and at 3, which gives 0 to 1 and 3 to 4.
            start = i;
            while (start > 0 && !isBlank(start - 1))
                start--;
            chunks.push_back({start, i + 1});
        }
    }
    // What follows the last separator is a chunk as well, even when it is empty: "a," has the
    // items 0 to 1 and 2 to 2. An empty text has none.
    if (!text.empty() && (type == ChunkItem || type == ChunkLine))
        chunks.push_back({start, text.size()});
    return chunks;
}

// A buffer of just this size, so that a read behind it is seen.
struct Exact {
    explicit Exact(std::string_view text) : bytes(text.begin(), text.end()) { bytes.shrink_to_fit(); }
    const char* data() const { return bytes.data(); }
    uint16_t size() const { return uint16_t(bytes.size()); }

    std::vector<char> bytes;
};

}

TEST_CASE("chunks of any text are where a search by single characters finds them")
{
    std::mt19937 random(5);
    const std::string_view letters = "ab,,\" \t\r\n\r\n\xE9";
    for (int round = 0; round < 20'000; round++) {
        std::string text;
        for (size_t left = random() % 40; left > 0; left--)
            text += random() % 6 ? letters[random() % letters.size()] : '\r';
        // Turns the second of two carriage returns into a line feed, so that whole line ends come
        // up often among the random characters.
        for (size_t at = 0; (at = text.find("\r\r", at)) != text.npos;)
            text[at + 1] = '\n';
        const Exact exact(text);
        for (const uint16_t type : {ChunkCharacter, ChunkItem, ChunkLine, ChunkWord, ChunkByte}) {
            CAPTURE(text);
            CAPTURE(type);
            const std::vector<Chunk> chunks = chunksOf(type, text);
            // The first chunk asked for may lie up to two past the last one, and up to two more
            // are asked for after it, so that requests partly or wholly behind the end occur too.
            const size_t first = 1 + random() % (chunks.size() + 2), extra = random() % 3;
            const bool exists = first <= chunks.size();
            const size_t last = std::min(chunks.size(), first + extra);
            const size_t start = exists ? chunks[first - 1].start : text.size();
            // An empty text counts as one item or line here, so that item 3 of it lacks two
            // separators and not three. Words, characters and bytes report nothing missing.
            const size_t missing =
                !exists && (type == ChunkItem || type == ChunkLine) ? first - std::max<size_t>(chunks.size(), 1) : 0;

            FoundChunk found;
            // The result is true just when the whole request exists. With three chunks, a first of
            // 2 and an extra of 2, it is false, yet found is 2 and the length reaches to the end
            // of the third.
            const int all = CdbCHUNKfind(type, uint16_t(first), uint16_t(extra), exact.data(), exact.size(), &found);
            REQUIRE(all == (first + extra <= chunks.size()));
            REQUIRE(found.found == (exists ? last - first + 1 : 0));
            REQUIRE(found.start == start);
            REQUIRE(found.length == (exists ? chunks[last - 1].end - start : 0));
            REQUIRE(found.missing == missing);

            // A line end at the very end begins no further line that counts.
            const size_t count = chunks.size() - (type == ChunkLine && text.ends_with("\r\n"));
            LastChunk end;
            CdbCHUNKlast(type, exact.data(), exact.size(), &end);
            REQUIRE(end.count == count);
            REQUIRE(end.lastStart == (count ? chunks[count - 1].start : 0));
            // The last length runs to the end of the text and not to the end of the chunk, so
            // blanks behind the last word are included.
            REQUIRE(end.lastLength == (count ? text.size() - chunks[count - 1].start : 0));

            if (exists)
                REQUIRE(CdbCHUNKend(type, exact.data() + start, uint16_t(text.size() - start))
                        == chunks[first - 1].end - start);
        }
    }
}

TEST_CASE("walking through a long text notices what changes in it")
{
    std::mt19937 random(11);
    for (const uint16_t type : {ChunkItem, ChunkLine, ChunkWord}) {
        const std::string separator = type == ChunkItem ? "," : type == ChunkLine ? "\r\n" : " ";
        std::string text;
        for (int i = 0; i < 1500; i++)
            text += std::to_string(random() % 1000) + separator;
        // The numbers rise one by one over the same text, which is changed in place now and then.
        // A position remembered from an earlier search must not be relied on after such a change.
        for (uint16_t number = 1; number < 1200; number++) {
            // Two characters give way to a separator or an x, so chunks are split and joined. The
            // text starts with 1500 separators, which leaves room for the losses, as number 1200
            // must still exist at the end.
            if (random() % 10 == 0)
                text.replace(random() % text.size(), 2, random() % 2 ? separator : "x");
            const std::vector<Chunk> chunks = chunksOf(type, text);
            FoundChunk found;
            CAPTURE(number);
            // The extra 1 asks for two chunks, so the length goes from the start of the one to the
            // end of the next, with the separator between them.
            REQUIRE(CdbCHUNKfind(type, number, 1, text.data(), uint16_t(text.size()), &found));
            REQUIRE(found.start == chunks[number - 1u].start);
            REQUIRE(found.length == chunks[number].end - found.start);
        }
    }
}

TEST_CASE("a missing item or line says how many separators the text lacks")
{
    // The start is the end of the text, where missing separators would be added: "a,b" has two
    // items, so item 5 lacks three. In the last case a zero byte ends the text at 3, and the
    // commas behind it don't count. Its length of 8 is given by hand because the literal would
    // otherwise stop at that zero.
    const struct {
        uint16_t type;
        std::string_view text;
        uint16_t first, start, missing;
    } cases[] = {
        {ChunkItem, "a,b", 5, 3, 3},   {ChunkItem, "", 3, 0, 2},
        {ChunkLine, "a\r\n", 4, 3, 2}, {ChunkWord, "a b ", 5, 4, 0},
        {ChunkWord, "  ", 1, 2, 0},    {ChunkItem, std::string_view("a,b\0,c,d", 8), 3, 3, 1},
    };
    for (const auto& c : cases) {
        CAPTURE(c.text);
        FoundChunk found;
        CHECK_FALSE(CdbCHUNKfind(c.type, c.first, 0, c.text.data(), uint16_t(c.text.size()), &found));
        CHECK(found.found == 0);
        CHECK(found.start == c.start);
        CHECK(found.length == 0);
        CHECK(found.missing == c.missing);
    }
}

TEST_CASE("a chunk goes with one separator")
{
    const struct {
        uint16_t type;
        std::string text;
        uint16_t start, length;
        std::string left;
    } cases[] = {
        {ChunkItem, "a,b", 2, 1, "a"},    {ChunkItem, "a,b", 0, 1, "b"},       {ChunkItem, "a", 0, 1, ""},
        {ChunkLine, "a\r\nb", 3, 1, "a"}, {ChunkLine, "a\r\nb", 0, 1, "b"},    {ChunkWord, "a  b  c", 3, 1, "a  c"},
        {ChunkWord, "a  b", 3, 1, "a"},   {ChunkCharacter, "abc", 1, 1, "ac"}, {ChunkWord, "a  ", 3, 0, "a  "},
    };
    for (const auto& c : cases) {
        CAPTURE(c.text);
        // The span has its start in the low 16 bits and its length in the high ones. Removing the
        // last item of "a,b" takes the comma before it, so start 1 and length 2; removing the
        // first takes the comma behind it. A length of 0 removes nothing.
        const uint32_t span = CdbCHUNKremove(c.type, c.text.data(), uint16_t(c.text.size()), c.start, c.length);
        std::string text = c.text;
        CHECK(text.erase(span & 0xFFFF, span >> 16) == c.left);
    }
}

TEST_CASE("a character of two bytes is one character and a word of its own")
{
    LeadBytes japanese = leadBytes();
    japanese.any = true;
    // The end of the fill is exclusive, so 0x81 to 0x9F become lead bytes. The replacement below
    // is in force until the test ends.
    std::fill(&japanese.lead[0x81], &japanese.lead[0xA0], true);
    const Replaced page(leadBytes(), japanese);

    // Eight bytes but six characters. The second byte of each pair is also a plain letter, A or B,
    // so a search that overlooks the lead byte would find characters that aren't there.
    const std::string_view text = "ab\x83\x41\x83\x42 c";
    const struct {
        uint16_t type, first, start, length;
    } cases[] = {
        {ChunkCharacter, 3, 2, 2}, {ChunkCharacter, 5, 6, 1}, {ChunkByte, 3, 2, 1},
        {ChunkWord, 1, 0, 2},      {ChunkWord, 2, 2, 2},      {ChunkWord, 4, 7, 1},
    };
    for (const auto& c : cases) {
        CAPTURE(c.first);
        FoundChunk found;
        CHECK(CdbCHUNKfind(c.type, c.first, 0, text.data(), uint16_t(text.size()), &found));
        CHECK(found.start == c.start);
        CHECK(found.length == c.length);
        CHECK(CdbCHUNKend(c.type, text.data() + c.start, uint16_t(text.size() - c.start)) == c.length);
    }
    LastChunk last;
    CdbCHUNKlast(ChunkCharacter, text.data(), uint16_t(text.size()), &last);
    CHECK(last.count == 6);
    CdbCHUNKlast(ChunkItem, text.data(), uint16_t(text.size()), &last);
    // The text has no comma and is one item of 8 bytes, yet 6 is expected: this length counts a
    // pair of bytes once.
    CHECK(last.lastLength == 6);
}
