// Scripts from their text to their result.

#include "run.h"

#include "base/model/controls.h"
#include "base/tables/objectclass.h"
#include "pcode/property.h"
#include "tests/compiler/compile.h"
#include "tests/example.h"

#include <ranges>

// Each body becomes a handler with a = 7 and b = 3, and its answer is compared as text, with the
// number of every reported error behind it. A body that doesn't compile gives its error message in
// place of an answer, so it fails the same comparison.
TEST_CASE("each construct does what it says")
{
    // Some results rest on a rule. 2 ^ 3 ^ 2 is 2 ^ 9 = 512, as powers group from the right, and
    // -2 ^ 2 is 4, as the sign binds tighter. A name that was never set answers itself, but a
    // declared local is null. A step from 2147483641 to 2147483647 by 4 runs twice and must stop,
    // for the next value doesn't fit signed 32 bits. continue do still tests the condition, so n
    // ends at 5 + 3 = 8 with a at 2.
    const struct {
        const char* body;
        std::string result;
    } cases[] = {
        // Values
        {"return 7 div 2 + 7 mod 4 * 2", "9"},
        {"return 2 ^ 3 ^ 2 & \"x\"", "512x"},
        {"return -2 ^ 2 & (not false and false) & (1 !<< 2 !| 3) & (bitNot 1 bitAnd 3)", "4false72"},
        {"return a - b", "4"},
        {"return 7 - 3 - a", "-3"},
        {"local real x\nlocal real y\nx = a\ny = 10 - x\nx = x - y\ny = y - 1\nreturn x & y & 10 - x & x - y & x - 1",
         "42623"},
        {"local real x\nx = b\nif 2 < x and 3 <= x and not (3 < x)\nreturn 1\nend\nreturn 2", "1"},
        {"return -a", "-7"},
        {"return 10 + -(-5) & -(-5)", "155"},
        {"return -5 * -a", "35"},
        {"return \"a\" && \"b\"", "a b"},
        {"return 1.5 * 2", "3"},
        {"return a,b,\"x\"", "7,3,x"},
        {"return sum(a, b, 5)", "15"},
        {"return charCount(\"four\") + wordCount(\"a b c\")", "7"},
        {"s = \"one two\"\nreturn charCount(s) & charCount(word 2 of s) & charCount(word 3 of s) & charCount(a * 10)",
         "7302"},
        {"return a * 5000000 + b * 1", "35000003"},
        {"s = \"\"\nstep i from 1 to 3\nput i & \",\" after s\nend\nreturn item 2 of s & s", "21,2,3,"},
        {"return \"abc\" contains \"B\"", "true"},
        {"n = 5\nreturn n = 5 and n <> 6", "true"},
        {"n = 5\nif n <> 5\nreturn 1\nend\nreturn 2", "2"},
        {"return a = 7", "true"},
        {"return a <> 7", "false"},
        {"return a > b", "true"},
        {"return a <= b", "false"},
        {"return a is \"7\"", "true"},
        {"return a is null", "false"},
        {"return \"\" <> a", "true"},
        // And, or, not
        {"return a = 7 and b = 3", "true"},
        {"return a = 7 and b = 4", "false"},
        {"return a = 1 and b = 3", "false"},
        {"return a = 1 or b = 3", "true"},
        {"return a = 7 or b = 4", "true"},
        {"return a = 1 or b = 4", "false"},
        {"return not (a = 1 or b = 4)", "true"},
        {"return a = 7 and (b = 4 or b = 3) and not (a = b)", "true"},
        {"return a = 1 or (b = 3 and not (a = 7))", "false"},
        {"return char 1 of (a = 7 and b = 3)", "t"},
        {"if a = 1 or b = 3\nreturn 1\nelse\nreturn 2\nend", "1"},
        {"if a = 7 and not (b = 3 or b = 4)\nreturn 1\nelse\nreturn 2\nend", "2"},
        {"if not (a = 7 and b = 4)\nreturn 1\nelse\nreturn 2\nend", "1"},
        {"if (a = 1 and b = 3) or a = 7\nreturn 1\nelse\nreturn 2\nend", "1"},
        {"if (a = 1 or b = 3) and a = 7\nreturn 1\nelse\nreturn 2\nend", "1"},
        {"if (a = 1 or b = 4) and a = 7\nreturn 1\nelse\nreturn 2\nend", "2"},
        // Parts of texts
        {"return item 2 of \"a,b,c\"", "b"},
        {"return char 2 of last word of \"one two\"", "w"},
        {"return chars 2 to 3 of \"abcd\"", "bc"},
        {"return words 1 to 2 of (a && b && 5)", "7 3"},
        {"s = \"a,b,c\"\nput \"z\" into item 5 of s\nreturn s", "a,b,c,,z"},
        {"s = \"a,b,c\"\nput \"Mr \" before first item of s\nreturn s", "Mr a,b,c"},
        {"s = \"a,b,c\"\nput 5 after item 2 of s\nreturn s", "a,b5,c"},
        {"s = \"a\"\nput b after s\nreturn s", "a3"},
        {"s = \"a,b,c\"\nclear item 2 of s\nreturn s", "a,c"},
        {"s = \"1,2,3\"\nincrement item 2 of s by 5\nreturn s", "1,7,3"},
        {"s = \"1,2,3\"\ndecrement item 3 of s\nreturn s", "1,2,2"},
        {"s = \"x;y\"\npush 5 onto char 2 of s\nreturn s", "x5,;y"},
        // Variables
        {"n = a\nincrement n\nincrement n by 2\ndecrement n\ndecrement n by b\nreturn n", "6"},
        {"increment a\nreturn a", "8"},
        {"return x", "x"},
        {"local x\nreturn x is null", "true"},
        {"local int n\nreturn n", "0"},
        {"x = 5\nclear x\nreturn x is null", "true"},
        {"system long total\ntotal = total + 5\nincrement total\nreturn total", "6"},
        {"get a + b\nreturn it", "10"},
        {"get a\nput 5 after it\nreturn it", "75"},
        {"get a\nincrement it\nreturn it", "8"},
        // Lists
        {"local stack s\npush 1 onto s\npush 2 onto s\nreturn s", "2,1"},
        {"s = \"a,b\"\npop s into x\nreturn x & s", "ab"},
        {"s = \"a,b,c\"\npop s\nreturn it & s", "ab,c"},
        {"s = \"a,b\"\nx = \"mn\"\npop s after x\nreturn x & s", "mnab"},
        {"s = \"a,b c,d\"\npop item 2 of s into x\nreturn x & s", "b ca,,d"},
        // Branches
        {"if a > 5\nreturn 1\nend\nreturn 2", "1"},
        {"conditions\nwhen a = 1\nwhen a = 7\nx = \"shared\"\nwhen a = 3\nx = 3\nelse\nx = 4\nend\nreturn x", "shared"},
        {"conditions\nwhen a = 1\nx = 1\nwhen a = 2\nelse\nx = 4\nend\nreturn x", "4"},
        {"x = 0\nconditions\nwhen a = 1\nx = 1\nwhen a = 7\nelse\nx = 4\nend\nreturn x", "0"},
        // Loops
        {"while a > 0\na = a - 2\nend\nreturn a", "-1"},
        {"do\na = a + 1\nuntil a >= 5\nreturn a", "8"},
        {"n = 0\ndo\na = a - 1\nif a mod 2 = 0\ncontinue do\nend\nn = n + a\nuntil a <= 2\nreturn n & a", "82"},
        {"n = 0\nwhile a > 2\na = a - 1\nif a mod 2 = 0\ncontinue while\nend\nn = n + a\nend\nreturn n & a", "82"},
        {"local long i\nn = 0\nstep i from 2147483646 to 2147483647\nincrement n\nend\nreturn n", "2"},
        {"local long i\nn = 0\nstep i from 2147483641 to 2147483647 by 4\nincrement n\nend\nreturn n", "2"},
        {"local long i\nlocal long k\nlocal long low\nk = -4\nlow = -2147483647\ni = low + 6\nn = 0\nstep i from i to "
         "low by k\nincrement n\nend\nreturn n",
         "2"},
        {"n = 0\nstep i from 1 to 4\nn = n + i\nend\nreturn n", "10"},
        {"s = \"\"\nstep i from 10 to 1 by -2\nput i & \" \" after s\nend\nreturn s", "10 8 6 4 2 "},
        {"s = \"\"\nstep i from 10 to 2 by -2\nput i & \" \" after s\nend\nreturn s", "10 8 6 4 2 "},
        {"s = \"\"\nstep i from -3 to 3 by b\nput i & \" \" after s\nend\nreturn s", "-3 0 3 "},
        {"local int k\nk = -1\ns = \"\"\nstep i from 2 to -1 by k\nput i & \" \" after s\nend\nreturn s", "2 1 0 -1 "},
        {"s = \"\"\nstep i from 0.5 to b\nput i & \" \" after s\nend\nreturn s", "0.5 1.5 2.5 "},
        {"s = \"\"\nstep i from 1 to 2 by 0.5\nput i & \" \" after s\nend\nreturn s", "1 1.5 2 "},
        {"s = 5\nstep i from 1 to 0\ns = 6\nend\nreturn s & i", "51"},
        {"n = 0\nstep i from 1 to wordCount(\"\")\nn = 1\nend\nreturn n", "0"},
        {"n = 0\nstep i from 0 to 0\nn = n + 1\nend\nreturn n", "1"},
        {"n = 0\nstep i from 1 to 9\nif i mod 2 = 0\ncontinue\nend\nif i = 7\nbreak step\nend\nn = n + i\nend\nreturn "
         "n",
         "9"},
        {"n = 0\nstep i from 1 to 3\nstep j from 1 to 3\nn = n + 1\nif j = 2\ncontinue step i\nend\nend\nend\nreturn n",
         "6"},
        {"n = 0\nstep i from 1 to 3\nwhile true\nn = n + 1\nbreak step i\nend\nend\nreturn n", "1"},
        {"while a > 0\nconditions\nwhen a = 5\nbreak while\nend\na = a - 1\nend\nreturn a", "5"},
        {"while a > 9\nreturn 1\nend", ""},
        // Arrays
        {"local int x[3]\nx[2] = 5\nincrement x[2]\nincrement x[2] by a\nreturn x[2] & x[1]", "130"},
        {"local real x[3][4]\nx[2][3] = 1.5\nincrement x[2,3]\nreturn x[2][3] * 2", "5"},
        {"local real x[3]\nx[1] = 25\nput \"4\" after x[1]\nput 1 into char 2 of x[1]\nreturn x[1]", "214"},
        {"local int x[3]\nstep i from 1 to 3\nx[i] = 5\nend\nreturn x[1] & x[3]", "55"},
        {"local long x[3]\nlocal long i\ni = 2\nx[i] = 9\nreturn x[i] & x[1]", "90"},
        {"local long x[3]\nstep i from 1 to 3\nx[i] = -1\nend\nreturn x[1]", "-1"},
        {"local x[3]\nx[a - 6] = \"text\"\nput \"s\" after x[1]\nreturn x[1]", "texts"},
        {"local long x[2]\nlocal long y[2]\nx[1] = 5\ny = x\nx[1] = 6\nreturn y[1]", "5"},
        {"local long x[2]\nfill x with 4\nreturn x[1] + x[2]", "8"},
        {"local x[2]\nlocal y[2]\nx[1] = \"a,b\"\npop x[1] into y[2]\nreturn x[1] & y[2] & y[1]", "ba"},
        {"local x[2]\npush \"b\" onto x[1]\npush \"5\"\" pipe\" onto x[1]\nreturn item 1 of x[1] & char 1 of item (a - "
         "5) of x[1] & last item of x[1]",
         "5\" pipebb"},
        // Texts that run
        {"execute \"a = a + 1\"\nreturn a", "8"},
        {"n = 5\nexecute \"step i from 1 to 3\" & CRLF & \"n = n + i\" & CRLF & \"end\"\nreturn n", "11"},
        {"return evaluate(\"a * b\") + 1", "22"},
        {"n = 5\nexecute \"execute \"\"n = n + 1\"\"\"\nreturn n", "6"},
        // Loops of texts that run inside each other
        {"n = 0\nexecute \"step i from 1 to 3\" & CRLF & \"execute \"\"step j from 1 to 2\"\" & CRLF & \"\"n = n + "
         "i\"\" & CRLF "
         "& \"\"end\"\"\" & CRLF & \"end\"\nreturn n",
         "12"},
        {"n = 0\nstep i from 1 to 3000\nexecute \"step j from 1 to a\" & CRLF & \"n = n + 1\" & CRLF & "
         "\"end\"\nend\nreturn n",
         "21000"},
        {"execute \"m = 5\"\nexecute \"m = m + 1\"\nreturn evaluate(\"m\")", "6"},
        {"execute \"execute \"\"a = a + b\"\"\"\nreturn a", "10"},
        // Objects
        {"fillColor of self = red\nreturn rgbFill of self", "255,0,0"},
        {"rgbFill of self = red\nreturn fillColor of self", "0,50,100"},
        {"name of self = \"abc\"\nput b into char 2 of name of self\nreturn name of self", "a3c"},
        // Formats
        {"format number a as \"0.00\"\nreturn a", "7.00"},
        {"format number a from \"0\"\nreturn a", "7"},
    };
    for (const auto& [body, result] : cases) {
        INFO(std::string(body));
        // This run has the normal thresholds. The guard for collection begins after it and so
        // covers only the two runs in the loop below.
        CHECK(resultOf(body) == result);
        const CollectAlways collecting;
        for (const bool joins : {true, false}) {
            CAPTURE(joins);
            // Holds for one pass. resultOf makes a new machine and loads the text anew, so nothing
            // is carried over: the system variable total comes to 6 in each of the three runs.
            const Replaced joining(runtime::joinsInstructions, joins);
            CHECK(resultOf(body) == result);
        }
    }
}

