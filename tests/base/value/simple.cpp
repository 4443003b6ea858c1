/*
 * Takes numbers, points, rectangles, colours and icons through texts, streams and copies, and pins
 * down limits, rounding and error codes on the way. Most cases run a table through Client, which
 * gives back the resulting text or the word error with the packet's code. Where single examples
 * would prove too little, loops over random numbers or a grid of colours follow or replace the
 * table. The case about copies also needs a heap frame: its values are made in frame 1 and copied
 * to the global frame.
 */
#include "base/value/simple.h"

#include "tests/base/value/client.h"

#include <cmath>
#include <cstring>
#include <random>

TEST_CASE("what counts as a number in a text, and what it becomes")
{
    Client client;
    // An integer runs from -33554432 to 33554431, and a fraction is accepted only if it is zero:
    // "12.000" is 12, but "12.5" is refused. A $ and a % may each stand once, before or after the
    // number, and a minus comes after them: "$%- 12 " is -12, while " -$12" and "$12$" fail. For
    // doubles, a result too large is an error but one too small becomes 0, and hexadecimal digits
    // must fit in 32 bits.
    const struct {
        // The kind asked for also decides the error: 8142 for integers, 8140 for longs and 8144
        // for doubles.
        KIND kind;
        std::string_view text;
        std::string result;
    } cases[] = {
        {KindInteger, "12.000", "12"},
        {KindInteger, "12.", "12"},
        {KindInteger, ".0", "0"},
        {KindInteger, "12.5", "error 8142"},
        {KindInteger, "1e2", "error 8142"},
        {KindInteger, "$ 12", "12"},
        {KindInteger, " -$12", "error 8142"},
        {KindInteger, "$%- 12 ", "-12"},
        {KindInteger, "12 $%\t", "12"},
        {KindInteger, "$12$", "error 8142"},
        {KindInteger, "12%%", "error 8142"},
        {KindInteger, "0x1F", "31"},
        {KindInteger, "+0X1f", "31"},
        {KindInteger, "-0x10", "-16"},
        {KindInteger, "0x", "error 8142"},
        {KindInteger, "33554431", "33554431"},
        {KindInteger, "33554432", "error 8142"},
        {KindInteger, "-33554432", "-33554432"},
        {KindInteger, "", "error 8142"},
        {KindInteger, "1 2", "error 8142"},
        {KindLong, "3000000000", "error 8140"},
        {KindLong, "-2147483648", "-2147483648"},
        {KindLong, "2147483648", "error 8140"},
        {KindDouble, "12.5", "12.5"},
        {KindDouble, "-.5E1", "-5"},
        {KindDouble, "+-5", "error 8144"},
        {KindDouble, "1-2", "error 8144"},
        {KindDouble, "1.2.3", "error 8144"},
        {KindDouble, "1e5e5", "error 8144"},
        {KindDouble, "1e", "error 8144"},
        {KindDouble, ".", "error 8144"},
        {KindDouble, "nan", "error 8144"},
        {KindDouble, "1e999", "error 8144"},
        {KindDouble, "1e-999", "0"},
        {KindDouble, "-0x10", "-16"},
        {KindDouble, "0xFFFFFFFF", "4294967295"},
        {KindDouble, "0x100000000", "error 8144"},
        {KindDouble, "", "error 8144"},
        {KindLitDbl, "", "error 8144"},
        {KindLitDbl, "1", "error 0"},
    };
    for (const auto& c : cases) {
        CAPTURE(c.text);
        CAPTURE(int(c.kind));
        CHECK(client.as(c.kind, c.text) == c.result);
    }
    // The radix comes from the caller, so "17" is 15 in base 8 and 17 in base 10, and "%17" in
    // base 8 is 15 as well. A 0x prefix is refused here even in base 16. The number -1 stands for
    // a refusal, which works because no row expects -1 as a result.
    const struct {
        std::string_view text;
        uint16_t radix;
        double number;
    } radixes[] = {
        {"101", 2, 5}, {"17", 8, 15}, {"17", 10, 17},  {"fF", 16, 255}, {"$17", 10, 17}, {"%17", 8, 15},
        {"12", 2, -1}, {"8", 8, -1},  {"1.5", 10, -1}, {"$f", 16, -1},  {"0xf", 16, -1},
    };
    for (const auto& c : radixes) {
        CAPTURE(c.text);
        double number;
        const int done = LPSTRtoDOUBLE(&client.packet, &number, c.text.data(), c.radix);
        // After a refusal the number is not read, since it may never have been set.
        CHECK((done ? number : -1) == c.number);
    }
}

