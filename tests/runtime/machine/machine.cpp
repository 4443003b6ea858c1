// How handlers call each other, fail, and leave the machine behind.

#include "damaged.h"

#include "base/tables/objectclass.h"
#include "base/value/typecodes.h"
#include "generated/scriptmessage.h"
#include "platform/endrequest.h"
#include "platform/input.h"
#include "platform/test.h"

using namespace runtime;

namespace {

// Fails with error 56: there is no item 0 to put something into.
Assembler& fails(Assembler& code)
{
    // These are the arguments of the routine, which takes them off the stack itself, so the code
    // behind the call has nothing of them to remove.
    for (int words = 0; words < 3; words++)
        code.op(OP_PUSH_BYTE, {0});
    return code.op(OP_CALL_ROUTINE_CALLEE_POPS, {int(Routine::StackItemPut)});
}

// send <message> with these arguments to the book
Assembler& sends(Assembler& code, const std::string& message, std::initializer_list<VALUE> arguments = {})
{
    // The last argument is pushed first, so that the first one ends up nearest to the handler's
    // frame, where it is read at 12 and the next at 16.
    for (auto argument = std::rbegin(arguments); argument != std::rend(arguments); ++argument)
        code.op(OP_PUSH_DWORD, {argument->word});
    // The size of the arguments is given in bytes: two of them make 8.
    return code.toBook()
        .named(OP_SEND_NAMED, message, {0})
        .op(OP_PUSH_BYTE, {int64_t(4 * arguments.size())})
        .op(OP_CALL_LOCAL);
}

}

TEST_CASE("a handler sees as many arguments as it declares, and the caller's stack is as before")
{
    const struct {
        const char* name;
        std::vector<VALUE> given;
        VALUE first, second;
    } cases[] = {
        {"none given", {}, emptyValue, emptyValue},
        {"one missing", {integer(7)}, integer(7), emptyValue},
        {"all given", {integer(7), integer(8)}, integer(7), integer(8)},
        {"more than declared", {integer(7), integer(8), integer(9)}, integer(7), integer(8)},
    };
    for (const auto& c : cases) {
        CAPTURE(c.name);
        TestMachine machine;
        // The handler declares two arguments whatever the caller gives. Place 12 is the first and
        // 16 the second, and one that wasn't given must read as empty.
        const auto answers = [](int place) {
            return Assembler().enter(2).op(OP_LOAD_LOCAL32, {place}).op(OP_LEAVE_VALUE);
        };
        machine.handle({{"first", answers(12), MessageGet}, {"second", answers(16), MessageGet}});
        CHECK(machine.send("first", c.given, MessageGet) == c.first);
        CHECK(machine.send("second", c.given, MessageGet) == c.second);

        // Called by a script, which finds its own value under the result.
        Assembler caller;
        // The 50 lies under the arguments. After the call, 4 bytes of result are dropped and the
        // top is returned, so one argument too many or too few taken off would bring up another
        // value than 50. With three given, all 12 bytes must go although only two are declared.
        caller.enter(0).op(OP_PUSH_DWORD, {integer(50).word});
        for (auto argument = c.given.rbegin(); argument != c.given.rend(); ++argument)
            caller.op(OP_PUSH_DWORD, {argument->word});
        caller.toBook()
            .named(OP_SEND_ACCESSOR, "second", {MessageGet, int64_t(4 * c.given.size())})
            .op(OP_ADJUST_STACK, {4})
            .op(OP_LEAVE_VALUE);
        CHECK(machine.run(caller) == integer(50));
    }
}

