// The collection of the script heap: it frees what scripts have dropped, and nothing else.

#include "run.h"

#include <algorithm>
#include <optional>

namespace {

// Pages of the heap, of 1024 that there are. The end of a handler frees all that it made.
size_t pagesInUse()
{
    return size_t(std::ranges::count_if(environment.heap->pageTable, [](uint16_t slot) { return slot != 0; }));
}

}

// Each body runs with a collection before every new value, so a text or list that is freed while a
// variable, an array, the stack or a running text still refers to it turns up as a wrong answer.
TEST_CASE("what a script can still reach is never collected")
{
    // In the first case t keeps all 60 items although pop takes item60 from s: x is item60, item
    // 60 of t is item1 and item 2 of t is item59.
    const std::pair<const char*, const char*> cases[] = {
        // Lists, and lists in them
        {"local stack s\nstep i from 1 to 60\npush \"item\" & i onto s\nend\nt = s\npop s into x\nreturn x & item 60 "
         "of t & item 2 of t",
         "item60item1item59"},
        {"local stack s\nlocal stack t\npush \"a\" & a onto t\npush t onto s\nt = 0\nx = \"y\" & b\nreturn s & x",
         "a7y3"},
        // Arrays
        {"local x[40]\nstep i from 1 to 40\nx[i] = \"text\" & i\nend\nlocal y[40]\ny = x\nfill x with \"z\" & "
         "a\nreturn y[40] & x[1] & y[1]",
         "text40z7text1"},
        {"local x[][]\nstep i from 1 to 9\nx[i][i] = \"v\" & i\nend\nreturn x[9][9] & x[1][1]", "v9v1"},
        // System variables, and texts of theirs that a handler still holds
        {"system s\ns = \"old\" & a\nx = s\ns = \"new\" & b\ny = \"other\" & a\nreturn x & s & y", "old7new3other7"},
        {"system stack s\npush \"a\" & a onto s\npush \"b\" & b onto s\nx = \"c\" & a\nreturn s & x", "b3,a7c7"},
        // Texts that run each other, with variables of their own
        {"execute \"m = \"\"made\"\" & a\"\nstep i from 1 to 20\nexecute \"x\" & i & \" = m & \" & i\nend\nreturn "
         "evaluate(\"x20 & x1\")",
         "made720made71"},
        {"n = \"\"\nexecute \"step i from 1 to 3\" & CRLF & \"execute \"\"n = n & \"\"\"\"<\"\"\"\" & i & "
         "\"\"\"\">\"\"\"\"\"\"\" & CRLF"
         " & \"n = n & \"\"!\"\"\" & CRLF & \"end\"\nreturn n",
         "<1>!<2>!<3>!"},
        // Values that wait on the stack while others are made
        {"return \"a\" & a & nested(4) & \"b\" & b & nested(2)", "a74321.b321."},
        {"x = \"half\" & a & nested(3) & item 2 of (\"u,v\" & b)\nreturn uppercase(x) & x", "HALF7321.V3half7321.v3"},
        {"x = 1.5 * a\ny = x * 3\nreturn x & \",\" & y & \",\" & (x + y)", "10.5,31.5,42"},
    };
    for (const auto& [body, result] : cases) {
        INFO(std::string(body));
        const CollectAlways collecting;
        Run run;
        // nested recurses down to a dot and makes new texts at each level, while what the caller
        // has joined so far waits on the stack. So nested(4) is 4321. and the first of these cases
        // joins a7, 4321., b3 and 321. in turn.
        REQUIRE(run.load("to get result a, b\n" + std::string(body)
                         + "\nend\n"
                           "to get nested n\nif n < 1\nreturn \".\"\nend\nreturn n & nested(n - 1)\nend")
                == "");
        CHECK(run.answer({integer(7), integer(3)}) == result);
    }
}

// Here the collector keeps its normal thresholds. The texts of one round are dropped in the next,
// and 99 letters with a number of five digits make 104. The stack case has 106, for the comma and
// the 0 that lies below the pushed item.
TEST_CASE("a handler that runs for long keeps the heap small")
{
    const std::pair<const char*, const char*> cases[] = {
        {"step i from 1 to 60000\nt = pad & i\nend\nget probe(1)\nreturn charCount(t)", "104"},
        {"step i from 1 to 60000\nt = made(i)\nend\nget probe(1)\nreturn charCount(t)", "104"},
        {"system s\nstep i from 1 to 60000\nt = s\ns = pad & i\nend\nget probe(1)\nreturn charCount(s)", "104"},
        {"system stack s\nstep i from 1 to 60000\ns = 0\npush pad & i onto s\nend\nget probe(1)\nreturn charCount(s)",
         "106"},
        {"step i from 1 to 10000\nexecute \"t = pad & \" & i\nend\nget probe(1)\nreturn charCount(t)", "104"},
    };
    for (const auto& [body, result] : cases) {
        INFO(std::string(body));
        Run run;
        REQUIRE(run.load("to get result\npad = \"" + std::string(99, 'x') + "\"\n" + body
                         + "\nend\n"
                           "to get made n\nreturn \""
                         + std::string(99, 'x') + "\" & n\nend")
                == "");
        size_t pages = 0;
        run.machine.linkLibrary();
        // The pages have to be counted from inside the handler, after its loop: once it has
        // returned, its texts would be gone whether or not anything had been collected.
        run.machine.onProbe = [&](int) { pages = pagesInUse(); };
        CHECK(run.answer({}) == result);
        CHECK(pages > 0);
        CHECK(pages < 20);
    }
}

