// What scripts compute, compare and write.

#include "run.h"

#include "base/objfile/format.h"
#include "base/value/array.h"
#include "runtime/language/subject.h"
#include "runtime/language/values.h"

#include <fstream>

using namespace runtime;

namespace {

// Runs small scripts and compares their results, as text, with what is expected; a failure shows
// up in the same text as " error " and its number. Tables of body and result go through one loop,
// so a new case is mostly a new row. Where state must outlast one handler, or errors must be
// counted, a test keeps its own Run and looks at the machine afterwards. Some tests call the
// runtime's functions directly, for number pictures under another country's marks, array elements
// and size limits.
struct Case {
    const char* body;
    std::string result;
};

void check(std::span<const Case> cases)
{
    for (const auto& [body, result] : cases) {
        // The body is attached to the check, since a failing row would otherwise show just two
        // results.
        INFO(std::string(body));
        CHECK(resultOf(body) == result);
    }
}

}

TEST_CASE("operators on numbers")
{
    // Whole numbers must leave the 32-bit range without wrapping: 46341 * 46341 is 2147488281,
    // just over 2147483647. Division truncates, so -7 div 2 is -3, but mod takes the sign of the
    // divisor: -7 mod 4 is 1 and 7 mod -2 is -1. In doubles 0.3 / 0.1 falls just short of 3, yet
    // div gives 3 and mod gives 0. Results too large or too small for a double are both error
    // 8110, while 1 mod 0 gives back 1.
    static const Case cases[] = {
        {"x = 2147483647\nreturn x + 1", "2147483648"},
        {"x = 2147483647\nincrement x\nreturn x", "2147483648"},
        {"x = -2147483648\ndecrement x\nreturn x", "-2147483649"},
        {"x = 46341\nreturn x * x", "2147488281"},
        {"x = -32768\nreturn x * 65536", "-2147483648"},
        {"x = 181\nreturn x * x", "32761"},
        {"return b / 2", "1.5"},
        {"return a / 0", " error 8110"},
        {"x = 1e300\nreturn x * x", " error 8110"},
        {"x = 1e-300\nreturn x * x", " error 8110"},
        {"return -7 div 2", "-3"},
        {"return 0.3 div 0.1", "3"},
        {"return a mod -2", "-1"},
        {"return 1 mod 0", "1"},
        {"return 0.3 mod 0.1", "0"},
        {"return -7 mod 4", "1"},
        {"return 2 ^ 0.5 > 1.414", "true"},
        {"return (-8) ^ 0.5", " error 8022"},
        {"return 1 bitShiftLeft -1", "0"},
        {"return 1 bitShiftLeft 33", "2"},
        {"return -8 bitShiftRight 1", "-4"},
        {"return 4294967295 bitAnd 255", "255"},
        {"return (6 bitXor 3) + (6 bitOr 3) + (bitNot 0)", "11"},
    };
    check(cases);
}

TEST_CASE("operators on texts and other values")
{
    // Texts that look like numbers compare as numbers, so "10" equals "010"; other texts compare
    // without case. Names go by the last word first: Bell comes after Able, whatever the first
    // names are. The last two rows fix the limit on length from both sides: ten characters doubled
    // 12 times make 40960, which passes, and a 13th doubling to 81920 is error 8191.
    static const Case cases[] = {
        {"return \"abc\" = \"ABC\"", "true"},
        {"return \"10\" = 10.0", "true"},
        {"return \"10\" = \"010\"", "true"},
        {"return \"b\" > \"A\" as text", "true"},
        {"return \"abc\" < \"abcd\" as text", "true"},
        {"return true = \"TRUE\"", "true"},
        {"return \"true\" <> false", "true"},
        {"x = \"1/2/95\"\nreturn x < \"2/1/95\" as date", "true"},
        {"return \"Ann Bell\" < \"Bob Able\" as name", "false"},
        {"return \"B\" is in \"abc\"", "true"},
        {"return \"d\" is not in \"abc\"", "true"},
        {"return a && b & \"\"", "7 3"},
        {"return \"\" & \"\" is null", "true"},
        {"x = \"0123456789\"\nstep i from 1 to 12\nx = x & x\nend\nreturn charCount(x)", "40960"},
        {"x = \"0123456789\"\nstep i from 1 to 13\nx = x & x\nend\nreturn charCount(x)", " error 8191"},
    };
    check(cases);
}