TEST_CASE("an error in a nested handler ends the run, or only its statement")
{
    for (const bool suspend : {true, false}) {
        CAPTURE(suspend);
        TestMachine machine;
        environment.suspend = suspend;
        machine.linkLibrary();
        REQUIRE(machine.script(machine.book,
                               "to handle inner; get probe(1); get 1 / 0; get probe(2); end\n"
                               "to handle outer; send inner; get probe(3); end")
                == "");

        // Kept to compare at the end: an error that leaves two handlers at once must still bring
        // the stack back to this place.
        const auto* const stack = environment.stack;
        const VALUE answer = machine.send("outer");
        if (suspend) {
            // The error ends inner and outer together, so neither probe(2) nor probe(3) is
            // reached.
            CHECK(answer == emptyValue);
            CHECK(machine.noted == Texts{"1"});
            CHECK(environment.severity == SeverityAbort);
        } else {
            // Only the statement with the division is given up. inner goes on with 2 and returns
            // to outer, and the error number stays readable afterwards.
            CHECK(machine.noted == Texts{"1", "2", "3"});
            CHECK(environment.sysErrorNumber == 8110);
            CHECK(environment.severity == 0);
        }
        // An error is shown once if it ends the run, and not at all if the script goes on.
        CHECK(machine.reported.size() == size_t(suspend));
        // Both ways must leave the machine as idle as it was, because the next message starts from
        // this state.
        CHECK(environment.frame == 0);
        CHECK(environment.heap->frameCount == 1);
        CHECK(environment.record == nullptr);
        CHECK(environment.idleLevel == 0);
        CHECK(environment.stack == stack);
    }
}

TEST_CASE("a script goes on behind the statement that failed")
{
    TestMachine machine;
    environment.suspend = 0;
    const int value = -4;

    SUBCASE("in the middle of an expression: nothing is left on the stack")
    {
        // Fails 100,000 times with 16 bytes pushed: more than the stack holds.
        Assembler code;
        // The two duplicates double what is there, from 4 to 8 to 16 bytes, before the call fails.
        // The counter is raised before that, so the loop advances in spite of the error; it goes
        // round again at 99999 and ends at 100000.
        code.enter(0, 4)
            .op(OP_PUSH_DWORD, {0})
            .op(OP_STORE_LOCAL32, {value})
            .label("again")
            .op(OP_INCREMENT_LOCAL, {value})
            .op(OP_PUSH_DWORD, {1})
            .op(OP_DUPLICATE, {4})
            .op(OP_DUPLICATE, {8});
        fails(code)
            .op(OP_ADJUST_STACK, {16})
            .op(OP_LOAD_LOCAL32, {value})
            .op(OP_PUSH_DWORD, {99999})
            .op(OP_AT_LEAST)
            .to(OP_JUMP_IF_TRUE, "again")
            .op(OP_LOAD_LOCAL32, {value})
            .op(OP_FROM_NATIVE32, {TypeCode::Long})
            .op(OP_LEAVE_VALUE);
        CHECK(machine.run(code) == integer(100000));
        CHECK(environment.sysErrorNumber == 56);
    }
    SUBCASE("in a return: the handler answers nothing")
    {
        Assembler code;
        // When the call fails, 5 is already on the stack, and the code behind it would return 6.
        // The handler must answer neither.
        fails(code.enter(0).op(OP_PUSH_DWORD, {integer(5).word}))
            .to(OP_JUMP, "exit")
            .op(OP_PUSH_DWORD, {integer(6).word})
            .to(OP_JUMP, "exit")
            .label("exit")
            .op(OP_LEAVE_VALUE)
            .op(OP_RETURN_VALUE);
        CHECK(machine.run(code) == emptyValue);
    }
}

TEST_CASE("calls that are nested too deeply end with an error, however the script nests them")
{
    TestMachine machine;
    Assembler code;
    SUBCASE("handlers") { code.enter(0); }
    // doctest runs the test once for each subcase, and the lines below serve both. Here each call
    // takes 32000 bytes for variables, so the stack itself runs short after far fewer calls, and
    // the error must be the same.
    SUBCASE("with much on the stack") { code.enter(0, 32000); }
    sends(code, "deeper").op(OP_LEAVE).op(OP_RETURN);
    // The handler sends its own message to the book that holds it, so nothing but the machine's
    // limit ends the nesting.
    machine.handle({{"deeper", code}});
    machine.send("deeper");
    // The error is reported once, not again by each handler that it leaves.
    CHECK(machine.reported == std::vector<uint16_t>{8118});
    CHECK(environment.frame == 0);
}