// x is 9 before the statement and must still be 9 after it, since an assignment that fails half
// way stores nothing. What the statement and its inner texts had put on the stack by then has to
// go too, or the next line would start at the wrong depth.
TEST_CASE("a statement that fails in or behind a text it has evaluated is over")
{
    // The execute case answers 97: only the first statement of its text is given up, and the
    // second appends 7 to the 9. The last case answers nothing, because a return that fails still
    // leaves the handler and return x is not reached.
    const struct {
        std::string statement, result;
    } cases[] = {
        {R"(x = evaluate("a") & 1 / 0)", "9"},
        {R"(x = evaluate("a / 0"))", "9"},
        {R"(x = x & evaluate("a / 0") & a)", "9"},
        {R"(x = 5 + evaluate("evaluate(wrong) + 1"))", "9"},
        {R"(execute "x = 2 + evaluate(wrong); x = x & 7")", "97"},
        {R"(return "q" & evaluate("a / 0"))", ""},
    };
    for (const auto& c : cases) {
        CAPTURE(c.statement);
        Run run;
        // Set before the handler runs, as in the other test where a handler goes on after a failed
        // statement. Since answer appends each reported error, the plain results also show that
        // none was reported.
        environment.suspend = 0;
        // wrong holds a text, so evaluate(wrong) runs a / 0 one level deeper than the text that
        // names it.
        REQUIRE(run.load("to get result a, wrong\nx = 9\nwrong = \"a / 0\"\n" + c.statement + "\nreturn x\nend") == "");
        CHECK(run.answer({integer(7)}) == c.result);
    }
}