TEST_CASE("a text that grows in its variable changes nowhere else")
{
    // t is "123" and grows in place.
    static const Case cases[] = {
        {"s = t\nt = t & 4\nreturn s && t", "123 1234"},
        {"s = t\nput 4 after t\nreturn s && t", "123 1234"},
        {"local stack s\npush t onto s\nt = t & 4 & 5\nreturn s && t", "123 12345"},
        {"local s[2]\ns[1] = t\nt = t & 4\nreturn s[1] && t", "123 1234"},
        {"execute \"s = t\"\nt = t & 4\nreturn s && t", "123 1234"},
        {"execute \"t = t & 4\"\ns = t\nt = t & 5\nreturn s && t", "1234 12345"},
        {"t = t & t\nt = t & \",\" & t\nreturn t", "123123,123123"},
        {"t = t & charCount(t) & t\nreturn t", "1233123"},
        {"t = t & (a & b)\nreturn t", "12373"},
        {"put t & t after t\nreturn t", "123123123"},
        {"t = t & \"\"\nt = t & item 2 of \"x,y\" & a + b\nreturn t", "123y10"},
        {"t = 5\nt = t & a\nreturn t + 1", "58"},
        {"t = \"\"\nt = t & \"\"\nreturn t is null", "true"},
        {"s = t\nstep i from 1 to 3\nu = t\nt = t & i\nend\nreturn s && u && t", "123 12312 123123"},
        {"step i from 1 to 30\nput t after t\nend\nreturn t", " error 8191"},
    };
    for (const auto& [body, result] : cases) {
        INFO(std::string(body));
        // The loop builds t by appending, so that each body starts with a text that has already
        // grown rather than with a literal.
        CHECK(resultOf("t = \"\"\nstep i from 1 to 3\nt = t & i\nend\n" + std::string(body)) == result);
    }

    // What fails half way has changed nothing, and the script goes on.
    Run run;
    // sum("x") fails in each pass after t & i has been joined. Had that join already changed t,
    // the result would be 112233 instead of 123.
    REQUIRE(
        run.load(
            "to get result\nt = \"\"\nstep i from 1 to 3\nt = t & i & sum(\"x\")\nput i after t\nend\nreturn t\nend")
        == "");
    // Without this the first error would keep the script from reaching the put that follows it.
    environment.suspend = false;
    CHECK(run.answer({}) == "123");
}

TEST_CASE("parts of a text are found in any order, and after it has changed")
{
    // Asking for items 4, 5, 2, 3 and 6 in turn moves forward, back and past the end, so a
    // position kept from the last search can't be relied on blindly. In the fourth row "a,b"
    // becomes "a,bc,d", and item 2 must then be bc, not the b found earlier. Commas inside quotes
    // don't separate items, and the quotes stay in the part.
    static const Case cases[] = {
        {"t = \"a,b,c,d,e\"\nreturn item 4 of t & item 5 of t & item 2 of t & item 3 of t & item 6 of t", "debc"},
        {"t = \"a,\"\"b,c\"\",d,\"\nreturn item 2 of t & item 3 of t & item 4 of t & itemCount(t)", "\"b,c\"d4"},
        {"t = \"one  two three\"\nreturn word 1 of t & word 2 of t & word 3 of t & word 4 of t", "onetwothree"},
        {"t = \"a,b\"\nx = item 1 of t & item 2 of t\nput \"c,d\" after t\nreturn x & item 2 of t & item 3 of t",
         "abbcd"},
        {"x = \"\"\nstep i from 1 to 3\nt = i & \",\" & i + 1 & \",\" & i + 2\nx = x & item 2 of t & item 3 of "
         "t\nend\nreturn x",
         "233445"},
        {"n = 0\nstep i from 1 to 3\nn = n + item i of \"10,2.5,-3\"\nend\nreturn n", "9.5"},
        {"return word 2 of \"a 10 b\" = \"10.0\"", "true"},
        {"return word 2 of \"a B b\" = \"b\" and word 1 of \"ab c\" <> \"a\"", "true"},
    };
    check(cases);
}

