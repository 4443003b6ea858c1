/*
 * Checks formatting, messages, sorting, letter case, code pages, the reading of numbers and the
 * report of mathematical faults. Many expectations stand in tables of input and result that a loop
 * compares. Where the locale of the C library could leak into a result, inBothLocales runs the
 * same check under C and under German, whose decimal comma would show. Byte texts are in code page
 * 1252 unless a case says otherwise, so accented letters are written as \x escapes.
 */
#include "platform/text.h"
#include "platform/codepage.h"
#include "platform/inner/wide.h"
#include "tests/platform/locales.h"

#include <doctest/doctest.h>

#include <clocale>
#include <cmath>
#include <cstdlib>
#include <functional>

using namespace platform;

namespace {

// Runs a check under the plain locale and under a foreign one.
void inBothLocales(const std::function<void()>& check)
{
    setenv("LOCPATH", testLocales().c_str(), 1);
    // setlocale may reuse the text it answers with, so the name is copied before the next call.
    const std::string before = std::setlocale(LC_ALL, nullptr);
    for (const char* locale : {"C", "de_DE.UTF-8"}) {
        CAPTURE(std::string(locale));
        // A locale that can't be set is accepted if the test has none of its own, and the check
        // then runs under C again.
        REQUIRE((std::setlocale(LC_ALL, locale) || testLocales().empty()));
        check();
    }
    std::setlocale(LC_ALL, before.c_str());
    unsetenv("LOCPATH");
}

}

TEST_CASE("formats print the same under every locale")
{
    inBothLocales([] {
        // Built inside the check, so that Format runs anew under each locale. With l an integer
        // still has 32 bits, but a 64-bit argument keeps its width even under %u. The huge width
        // is held down to a result of 65535 characters, 65534 blanks and the 1.
        const struct {
            std::string result, expected;
        } cases[] = {
            {Format("plain"), "plain"},
            {Format("%s and %s", "one", std::string("two")), "one and two"},
            {Format("%.3s|%5s|%-5s|", "abcdef", "ab", "cd"), "abc|   ab|cd   |"},
            {Format("%s", static_cast<const char*>(nullptr)), "(null)"},
            {Format("%c%c", 'a', 66), "aB"},
            {Format("%d %i %u", -5, 7, -1), "-5 7 4294967295"},
            {Format("%d", 0xFFFFFFFFu), "-1"},
            {Format("%ld %lu %lx", -1, -1, -1), "-1 4294967295 ffffffff"},
            {Format("%hd", 65535), "-1"},
            {Format("%u", uint64_t{1} << 40), "1099511627776"},
            {Format("%5d|%-5d|%05d|%+d|% d", 42, 42, -42, 42, 42), "   42|42   |-0042|+42| 42"},
            {Format("%.3d|%6.3d", 7, 7), "007|   007"},
            {Format("%x %X %#x %04lx", 255, 255, 255, 10), "ff FF 0xff 000a"},
            {Format("{%0.4X-%0.2X}", 10, 10), "{000A-0A}"},
            {Format("%p", reinterpret_cast<void*>(0xABCD)), "0000ABCD"},
            {Format("%*d|%-*d|", 4, 1, 4, 1), "   1|1   |"},
            {Format("100%%"), "100%"},
            {Format("%f %.2f %.0f", 1.5, 2.005, 2.5), "1.500000 2.00 2"},
            {Format("%e", 12345.678), "1.234568e+004"},
            {Format("%.14e", 1e-200), "1.00000000000000e-200"},
            {Format("%E", 0.5), "5.000000E-001"},
            {Format("%g %g %g", 0.0001, 1e20, 100000.0), "0.0001 1e+020 100000"},
            {Format("%.15g", 0.1), "0.1"},
            {Format("%8.2f|%-8.2f|%08.2f", -1.5, -1.5, -1.5), "   -1.50|-1.50   |-0001.50"},
            // What doesn't fit together harms nobody.
            {Format("%s %s", 5), "5 "},
            {Format("%d", "text"), "text"},
            {Format("%f", 2), "2.000000"},
            {Format("50%"), "50"},
            {Format("%99999999999999d", 1).substr(65534), "1"},
        };
        for (const auto& c : cases)
            CHECK(c.result == c.expected);
    });

    char buffer[6];
    // The answer counts what was written: 6 bytes hold five letters and the closing zero.
    CHECK(wsprintf(buffer, "%s", "longer") == 5);
    CHECK(buffer == std::string_view("longe"));
}