TEST_CASE("numbers are written with 15 digits, and with an exponent where that is usual")
{
    Client client;
    // Fifteen significant digits hide the noise of binary fractions, so 0.1 + 0.2 is written as
    // 0.3. The exponent has at least three digits and starts at 1e15 on the large side. The form
    // follows the number before rounding: 999999999999999.9 is still below 1e15 and becomes
    // sixteen plain digits, where 1e15 itself is written 1e+015. Minus zero loses its sign.
    const struct {
        double number;
        std::string text;
    } cases[] = {
        {2.5, "2.5"},
        {3, "3"},
        {-0.0, "0"},
        {0.05, "5e-002"},
        {0.1, "0.1"},
        {-0.12345, "-0.12345"},
        {1e20, "1e+020"},
        {1e15, "1e+015"},
        {999999999999999, "999999999999999"},
        {999999999999999.9, "1000000000000000"},
        {0.1 + 0.2, "0.3"},
        {1.0 / 3, "0.333333333333333"},
        {2.0 / 3, "0.666666666666667"},
        {1234567.890625, "1234567.890625"},
        {1.5e-300, "1.5e-300"},
        {-1.7976931348623157e308, "-1.79769313486232e+308"},
        {0.99999999999999989, "1"},
    };
    for (const auto& c : cases) {
        CAPTURE(c.text);
        VALUE value;
        CHECK(VALUEnewDOUBLE(&client.packet, &value, c.number));
        CHECK(client.text(value) == c.text);
    }

    // Any number has the digits that the C library gives it.
    std::mt19937_64 random(7);
    // The fixed seed gives the same raw sequence in each run. Odd rounds scale a 53-bit integer,
    // which a double holds exactly, by a power of two from -90 to -11 and so reach very small
    // numbers; even rounds give numbers below 1e9 with up to seven decimals.
    for (int i = 0; i < 100'000; i++) {
        const double number = i % 2 ? std::ldexp(double(random() >> 11), int(random() % 80) - 90)
                                    : double(random() % 10'000'000'000'000'000) / 1e7;
        VALUE value;
        VALUEnewDOUBLE(&client.packet, &value, number);
        const std::string text = client.text(value);
        char expected[32];
        // One digit before the point and 14 after it make the same 15 digits. Both texts are read
        // back before they are compared, so a different layout of the exponent doesn't matter.
        std::snprintf(expected, sizeof expected, "%.14e", number);
        CAPTURE(text);
        REQUIRE(std::strtod(text.c_str(), nullptr) == std::strtod(expected, nullptr));
        VALUEfree(&client.packet, value);
    }
}

TEST_CASE("a number gets the smallest kind, except at the ends of a range")
{
    Client client;
    // Made from a long, the ends of the integer range still count as integers: 33554431 and
    // -33554432. Made from a double, they already become longs, and 2147483647 stays a double.
    // Rows must fit in an int32_t, because the same number is cast to one for the second call.
    const struct {
        double number;
        KIND fromDouble, fromLong;
    } cases[] = {
        {33554430, KindInteger, KindInteger},  {33554431, KindLong, KindInteger},
        {33554432, KindLong, KindLong},        {-33554431, KindInteger, KindInteger},
        {-33554432, KindLong, KindInteger},    {-33554433, KindLong, KindLong},
        {2147483646, KindLong, KindLong},      {2147483647, KindDouble, KindLong},
        {-2147483648.0, KindDouble, KindLong},
    };
    for (const auto& c : cases) {
        CAPTURE(c.number);
        VALUE value;
        CHECK(VALUEnewFromDouble(&client.packet, &value, c.number));
        CHECK(kindOf(value) == c.fromDouble);
        CHECK(VALUEnewFromLong(&client.packet, &value, int32_t(c.number)));
        CHECK(kindOf(value) == c.fromLong);
    }
    VALUE value;
    CHECK(VALUEnewFromDouble(&client.packet, &value, 0.5));
    CHECK(kindOf(value) == KindDouble);
}

TEST_CASE("halves round up, and what can't be rounded says why")
{
    Client client;
    // Halves go towards plus infinity, so 2.5 gives 3 and -2.5 gives -2. The range applies to the
    // rounded number: 2147483647.4 still fits. Without a sign the limit is that of 32 unsigned
    // bits, and 4294967295 arrives in the int32_t as the bit pattern of -1.
    const struct {
        double number;
        int isSigned;
        int64_t result;
    } cases[] = {
        {2.5, 1, 3},           {-2.5, 1, -2}, {2.4, 1, 2}, {2147483647.4, 1, 2147483647}, {-2147483648.5, 1, INT32_MIN},
        {4294967295.0, 0, -1},
    };
    int32_t result;
    for (const auto& c : cases) {
        CAPTURE(c.number);
        CHECK(VALUEround(&client.packet, &result, c.number, c.isSigned));
        CHECK(result == c.result);
    }
    CHECK_FALSE(VALUEround(&client.packet, &result, 3e9, 1));
    CHECK(textOf(&client.packet, client.packet.text) == "Value \"3000000000\" is out of range.");
    CHECK_FALSE(VALUEround(&client.packet, &result, -1, 0));

    client.packet.refuseFractions = 1;
    // Clears the code of the failures above, so that the 0 checked below shows that refusing a
    // fraction sets no code of its own.
    CDBresetPLErr(&client.packet);
    CHECK_FALSE(VALUEround(&client.packet, &result, 2.5, 1));
    CHECK(client.packet.code == 0);
    CHECK(VALUEround(&client.packet, &result, 2, 1));

    MathErrFloat();
    // Volatile keeps the compiler from working out the quotient itself, so the division happens at
    // run time, where the error can be noticed.
    volatile double zero = 0;
    volatile double quotient = 1 / zero;
    CHECK(std::isinf(quotient));
    CHECK(MathErrFloat());
    // The check before it leaves the error in place; MathError turns it into a text and takes it
    // away, so both checks that follow find nothing.
    CHECK(MathError(&client.packet));
    CHECK(textOf(&client.packet, client.packet.text) == "Error: Divide by zero.");
    CHECK_FALSE(MathErrFloat());
    CHECK_FALSE(MathError(&client.packet));
}

TEST_CASE("points, rectangles and colours in texts")
{
    Client client;
    // Coordinates may be fractions and are rounded, so " 1.5 ,0x10" is 2,16. KindColor reads hue,
    // lightness and saturation, and its text is worked out again from the stored colour: a
    // lightness of 25 comes back as 25.125, and white, given as 120,100,0, has lost its hue.
    const struct {
        KIND kind;
        std::string_view text;
        std::string result;
    } cases[] = {
        {KindPoint, "32767,-32767", "32767,-32767"},
        {KindPoint, " 1.5 ,0x10", "2,16"},
        {KindPoint, "32768,0", "error 8146"},
        {KindPoint, "1", "error 8146"},
        {KindPoint, "1,2,3", "error 8146"},
        {KindCPoint, "1,2", "error 8146"},
        {KindRect, "1,2,3,4", "1,2,3,4"},
        {KindRect, "1,2,3", "error 8042"},
        {KindRgbColor, "255,0,0", "255,0,0"},
        {KindRgbColor, "1, 2 ,3 \r\n", "1,2,3"},
        {KindRgbColor, "256,0,0", "error 8027"},
        {KindRgbColor, "1,2", "error 8027"},
        {KindRgbColor, "1,2,3,", "error 8027"},
        {KindRgbColor, "", "error 8144"},
        {KindColor, "0,50,100", "0,50,100"},
        {KindColor, "240,25,100", "240,25.125,100"},
        {KindColor, "120,100,0", "0,100,0"},
        {KindColor, "0,50,101", "error 8027"},
    };
    for (const auto& c : cases) {
        CAPTURE(c.text);
        CAPTURE(int(c.kind));
        CHECK(client.as(c.kind, c.text) == c.result);
    }
    VALUE value;
    VALUEfromSTRING(&client.packet, KindColor, &value, client.string("361,50,100"));
    CHECK(textOf(&client.packet, client.packet.text) == "Not a valid color: 361.");
    CHECK(VALUEfromSTRING(&client.packet, KindColor, &value, client.string("0,50,100")));
    // Hue 0 at half lightness and full saturation is pure red, which a COLORREF keeps in its
    // lowest byte.
    CHECK(value == makeValue(KindColor, 0xFF));
    // Coordinates have 16 bits with a sign, so -32768 is the last one that fits.
    CHECK(VALUEnewPOINT(&client.packet, &value, -32768, 0));
    CHECK_FALSE(VALUEnewPOINT(&client.packet, &value, -32769, 0));
    CHECK(textOf(&client.packet, client.packet.text) == "Not a valid list of two numbers: -32769,0.");
}

TEST_CASE("a colour survives the way through hue, lightness and saturation")
{
    Client client;
    // The index is read as three digits in base 64, one each for red, green and blue, and * 255 /
    // 63 spreads each digit over 0 to 255. The step of 5 shares no factor with 64, so red still
    // takes all its 64 levels while only a fifth of the grid is tried.
    for (int i = 0; i < 64 * 64 * 64; i += 5) {
        const COLORREF color = RGB(i % 64 * 255 / 63, i / 64 % 64 * 255 / 63, i / 4096 * 255 / 63);
        int hue, lightness, saturation;
        ColorRGBtoHLS(color, &hue, &lightness, &saturation);
        const COLORREF back = ColorHLStoRGB(&client.packet, hue, lightness, saturation);
        CAPTURE(color);
        // Whole degrees of hue: up to 2 steps of 255 away.
        REQUIRE(std::abs(GetRValue(color) - GetRValue(back)) <= 2);
        REQUIRE(std::abs(GetGValue(color) - GetGValue(back)) <= 2);
        REQUIRE(std::abs(GetBValue(color) - GetBValue(back)) <= 2);
    }
}

TEST_CASE("a colour table is 64 lines of colours")
{
    Client client;
    std::string lines;
    for (int i = 0; i < 64; i++)
        lines += (i ? "\r\n" : "") + std::to_string(i) + ",50,100";
    CHECK(client.as(KindColorTable, lines) == lines);
    // What follows the 64th line is ignored.
    CHECK(client.as(KindColorTable, lines + "\rmore") == lines);
    // Cutting at the last \r leaves 63 lines, one too few.
    CHECK(client.as(KindColorTable, lines.substr(0, lines.rfind('\r'))) == "error 8216");
    lines[0] = 'x';
    CHECK(client.as(KindColorTable, lines) == "error 8216");

    const COLORREF two[] = {0xFF, 0xFF00};
    VALUE table;
    CHECK(VALUEnewCOLORTABLE(&client.packet, &table, two, 2));
    // Red and green fill the first two lines, and the table goes on with black.
    CHECK(client.text(table).starts_with("0,50,100\r\n120,50,100\r\n0,0,0\r\n"));
}

TEST_CASE("values of every simple kind are copied, stored and loaded whole")
{
    Client client;
    HeapCreateFrame(client.heap, 0, 0);
    ENVPACKET* const packet = &client.packet;
    VALUE values[10];
    packet->frame = 1;
    CHECK(ValuenewINTEGER(packet, &values[0], -5));
    CHECK(VALUEnewLONG(packet, &values[1], 2'000'000'000));
    CHECK(VALUEnewDOUBLE(packet, &values[2], 0.25));
    CHECK(VALUEnewPOINT(packet, &values[3], 10, -20));
    CHECK(VALUEnewRECT(packet, &values[4], 1, 2, 100'000, 4));
    CHECK(VALUEnewCOLOR(packet, &values[5], 0xFF00, 0));
    CHECK(VALUEnewCOLOR(packet, &values[6], 0xFF00, 1));
    CHECK(VALUEnewCOLORTABLE(packet, &values[7], nullptr, 0));
    // The length of 10 counts the zero byte in the middle, though the text shown ends there.
    CHECK(VALUEnewICON(packet, &values[8], "icon\0bytes", 10));
    CHECK(VALUEnewPROPENUM(packet, &values[9], 3, "wide"));
    const std::string texts[] = {"-5",         "2000000000", "0.25", "10,-20", "1,2,100000,4",
                                 "120,50,100", "0,255,0",    "",     "icon",   "wide"};

    std::vector<VALUE> copies;
    // Each value goes through three checks: its text, a stream and a copy. The texts are compared
    // after loading, not the values, because a loaded value may be of another kind.
    for (size_t i = 0; i < std::size(values); i++) {
        CAPTURE(i);
        if (kindOf(values[i]) != KindColorTable)
            CHECK(client.text(values[i]) == texts[i]);
        CHECK(VALUEvalidate(packet, values[i]));
        std::vector<std::byte> stream(VALUEstreamSize(packet, values[i]));
        CHECK(VALUEstoreToStream(packet, values[i], stream));
        CHECK(client.text(VALUEloadFromStream(packet, stream)) == client.text(values[i]));
        // Stored, a property enumeration is nothing but its name.
        if (kindOf(values[i]) == KindPropEnum)
            CHECK(uint8_t(stream[0]) == KindString);
        // A stream that is one byte short gives noValue, not part of a value.
        CHECK(VALUEloadFromStream(packet, std::span(stream).first(stream.size() - 1)) == noValue);
        VALUE copy;
        // The copy goes to the global frame because frame 1 is released below, and with it the
        // original.
        CHECK(VALUEcopy(packet, &copy, globalFrame, values[i]));
        CHECK(kindOf(copy) == kindOf(values[i]));
        copies.push_back(copy);
    }
    // What the marks reach stays.
    for (const VALUE value : copies)
        VALUEmark(packet, value);
    HeapSweepFrame(client.heap, 0);
    HeapReleaseFrame(client.heap);
    packet->frame = 0;
    // The originals are gone by now, so a copy that still leaned on one would show here.
    for (size_t i = 0; i < copies.size(); i++)
        if (kindOf(copies[i]) != KindColorTable)
            CHECK(client.text(copies[i]) == texts[i]);
    VALUE number;
    // The copy kept the number 3 beside the name, which a stream would not.
    CHECK(PROPENUMtoINTEGER(packet, &number, copies[9]));
    CHECK(integerOf(number) == 3);
}

TEST_CASE("a currency symbol is taken out of a text wherever it stands")
{
    // An array, because the text is shortened in place. Case doesn't matter, so "KR" and "kr" both
    // go. In "kKr" the first k is followed by K and stays, and the match is found one character
    // further on, which leaves "k".
    char text[] = "KR12 kr,kKr 5";
    VALUEstripCurrency(text, "kr");
    CHECK(std::string(text) == "12 ,k 5");
}