// The statement neither reads nor sets It, so the answer has to be the 5 that commandIt held
// before, and not the 1 that was assigned.
TEST_CASE("statements of the command window answer It, also those that never name it")
{
    TestMachine machine;
    using namespace compiler;
    const CompiledScript script = compileScript("x = 1", COMPILE_WRAP | COMPILE_COMMAND_WINDOW | 2);
    // The code lies in this block, so the block has to stay until the run below is over.
    machine.blocks.push_back(script.block);
    environment.commandIt = integer(5);
    SCRIPTCALLREC record;
    CHECK(PcodeRun(script.code(), ScriptCallRecInit(&record)) == integer(5));
}

TEST_CASE("a property that can't be read ends its statement and no more")
{
    Run run;
    // Only properties of users fail here. All others go on to the usual function, so the button
    // still behaves as a button for whatever else is asked of it.
    run.machine.handlersOf(ObjectClass::Button).get = [](STATUS* status, OP button, Property property, ARG first,
                                                         ARG second) -> ARG {
        if (property != Property::UserProperty)
            return ButtonGetProp(status, button, property, first, second);
        *status = STATUS(Status::NotSupported);
        return 0;
    };
    // Each round gives up the addition and goes on with the increment, so n becomes 1 + 3 = 4. If
    // the failure ended the loop as well, n would still be 1.
    REQUIRE(run.load(
                "to get result a, b\nn = 1\nstep i from 1 to 3\nn = n + weight(a) * b\nincrement n\nend\nreturn n\nend")
            == "");
    environment.suspend = 0;
    CHECK(run.answer({integer(7), integer(3)}) == "4");
}