TEST_CASE("an error in a script that native code calls ends everything up to the loop that waits")
{
    for (const bool waits : {false, true}) {
        CAPTURE(waits);
        TestMachine machine;
        bool finished = false;
        machine.linkLibrary();
        machine.onProbe = [&](int) {
            const uint16_t before = environment.idleLevel;
            // Setting the idle level to the current frame marks this native code as a loop that
            // waits. An error in the scripts it calls then ends at this level instead of running
            // through to outer.
            if (waits)
                environment.idleLevel = environment.frame;
            machine.send("failing");
            // Reached only when the loop waits. Otherwise the error leaves this function in the
            // middle, and finished stays false.
            ResetScriptError();
            finished = true;
            // The level belongs to the whole machine, so outer must get back the one it had.
            environment.idleLevel = before;
        };
        REQUIRE(machine.script(machine.book,
                               "to handle failing; get 1 / 0; end\n"
                               "to handle outer; get probe(1); get note(2); end")
                == "");
        machine.send("outer");
        CHECK(finished == waits);
        // With a waiting loop, outer survives and goes on to note(2). Without one it ends inside
        // probe(1).
        CHECK(machine.noted.size() == (waits ? 2 : 1));
        CHECK(environment.record == nullptr);
    }
}

TEST_CASE("a script without memory ends, whatever it does with errors, and the next one runs")
{
    for (const bool suspend : {true, false}) {
        CAPTURE(suspend);
        TestMachine machine;
        environment.suspend = suspend;
        machine.linkLibrary();
        // The exception starts in native code that a script called, and must arrive as a script
        // error rather than leave the machine as an exception.
        machine.onProbe = [](int) { throw std::bad_alloc(); };
        REQUIRE(machine.script(machine.book,
                               "to handle failing; get probe(1); get note(2); end\n"
                               "to handle next; get note(3); end")
                == "");
        machine.send("failing");
        CHECK(environment.sysErrorNumber == uint16_t(ScriptError::NoMemory));
        // The error state outlasts the run, so it is reset before the next message is sent.
        ResetScriptError();
        machine.send("next");
        // The 2 is missing for both values of suspend: unlike a division by zero, a lack of memory
        // isn't passed over by going on with the next statement.
        CHECK(machine.noted == Texts{"1", "3"});
    }
}

TEST_CASE("the user's break ends every script, whatever sysSuspend says")
{
    // Some of the loops are one instruction that jumps to itself.
    const char* const bodies[] = {
        "step i from 1 to 1000; end",
        "local long i; step i from 1 to 1000; end",
        "step i from 0.5 to 1000; end",
        "n = 0; while n < 1000; increment n; end",
        "n = 0; do; increment n; until n = 1000",
        "execute \"step k from 1 to 1000; end\"",
        "send other",
        "get charCount(\"abc\")",
        "my note = 1",
    };
    for (const std::string body : bodies)
        for (const bool suspend : {true, false}) {
            CAPTURE(body);
            // Declared before the machine, so that it still exists while the machine, which has
            // been given its address, is taken down.
            std::atomic<uint8_t> keys = 0;
            TestMachine machine;
            environment.suspend = suspend;
            environment.breakByte = &keys;
            machine.linkLibrary();
            // The break is set from inside the running script, just before the body, so it has to
            // be noticed by that body or by what follows it.
            machine.onProbe = [&](int breaks) { keys = uint8_t(breaks); };
            REQUIRE(machine.script(machine.book,
                                   "to get outer x; send inner x; return 1; end; to handle other; end\n"
                                   "to handle inner x; get probe(x);"
                                       + body + "; end")
                    == "");
            // A break is no error: nothing is answered, reported or kept as a number, and outer
            // doesn't get to its return.
            CHECK(machine.send("outer", {integer(3)}, MessageGet) == emptyValue);
            CHECK(environment.frame == 0);
            CHECK(machine.reported.empty());
            CHECK(environment.sysErrorNumber == 0);
            ResetScriptError();
            // Zero asks for no break, and the script answers 1. BreakMayBeAsked alone doesn't end
            // it either; that takes both shift keys held down. The bodies must therefore come to
            // an end by themselves.
            for (const auto& [told, held, result] : {std::tuple(0, false, integer(1)),
                                                     {BreakMayBeAsked, false, integer(1)},
                                                     {BreakMayBeAsked, true, emptyValue}}) {
                // Clears what the last run left, or outer could meet a break before inner has
                // reached probe.
                keys = 0;
                TestKey(VK_LSHIFT, held);
                TestKey(VK_RSHIFT, held);
                CHECK(machine.send("outer", {integer(told)}, MessageGet) == result);
            }
            ResetScriptError();
            // The keys are let go here, so that the next body doesn't start with them held.
            TestKey(VK_LSHIFT, false);
            TestKey(VK_RSHIFT, false);
        }
}

