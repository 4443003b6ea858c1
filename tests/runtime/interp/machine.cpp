// How handlers call each other, fail, and leave the machine behind.

#include "fixture.h"

using namespace interp;

namespace {

// A routine without arguments that fails, as "beep" does when it is told to.
int failures = 0;

// Counts before raising the error, because an error can end the call without coming back here.
uint32_t fail(RoutineCall&)
{
    failures++;
    raiseError(SeverityNumber, 8110);
    return 0;
}

std::vector<uint32_t> noted;

// Reads its word from the top of the stack and leaves it there; the calling instruction is the one
// that pops.
uint32_t note(RoutineCall& call)
{
    noted.push_back(call.stack[0]);
    return 0;
}

constexpr auto failing = Routine::RestoreSystem;  // no arguments, no result
constexpr auto noting = Routine::Beep;            // one word

// Puts the two test routines into the table and starts with empty records. The destructor leaves
// both slots null, so tests that use them create this first and let it outlive the machine.
struct Routines {
    Routines()
    {
        routineFunctions[size_t(failing)] = fail;
        routineFunctions[size_t(noting)] = note;
        noted.clear();
        failures = 0;
    }
    ~Routines() { routineFunctions[size_t(failing)] = routineFunctions[size_t(noting)] = nullptr; }
};

Assembler& notes(Assembler& code, int number)
{
    return code.op(OP_PUSH_BYTE, {number}).op(OP_CALL_ROUTINE_CALLEE_POPS, {int(noting)});
}

// send <message> with these arguments to the book
Assembler& sends(Assembler& code, const std::string& message, std::initializer_list<VALUE> arguments = {})
{
    // Arguments are pushed last to first, so the first one ends up nearest the top. The object
    // follows twice, then the lookup, then the size of the arguments: two of them give 8 bytes.
    for (auto argument = std::rbegin(arguments); argument != std::rend(arguments); ++argument)
        code.op(OP_PUSH_DWORD, {argument->word});
    return code.op(OP_PUSH_DWORD, {World::book.word})
        .op(OP_DUPLICATE, {4})
        .named(OP_SEND_NAMED, message, {0})
        .op(OP_PUSH_BYTE, {int64_t(4 * arguments.size())})
        .op(OP_CALL_LOCAL);
}

}

// Asks two handlers that declare two arguments, one giving back the first and one the second.
// Missing arguments must read as empty and surplus ones must not shift the others.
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
        // The first argument lies at 12 in the frame and the second at 16.
        for (const int place : {12, 16})
            machine.handle(place == 12 ? "first" : "second",
                           Assembler().enter(2).op(OP_LOAD_LOCAL32, {place}).op(OP_LEAVE_VALUE), MessageGet);
        CHECK(machine.send("first", c.given, MessageGet) == c.first);
        CHECK(machine.send("second", c.given, MessageGet) == c.second);

        // Called by a script, which finds its own value under the result.
        Assembler caller;
        // The 50 lies below the arguments. Dropping the four bytes of the result must bring it to
        // the top again, even when 12 bytes were passed to a handler that declares 8; a wrong
        // count of popped bytes would give another value.
        caller.enter(0).op(OP_PUSH_DWORD, {integer(50).word});
        for (auto argument = c.given.rbegin(); argument != c.given.rend(); ++argument)
            caller.op(OP_PUSH_DWORD, {argument->word});
        caller.op(OP_PUSH_DWORD, {World::book.word})
            .op(OP_DUPLICATE, {4})
            .named(OP_SEND_ACCESSOR, "second", {MessageGet, int64_t(4 * c.given.size())})
            .op(OP_ADJUST_STACK, {4})
            .op(OP_LEAVE_VALUE);
        CHECK(machine.run(caller) == integer(50));
    }
}