namespace {

// Follows every way through a handler: the stack must be the same at a place however
// one gets there, and empty at the end but for what the handler answers.
std::string unbalanced(const compiler::CompiledScript& script)
{
    // A place still to be visited, with the bytes that are on the stack there and the last
    // constants pushed on the way, newest first.
    struct Way {
        size_t at;
        int depth;
        runtime::Literals pushed;
    };
    const auto* const code = static_cast<const uint8_t*>(PtrOf(script.code()));
    // The depth at which each instruction was first reached. This also ends the search: an
    // instruction is followed only the first time, so a loop in the script isn't walked forever.
    std::map<size_t, int> depths;
    std::vector<Way> ways{{script.view().handler(0).header.bodyOffset, 0, {}}};
    while (!ways.empty()) {
        auto [at, depth, pushed] = ways.back();
        ways.pop_back();
        for (bool goesOn = true; goesOn;) {
            const uint8_t op = code[at];
            // try_emplace keeps a depth that is already there. The comparison comes before the
            // test for a known place, so that a second way with another depth is reported and not
            // just dropped. A depth below zero means that more was taken than the handler had
            // pushed.
            const auto [known, isNew] = depths.try_emplace(at, depth);
            if (known->second != depth || depth < 0)
                return std::string(opcodes[op].name) + " at " + std::to_string(at) + ": " + std::to_string(depth)
                    + " bytes";
            if (!isNew)
                break;
            // A handler that answers has its value of four bytes left, any other has nothing.
            // Either way this path ends here.
            if (op == OP_LEAVE || op == OP_LEAVE_VALUE) {
                if (depth != (op == OP_LEAVE_VALUE ? 4 : 0))
                    return "end: " + std::to_string(depth) + " bytes";
                break;
            }
            // effectOf gets the last three constants besides the instruction, because what a call
            // takes can depend on them: a list takes as many values as the count pushed before it.
            if (op == OP_PUSH_BYTE || op == OP_PUSH_WORD || op == OP_PUSH_DWORD) {
                uint32_t number = 0;
                // One, two or four bytes follow the opcode. number starts at 0, so a shorter
                // constant fills only the lower bytes and the others stay clear.
                std::memcpy(&number, code + at + 1, opcodes[op].length() - 1);
                pushed = {number, pushed[0], pushed[1]};
            }
            // Asked while at is still on the instruction. The depth is changed before a jump is
            // noted, since its target starts with the stack as the jump leaves it.
            const runtime::Effect effect = runtime::effectOf(code + at, pushed);
            depth += effect.leaves - effect.takes;
            at += opcodes[op].length();
            // at is already behind the jump, whose last two bytes hold the distance from there.
            // For a jump of three bytes at 100 and a distance of -10, at is 103 and the target 93.
            // The cast to a signed number is what lets loops lead back. The range test relies on
            // the opcodes of the jumps being numbered in a row.
            if (op >= OP_JUMP && op <= OP_JUMP_IF_ZERO)
                ways.push_back({at + size_t(int16_t(loadNumber<uint16_t>(code + at - 2))), depth, pushed});
            // After a conditional jump both ways are followed. What stands behind a plain one
            // counts only if another jump leads there.
            goesOn = op != OP_JUMP;
        }
    }
    return "";
}

}