TEST_CASE("a loop compares with signs")
{
    TestMachine machine;
    machine.linkLibrary();
    Assembler code;  // step i from -3 to 3
    code.enter(0, 4).op(OP_PUSH_DWORD, {-3}).op(OP_STORE_LOCAL32, {-4}).label("top");
    // The counter runs from -3 to 3 and probe is called before each step, which makes 7 calls.
    // Compared without signs, -2 would be far above 3 and the loop would end after the first.
    code.probe(0)
        .op(OP_INCREMENT_LOCAL, {-4})
        .op(OP_LOAD_LOCAL32, {-4})
        .op(OP_PUSH_DWORD, {3})
        .op(OP_AT_LEAST)
        .to(OP_JUMP_IF_TRUE, "top")
        .op(OP_LEAVE)
        .op(OP_RETURN);
    machine.run(code);
    CHECK(machine.noted.size() == 7);
}

TEST_CASE("a property without a handler is read and written where it is kept")
{
    TestMachine machine;
    Assembler code;
    // The value is pushed before the two objects of the message. As the book has no handler for
    // shade, the set must store it where the get, and the direct read below, both find it.
    code.enter(0)
        .op(OP_PUSH_DWORD, {integer(3).word})
        .toBook()
        .named(OP_SEND_ACCESSOR, "shade", {MessageSet, 0})
        .toBook()
        .named(OP_SEND_ACCESSOR, "shade", {MessageGet, 0})
        .op(OP_LEAVE_VALUE);
    CHECK(machine.run(code) == integer(3));
    CHECK(PropFallbackGetArgs(machine.book, "shade", 0, nullptr) == integer(3));
}

TEST_CASE("whoever answers a property now is asked, not who did before")
{
    TestMachine machine;
    const auto answers = [](int number) {
        return Assembler().enter(0).op(OP_PUSH_DWORD, {integer(number).word}).op(OP_LEAVE_VALUE);
    };
    // This one statement on the page asks for the property throughout the test, so anything it
    // remembers about who answered is put to the proof by each change.
    machine.script(machine.page, "to get asked; return shade of this book; end");
    const auto run = [&] { return machine.send("asked", {}, MessageGet, machine.page); };
    for (const int number : {1, 2}) {
        machine.handle({{"shade", answers(number), MessageGet}});
        // The first run follows a change of handlers and must not use the old one. The second
        // repeats the statement unchanged and must give the same.
        CHECK(run() == integer(number));
        CHECK(run() == integer(number));
        CHECK(environment.self == machine.book);
    }
    // Now no handler answers, and the statement has to turn from the one it used last to the
    // stored property.
    machine.handle({});
    PropFallbackSetArgs(machine.book, "shade", integer(3), 0, nullptr);
    CHECK(run() == integer(3));
}