// The inner handler notes 1, fails and would note 2; the outer one would then note 3. With suspend
// on, the error ends both and only 1 is noted. With suspend off, only the failing statement is
// lost and all three are noted.
TEST_CASE("an error in a nested handler ends the run, or only its statement")
{
    const Routines routines;
    for (const bool suspend : {true, false}) {
        CAPTURE(suspend);
        TestMachine machine;
        environment.suspend = suspend;
        Assembler inner, outer;
        inner.enter(0);
        notes(inner, 1).op(OP_CALL_ROUTINE_CALLEE_POPS, {int(failing)});
        notes(inner, 2).op(OP_LEAVE).op(OP_RETURN);
        outer.enter(0);
        notes(sends(outer, "inner"), 3).op(OP_LEAVE).op(OP_RETURN);
        machine.handle("inner", inner);
        machine.handle("outer", outer);

        noted.clear();
        // Kept to compare with the stack after the run, which has to be level again on both ways
        // out.
        const auto* const stack = environment.stack;
        const VALUE answer = machine.send("outer");
        if (suspend) {
            CHECK(answer == emptyValue);
            CHECK(noted == std::vector<uint32_t>{1});
            CHECK(environment.severity == SeverityAbort);
        } else {
            CHECK(noted == std::vector<uint32_t>{1, 2, 3});
            CHECK(environment.sysErrorNumber == 8110);
            CHECK(environment.severity == 0);
        }
        // The error is shown once when it ends the run and not at all when the script goes on.
        CHECK(machine.reported.size() == size_t(suspend));
        CHECK(environment.frame == 0);
        CHECK(environment.heap->frameCount == 1);
        CHECK(environment.record == nullptr);
        CHECK(environment.idleLevel == 0);
        CHECK(environment.stack == stack);
    }
}

TEST_CASE("a script goes on behind the statement that failed")
{
    const Routines routines;
    TestMachine machine;
    environment.suspend = 0;
    const int value = -4;

    SUBCASE("in the middle of an expression: nothing is left on the stack")
    {
        // Fails 100,000 times with 16 bytes pushed: more than the stack holds.
        Assembler code;
        // The loop goes on while 99999 is at least the counter, so it ends when the counter
        // reaches 100000, after as many failures. If the 16 bytes of each round stayed, 1,600,000
        // bytes would pile up.
        code.enter(0, 4)
            .op(OP_PUSH_DWORD, {0})
            .op(OP_STORE_LOCAL32, {value})
            .label("again")
            .op(OP_INCREMENT_LOCAL, {value})
            .op(OP_PUSH_DWORD, {1})
            .op(OP_DUPLICATE, {4})
            .op(OP_DUPLICATE, {8})
            .op(OP_CALL_ROUTINE_CALLEE_POPS, {int(failing)})
            .op(OP_ADJUST_STACK, {16})
            .op(OP_LOAD_LOCAL32, {value})
            .op(OP_PUSH_DWORD, {99999})
            .op(OP_AT_LEAST)
            .to(OP_JUMP_IF_TRUE, "again")
            .op(OP_PUSH_DWORD, {integer(5).word})
            .op(OP_LEAVE_VALUE);
        CHECK(machine.run(code) == integer(5));
        CHECK(failures == 100000);
    }
    SUBCASE("in a return: the handler answers nothing")
    {
        Assembler code;
        // The answer must be neither the 5, which was already pushed when the error came, nor the
        // 6 of the statement behind.
        code.enter(0)
            .op(OP_PUSH_DWORD, {integer(5).word})
            .op(OP_CALL_ROUTINE_CALLEE_POPS, {int(failing)})
            .to(OP_JUMP, "exit")
            .op(OP_PUSH_DWORD, {integer(6).word})
            .to(OP_JUMP, "exit")
            .label("exit")
            .op(OP_LEAVE_VALUE)
            .op(OP_RETURN_VALUE);
        CHECK(machine.run(code) == emptyValue);
    }
}

// The handler sends its own message without end. The run must stop with a single reported error,
// 8118, and with no frame left.
TEST_CASE("calls that are nested too deeply end with an error, however the script nests them")
{
    TestMachine machine;
    Assembler code;
    SUBCASE("handlers") { code.enter(0); }
    // With 32,000 bytes of variables in each call, the stack fills after far fewer calls than with
    // bare handlers, yet the error has to be the same.
    SUBCASE("with much on the stack") { code.enter(0, 32000); }
    sends(code, "deeper").op(OP_LEAVE).op(OP_RETURN);
    machine.handle("deeper", code);
    machine.send("deeper");
    CHECK(machine.reported == std::vector<uint16_t>{8118});
    CHECK(environment.frame == 0);
}

