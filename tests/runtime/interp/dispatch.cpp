// Who answers a message.

#include "fixture.h"

#include "runtime/interp/inner/dispatch.h"

using namespace interp;

namespace {

std::vector<int> noted;
constexpr auto noting = Routine::Beep;          // one word
constexpr Addr32 linkedFunction = 0x7654321;

// Scripts that note who they are, and ask for the object above theirs.
struct Notes {
    Notes()
    {
        noted.clear();
        routineFunctions[size_t(noting)] = +[](RoutineCall& call) -> uint32_t {
            noted.push_back(int(call.stack[0]));
            return 0;
        };
        routineFunctions[size_t(Routine::PropGetValue)] = +[](RoutineCall& call) -> uint32_t {
            VALUE object, parent;
            HeapValueToCdbValue(environment.heap, VALUE{call.stack[1]}, &object);
            STATUS status;
            const VALUE above = CdbParentVALUE(&status, object);
            if (above == noValue) {
                environment.lastOrphan = object;
                return emptyValue.word;
            }
            HeapFindCDBValue(environment.heap, environment.frame, above, &parent);
            CdbDerefVALUE(above);
            return parent.word;
        };
    }
    ~Notes() { routineFunctions[size_t(noting)] = routineFunctions[size_t(Routine::PropGetValue)] = nullptr; }
};

Assembler& notes(Assembler& code, int number)
{
    return code.op(OP_PUSH_BYTE, {number}).op(OP_CALL_ROUTINE_CALLEE_POPS, {int(noting)});
}

Assembler& callsIt(Assembler& code)
{
    return code.op(OP_PUSH_BYTE, {0}).op(OP_CALL_LOCAL);
}

// forward
Assembler& forwards(Assembler& code, const std::string& message)
{
    constexpr int self = 3, target = 4, above = 17002;
    code.op(OP_LOAD_SPECIAL, {self}).op(OP_PUSH_WORD, {above})
        .op(OP_CALL_FUNCTION_CALLEE_POPS_B, {int(Routine::PropGetValue)}).op(OP_LOAD_SPECIAL, {target})
        .named(OP_FORWARD_NAMED, message, {0});
    return callsIt(code);
}

}

Addr32 FindLinkedFunction(const char* name)
{
    return std::string_view(name) == "linkedFunction" ? linkedFunction : 0;
}

TEST_CASE("a message is forwarded from the button to the system book, past those without a handler")
{
    const Notes notes_;
    for (const bool suspend : {true, false}) {
        CAPTURE(suspend);
        TestMachine machine;
        environment.suspend = suspend;
        const VALUE group = machine.add("group", World::page), button = machine.add("button", group);
        const VALUE first = machine.addBook("first system book"), second = machine.addBook("second system book");
        environment.systemBooks = {first, second};
        const VALUE path[] = {button, group, World::page, World::background, World::book, first};
        std::vector<int> expected;
        for (int i = 0; i < 6; i++) {
            Assembler handler;
            notes(handler.enter(0), i);
            if (i < 5)
                forwards(handler, "tell");
            machine.handle(path[i], "tell", handler.op(OP_LEAVE).op(OP_RETURN));
            expected.push_back(i);
        }
        Assembler click;
        click.enter(0).op(OP_LOAD_SPECIAL, {3}).op(OP_DUPLICATE, {4}).named(OP_SEND_NAMED, "tell", {0});
        notes(callsIt(click), 100).op(OP_LEAVE).op(OP_RETURN);
        machine.handle(button, "ButtonClick", click);

        for (int removed = 0; removed <= 6; removed++) {
            CAPTURE(removed);
            noted.clear();
            machine.send("ButtonClick", {}, MessageHandle, button);
            ResetScriptError();
            std::vector<int> seen = expected;
            const bool answered = removed < 6;
            if (answered || !suspend)
                seen.push_back(100);
            CHECK(noted == seen);
            CHECK(machine.reported == std::vector<uint16_t>(!answered && suspend ? 1 : 0, 8029));
            CHECK(environment.sysErrorNumber == (answered ? 0 : 8029));
            CHECK(machine.held().empty());
            if (answered) {
                machine[path[removed]].handlers.erase({"tell", MessageHandle});
                expected.erase(expected.begin());
            }
        }
        // What the system knows needs no handler.
        machine.reported.clear();
        CHECK(machine.send("ButtonStillDown", {}, MessageHandle, button) == VALUE{0});
        CHECK(machine.reported.empty());
    }
}