TEST_CASE("functions of numbers")
{
    // The second argument of round counts places to the left of the point: 2 rounds 1234 to 1200,
    // and -2 keeps two decimals. Halves go away from zero, and 2.675 gives 2.68 although its
    // double lies slightly below. The atan2 row makes a negative zero with x / -3, which must act
    // as plain zero; otherwise the first angle would be -pi. In the money functions, sums paid and
    // received have opposite signs, and a rate of zero needs its own path, as in 1200 / 12 = 100.
    static const Case cases[] = {
        {"return round(1234.5, 0)", "1235"},
        {"return round(-2.5, 0)", "-3"},
        {"return round(1234, 2)", "1200"},
        {"return round(2.675, -2)", "2.68"},
        {"return truncate(2.9999999999999996)", "3"},
        {"return truncate(-7.5)", "-7"},
        {"return ceiling(-1.5) & floor(-1.5) & abs(-1.5)", "-1-21.5"},
        {"return log(8, 2)", "3"},
        {"return round(atan2(1, 0), -5)", "1.5708"},
        {"x = 0\nreturn atan2(x / -3, -1) > 0 and atan2(x, x / -3) = 0", "true"},
        {"return acos(2)", " error 8022"},
        {"return random(1)", "1"},
        {"return random(0)", " error 8030"},
        {"return random(40000)", " error 8030"},
        {"return average(1, 2, 6) & sum(\"1.5,2\") & min(4, 3, 5) & max(4, 3, 5)", "33.535"},
        {"local stack s\nreturn sum(s)", " error 8043"},
        {"return max(\"1,x\")", " error 8144"},
        {"return pmt(0, 12, 1200, 0, false)", "-100"},
        {"return pmt(0, 0, 1200, 0, false)", " error 8278"},
        {"return nper(0, 0, 1200, 0, false)", " error 8277"},
        {"return round(pmt(0.01, 12, 10000, 0, false), -2)", "-888.49"},
        {"return round(nper(0.01, -888.49, 10000, 0, false), -2)", "12"},
        {"return round(pv(0.01, 12, -888.49, 0, false), 0) & round(fv(0.01, 12, -888.49, 10000, false), 0)", "100000"},
        {"return round(rate(12, -888.49, 10000, 0, false, 0.1), -5) * 100", "1"},
        {"return round(npv(0.1, \"110,121\", false), -5) & round(npv(0.1, \"110,121\", true), -5)", "200220"},
        {"local stack s\nreturn npv(0.1, s, false)", " error 8043"},
        {"return round(irr(\"-100,60,60\", 0.1), -4) && round(irr(\"-100,500\", 0.1), -4)", "0.1307 4"},
        {"return round(irr(\"-1000,550,550,-50\", 0.1), -4) && round(irr(\"-100,1\", 0.1), -4)", "3.48e-002 -0.99"},
        {"return round(ppmt(0.1, 1, 3, 1000, 0, false), -2) && round(ipmt(0.1, 1, 3, 1000, 0, false), -2)",
         "-302.11 -100"},
        {"return round(ppmt(0.1, 2, 3, 1000, 0, false), -2) && round(ipmt(0.1, 2, 3, 1000, 0, false), -2)",
         "-332.33 -69.79"},
        {"return round(ppmt(0.1, 1, 3, 1000, 0, true), -2) && round(ipmt(0.1, 1, 3, 1000, 0, true), -2)", "-365.56 0"},
        {"return ddb(1000, 100, 5, 1, 2) && ddb(1000, 100, 5, 5, 2)", "400 29.6"},
        {"return ddb(1000, 100, 5, 6, 2)", " error 8095"},
        {"return ddb(1, 0, 1e300, 1e300, 2)", "2e-300"},
        {"return syd(1000, 100, 5, 1) && syd(1000, 100, 5, 5)", "300 60"},
        {"return annuityFactor(0.1, 0) && annuityFactor(0, 12) && round(compoundFactor(0.1, 2), -4)", "0 12 1.21"},
    };
    // In the ddb row, four periods at two fifths leave 129.6 of 1000. The fifth would take 51.84
    // but stops at the salvage value of 100, hence 29.6.
    check(cases);
}