TEST_CASE("handlers of an object reach it however deep they call each other, and let it go")
{
    TestMachine machine;
    const VALUE button = machine.add(ObjectClass::Button);
    // to get me n: keeps self and target; if n < 1 then self, else me(n - 1)
    Assembler code;
    // The argument n is at 12, self is kept at -4 and target at -8. For the step down, 16 bytes
    // are reserved for the difference, and n and 1 are pushed on top as numbers of 16 bytes each.
    // The address 32 bytes below the top is therefore that of the reserved room, where Subtract
    // puts n - 1.
    code.enter(1, 8)
        .op(OP_LOAD_SPECIAL, {3})
        .op(OP_STORE_LOCAL32, {-4})
        .op(OP_LOAD_SPECIAL, {4})
        .op(OP_STORE_LOCAL32, {-8})
        .op(OP_LOAD_LOCAL32, {12})
        .op(OP_TO_NATIVE, {40})
        .op(OP_PUSH_NUMBER_BYTE, {1})
        .op(OP_CALL_FUNCTION_CALLEE_POPS, {int(Routine::NumbersLess)})
        .to(OP_JUMP_IF_FALSE, "deeper")
        .op(OP_LOAD_LOCAL32, {-4})
        .op(OP_LEAVE_VALUE)
        .label("deeper")
        .op(OP_ADJUST_STACK, {-16})
        .op(OP_LOAD_LOCAL32, {12})
        .op(OP_TO_NATIVE, {40})
        .op(OP_PUSH_NUMBER_BYTE, {1})
        .op(OP_PUSH_STACK_ADDRESS, {32})
        .op(OP_CALL_ROUTINE_CALLEE_POPS, {int(Routine::Subtract)})
        .op(OP_FROM_NUMBER)
        .op(OP_LOAD_LOCAL32, {-4})
        .op(OP_DUPLICATE, {4})
        .named(OP_SEND_ACCESSOR, "me", {MessageGet, 4})
        .op(OP_LEAVE_VALUE);
    machine.setScript(button, blockOf({{"me", code, MessageGet}}));
    // Taken after the script is set, so that only what the calls themselves hold can make a
    // difference.
    const auto counts = machine.referenceCounts();
    // A depth of 50 runs the handler 51 times, each with two objects in its variables that must be
    // let go on return.
    for (const int depth : {0, 1, 50}) {
        CAPTURE(depth);
        const VALUE self = machine.send("me", {integer(depth)}, MessageGet, button);
        VALUE reference;
        REQUIRE(HeapValueToCdbValue(environment.heap, self, &reference));
        CHECK(reference == button);
        // The answer itself holds the button, so it is freed before the counts are compared.
        HeapCdbFree(environment.heap, self);
        CHECK(machine.referenceCounts() == counts);
    }
}

TEST_CASE("a message that no script answers reaches the system's command")
{
    TestMachine machine;
    machine.linkLibrary();
    machine.script(machine.page, "to handle caption; get note(1); end; to handle alias; get note(2); end");
    // The command sends its second argument.
    VALUE arguments[2];
    // The names differ so that the notes tell which argument was sent: 1 would mean the first, 2
    // the second.
    newString(&environment, &arguments[0], "caption");
    newString(&environment, &arguments[1], "alias");
    const auto send = [&](ScriptMessage message) {
        SCRIPTCALLREC record;
        // Each send gets a fresh record, prepared before the machine uses it.
        return ScriptSendProtected(noValue, arguments, 2, MessageHandle, message, ScriptCallRecInit(&record));
    };
    CHECK(send(ScriptMessage::MenuItemSelected) == VALUE{1});
    CHECK(machine.noted == Texts{"2"});
    // Here neither a script nor a command answers, and the result says so.
    CHECK(send(ScriptMessage::Idle) == VALUE{0});
}

TEST_CASE("code that moves while it runs goes on at its new place")
{
    TestMachine machine;
    Assembler code;
    code.enter(0).probe(0).to(OP_PUSH_CODE_ADDRESS, "here").label("here");
    code.op(OP_FROM_NATIVE32, {TypeCode::Dword}).op(OP_LEAVE_VALUE);
    // The same code is loaded twice, so the new place already holds a complete copy when the run
    // is moved there.
    const Addr32 from = machine.load(code), to = machine.load(code);
    // The length counts what lies behind the handler's header, because the run starts there and
    // not at the header.
    const auto length = uint32_t(code.bytes().size() - handlerHeaderBytes);
    machine.linkLibrary();
    machine.onProbe = [&](int) {
        // The old place is overwritten while its code is still running. Any instruction fetched
        // from there after probe returns would not be the expected one.
        std::memset(PtrOf(from), 0xFF, length);
        PcodeRelocate(from, to, length);
    };
    SCRIPTCALLREC record;
    VALUE address;
    REQUIRE(VALUEtoSTRING(&environment, &address, PcodeRun(from, ScriptCallRecInit(&record))));
    // The subtraction is unsigned, so an address below the new place wraps to a huge number. One
    // comparison thus checks both ends of the range.
    CHECK(std::stoul(std::string(textOf(&environment, address))) - to < length);
}