// The statements are compiled but not run, so the pages, fields and viewers they name need not
// exist. Each stands in a handler of the message a with the parameter b, and unbalanced then
// follows its branches, also those that a run would seldom take.
TEST_CASE("statements leave the stack as they found it")
{
    const char* const bodies[] = {
        // Objects
        "get button \"a\" of page 2 of book \"b\"",
        "get button id 5 of background \"a\"",
        "get first page of this book",
        "get next page",
        "get icon \"a\" of this book",
        "get viewer \"a\"",
        "get thing \"a\" of page \"b\" of book \"c\"",
        "get isObject(field \"a\" of page 5 of book \"b\")",
        "get isObject(last page)",
        // Properties
        "bounds of self = 1,2,3,4",
        "increment lineStyle of self",
        "decrement fillColor of self by 5",
        "increment sysGridSpacing",
        "put name of self after caption of self",
        "put \"a\" before item 2 of caption of self",
        "push 5 onto vertices of self",
        "clear caption of self",
        "clear word 2 of caption of self",
        "format number pageNumber of self as \"0\"",
        // Texts of objects
        "get text of field \"a\"",
        "get word 2 of text of field \"a\"",
        "put 5 after text of field \"a\"",
        "increment word 2 of text of field \"a\"",
        "increment text of field \"a\" by 2",
        "clear word 2 of text of field \"a\"",
        "clear text of field \"a\"",
        "select chars 2 to 5 of text of field \"a\"",
        "select text of field \"a\"",
        "select button \"a\"",
        "drag self silently",
        "select all",
        "select all from 1,2 to 3,4",
        "fontSize of word 2 of text of field \"a\" = 12",
        "increment fontSize of text of field \"a\"",
        "get fontFace of selectedText",
        "fontStyle of char 2 of selectedText = \"bold\"",
        "get char 1 of selectedText",
        "put 5 into char 1 of selectedText",
        "put 5 into selectedText",
        "clear char 1 of selectedText",
        "select selectedText",
        "insert graphic bitmap \"a\" after word 2 of text of field \"b\"",
        "get word 2 of commandWindow",
        "put 5 after commandWindow",
        // Properties of users
        "f of self = 5",
        "f(1, 2) of self = f(3)",
        "increment f of self",
        "increment f(1, 2) of self by 2",
        "put 5 after f(1) of self",
        "push 5 onto f of self",
        "pop f of self into f(2) of self",
        "local int x[3]\nf of self = x",
        "local int x[3]\nx = f(1)",
        // Elements
        "local real x[3]\nincrement x[1] by 2\nput 5 into char 1 of x[2]\npush 1 onto x[3]",
        "local x[3]\nincrement x[1]\npop x[1] into x[2]\nclear x[1]\nclear x",
        "local string array x[]\nreset x\nx[5] = \"a\"",
        "system long array x[2][3]\nx[1][2] = 5",
        // Messages
        "send a 1, 2 to page 2 in viewer \"b\"",
        "send a 1, 2 to self when idle",
        "send (\"a\" & 5) 1, 2",
        "send buttonClick to system",
        "sendNotifyBefore a 1",
        "forward",
        "forward to parent",
        "forward to system",
        "forward a 1, 2",
        // Others
        "go to page 5 with password \"a\"",
        "sort by text name of button \"a\", descending number 5",
        "sort pages 2 to 5",
        "draw irregularPolygon from 1,2 to 3,4 to 5,6 with shift",
        "start spooler\nprint 1\nend",
        "in viewer \"a\"\nin viewer \"b\"\nwhile x\nbreak in\nend\nbreak\nend\nend",
        "execute \"a\"",
        "ask \"a\"",
        "get sum(1, 2, 3) + isType(int, 5, \"0\", \"1\") + round(5)",
        "get expandString(\"a\", 1, 2)",
        "get pmt(1, 2, 3) + sin(5)",
        "x = b and (a or not (b and c)) or char 1 of (a or b)",
        "translateWindowMessage for sysWindowHandle\non 5 send a to self\nend",
    };
    for (const char* const body : bodies) {
        INFO(std::string(body));
        const compiler::CompiledScript script =
            compiler::compileScript("to handle a b\n" + std::string(body) + "\nend");
        // A check and not a requirement: a statement that doesn't compile is noted and the rest
        // are still tried. Without a block there is no code to follow.
        CHECK(script.error == "");
        if (script.block) {
            CHECK(unbalanced(script) == "");
            // Freed last, as unbalanced reads the instructions in the block itself.
            GlobalFree(script.block);
        }
    }
}