TEST_CASE("functions of texts")
{
    // A comma at the end opens one more, empty item, but a line break at the end doesn't open
    // another line. In expandString a doubled percent sign stands for itself, and a marker without
    // an argument vanishes. With an array, a row is filled for each marker that has an argument,
    // in order of appearance: its number, first and last character. The empty %2 gives 2, 2, 0,
    // the first %1 gives 1, 2, 3, and %9 takes no row.
    static const Case cases[] = {
        {"return offset(\"b\", \"ABC\")", "2"},
        {"return offset(\"x\", \"\")", "0"},
        {"return wordCount(\"  one two \")", "2"},
        {"return itemCount(\"a,b,\")", "3"},
        {"return textlineCount(\"a\" & CRLF & \"b\" & CRLF)", "2"},
        {"return charCount(\"\")", "0"},
        {"x = \"0123456789\"\nstep i from 1 to 12\nx = x & x\nend\nreturn charCount(x) & offset(\"z\", x & \"z\")",
         "4096040961"},
        {"return ansiToChar(65) & ansiToChar(0)", "A"},
        {"return charToAnsi(\"\") & charToAnsi(\"a\")", "097"},
        {"x = \"\xE4"
         "b\"\nreturn upperCase(x) & lowerCase(\"AB\") & x",
         "\xC4"
         "Bab\xE4"
         "b"},
        {"return expandString(\"%%a%1b% c\")", "%ab c"},
        {"return expandString(\"%2 of %1%3\", \"x\", \"y\")", "y of x"},
        {"local int p[3][3]\nx = expandString(p, \"a%2%1%9%1\", \"xy\", \"\")\n"
         "return x && p[1][1] & p[1][2] & p[1][3] && p[2][1] & p[2][2] & p[2][3] && p[3][2] & p[3][3]",
         "axyxy 220 123 45"},
        {"local int p[3]\nreturn expandString(p, \"%1\", 1)", " error 8312"},
        {"return bookVersion(\"C:\\none.vlk\") is null", "true"},
    };
    check(cases);
}