TEST_CASE("messages put their inserts where the translation wants them")
{
    // An insert without an argument stays as it is, %0 ends the text, and a number without a
    // message gives an empty text.
    const struct {
        std::string result, expected;
    } cases[] = {
        {FormatMessage("%2 before %1", "a", "b"), "b before a"},
        {FormatMessage("%1!d! of %2!04lx!", 3, 255), "3 of 00ff"},
        {FormatMessage("100%%, %1%n", "x"), "100%, x\r\n"},
        {FormatMessage("%1 %3", "only"), "only %3"},
        {FormatMessage("end%0 not this"), "end"},
        {FormatMessage(5), "Access was refused.\r\n"},
        {FormatMessage(12007), "The name of the server was not found.\r\n"},
        {FormatMessage(99999), ""},
    };
    for (const auto& c : cases)
        CHECK(c.result == c.expected);
}

TEST_CASE("words are ordered by letters, then accents, then case, then hyphens")
{
    // The order of the table is the expectation, so a new word must go to its exact place. Coop
    // stands behind co-op since case outweighs a hyphen, and co\xF6p behind both since an accent
    // outweighs case. One literal is split after \xDF because the e would be read as a hex digit.
    const char* const words[] = {
        "",
        " ",
        "#",
        "_x",
        "1",
        "10",
        "1st",
        "\xB2",
        "3",
        "a",
        "A",
        "\xE1",
        "\xC4",
        "ab",
        "\xE6on",
        "b",
        "co",
        "coop",
        "co-op",
        "Coop",
        "co\xF6p",
        "coopt",
        "cote",
        "cot\xE9",
        "c\xF4te",
        "\xD0",
        "it's",
        "its a",
        "na\xEFve",
        "stra\xDF"
        "e",
        "strasse2",
        "we're",
        "were1",
        "z",
        "\x9E",
    };
    inBothLocales([&] {
        for (size_t i = 0; i < std::size(words); i++) {
            for (size_t j = 0; j < std::size(words); j++) {
                CAPTURE(std::string(words[i]));
                CAPTURE(std::string(words[j]));
                // Gives -1, 0 or 1 by place: i = 2 and j = 5 make 0 - 1 = -1. Each pair is tried
                // both ways round.
                CHECK(lstrcmp(words[i], words[j]) == (i > j) - (i < j));
            }
        }
    });
    // Case alone is ignored here, while accents and hyphens still decide.
    CHECK(lstrcmpi("Vellumia", "VELLUMIA") == 0);
    CHECK(lstrcmpi("\xC4pfel", "\xE4PFEL") == 0);
    CHECK(lstrcmpi("apfel", "\xE4pfel") == -1);
    CHECK(lstrcmpi("co-op", "COOP") == 1);
}

TEST_CASE("letter case follows code page 1252, or A to Z where a protocol asks for it")
{
    char text[] = "\xC4"
                  "B\x8A\xD7\x9F";
    // Changes text itself, so CharUpper below starts from the lower-case bytes. \xD7 is a sign
    // without case and stays.
    CHECK(CharLower(text)
          == std::string_view("\xE4"
                              "b\x9A\xD7\xFF"));
    CHECK(CharUpper(text)
          == std::string_view("\xC4"
                              "B\x8A\xD7\x9F"));
    CHECK(CharUpper('\xDF') == '\xDF');
    CHECK(IsCharUpper('\xC4'));
    CHECK_FALSE(IsCharUpper('\xE4'));
    CHECK(AsciiLower("\xC4"
                     "B")
          == "\xC4"
             "b");
    CHECK(AsciiCompare("ABC", "abd") == -1);
    // Outside A to Z the bytes are compared as they are, and 0xC4 is below 0xE4.
    CHECK(AsciiCompare("\xC4", "\xE4") == -1);
}

