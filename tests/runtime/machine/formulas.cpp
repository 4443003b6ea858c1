// Expressions, and what instructions remember from one run to the next.

#include "run.h"

#include "platform/text.h"
#include "runtime/machine/bridge.h"
#include "runtime/machine/inner/code.h"
#include "runtime/machine/variables.h"

#include <random>

using namespace runtime;

namespace {

// Variables, arrays and loops of every type, with what is usual in them and what is not.
class RandomScript {
public:
    // The script depends on the seed alone within one build, as every choice draws from random_. A
    // failing seed can therefore be run again.
    explicit RandomScript(unsigned seed) : random_(seed) {}

    std::string text()
    {
        // The step loop at the end stays open here; text() adds its end after the drawn
        // statements. They run three times, so instructions meet variables whose contents have
        // changed type since the round before.
        std::string body = R"(system s, t, note, all[3]
            local real r, reals[3]
            local long n, longs[]
            local int k
            local word w[3]
            local stack list
            local row[3], grid[2][3], rows[][]
            s = 2; t = 1.5; r = 3; n = -4; k = 5; v = "12"; u = 0.25; m = 2; w[2] = 40000; longs[1] = 9
            fill row with 2; fill grid with 1.5; fill reals with 0.75; fill all with "8"
            row[3] = 70000000; grid[2][1] = 3; rows[1][1] = "x"; list = "4,b,0.5"; spot = a, b
            note = "no"; flag = true; txt = "3,-2.5,abc 7,,TRUE"; log = ""; rounds = 0
            step i from 1 to 3
            )";
        for (int i = 0; i < 8; i++)
            body += statement() + "\n";
        // same(x) also puts a dot after the system variable note, so a call that is left out or
        // made twice shows in the log, even where its value is right.
        return R"(to get twice x
            return x * 2 + 0.5 * (x mod 2)
            end
            to get same x
            system note
            put "." after note
            return x
            end
            to get typed int x, real y
            if x < y
            return "less"
            end
            return y & ""
            end
            to get result a, b
            )"
            + body + R"(put s && t && r && n && k && v && u && m && a && flag && txt && note && list after log
            put row[1] && grid[2][i] && reals[i] && w[2] && all[i] && dimensions(longs) && dimensions(rows) after log
            end
            return log
            end)";
    }