// A native routine stands between two handlers, and the inner one fails. Without a waiting loop
// the error also ends the native routine, so neither finished nor the note of the outer handler is
// reached. With one, the error stops there and both are.
TEST_CASE("an error in a script that native code calls ends everything up to the loop that waits")
{
    // These are static because the routine is a plain function pointer and cannot capture
    // anything.
    static TestMachine* current;
    static int finished;
    const Routines routines;
    for (const bool waits : {false, true}) {
        CAPTURE(waits);
        TestMachine machine;
        current = &machine;
        finished = 0;
        noted.clear();
        static bool modal;
        modal = waits;
        routineFunctions[size_t(Routine::Pause)] = +[](RoutineCall&) -> uint32_t {
            const uint16_t before = environment.idleLevel;
            // Setting the idle level to the current frame marks this call as the loop at which
            // errors stop.
            if (modal)
                environment.idleLevel = environment.frame;
            current->send("failing");
            // The error has to be cleared here, or the outer script would not go on as if nothing
            // had happened.
            ResetScriptError();
            finished++;
            environment.idleLevel = before;
            return 0;
        };
        Assembler failingCode, outer;
        failingCode.enter(0).op(OP_CALL_ROUTINE_CALLEE_POPS, {int(failing)}).op(OP_LEAVE).op(OP_RETURN);
        outer.enter(0).op(OP_PUSH_DWORD, {0}).op(OP_CALL_ROUTINE_CALLEE_POPS, {int(Routine::Pause)});
        notes(outer, 1).op(OP_LEAVE).op(OP_RETURN);
        machine.handle("failing", failingCode);
        machine.handle("outer", outer);
        machine.send("outer");
        CHECK(finished == int(waits));
        CHECK(noted.size() == size_t(waits));
        CHECK(environment.record == nullptr);
        // Routines clears only its own two slots, so this one is emptied by hand.
        routineFunctions[size_t(Routine::Pause)] = nullptr;
    }
}

// Notes before it counts, so i from -3 to 3 gives 7 notes. Compared without signs, -2 would be
// larger than 3 and the loop would end after one.
TEST_CASE("a loop compares with signs")
{
    const Routines routines;
    TestMachine machine;
    Assembler code;  // step i from -3 to 3
    code.enter(0, 4).op(OP_PUSH_DWORD, {-3}).op(OP_STORE_LOCAL32, {-4}).label("top");
    notes(code, 0)
        .op(OP_INCREMENT_LOCAL, {-4})
        .op(OP_LOAD_LOCAL32, {-4})
        .op(OP_PUSH_DWORD, {3})
        .op(OP_AT_LEAST)
        .to(OP_JUMP_IF_TRUE, "top")
        .op(OP_LEAVE)
        .op(OP_RETURN);
    machine.run(code);
    CHECK(noted.size() == 7);
}

TEST_CASE("a property without a handler is read and written where it is kept")
{
    TestMachine machine;
    Assembler code;
    // The new value lies below the object and is not counted in the argument bytes, which are 0
    // for writing as well as for reading.
    code.enter(0)
        .op(OP_PUSH_DWORD, {integer(3).word})
        .op(OP_PUSH_DWORD, {World::book.word})
        .op(OP_DUPLICATE, {4})
        .named(OP_SEND_ACCESSOR, "shade", {MessageSet, 0})
        .op(OP_PUSH_DWORD, {World::book.word})
        .op(OP_DUPLICATE, {4})
        .named(OP_SEND_ACCESSOR, "shade", {MessageGet, 0})
        .op(OP_LEAVE_VALUE);
    CHECK(machine.run(code) == integer(3));
    CHECK(machine.properties.at("shade") == integer(3));
}

// Runs the same instructions again and again while the answering handler is replaced and finally
// removed, so that an answer remembered from an earlier run would show.
TEST_CASE("whoever answers a property now is asked, not who did before")
{
    TestMachine machine;
    const auto answers = [](int number) {
        return Assembler().enter(0).op(OP_PUSH_DWORD, {integer(number).word}).op(OP_LEAVE_VALUE);
    };
    const auto ask = [](Assembler& code) -> Assembler& {
        return code.op(OP_PUSH_DWORD, {World::book.word})
            .op(OP_DUPLICATE, {4})
            .named(OP_SEND_ACCESSOR, "shade", {MessageGet, 0});
    };
    Assembler code;
    // Loaded once and run by address, because TestMachine::run makes a new copy for each call and
    // its instructions would have nothing to remember.
    const Addr32 address = machine.load(ask(code.enter(0)).op(OP_LEAVE_VALUE));
    const auto run = [&] {
        SCRIPTCALLREC record;
        return PcodeRun(address, ScriptCallRecInit(&record));
    };
    for (const int number : {1, 2}) {
        machine.handle("shade", answers(number), MessageGet);
        CHECK(run() == integer(number));
        // The second run meets instructions that have already found this handler.
        CHECK(run() == integer(number));
        CHECK(environment.self == World::book);
    }
    machine[World::book].handlers.clear();
    // Clearing the list directly does not go through handle(), so the generation is raised by
    // hand. Without a handler the property then comes from properties.
    handlerGeneration++;
    machine.properties["shade"] = integer(3);
    CHECK(run() == integer(3));
}

