// The form in which books keep the text of scripts.

#include "compiler/inner/source.h"

#include <doctest/doctest.h>

#include <random>

using namespace compiler;

namespace {

std::string hexOf(std::span<const uint8_t> bytes)
{
    std::string text;
    char digits[4];
    for (const uint8_t byte : bytes) {
        std::snprintf(digits, sizeof digits, "%02X ", byte);
        text += digits;
    }
    return text;
}

std::vector<uint8_t> bytesOf(std::string_view text) { return {text.begin(), text.end()}; }

}

TEST_CASE("a text is stored byte by byte as books have it")
{
    // A run is stored as FF, the byte and its count less one, so "...." is FF 2E 03 and 257 dashes
    // are a full run of 256 and a single dash. A byte that would read as a code is stored as a run
    // of one, as for \xE9. Blanks have shorter codes, F0 for 2 up to FE for 16, and EF is a line
    // end with 15 blanks.
    const struct {
        // A repeated word becomes a reference whose distance counts bytes of the stream, not of
        // the text. In the last case C1 09 means 3 + 1 bytes from 3 + 9 before, which is the start
        // of the stream, although 266 characters of text precede it.
        std::string text, stored;
        // A marked text starts with F8. Ten blanks at the start of an unmarked one therefore
        // become F7 and a plain blank, while after an "x" they can be F8.
        bool marked = false;
    } cases[] = {
        {"", "00 "},
        {"to handle x", "80 81 78 00 "},
        {"to", "A0 00 "},
        {"into\r\n", "AC E0 00 "},
        {"visible 5", "92 62 35 00 "},       // word 610
        {"(charCount)", "28 B2 80 29 00 "},  // word 640; charcount is 85
        {"  ", "F0 00 "},
        {std::string(16, ' '), "FE 00 "},
        {std::string(17, ' '), "FE 20 00 "},
        {std::string(10, ' '), "F7 20 00 "},  // F8 would be the mark
        {std::string(10, ' '), "F8 F8 00 ", true},
        {"x" + std::string(10, ' '), "78 F8 00 "},
        {"\r\n" + std::string(20, ' '), "EF F3 00 "},
        {"\r\r\n\n", "0D E0 0A 00 "},
        {"...", "2E 2E 2E 00 "},
        {"....", "FF 2E 03 00 "},
        {"\xE9", "FF E9 00 00 "},
        {std::string(257, '-'), "FF 2D FF 2D 00 "},
        {"ab ab", "61 62 20 61 62 00 "},
        {"abc abc", "61 62 63 20 C0 01 00 "},
        {"total=total+1", "74 6F 74 61 6C 3D C2 03 2B 31 00 "},         // 3 + 2 bytes, from 3 + 3 before
        {"abcd abcx abcd", "61 62 63 64 20 61 62 63 78 20 C1 07 00 "},  // all of the word, or nothing
        {"abcd" + std::string(260, '\n') + "x abcd", "61 62 63 64 FF 0A FF FF 0A 03 78 20 C1 09 00 "},
    };
    for (const auto& [text, stored, marked] : cases) {
        CAPTURE(text);
        const auto stream = CompressScript(text, marked);
        REQUIRE(stream);
        CHECK(hexOf(*stream) == stored);
        const auto script = ExpandScript(*stream);
        REQUIRE(script);
        CHECK(script->text == text);
        CHECK(script->marked == marked);
    }
}

TEST_CASE("whatever was compressed comes back")
{
    static constexpr std::string_view pieces[] = {
        "to",
        "handle",
        "buttonClick",
        "end",
        "put",
        "into",
        "fillColor",
        "ButtonClick",
        "total",
        "total_2",
        "counterOfWords",
        "x",
        " ",
        " ",
        " ",
        "  ",
        "                    ",
        "\r\n",
        "\r\n    ",
        "\r",
        "\n",
        "=",
        "\"",
        "--",
        "-----",
        "12",
        "3333",
        "(",
        ")",
        "\xE9",
        "\xC0\xC0",
        "\xE0",
        "rulers",
        "objectContainer",
        "firstPage",
        "syssendvellumiamessages",
    };
    // A fixed seed gives the same texts on each run.
    std::mt19937 random(1);
    for (int round = 0; round < 300; round++) {
        std::string text;
        // Every fiftieth round may grow a text of up to about 60000 bytes. A small variety uses
        // just the first few pieces and so repeats itself a lot.
        const size_t length = random() % (round % 50 ? 2000 : 60000), variety = 1 + random() % std::size(pieces);
        while (text.size() < length) {
            if (random() % 16)
                text += pieces[random() % variety];
            else
                text += char(1 + random() % 255);
        }
        const bool marked = random() % 2;
        const auto stream = CompressScript(text, marked);
        REQUIRE(stream);
        const auto script = ExpandScript(*stream);
        REQUIRE(script);
        CHECK(script->text == text);
        CHECK(script->marked == marked);
    }
}

TEST_CASE("a stream and a text have up to 65535 bytes")
{
    // Three bytes for each pair of different letters.
    std::string text;
    for (int n = 0; n < 21844; n++)
        text += char(n % 2 ? 0xE9 : 0xE8);
    // Each of the 21844 letters takes three bytes, which makes 65532; two dots and the final NUL
    // fill up 65535, and a third dot is too much.
    CHECK(CompressScript(text + "..", false)->size() == 65535);
    CHECK(!CompressScript(text + "...", false));

    // Runs of 256; the NUL counts.
    const auto runs = [](int count, std::string_view rest) {
        std::string stream;
        while (count--)
            stream += "\xFF.\xFF";
        return ExpandScript(bytesOf(stream + std::string(rest) + '\0'));
    };
    // 255 runs of 256 are 65280 bytes, and \xFD adds 254: 65534 and the NUL. One more byte in the
    // last run goes over the limit.
    CHECK(runs(255, "\xFF.\xFD")->text.size() == 65534);
    CHECK(!runs(255, "\xFF.\xFE"));
}

TEST_CASE("a damaged stream is refused")
{
    // Streams with a NUL inside give their length, since a view made from a plain literal would
    // end at the first NUL.
    const struct {
        const char* what;
        std::string_view stream;
    } cases[] = {
        {"no end", "abc"},
        {"nothing at all", ""},
        {"a word without its number", "\x90"},
        {"a word that there isn't", std::string_view("\x93\xE2\0", 3)},
        {"a run without a count", "\xFF."},
        {"a run of nothing", std::string_view("\xFF\0\3\0", 4)},
        {"a reference to before the beginning", std::string_view("ab\xC0\0\0", 5)},
        {"a reference to itself", std::string_view("abcdef\xD0\0\0\0", 10)},
        {"a reference without its distance", "abcdef\xD0\4"},
        {"a reference beyond itself", std::string_view("abcd\xC3\0\0", 7)},
    };
    for (const auto& [what, stream] : cases) {
        CAPTURE(what);
        CHECK(!ExpandScript(bytesOf(stream)));
    }
    // One that leads from reference to reference does end.
    std::string chain = "abcdef";
    // Each reference points three bytes back, which is the size of a reference, so from the second
    // one on it lands on the one before.
    for (int n = 0; n < 20000; n++)
        chain += std::string_view("\xD0\3\0", 3);
    // With 60007 bytes the stream is within the size limit, so its length isn't the reason for the
    // refusal.
    CHECK(!ExpandScript(bytesOf(chain + '\0')));
}