private:
    // Words between bars. N, T and C in them stand for a number, a text and a condition.
    std::string oneOf(std::string_view choices, int depth = 0)
    {
        // There is one choice more than there are bars: "a|b|c" has two, so 0 to 2 are skipped,
        // and 2 leaves "c". A choice may be empty, as in "| by N".
        for (auto skipped = random_() % size_t(std::ranges::count(choices, '|') + 1); skipped > 0; skipped--)
            choices.remove_prefix(choices.find('|') + 1);
        std::string made;
        // Capital N, T and C are replaced wherever they stand, so the choices must not use them in
        // other words.
        for (const char c : choices.substr(0, choices.find('|')))
            made += c == 'N' ? number(depth)
                : c == 'T'   ? words(depth)
                : c == 'C'   ? condition(depth)
                             : std::string(1, c);
        return made;
    }

    std::string number(int depth)
    {
        // Depth 0 must end in a plain operand, or the recursion wouldn't stop. Above that one in
        // four ends early, which mixes short and long formulas.
        if (depth == 0 || random_() % 4 == 0)
            return oneOf(
                "a|b|s|t|r|n|k|v|u|m|i|i|w[2]|row[i]|grid[2][i]|grid[i mod 2 + 1][1]|row[i + 1]|reals[i]|all[i]|"
                "(item 1 of list)|longs[1]|0|1|2|7|-3|0.5|65536|33554431|2147483647|1e300");
        // Some choices are there to fail: row[N] may lie outside the array, and the evaluated text
        // divides by zero in the round where i is 2.
        return oneOf(
            "(N + N)|(N - N)|(N * N)|(N / N)|(N div N)|(N mod N)|(N + N)|(N mod N)|(N ^ N)|(N bitxor N)|twice(N)|"
            "atan2(N, N)|evaluate(\"t / (i - 2)\")|"
            "sqrt(N)|abs(N)|floor(N)|round(N)|truncate(N)|max(N, N)|min(twice(N), N, N)|sum(N, N)|row[N]|"
            "longs[N]|charcount(T)|itemcount(T)|(item i of spot)|(item 2 of same(spot))|(item i of txt)",
            depth - 1);
    }

    std::string words(int depth)
    {
        if (depth == 0 || random_() % 4 == 0)
            return oneOf("txt|note|list|spot|flag|v|a|u|rows[1][1]|all[i]|null|\"abc\"|\"null\"|\"on\"|\"12.0\"|true");
        return oneOf("(T & T)|(T && T)|(T & N & T)|same(T)|typed(N, N)|(char i of T)|(item i of T)|(word 2 of T)|(item "
                     "4 of txt)|"
                     "(item (i + m) of T)|(chars 2 to 4 of T)|uppercase(T)|(N)|(C)",
                     depth - 1);
    }

    std::string condition(int depth)
    {
        // The depth isn't lowered here, because number() and words() lower it themselves before
        // they go on.
        return oneOf("N < N|N <= N|N = N|N <> N|N > N|N >= N|T = T|T <> T|T is \"abc\"|T is true|T = N|T is null|flag|"
                     "not flag|T is in T",
                     depth);
    }

    std::string statement()
    {
        const std::string variable =
            oneOf("s|t|r|n|k|v|u|m|a|row[1]|grid[2][i]|reals[i]|w[2]|longs[i + 1]|rows[i][i]|all[i]");
        // Three of the eight numbers fall to the default, so plain assignments are the most
        // frequent statement, and conditions come next with two.
        switch (random_() % 8) {
        case 0:
        case 1:
            return oneOf("if C\nput \"y\" after log\nend|flag = (C)|flag = false", 1);
        case 2:
            return oneOf("increment |decrement ") + variable + oneOf("| by N");
        case 3:
            return oneOf(
                "txt = T|note = T|put T after note|note = note & T|put T after txt|all[i] = T|row[1] = T|spot = T|"
                "rows[1][1] = T|push N onto list|push T onto spot|pop list into v|put T into item i of txt|"
                "put T after item 2 of note|v = T|clear word 1 of txt",
                2);
        // Some ranges end at the largest signed 16-bit or 32-bit number, where one more step would
        // overflow. rounds is never set back and breaks a loop at each multiple of 6, so no loop
        // takes more than six rounds, whatever becomes of its counter.
        case 4: {
            const std::string counter = oneOf("r|n|k|v|m|s");
            return "step " + counter
                + oneOf(" from 1 to 3| from 3 to 1 by -2| from 1 to b| from 0.5 to 2 by 0.75| from 32766 to 32767|"
                        " from 2147483646 to 2147483647| from 33554430 to 33554433| from 1 to 4 by charcount(txt) mod "
                        "2 + 1")
                + "\nput " + counter + " after log\nincrement rounds\nif rounds mod 6 = 0\nbreak step\nend\nend";
        }
        default:
            return variable + " = " + number(2);
        }
    }

    std::mt19937 random_;
};

}

TEST_CASE("formulas and quick ways give the results and the errors of the plain instructions")
{
    unsigned ran = 0;
    for (unsigned seed = 0; seed < 100; seed++) {
        const std::string script = RandomScript(seed).text();
        INFO(script);
        // A heap that always collects takes no quick way itself.
        const auto collecting = seed % 2 ? std::make_unique<CollectAlways>() : nullptr;
        // The setting is made before the Run exists and outlives it, so loading and running both
        // see it. Each way gets a Run of its own, and nothing remembered by one can help the
        // other.
        const auto resultWith = [&](bool joins) {
            const Replaced joining(joinsInstructions, joins);
            Run run;
            environment.suspend = 0;
            // Some have a constant where it can't be.
            if (!run.load(script).empty())
                return std::string();
            // A script that doesn't load gives an empty text both ways and proves nothing, so only
            // those that run are counted.
            ran++;
            const std::string answer = run.answer({integer(7), integer(3)});
            // With suspend at 0 the script goes on after an error, so the number of the last one
            // is compared as well as the answer.
            return answer + " last error " + std::to_string(int(environment.sysErrorNumber));
        };
        CHECK(resultWith(true) == resultWith(false));
    }
    // Each seed counts up to twice, 200 in all. This keeps the test from passing because most
    // scripts were refused.
    CHECK(ran > 100);
}