// The handler calls itself with n - 1 until n is below 1 and then answers self, so a depth of 50
// makes 51 calls that each keep self and target in variables.
TEST_CASE("handlers of an object reach it however deep they call each other, and let it go")
{
    TestMachine machine;
    const VALUE button = machine.add("button", World::page);
    // to get me n: keeps self and target; if n < 1 then self, else me(n - 1)
    Assembler code;
    // The subtraction needs 16 bytes for its result, reserved before the two operands are pushed.
    // As each operand takes 16 bytes too, the reserved room lies 32 bytes from the top, which is
    // the address passed. The result becomes the single four-byte argument of the next call.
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
    machine.handle(button, "me", code, MessageGet);
    for (const int depth : {0, 1, 50}) {
        CAPTURE(depth);
        const VALUE self = machine.send("me", {integer(depth)}, MessageGet, button);
        VALUE reference;
        // The answer is a reference in the heap, which has to be resolved before it can be
        // compared with the button.
        REQUIRE(HeapValueToCdbValue(environment.heap, self, &reference));
        CHECK(reference == button);
        // The caller owns the answer. Once it is freed nothing may be held, which shows that every
        // call let go of its own references.
        HeapCdbFree(environment.heap, self);
        CHECK(machine.held().empty());
    }
}

// Puts a recording function into one slot of the command table. Message 60 must arrive there with
// its arguments in order and give back its result; message 1 reaches no command and gives 0.
TEST_CASE("a message that no script answers reaches the system's command")
{
    static std::vector<VALUE> received;
    const CommandFunction before = std::exchange(commandFunctions[18], [](const CommandCall& call) -> uint32_t {
        received.assign(call.arguments.begin(), call.arguments.end());
        return 1;
    });
    TestMachine machine;
    const VALUE arguments[] = {integer(4), integer(5)};
    SCRIPTCALLREC record;
    constexpr uint16_t paste = 60, idle = 1;
    CHECK(ScriptSendProtected(noValue, arguments, 2, MessageHandle, paste, ScriptCallRecInit(&record)) == VALUE{1});
    CHECK(received == std::vector(std::begin(arguments), std::end(arguments)));
    CHECK(ScriptSendProtected(noValue, arguments, 2, MessageHandle, idle, ScriptCallRecInit(&record)) == VALUE{0});
    // The table is shared by all tests, so the former function goes back.
    commandFunctions[18] = before;
}

// The routine is replaced by one that just gives the address of prepared code. The handler jumps
// there, the code pushes 12 and jumps back to the offset of the label.
TEST_CASE("a text that a handler runs comes back to it")
{
    static Addr32 text;
    const RoutineFunction before =
        std::exchange(routineFunctions[size_t(Routine::CFUNevaluate)], [](RoutineCall&) -> uint32_t { return text; });
    TestMachine machine;
    Assembler handler;
    handler.enter(0);
    for (int words = 0; words < 5; words++)
        handler.op(OP_PUSH_BYTE, {0});
    // One copy of the address is used up by the jump and the other stays below the 12, so the
    // handler drops it from under the result before leaving.
    handler.to(OP_PUSH_CODE_OFFSET, "back")
        .op(OP_CALL_FUNCTION_CALLEE_POPS_B, {int(Routine::CFUNevaluate)})
        .op(OP_DUPLICATE, {4})
        .op(OP_JUMP_TO_ADDRESS)
        .label("back")
        .op(OP_DROP_UNDER)
        .op(OP_LEAVE_VALUE);
    const std::vector<uint8_t> bytes = handler.bytes();
    // The label lies right behind the jump, so its offset is that of the opcode plus one, less the
    // header. This finds the first byte with that value, so no earlier byte or operand may equal
    // the opcode, and the offset must fit into the one byte of OP_PUSH_BYTE.
    const auto back = std::ranges::find(bytes, uint8_t(OP_JUMP_TO_ADDRESS)) - bytes.begin() + 1 - handlerHeaderBytes;
    text =
        machine.load(Assembler().op(OP_PUSH_DWORD, {integer(12).word}).op(OP_PUSH_BYTE, {back}).op(OP_JUMP_TO_OFFSET));
    CHECK(machine.run(handler) == integer(12));
    routineFunctions[size_t(Routine::CFUNevaluate)] = before;
}

