// Calculations, and what instructions remember from one run to the next.

#include "run.h"

#include "runtime/interp/inner/code.h"
#include "runtime/interp/variables.h"

#include <random>

namespace {

// Builds the text of a script from a seed, so that a failing seed gives the same script again.
// Expressions and statements are drawn from one random generator, and the draws stand in separate
// declarations or statements where their order would otherwise be left to the compiler.
class RandomScript {
public:
    explicit RandomScript(unsigned seed) : random_(seed) {}

    std::string text()
    {
        // The variables cover system variables, declared numbers, arrays, a text that holds a
        // number and an undeclared fraction. 40000 does not fit into a signed 16-bit word.
        std::string body = "system s, t\nlocal real r\nlocal long n\nlocal row[3]\nlocal grid[2][3]\nlocal word w[3]\n"
                           "s = 2\nt = 1.5\nr = 3\nn = -4\nv = \"12\"\nu = 0.25\nw[2] = 40000\n"
                           "fill row with 2\nfill grid with 1.5\nrow[3] = 70000000\ngrid[2][1] = 3\nlog = \"\"\n"
                           "step i from 1 to 3\n";
        for (int i = 0; i < 6; i++)
            body += statement() + "\n";
        // The first "end" closes the loop, so the variables are logged after each of its three
        // rounds and a wrong value shows even if a later round overwrites it.
        return "to get twice x\nreturn x * 2 + 0.5 * (x mod 2)\nend\nto get result a, b\n" + body
            + "put s && t && r && n && v && u && a && row[1] & \",\" after log\nend\nreturn log\nend";
    }

private:
    std::string oneOf(std::initializer_list<const char*> words) { return words.begin()[random_() % words.size()]; }

    std::string number(int depth)
    {
        // Depth 0 ends the recursion, and one draw in four ends it earlier. In the third round
        // "row[i + 1]" asks for element 4 of 3.
        if (depth == 0 || random_() % 4 == 0)
            return oneOf({"a",
                          "b",
                          "s",
                          "t",
                          "r",
                          "n",
                          "v",
                          "u",
                          "i",
                          "w[2]",
                          "row[i]",
                          "grid[2][i]",
                          "grid[i mod 2 + 1][1]",
                          "row[i + 1]",
                          "0",
                          "1",
                          "7",
                          "-3",
                          "0.5",
                          "33554431",
                          "2147483647",
                          "1e300"});
        if (random_() % 8 == 0)
            return "twice(" + number(depth - 1) + ")";
        const std::string first = number(depth - 1), op = oneOf({" + ", " - ", " * ", " / ", " div ", " mod "});
        return "(" + first + op + number(depth - 1) + ")";
    }

    std::string statement()
    {
        const std::string variable = oneOf({"s", "t", "r", "n", "v", "u", "a", "row[1]"}), first = number(2);
        // Two of the four draws fall to the default, so about half of the statements are
        // assignments.
        switch (random_() % 4) {
        case 0: {
            const std::string test = first + oneOf({" < ", " <= ", " = ", " <> ", " > ", " >= "});
            return "if " + test + number(1) + "\nput \"y\" after log\nend";
        }
        case 1:
            return oneOf({"increment ", "decrement "}) + variable;
        default:
            return variable + " = " + first;
        }
    }

    std::mt19937 random_;
};

}

// Runs each script in a fresh runtime with and without joined instructions, and compares the
// answer together with the last error number. With suspend off, a failing statement does not end
// the script, so the statements behind it are compared too.
TEST_CASE("formulas give the results and the errors of the plain instructions")
{
    const CollectAlways collecting;
    for (unsigned seed = 0; seed < 150; seed++) {
        const std::string script = RandomScript(seed).text();
        INFO(script);
        const auto resultWith = [&](bool joins) {
            const Replaced joining(interp::joinsInstructions, joins);
            Run run;
            environment.suspend = 0;
            REQUIRE(run.load(script) == "");
            const std::string answer = run.answer({integer(7), integer(3)});
            return answer + " last error " + std::to_string(int(environment.sysErrorNumber));
        };
        REQUIRE(resultWith(true) == resultWith(false));
    }
}

TEST_CASE("a fraction that was read from a system variable stays when the variable changes")
{
    // With s starting at 3.5, the rounds read 3.5 and then 4.5 into old while s goes on to 4.5 and
    // 5.5. If old followed s, both would be 5.5.
    CHECK(resultOf("system s\ns = a / 2\nstep i from 1 to 2\nold = s\ns = s + 1\nend\nreturn old && s") == "4.5 5.5");
}

TEST_CASE("a statement that has run before finds system variables after they were cleared")
{
    Run run;
    REQUIRE(run.load("to get result a\nsystem s\nold = s\ns = a\nreturn old\nend") == "");
    run.answer({integer(1)});
    CHECK(run.answer({integer(2)}) == "1");
    // Each run answers what the run before it stored. After clearing, the third run must find
    // nothing, and the fourth must find the 3 that the third stored in the new variable.
    NamedValueClear(environment.systemVariables);
    CHECK(run.answer({integer(3)}) == "");
    CHECK(run.answer({integer(4)}) == "3");
}
