// Whatever can be wrong with a script: each mistake with its number, and where it is.

#include "compile.h"

#include <doctest/doctest.h>

#include <set>

using namespace compiler;

namespace {

// Times may be 0, which gives an empty text, but not negative, since the loop stops only when the
// count is 0.
std::string repeat(int times, std::string_view text)
{
    std::string all;
    while (times--)
        all += text;
    return all;
}

// Gives the mistake as compileScript words it, or an empty text when the script compiles. The
// block isn't wanted then and is freed here.
std::string mistakeIn(const std::string& script, uint32_t flags = 1)
{
    const CompiledScript compiled = compileScript(script, flags);
    if (compiled.block)
        GlobalFree(compiled.block);
    return compiled.error;
}

}

TEST_CASE("every mistake is found where it is")
{
    // These numbers are put among the found ones from the start, so that the last loop doesn't ask
    // for a script that causes them.
    static constexpr int neverFromScripts[] = {
        33266,                       // no memory
        33277, 33278, 33290,         // the compiler's own mistakes
        33279, 33280, 33282, 33295,  // numbers that nothing has
    };
    // Positions count from the start of the header. "to handle a" and its line end are 12
    // characters, "to get a" and its line end 9, so in x = 12abc the number is at 12 + 4 = 16. An
    // empty mistake means that the script compiles; such cases stand next to a refused one and
    // show the limit. For example, 63 arguments pass, and the 64th is refused where it stands: the
    // first is at 14 and each further one 3 on, so 14 + 63 * 3 = 203.
    const struct {
        const char* header;
        // Long bodies try the limits of the text. After 65436 spaces the equals sign is at 12 +
        // 65436 + 2 = 65450, and that is where the text is too large. The string that is too long
        // is reported with its first 32767 characters, the quote and 32766 letters. In the body
        // with \xE9 the literal is split in two because the a is a hexadecimal digit and would
        // otherwise belong to the escape.
        std::string body, mistake;
    } handlers[] = {
        // What stands in the text
        {"to handle a", "x = \"abc\nend", "33275 at 16 <\"abc>"},
        {"to handle a", "x = \"" + std::string(32768, 'x') + "\"\nend",
         "33306 at 16 <\"" + std::string(32766, 'x') + ">"},
        {"to handle a", "x = 12abc\nend", "33305 at 16 <12abc>"},
        {"to handle a", "x = $\nend", "33267 at 16 <$>"},
        {"to handle a", std::string(65436, ' ') + "x = 1\nend", "33274 at 65450 <=>"},
        {"to handle a",
         "--"
             + repeat(20000,
                      "\xE9"
                      "a")
             + "\nend",
         "33274 at 0 <>"},
        // Sentences
        {"to handle a", "end otherName", "33267 at 16 <otherName>"},
        {"to handle a", "put 3 into\nend", "33284 at 22 <>"},
        {"to handle a", "last = 5\nend", "33307 at 12 <last>"},
        {"to handle a", "put 3 into words\nend", "33307 at 23 <words>"},
        {"to handle a", "keys = 1\nend", "33307 at 12 <keys>"},
        {"to handle a", "icon = 1\nend", "33307 at 12 <icon>"},
        {"to handle a", "self = 1\nend", "33307 at 12 <self>"},
        {"to handle a", "step of self = 1\nend", "33307 at 12 <step>"},
        {"to handle a", "x = middle(3)\nend", "33307 at 16 <middle>"},
        {"to handle a", "put sum of self into x\nend", "33307 at 16 <sum>"},
        {"to handle a b", "system b\nend", "33300 at 21 <b>"},
        {"to handle a", "put 3 into 5\nend", "33284 at 23 <5>"},
        {"to handle a", "put (3\nend", "33267 at 18 <>"},
        {"to handle a", "play\nend", "33267 at 16 <>"},
        {"to handle a", "wait 3\nend", "33267 at 17 <3>"},
        {"to handle a", "put gizmo \"a\" \"b\"\nend", "33267 at 26 <\"b\">"},
        {"to handle a", "put bitmap of self\nend", "33267 at 16 <bitmap>"},
        {"to handle a", "put next page of x\nend", "33267 at 29 <x>"},
        {"to handle a", "draw nonsense at 1,2\nend", "33267 at 17 <nonsense>"},
        {"to handle a", "select all window\nend", "33267 at 23 <window>"},
        {"to handle a", "insert graphic bitmap 5 into b\nend", "33267 at 41 <b>"},
        {"to handle a", "send b when c\nend", "33267 at 24 <c>"},
        {"to handle a", "send b to icon 3\nend", "33304 at 22 <icon>"},
        {"to handle a", repeat(150, "if b\n"), "33276 at 156 <>"},
        {"to handle a", "x = 1" + repeat(30000, "+1") + "\nend", "33276 at 16 <1" + repeat(28000, "+1") + ">"},
        // Variables
        {"to handle a b, B", "end", "33300 at 15 <B>"},
        {"to handle a", "local x, y, X\nend", "33294 at 24 <X>"},
        {"to handle a", "local fixed x[]\nend", "33303 at 24 <x>"},
        {"to handle a x[1][2][3][4][5][6][7][8][9][10][11][12][13][14][15][16][17]", "end", "33296 at 68 <[>"},
        {"to handle a", "x[1] = 2\nend", "33291 at 12 <x>"},
        {"to handle a", "local x[5]\nx[1][2] = 2\nend", "33292 at 23 <x>"},
        {"to handle a", "local x[5]\nfill x with 1 in [char][word][item][3][4] order\nend", "33301 at 62 <4>"},
        {"to handle a", "local int b[3]\nc = b + 1\nend", "33293 at 31 <b>"},
        {"to handle a", "local int b[3]\nb = 5\nend", "33293 at 29 <=>"},
        // Values and arguments
        {"to handle a", "put 5 into item 70000 of x\nend", "33269 at 28 <70000>"},
        {"to handle a", "fillColor of self = \"nonsense\"\nend", "33268 at 32 <\"nonsense\">"},
        {"to handle a", "x = 1 + \"b\"\nend", "33268 at 20 <\"b\">"},
        {"to handle a", "put textFromPoint()\nend", "33289 at 16 <textFromPoint>"},
        {"to handle a", "put charCount()\nend", "33289 at 16 <charCount()>"},
        {"to handle a", "put charCount(1, 2)\nend", "33283 at 16 <charCount(1, 2)>"},
        {"to handle a", "f(1" + repeat(62, ", 1") + ") of self = 1\nend", ""},
        {"to handle a", "f(1" + repeat(63, ", 1") + ") of self = 1\nend", "33283 at 203 <1>"},
        {"to handle a", "send b 1" + repeat(63, ", 1") + "\nend", "33283 at 208 <1>"},
        {"to handle a", "linkDLL \"a\"\nint f(int" + repeat(30, ", int") + ")\nend\nend", ""},
        {"to handle a", "linkDLL \"a\"\nint f(int" + repeat(31, ", int") + ")\nend\nend", "33283 at 24 <int>"},
        {"to handle a", "linkDLL \"a\"\nint f = .5()\nend\nend", "33267 at 32 <.5>"},
        {"to handle a", "draw rectangle from 1,2 to 3,4\nend", ""},
        {"to handle a", "draw rectangle from 1,2 to 3,4 to 5,6\nend", "33288 at 12 <draw>"},
        {"to handle a", "draw polygon at 1,2\nend", "33287 at 12 <draw>"},
        {"to handle a", "draw irregularPolygon from 1,2" + repeat(511, " to 1,2") + "\nend", "33281 at 12 <draw>"},
        // Properties
        {"to handle a", "pageCount of this book = 5\nend", "33272 at 12 <pageCount>"},
        {"to handle a", "put graphic of self\nend", "33271 at 16 <graphic>"},
        // Ways out
        {"to handle a", "return 5\nend", "33285 at 12 <return>"},
        {"to handle a", "continue\nend", "33273 at 12 <continue>"},
        {"to handle a", "while b\nbreak step\nend\nend", "33273 at 20 <break>"},
        {"to get a", "return\nend", "33299 at 9 <return>"},
        {"to get a", "break\nreturn 1\nend", "33302 at 9 <break>"},
        {"to get a", "forward b\nreturn 1\nend", "33286 at 9 <forward>"},
        {"notifyBefore a", "forward b\nend", "33297 at 15 <forward>"},
        {"notifyAfter a", "forward\nend", "33297 at 14 <forward>"},
        {"to get a", "end", "33299 at 0 <to get a>"},
        {"to get a", "if b\nreturn 1\nend\nend", "33299 at 0 <to get a>"},
        {"to get a", "if b\nreturn 1\nelse\nreturn 2\nend\nend", ""},
        {"to get a", "conditions\nwhen b\nreturn 1\nend\nend", "33299 at 0 <to get a>"},
        {"to get a", "conditions\nwhen b\nc = 1\nelse\nreturn 2\nend\nend", "33299 at 0 <to get a>"},
        {"to get a", "conditions\nwhen b\nwhen c\nreturn 1\nelse\nreturn 2\nend\nend", ""},
        {"to handle a", "end\nto handle A\nend", "33298 at 16 <to handle A\nend>"},
    };
    // Collects the numbers that have been met, to see at the end whether one of them has no
    // script.
    std::set<int> found(std::begin(neverFromScripts), std::end(neverFromScripts));
    const auto check = [&](const std::string& script, uint32_t flags, const std::string& mistake) {
        // Some scripts have tens of thousands of characters, so only the beginning is shown with a
        // failure.
        CAPTURE(script.substr(0, 200));
        const std::string actual = mistakeIn(script, flags);
        CHECK(actual == mistake);
        // The text begins with the number, and stoi stops at the blank behind it. What was really
        // reported is noted, not what was expected, so a case that fails doesn't count for its
        // number.
        if (!actual.empty())
            found.insert(std::stoi(actual));
    };
    // Header and body are joined by one line end, which the positions in the table include.
    for (const auto& [header, body, mistake] : handlers)
        check(std::string(header) + "\n" + body, 1, mistake);
    // Needs a text of statements, flag 2, and so can't stand in the table, which is compiled as
    // handlers. There a break outside a loop is a different mistake: in a "to get" handler it is
    // 33302.
    check("break", 2, "33270 at 0 <break>");

    // Fails for a number that neither a script above has caused nor the list of exceptions names,
    // so a new mistake in this range needs a case or a place in that list.
    for (int number = 33266; number <= 33307; number++) {
        CAPTURE(number);
        CHECK(found.contains(number));
    }
}