TEST_CASE("an error of the mathematics isn't named after what was computed before")
{
    for (const std::string before : {"x = a mod b", "x = a / b"}) {
        CAPTURE(before);
        Run run;
        environment.suspend = 0;
        TakeMathFault();
        // The first statement divides 7 by zero and the script goes on. sysError is read after
        // ln(-7) and must speak of that, not of the division.
        REQUIRE(run.load("to get result a, b\nlocal long n\n" + before + "\nn = ln(-a)\nreturn sysError\nend") == "");
        CHECK(run.answer({integer(7), integer(0)}) == "Error: Invalid.");
    }
}

TEST_CASE("a fraction that was read from a system variable stays when the variable changes")
{
    // With 7 for a, s starts at 3.5. The second round keeps 4.5 in old and raises s to 5.5; if
    // both shared one number, the answer would be "5.5 5.5".
    CHECK(resultOf("system s\ns = a / 2\nstep i from 1 to 2\nold = s\ns = s + 1\nend\nreturn old && s") == "4.5 5.5");
}

TEST_CASE("a statement that has run before finds system variables after they were cleared")
{
    Run run;
    REQUIRE(run.load("to get result a\nsystem s\nold = s\ns = a\nreturn old\nend") == "");
    run.answer({integer(1)});
    CHECK(run.answer({integer(2)}) == "1");
    // The statements have run twice and may remember where s was. The third run must find nothing
    // and make s anew, and the fourth must read the 3 that the third stored.
    NamedValueClear(environment.systemVariables);
    CHECK(run.answer({integer(3)}) == "");
    CHECK(run.answer({integer(4)}) == "3");
}

TEST_CASE("texts that differ only in the names of their system variables each find their own")
{
    Run run;
    REQUIRE(run.load("to get result\nsystem one, two\nreturn one & two\nend") == "");
    run.answer({});
    for (const char* const text : {"system one; one = 1", "system two; two = 1"})
        REQUIRE(CompileAndRunText(text, SpecialRun::None, emptyValue));
    // If the second text used the variable found for the first, two would stay empty and the
    // answer would be "1".
    CHECK(run.answer({}) == "11");
}

TEST_CASE("a text that a system variable holds grows only while nobody else holds it")
{
    Run run;
    REQUIRE(run.load(R"(to get added old
        system log
        put "c" after log
        return old
        end
        to get result
        system log
        log = "a"
        put "b" after log
        return added(log) && log && added(log) & log
        end)")
            == "");
    // The first call holds "ab" in old while log becomes "abc", and the second holds "abc" while
    // log becomes "abcc". Growing the text in place would change old too.
    CHECK(run.answer({}) == "ab abc abcabcc");
}

TEST_CASE("an array keeps the type of its elements in a handler that doesn't know it")
{
    Run run;
    REQUIRE(run.load(R"(to handle spoil days[] by reference
        days[1] = 5
        end
        to get result
        local date days[1]
        send spoil days
        return days[1]
        end)")
            == "");
    // The handler declares days without a type, yet 5 is no date and must not get into the
    // caller's array unnoticed.
    CHECK(run.answer({}).find("error") != std::string::npos);
}

TEST_CASE("a fraction that was read from an array stays when the element changes")
{
    // All elements start at 3.5. Raising x[1] and x[2] must not reach old, kept or x[3], which
    // took their values before.
    CHECK(resultOf("local x[3], kept\nfill x with a / 2\nx[3] = x[2]\nold = x[1]\npush x[2] onto kept\n"
                   "x[1] = x[1] + 1\nx[2] = x[2] + 2\nreturn old && kept && x[1] && x[2] && x[3]")
          == "3.5 3.5 4.5 5.5 3.5");
}