TEST_CASE("damaged code never leaves the stack")
{
    if (ranWithWholeRegion("damaged code never*"))
        return;
    const KeptInside inside;
    TestMachine machine;
    environment.suspend = 1;
    Assembler code;
    // The instructions take different kinds of operands, such as offsets into the frame, amounts
    // of stack, types, routine numbers and a label, so that changing single bytes disturbs the
    // stack in many ways.
    code.enter(1, 24)
        .op(OP_PUSH_NUMBER_BYTE, {3})
        .op(OP_STORE_LOCAL128, {-20})
        .op(OP_LOAD_LOCAL128, {-20})
        .op(OP_CONVERT_NATIVE, {13, 0x83})
        .op(OP_STORE_LOCAL32, {-24})
        .op(OP_LOAD_LOCAL32, {-24})
        .op(OP_INCREMENT_TOP)
        .to(OP_JUMP_IF_ZERO, "end")
        .op(OP_PUSH_QWORD, {1})
        .op(OP_DUPLICATE, {8})
        .op(OP_ADJUST_STACK, {16});
    sends(code, "other", {integer(1)})
        .op(OP_PUSH_BYTE, {5})
        .op(OP_CALL_ROUTINE_CALLEE_POPS, {int(Routine::Seed)})
        .label("end")
        .op(OP_LEAVE)
        .op(OP_RETURN);
    // The message needs a handler, so that the code also goes through a call with an argument and
    // a return.
    machine.handle({{"other", Assembler().enter(1).op(OP_LEAVE).op(OP_RETURN)}});
    const std::vector<uint8_t> good = code.bytes();
    const Addr32 address = machine.load(code);
    // The loaded code is changed in place, so the same address can be run again after every
    // change.
    auto* const bytes = static_cast<uint8_t*>(PtrOf(address));
    const std::span<const uint8_t> whole(bytes, good.size() - handlerHeaderBytes);

    int ran = 0;
    for (size_t at = 0; at < whole.size(); at++) {
        // Adding 1 gives the byte each of its 255 other values in turn, and the addition behind
        // the loop wraps it back: 5 goes through 6 to 255 and 0 to 4, then is 5 again. Only one
        // byte is wrong at a time.
        for (int change = 1; change < 256; change++) {
            bytes[at] = uint8_t(bytes[at] + 1);
            // Code that the check refuses is never run. The test is about what the check lets
            // through.
            const Result<CheckedCode> checked = checkCode(whole);
            // A loop without an end is no damage that the machine could see.
            bool loops = false;
            // A negative label is a jump backwards, which might never end. Only places where an
            // instruction starts are looked at, since an operand may happen to have the value of a
            // jump.
            for (uint32_t place = 0; checked && place + 3 < checked->length(); place++)
                loops |= checked->startsAt(place) && opcodes[bytes[place]].operands == Operands::Label
                    && loadNumber<int16_t>(bytes + place + 1) < 0;
            if (!checked || loops)
                continue;
            SCRIPTCALLREC record;
            PcodeRun(address, ScriptCallRecInit(&record));
            // Whatever the damage did, the run must have left all its frames and its record, or
            // the next one would start inside them.
            REQUIRE(environment.frame == 0);
            REQUIRE(environment.record == nullptr);
            // Takes away the error of this run, so that the next one doesn't begin with it.
            CDBresetPLErr(&environment);
            ran++;
        }
        bytes[at] = uint8_t(bytes[at] + 1);
    }
    // Without this, a check that refused every change would let the test pass with nothing run.
    CHECK(ran > 1000);
}