// While the code runs, a routine copies it elsewhere, overwrites the old place with FF and reports
// the move. Going on at the old place would meet the overwritten bytes.
TEST_CASE("code that moves while it runs goes on at its new place")
{
    static Addr32 from, to;
    static size_t length;
    routineFunctions[size_t(failing)] = +[](RoutineCall&) -> uint32_t {
        std::memcpy(PtrOf(to), PtrOf(from), length);
        std::memset(PtrOf(from), 0xFF, length);
        PcodeRelocate(from, to, uint32_t(length));
        return 0;
    };
    TestMachine machine;
    Assembler code;
    code.enter(0)
        .op(OP_CALL_ROUTINE_CALLEE_POPS, {int(failing)})
        .to(OP_PUSH_CODE_ADDRESS, "here")
        .label("here")
        .op(OP_LEAVE_VALUE);
    from = machine.load(code);
    to = machine.load(code);
    // The addresses lie behind the header, so the length leaves it out.
    length = code.bytes().size() - handlerHeaderBytes;
    SCRIPTCALLREC record;
    const VALUE address = PcodeRun(from, ScriptCallRecInit(&record));
    // The difference is unsigned: an address below the new place wraps to a huge number, so one
    // comparison checks both ends.
    CHECK(address.word - to < length);
    routineFunctions[size_t(failing)] = nullptr;
}

// Gives each byte behind the header, literals included, all 255 other values in turn and runs what
// the checker accepts. After each run no frame and no record may be left.
TEST_CASE("damaged code never leaves the stack")
{
    const Routines routines;
    TestMachine machine;
    // An error ends the run here instead of going on with the next statement.
    environment.suspend = 1;
    Assembler code;
    // The variables reach down to the edge of their 24 bytes: the 16-byte number covers -20 to -5
    // and the word -24 to -21, so a slightly changed offset already leaves them.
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
    notes(sends(code, "other", {integer(1)}), 5).label("end").op(OP_LEAVE).op(OP_RETURN);
    machine.handle("other", Assembler().enter(1).op(OP_LEAVE).op(OP_RETURN));
    const std::vector<uint8_t> good = code.bytes();
    const Addr32 address = machine.load(code);
    // The changes go straight into the loaded copy, which is the one that is checked and run.
    auto* const bytes = static_cast<uint8_t*>(PtrOf(address));
    const std::span<const uint8_t> whole(bytes, good.size() - handlerHeaderBytes);

    int ran = 0;
    for (size_t at = 0; at < whole.size(); at++) {
        for (int change = 1; change < 256; change++) {
            bytes[at] = uint8_t(bytes[at] + 1);
            const Result<CheckedCode> checked = checkCode(whole);
            // A loop without an end is no damage that the machine could see. Made-up
            // texts are read anywhere in the region, which only the sanitizer minds.
            bool loops = false, makesTexts = false;
            // Looks only at places where an instruction starts, as other bytes are operands. A
            // negative label distance is a jump backwards, which could loop forever.
            for (uint32_t place = 0; checked && place + 3 < checked->length(); place++) {
                if (!checked->startsAt(place))
                    continue;
                const uint8_t op = bytes[place];
                loops |= opcodes[op].operands == Operands::Label && loadNumber<int16_t>(bytes + place + 1) < 0;
                makesTexts |= op >= OP_TEXT_OF_STRING && op <= OP_CHUNK_TARGET_B;
            }
            if (!checked || loops || makesTexts)
                continue;
            SCRIPTCALLREC record;
            PcodeRun(address, ScriptCallRecInit(&record));
            REQUIRE(environment.frame == 0);
            REQUIRE(environment.record == nullptr);
            // Clears the error so that it does not carry over into the next run.
            CDBresetPLErr(&environment);
            ran++;
        }
        // After 255 steps one more wraps the byte to its old value: 10 hex has gone up to 0F by
        // way of FF and returns to 10. Only one byte is damaged at a time.
        bytes[at] = uint8_t(bytes[at] + 1);
    }
    // If the checker refused nearly everything, the loop would prove little, so a minimum number
    // of runs is required.
    CHECK(ran > 1000);
}