TEST_CASE("what no script answers: the object itself, a linked library, the system, or an error")
{
    const VALUE number = integer(5);
    enum Target { Button, Nobody, SystemBooks, Five };
    const struct {
        const char* name;
        uint16_t category;
        Target target;
        STATUS store;
        uint8_t outcome;
        uint16_t symbol;            // of the system's answer
        uint16_t error;
    } cases[] = {
        {"Paste", MessageHandle, Button, 0, AnsweredBySystem, 60, 0},
        {"Paste", MessageHandle, Nobody, 0, AnsweredBySystem, 60, 0},
        {"mine", MessageHandle, Button, 0, Unanswered, 0, 8029},
        {"mine", MessageNotifyBefore, Button, 0, Unanswered, 0, 8029},
        {"mine", MessageGet, Button, 0, Unanswered, 0, 0},
        {"mine", MessageSet, Button, 0, Unanswered, 0, 0},
        {"Paste", MessageGet, Button, 0, Unanswered, 0, 0},
        {"AllowDrag", MessageGet, Button, 0, AnsweredBySystem, 196, 0},
        {"linkedFunction", MessageGet, Button, 0, AnsweredByLibrary, 0, 0},
        {"linkedFunction", MessageHandle, Button, 0, Unanswered, 0, 8029},
        {"spin", MessageGet, Button, 0, AnsweredBySystem, 277, 0},
        {"cells", MessageGet, Button, 0, AnsweredBySystem, 296, 0},
        {"cells", MessageSet, Button, 0, AnsweredBySystem, 295, 0},
        {"bookOnly", MessageHandle, SystemBooks, 0, Unanswered, 0, 8029},
        {"shared", MessageHandle, SystemBooks, 0, AnsweredByScript, 0, 0},
        {"mine", MessageHandle, Five, 0, Unanswered, 0, 8151},
        {"mine", MessageGet, Button, 3, Unanswered, 0, 0},
        {"mine", MessageGet, Button, 116, Unanswered, 0, 116},
    };
    for (const auto& c : cases) {
        CAPTURE(c.name);
        CAPTURE(c.category);
        CAPTURE(c.target);
        TestMachine machine;
        const VALUE button = machine.add("button", World::page), other = machine.addBook("system book");
        machine[button].methods = {"spin"};
        machine[button].indexed = {"cells"};
        environment.systemBooks = {other};
        machine.handle(World::book, "bookOnly", 0x10001);
        machine.handle(other, "shared", 0x10001);
        machine.failure = c.store;
        const VALUE target = c.target == Button        ? button
                             : c.target == Nobody      ? noValue
                             : c.target == SystemBooks ? emptyValue
                                                       : number;
        MSGPACKET& packet = environment.message;
        const bool found = SendMsgByNameStr(c.category, &packet, c.name, {target, target});
        CHECK(found == (c.outcome != Unanswered));
        CHECK(environment.runMode == c.outcome);
        CHECK(environment.code == c.error);
        CHECK(packet.target == target);
        CHECK(packet.searchFrom == target);
        if (c.symbol)
            CHECK(packet.code == BuiltinMsgSnippet(c.symbol));
        if (c.outcome == AnsweredByLibrary)
            CHECK(packet.code == linkedFunction);
    }
}

TEST_CASE("a window message that was translated reaches its default from its own handler only")
{
    static uint16_t found[2];
    const Notes notes_;
    TestMachine machine;
    const auto tellAndForward = [](const char* next) {
        Assembler code;
        code.enter(0);
        if (next)
            callsIt(code.op(OP_PUSH_DWORD, {World::book.word}).op(OP_DUPLICATE, {4}).named(OP_SEND_NAMED, next, {0}));
        return forwards(code, "deviceChanged").op(OP_LEAVE).op(OP_RETURN);
    };
    found[0] = found[1] = 0;
    constexpr size_t defaultOfTranslated = 139;
    const CommandFunction before = std::exchange(commandFunctions[defaultOfTranslated], [](const CommandCall&) -> uint32_t {
        return ++found[0];
    });
    machine.handle("deviceChanged", tellAndForward(nullptr));
    environment.translationA = 1;
    machine.send("deviceChanged");
    CHECK(found[0] == 1);
    CHECK(machine.reported.empty());

    // A message that this handler sends is one of the scripts.
    machine.handle("inner", tellAndForward(nullptr));
    machine.handle("deviceChanged", tellAndForward("inner"));
    environment.translationA = 1;
    machine.send("deviceChanged");
    CHECK(found[0] == 1);
    CHECK(machine.reported == std::vector<uint16_t>{8029});
    commandFunctions[defaultOfTranslated] = before;
}

TEST_CASE("objects that want to hear of a message are told where they are, and let go")
{
    TestMachine machine;
    const VALUE button = machine.add("button", World::page), listener = machine.add("listener", World::page);
    machine.handle(listener, "mine", 0x10001, MessageNotifyAfter);
    for (const bool handled : {false, true}) {
        CAPTURE(handled);
        if (handled)
            machine.handle(button, "mine", 0x10001);
        MSGPACKET& packet = environment.message;
        REQUIRE(SendMsgByNameStr(MessageHandle, &packet, "mine", {button, button}));
        CHECK(environment.severity == 0);
        const NotificationRecord& event = *packet.event;
        CHECK(event.done == !handled);
        CHECK(event.owner == (handled ? button : noValue));
        CHECK(event.page == World::page);
        CHECK(event.background == World::background);
        SCRIPTCALLREC record;
        record.events = packet.event;
        ReleaseEventRecords(&record);
        CHECK(machine.held().empty());
    }
}

TEST_CASE("a handler's text is replaced in its place, whatever ends the lines around it")
{
    TestMachine machine;
    const struct {
        const char* script;
        int start, length;      // -1: a new one
        const char* handler;
        const char* result;
    } cases[] = {
        {"to handle a\r\nend\r\nto handle b\r\nend", 0, 16, "to handle a\r\n  beep\r\nend",
         "to handle a\r\n  beep\r\nend\r\nto handle b\r\nend"},
        {"-- x\r\nto handle a\r\nend\r\n", 6, 16, "new\r\n", "-- x\r\nnew\r\n"},
        {"-- x to handle a\r\nend", 5, 16, "new", "-- x \r\nnew\r\n"},
        {"old", -1, 0, "new", "old\r\nnew"},
        {"old\r\n", -1, 0, "new", "old\r\nnew"},
        {"short", 900, 900, "new", "short\r\nnew\r\n"},
    };
    for (const auto& c : cases) {
        CAPTURE(c.script);
        MSGPACKET found;
        found.sourceOffset = uint16_t(c.start);
        found.sourceLength = uint16_t(c.length);
        const VALUE text = ReplaceHandlerInText(c.handler, c.script, c.start < 0 ? nullptr : &found);
        CHECK(textOf(&environment, text) == c.result);
    }
}