TEST_CASE("every byte survives the way to Unicode and back")
{
    std::string all;
    for (int c = 0; c < 256; c++)
        all += char(c);
    CHECK(Bytes(Wide(all)) == all);
    CHECK(FromUtf8(Utf8(all)) == all);
    CHECK(Wide("\x80") == u"\u20AC");
    // The last sign takes two units of UTF-16 but gives one question mark.
    CHECK(Bytes(u"a\u0416\U0001F600b") == "a??b");
    CHECK(FromUtf8("a\xC3\xA4\xFF\xE2\x82") == "a\xE4??");
    // What the code page lacks is spelled out where possible: the fraction gets a blank before it,
    // the loose accent joins its letter, and the blank without width vanishes.
    CHECK(InCodePage(u"1⅔ cup, −5 μl ≥ ﬁne H₂O € a\u0301 \u200BąЖ\U0001F600")
          == "1 2/3 cup, -5 \xB5l >= fine H2O \x80 \xE1 ???");
    // One ^ serves a whole run of raised digits. A lone \xB2 exists in the code page and stays.
    CHECK(InCodePage(u"10⁶ 10¹⁵ 10⁻⁹ 5 m² 31′ 12″") == "10^6 10^15 10^-9 5 m\xB2 31' 12''");

    for (const uint32_t page : {1250u, 1251u, 932u}) {
        CAPTURE(page);
        char16_t wide[300];
        char back[300];
        // In page 932 the bytes \x83\x41 are one character, so 4 bytes become 3 characters.
        const std::string bytes = page == 932 ? "a\x83\x41\xB1" : all;
        const int length = MultiByteToWideChar(page, 0, bytes.data(), int(bytes.size()), wide, 300);
        CHECK(length == (page == 932 ? 3 : 256));
        CHECK(WideCharToMultiByte(page, 0, wide, length, back, 300) == int(bytes.size()));
        CHECK(std::string_view(back, bytes.size()) == bytes);
    }
    char small[2];
    // A length of -1 takes in the closing zero, hence 4. Too little room gives 0.
    CHECK(WideCharToMultiByte(CP_ACP, 0, u"abc", -1, nullptr, 0) == 4);
    CHECK(WideCharToMultiByte(CP_ACP, 0, u"abc", -1, small, 2) == 0);
}

TEST_CASE("numbers are read up to the first foreign character")
{
    // The used count includes leading blanks, so "  -1e3x" takes 6. An exponent without digits is
    // left unread, so "2e" takes 1.
    const struct {
        const char* text;
        double number;
        size_t used;
    } reals[] = {
        {"12.5", 12.5, 4}, {"  -1e3x", -1000, 6}, {"1,5", 1, 1}, {".5", 0.5, 2}, {"2e", 2, 1}, {"0x10", 0, 1},
        {"inf", 0, 0},     {"nan", 0, 0},         {"-", 0, 0},   {".", 0, 0},    {"", 0, 0},   {"1e999", HUGE_VAL, 5},
    };
    inBothLocales([&] {
        for (const auto& c : reals) {
            CAPTURE(std::string(c.text));
            // Starting at 99 shows that the count is set even when nothing is read.
            size_t used = 99;
            CHECK(NumberOfText(c.text, &used) == c.number);
            CHECK(used == c.used);
        }
    });
    // Base 0 goes by the prefix, so 08 is octal and stops before the 8. Numbers that are too large
    // are held at the limit, yet all their digits count as used.
    const struct {
        const char* text;
        int base;
        int32_t number;
        size_t used;
    } integers[] = {
        {" 42abc", 10, 42, 3},
        {"-7", 10, -7, 2},
        {"99999999999", 10, INT32_MAX, 11},
        {"-99999999999999999999", 10, INT32_MIN, 21},
        {"0x1F", 0, 31, 4},
        {"017", 0, 15, 3},
        {"08", 0, 0, 1},
        {"0x", 0, 0, 1},
        {"ff", 16, 255, 2},
        {"x", 10, 0, 0},
        {"+5", 10, 5, 2},
    };
    for (const auto& c : integers) {
        CAPTURE(std::string(c.text));
        size_t used = 99;
        CHECK(IntegerOfText(c.text, c.base, &used) == c.number);
        CHECK(used == c.used);
    }
    // LowBits keeps the lower 32 bits instead of the limit: 4294967295 has them all set, which is
    // -1.
    CHECK(IntegerOfText("4294967295", 10, nullptr, Excess::LowBits) == -1);
}

TEST_CASE("a fault of the mathematics is told once")
{
    // Empties what earlier code may have left.
    TakeMathFault();
    // volatile has the sums done at run time, since a result worked out by the compiler would
    // raise no fault.
    volatile double zero = 0, big = 1e308, small = 1e-308;
    volatile double result = 1 / zero;
    CHECK(TakeMathFault() == MathFault::DivideByZero);
    CHECK(TakeMathFault() == MathFault::None);
    result = big * 10;
    CHECK(TakeMathFault() == MathFault::Overflow);
    result = small * 1e-10;
    CHECK(TakeMathFault() == MathFault::Underflow);
    result = std::acos(big);
    CHECK(TakeMathFault() == MathFault::Invalid);
    (void)result;
}