// The example brings its own expected results. A comment that says what an expression is becomes a
// call of note with that expression, placed right after its line, and the text behind the "is"
// must be what note receives.
TEST_CASE("a script of a button")
{
    std::string running;
    Texts expected;
    for (const auto part : std::views::split(exampleScript, '\n')) {
        const std::string_view line(part.begin(), part.end());
        // The second search begins at the comment. Without one, comment is npos and the search
        // starts at the end of the line and finds nothing, so an "is" in plain code isn't taken
        // for a result. comment has to be declared first, since the other search uses it.
        const size_t comment = line.find("-- "), is = line.find(" is ", std::min(comment, line.size()));
        if (line.ends_with("needs a reader"))
            continue;
        // Nobody is there to be asked.
        running += line.starts_with("    ask ") ? "get \"Bob\"\n" : std::string(line) + "\n";
        if (is != line.npos) {
            // In the line "-- a + b is 10" the second search stops at 8. The expression is then
            // the 8 - 0 - 3 = 5 characters from 3 on, and the value begins at 8 + 4 = 12.
            running += "noted = note(" + std::string(line.substr(comment + 3, is - comment - 3)) + ")\n";
            expected.emplace_back(line.substr(is + 4));
        }
    }

    Run run;
    run.machine.linkLibrary();
    // The example has to compile just as it is written. The next load gives the button the changed
    // text, with result added to it.
    CHECK(run.load(std::string(exampleScript)) == "");
    REQUIRE(run.load(running + "to get result\nreturn name of self && rgbFill of self\nend") == "");
    run.send("buttonClick", {}, MessageHandle);
    // Compares the order and the number of the notes as well as their texts, so a line that was
    // skipped or ran twice shows here.
    CHECK(run.machine.noted == expected);
    // Asked in a second message, after the click is over: the name and the colour that the script
    // gave the button must outlast its handler.
    CHECK(run.answer({}) == "Bob 255,0,0");
}