TEST_CASE("the version of the system that wrote a book")
{
    const std::string path = pathInHome("version.vlk");
    ObjFileHeader header;
    header.type = 0x04100001;
    const auto bytes = writeRecord(header);
    // The stream is a temporary, so it is closed at the end of this statement and the file is
    // complete before the script opens it.
    std::ofstream(std::getenv("VELLUMIA_HOME") + std::string("/version.vlk"))
        << std::string_view(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    // The header alone is enough, as the file holds nothing else.
    CHECK(resultOf("return bookVersion(\"" + path + "\")") == "5.0");
}

TEST_CASE("numbers and dates under pictures")
{
    // value, picture of what is written, picture of what is read, result
    const struct {
        // Places marked # but not needed become blanks, so 7 under ### is two blanks and 7, while
        // a number wider than its picture is written in full. Rounding follows the decimal digits:
        // 0.15 becomes 0.2, and 0.1 to twenty places shows zeros, not the tail of its double.
        // Rounding may also move the exponent, as 9.996 turns into 1.00E+01, and a result that
        // rounds to zero loses its minus sign.
        const char *value, *target, *source, *result;
    } cases[] = {
        {"1234.5", "#,##0.00", "", "1,234.50"},
        {"-0.5", "#,##0.00", "", "  -0.50"},
        {"1234567.891", "#,##0.00", "", "1,234,567.89"},
        {"7", "###", "", "  7"},
        {"0.996", "0.00", "", "1.00"},
        {"0.15", "0.0", "", "0.2"},
        {"0.15", "0E+0", "", "2E-1"},
        {"-0.0005", "0.00", "", "0.00"},
        {"2.675", "0.00", "", "2.68"},
        {"0.1", "0.00000000000000000000", "", "0.10000000000000000000"},
        {"2.5", "0.###", "", "2.5  "},
        {"12345", "0.00E+00", "", "1.23E+04"},
        {"0.5", "0.00E-00", "", "5.00E-01"},
        {"50", "0.00E-00", "", "5.00E 01"},
        {"9.996", "0.00E+00", "", "1.00E+01"},
        {"255", "@H#", "", "FF"},
        {"255", "@h0000", "", "00ff"},
        {"5", "@B#", "", "101"},
        {"3", "@@#", "", "@3"},
        {"3", "@H", "", ""},
        {"3", "none", "", "none"},
        {"12", "0 kg", "", "12 kg"},
        {"12", "0E", "", " error 107"},
        {"12", "@B0.0", "", " error 107"},
        {"$1,234.50", "", "#,##0.00", "1234.5"},
        {"  -0.50", "", "#,##0.00", "-0.5"},
        {"abc", "", "#,##0.00", " error 8144"},
        {"0.00", "", "#,##0.00", "0"},
        {"0.5", "", "#,##0.00", " error 8144"},
        {"1 234.50", "", "#,##0.00", "1234.5"},
        {"5.25", "", "0", "5.25"},
        {"12 kg 5", "", "0 kg", " error 8144"},
        {"12 kg", "", "0 kg", "12"},
        {"12 lb", "", "0 kg", " error 107"},
        {"1.23E-04", "", "0.00E+00", "1.23e-004"},
        {"FF", "@B#", "@H#", "11111111"},
        {"1,234", "0.0", "?", "1234.0"},
    };
    for (const auto& c : cases) {
        CAPTURE(std::string(c.value));
        CAPTURE(std::string(c.target));
        CAPTURE(std::string(c.source));
        // An empty picture drops the whole clause, so the script is also tried without "as" or
        // without "from".
        const auto clause = [](const char* word, const char* picture) {
            return *picture ? std::string(word) + "\"" + picture + "\"" : std::string();
        };
        CHECK(resultOf("x = \"" + std::string(c.value) + "\"\nformat number x" + clause(" as ", c.target)
                       + clause(" from ", c.source) + "\nreturn x")
              == std::string(c.result));
    }
    // The last row has no "from" clause, yet the value must still be read as a date, and "soon"
    // fails.
    static const Case moments[] = {
        {"x = \"24.12.1995\"\nformat date x as \"yyyy-mm-dd\" from \"dd.mm.yyyy\"\nreturn x", "1995-12-24"},
        {"x = \"18:05\"\nformat time x as \"hh:min AMPM\" from \"hh24:min\"\nreturn x", "06:05 PM"},
        {"x = \"soon\"\nformat date x as \"yyyy\"\nreturn x", " error 8050"},
    };
    check(moments);

    // In a country that writes 1.234,5.
    Run run;
    // Static, because the environment keeps a pointer to it after this block ends; static storage
    // also clears the fields that aren't set here.
    static IntlPacket other;
    other.decimal[0] = ',';
    other.thousands[0] = '.';
    environment.intl = &other;
    VALUE text;
    REQUIRE(NumberFormat(&text, 1.5, "?"));
    CHECK(textOf(&environment, text) == "1,5");
    // Pictures have the marks of scripts, or those of the country.
    const struct {
        const char *picture, *result;
    } local[] = {
        {"0.00", "1234,50"},           {"0,00", "1234,50"},   {"#,##0.00", "1.234,50"}, {"#.##0,00", "1.234,50"},
        {"0.000", "1234,500"},         {"#,##0", "1.235"},    {"#.##0", "1.235"},       {".0", "1234,5"},
        {"0.00 m. 3", "1234,50 m. 3"}, {"No. 0", "No. 1235"},
    };
    for (const auto& c : local) {
        CAPTURE(std::string(c.picture));
        char buffer[256];
        REQUIRE(NumberPictureRender(1234.5, c.picture, buffer, sizeof buffer));
        CHECK(buffer == std::string(c.result));
    }
    // Both ways of writing the picture must read the same local text, since the text follows the
    // country and not the picture.
    for (const char* const picture : {"#.##0,00", "#,##0.00"}) {
        double number;
        REQUIRE(NumberPictureParse(&number, "1.234,50", picture));
        CHECK(number == 1234.5);
    }
}

TEST_CASE("arrays")
{
    // An array declared with [] grows to the highest index set, and the gaps read as 0: after x[5]
    // = 1 the dimensions are 5 and x[3] is 0. One with fixed sizes refuses x[3] of two and can't
    // be reset. Filling by words skips repeated blanks, but filling by items keeps empty ones, so
    // "a,,c" leaves x[2] empty. Without an order, the whole value goes into the elements: 2.5 +
    // 2.5 is 5.
    static const Case cases[] = {
        {"local int x[2][3]\nreturn dimensions(x)", "2,3"},
        {"local int x[]\nx[5] = 1\nreturn dimensions(x) & x[3]", "50"},
        {"local int x[2]\nreturn x[3]", " error 8272"},
        {"local x[2][3]\nfill x with \"a,b,c\" & CRLF & \"d\" in [textline][item] order\nreturn x[1][3] & x[2][1] & "
         "x[2][2]",
         "cd"},
        {"local x[3]\nfill x with \"  one two  three \" in [word] order\nreturn x[1] & x[2] & x[3]", "onetwothree"},
        {"local x[3]\nfill x with \"a,,c\" in [item] order\nreturn x[1] & x[2] & x[3]", "ac"},
        {"local int x[3]\nfill x with \"1,x,3\" in [item] order\nreturn x[1] & x[3]", " error 8142"},
        {"local x[2][3]\nfill x with \"a\" in [item][item] order\nreturn 1", " error 8181"},
        {"local x[2][3]\nfill x with \"a\" in [item] order\nreturn 1", " error 8271"},
        {"local real x[2][2]\nfill x with \"2.5\"\nreturn x[1][2] + x[2][1]", "5"},
        {"local int x[2]\nlocal int y[3]\ny = x\nreturn 1", " error 8312"},
        {"local int x[]\nx[2] = 5\nreset x\nreturn dimensions(x)", "0"},
        {"local int x[2]\nreset x\nreturn 1", " error 8388"},
        {"local int x[2][2][2]\nx[1][2][1] = 5\nreturn x[1][2][1] & x[2][1][1]", "50"},
    };
    check(cases);

    // A system variable keeps its array, and its form.
    Run run;
    // Each handler declares x again. The same declaration must find the 70000 stored by the first
    // handler, and a different size must be reported instead of replacing the array.
    REQUIRE(run.load("to handle first\nsystem long x[3]\nx[2] = 70000\nend\n"
                     "to get result\nsystem long x[3]\nreturn x[2]\nend\n"
                     "to handle other\nsystem long x[4]\nend")
            == "");
    run.send("first", {}, MessageHandle);
    CHECK(run.answer({}) == "70000");
    run.send("other", {}, MessageHandle);
    CHECK(run.machine.reported == std::vector<uint16_t>{8275});
}

TEST_CASE("a script can't put a word that it made up among values")
{
    Run run;
    VALUE array;
    const uint16_t sizes[] = {2}, index = 1;
    REQUIRE(VALUEnewArray(&environment, &array, 0, 4, 1, sizes));
    // Storing a raw word would let a script forge a text value from 0x123456, and reading one
    // would reveal the word behind a value. Both directions must end in error 8312.
    for (const bool writes : {true, false}) {
        Assembler code;
        code.enter(0);
        code.op(OP_PUSH_BYTE, {1}).op(OP_PUSH_BYTE, {1});
        // A store leaves no result, so a 0 is pushed for OP_RETURN_VALUE; a read supplies its own.
        if (writes)
            code.op(OP_PUSH_DWORD, {makeValue(KindString, 0x123456).word})
                .op(OP_PUSH_DWORD, {array.word})
                .op(OP_CALL_ROUTINE, {int(Routine::ArraySetDword), 16})
                .op(OP_PUSH_BYTE, {0});
        else
            code.op(OP_PUSH_DWORD, {array.word}).op(OP_CALL_FUNCTION_B, {int(Routine::ArrayGetDword), 12});
        run.machine.run(code.op(OP_RETURN_VALUE));
        // Clears the first pass's error so that the second pass reports its own.
        ResetScriptError();
    }
    CHECK(run.machine.reported == std::vector<uint16_t>{8312, 8312});
    VALUE element;
    // The refused store must have left the element as it was, which the report alone wouldn't
    // show.
    REQUIRE(ValueArrayGet(&environment, &element, array, 1, &index));
    CHECK(element == emptyValue);
}

TEST_CASE("pointers reach live blocks and nothing else")
{
    constexpr uint32_t size = 32;
    Run run;
    const HGLOBAL block = GlobalAlloc(GPTR, size);
    run.machine.blocks.push_back(block);
    auto* const memory = static_cast<uint8_t*>(GlobalLock(block));
    // The filling makes any byte written outside the intended range visible.
    std::fill_n(memory, size, uint8_t{0xEE});
    // Both the reported list and the script error are cleared first, so that an expected failure
    // doesn't spill into the next call.
    const auto result = [&](const std::string& body, Addr32 address) {
        run.machine.reported.clear();
        ResetScriptError();
        REQUIRE(run.load("to get result p\n" + body + "\nend") == "");
        return run.answer({Int32ToVALUE(address, 73)});
    };
    const Addr32 address = AddrOf(memory);
    // The arguments are offset, pointer and, for a write, the new value. The short -2 is stored as
    // FE FF at offsets 4 and 5, and its neighbours at 3 and 6 must still be EE.
    CHECK(result("get pointerShort(4, p, -2)\nreturn pointerShort(4, p)", address) == "-2");
    CHECK(std::vector(memory + 3, memory + 7) == std::vector<uint8_t>{0xEE, 0xFE, 0xFF, 0xEE});
    CHECK(result("return pointerString(8, p, \"some text\")", address) == "");
    // Offset 9 holds the o of "some text", and offset 10 holds m, whose code is 109.
    CHECK(result("return pointerString(8, p) & pointerChar(9, p) & pointerByte(10, p)", address) == "some texto109");
    CHECK(result("get pointerDouble(8, p, 1.5)\nget pointerFloat(0, p, 0.25)\nreturn pointerDouble(8, p) + "
                 "pointerFloat(0, p)",
                 address)
          == "1.75");
    CHECK(result("get pointerPointer(0, p, p)\nreturn pointerPointer(0, p) = p", address) == "true");

    // Over the end, and what scripts must not touch.
    CHECK(result("return pointerLong(30, p)", address) == " error 56");
    // The eight characters would fit exactly; the closing zero would be byte 32, one too far.
    CHECK(result("return pointerString(24, p, \"too long\")", address) == " error 56");
    CHECK(result("return pointerLong(0, p)", environment.stackLimit) == " error 56");
    // Stays in force to the end of the test, so checks that expect writes to work belong above it.
    const Replaced guests(environment.isGuests, true);
    CHECK(result("return pointerLong(0, p, 1)", address) == " error 8435");
}

TEST_CASE("changed characters of a text, and sizes")
{
    // An array and not a pointer to a literal, because the characters are replaced in place.
    char text[] = "a,b,,c";
    StrReplaceChar(text, ',', ';');
    CHECK(text == std::string("a;b;;c"));

    TestMachine machine;
    // Zero is refused, and 31680 is the largest size allowed. The two sizes are judged separately:
    // 31681 fails even beside 1.
    CHECK(SizeValueInvalid(0, 100));
    CHECK(!SizeValueInvalid(31680, 31680));
    CHECK(SizeValueInvalid(31681, 1));
}