// The probe in result runs made three times from C++, and made probes again before it returns. So
// scripts run inside native code inside a script, and the test holds the finished results only in
// a C++ array.
TEST_CASE("native code that runs scripts keeps their results, and they collect as others do")
{
    for (const bool always : {true, false}) {
        std::optional<CollectAlways> collecting;
        if (always)
            collecting.emplace();
        Run run;
        REQUIRE(run.load("to get result\nget probe(0)\nreturn it\nend\n"
                         "to get made count, n\nlocal stack s\npush \"text\" & n onto s\nstep i from 1 to count\nt = \""
                         + std::string(99, 'x') + "\" & i\nend\nget probe(1)\nreturn s\nend")
                == "");
        std::string texts;
        run.machine.linkLibrary();
        run.machine.onProbe = [&](int inner) {
            CHECK(pagesInUse() < 20);
            // The argument tells the probes apart: 0 comes from result and 1 from made. Without
            // this return, made would start itself again without end.
            if (inner)
                return;
            VALUE results[3];
            for (int n = 0; n < 3; n++)
                results[n] = run.send("made", {integer(always ? 3 : 60000), integer(n)}, MessageGet);
            // The texts are read only after the third run, so the first result has to outlive two
            // more handlers and all that they dropped.
            for (VALUE result : results)
                texts += VALUEtoSTRING(&environment, &result, result) ? textOf(&environment, result) : "?";
        };
        CHECK(run.answer({}) == "0");
        CHECK(texts == "text0text1text2");
    }
}

TEST_CASE("a handler goes on when the store needs the memory of its code")
{
    const CollectAlways collecting;
    Run run;
    REQUIRE(
        run.load("to get result\nx = \"before\"\nget probe(0)\nlocal stack s\nstep i from 1 to 3\npush \"item\" & i "
                 "onto s\nend\n"
                 "execute \"x = x & \"\",after\"\"\"\nreturn s & \",\" & x\nend")
        == "");
    // The store keeps its copy for other books, so it gets its bytes back.
    std::span<std::byte> old;
    const auto flip = [&] { std::ranges::for_each(old, [](std::byte& byte) { byte = ~byte; }); };
    run.machine.linkLibrary();
    run.machine.onProbe = [&](int) {
        const Addr32 code = HeapGetHandler(environment.heap, environment.frame);
        const auto header =
            readRecord<HandlerHeader>({static_cast<std::byte*>(PtrOf(code - handlerHeaderBytes)), handlerHeaderBytes});
        // The upper half of the address picks the segment. The check below makes sure that the
        // running handler really has another address now, for otherwise the test would show
        // nothing.
        HeapScanHdlrSegs(uint16_t(code >> 16), 1);
        CHECK(HeapGetHandler(environment.heap, environment.frame) != code);
        // nameOffset counts from the start of the header, so taking off the size of the header
        // leaves the length from the code up to the name.
        old = {static_cast<std::byte*>(PtrOf(code)), header->nameOffset - handlerHeaderBytes};
        // From here a handler that still read its old place would meet inverted instructions.
        // Inverting a second time, at the end of the test, gives the old bytes back.
        flip();
    };
    CHECK(run.answer({}) == "item3,item2,item1,before,after");
    flip();
}

TEST_CASE("the slot of self is not given to another object while handlers share it")
{
    TestMachine machine;
    machine.linkLibrary();
    machine.onProbe = [](int) { runtime::CollectRunningFrame(); };
    const auto answers = [](int number) {
        return AssembledHandler{
            "who", Assembler().enter(0).op(OP_PUSH_DWORD, {integer(number).word}).op(OP_LEAVE_VALUE), MessageGet};
    };
    // One instruction asks the page, and after a collection its background. The book keeps the block of slots alive.
    constexpr int round = -4, book = 0, background = 1, self = 3;
    Assembler code;
    code.enter(0, 4).op(OP_PUSH_BYTE, {0}).op(OP_STORE_LOCAL32, {round});
    code.op(OP_LOAD_SPECIAL, {book}).op(OP_LOAD_SPECIAL, {self});
    // Reached twice: first with self, the page, on top of the stack, and after the collection with
    // the background. What the instruction remembers of the first object must not answer for the
    // second.
    code.label("ask").op(OP_DUPLICATE, {4}).named(OP_SEND_ACCESSOR, "who", {MessageGet, 0});
    code.op(OP_LOAD_LOCAL32, {round}).to(OP_JUMP_IF_NONZERO, "end").op(OP_ADJUST_STACK, {4});
    code.op(OP_INCREMENT_LOCAL, {round}).probe(0).op(OP_LOAD_SPECIAL, {background}).to(OP_JUMP, "ask");
    code.label("end").op(OP_LEAVE_VALUE);
    machine.setScript(machine.page, blockOf({{"result", code, MessageGet}, answers(1)}));
    machine.setScript(machine.background, blockOf({answers(2)}));
    // The page answers 1 to who and the background 2, so a 1 here would mean that the background
    // was taken for the page.
    CHECK(machine.send("result", {}, MessageGet, machine.page) == integer(2));
}

TEST_CASE("results of scripts are safe until the runtime collects")
{
    const CollectAlways collecting;
    Run run;
    REQUIRE(run.load("to get result a\nsystem s\ns = \"text\" & a\nreturn s\nend") == "");
    // The second run overwrites the system variable s, so no variable of a script holds text1 any
    // more when it is read below.
    const VALUE first = run.send("result", {integer(1)}, MessageGet),
                second = run.send("result", {integer(2)}, MessageGet);
    CHECK(textOf(&environment, first) == "text1");
    CHECK(textOf(&environment, second) == "text2");
    const Addr32 place = AddrOf(VALUEstringPOINTER(&environment, first));
    CollectRuntimeGarbage();
    CHECK_FALSE(HeapMarkPointer(environment.heap, 0, place));
    CHECK(run.answer({integer(3)}) == "text3");
}
