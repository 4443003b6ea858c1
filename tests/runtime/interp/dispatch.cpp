// Who answers a message.

#include "fixture.h"

#include "platform/window.h"
#include "runtime/interp/dispatch.h"
#include "runtime/interp/monitor.h"

using namespace interp;

namespace {

// Messages are sent into a small world of button, group, page, background, book and system books,
// and the tests check who answers. Some run compiled scripts whose "put" leaves a trace in
// `noted`; others call the dispatcher directly and read its verdict from the packet, `runMode` and
// `code`. The later tests cover listeners, the replacing of a handler's source text, and a window
// that monitors messages. `environment`, `noted` and the function tables are global, so a test
// that changes a table has to put it back.
constexpr Addr32 linkedFunction = 0x7654321;

// Global because `note` is called through a plain function table and has no object to write to.
std::vector<std::string> noted;

// "put" notes its text, and scripts can ask for the object above theirs: that is
// how they forward.
struct Notes {
    // Constructing the two entries is what puts the functions into the table. They stay there
    // after these locals are gone, until the destructor restores the table.
    Notes()
    {
        noted.clear();
        const calls::Entry<Routine::CommandWindowSet, note> noting;
        const calls::Entry<Routine::PropGetValue, objectAbove> forwarding;
    }
    ~Notes() { routineFunctions = before_; }

    static void note(const char* text) { noted.push_back(text); }
    // The script holds a heap value, while parents are known for CDB values, so the object is
    // converted, its parent looked up, and the parent turned back into a heap value of the current
    // frame.
    static VALUE objectAbove(uint16_t, VALUE slot)
    {
        VALUE object, parent;
        STATUS status;
        HeapValueToCdbValue(environment.heap, slot, &object);
        const VALUE above = CdbParentVALUE(&status, object);
        // Nothing lies above the object. The empty value returned here, used as a target, means
        // the system books, which is how a forward from the book gets to them.
        if (above == noValue) {
            environment.lastOrphan = object;
            return emptyValue;
        }
        HeapFindCDBValue(environment.heap, environment.frame, above, &parent);
        // The parent's reference is given up only after the heap has looked the value up.
        CdbDerefVALUE(above);
        return parent;
    }

private:
    // This initializer runs before the constructor's body, so it copies the table as it was before
    // the two entries.
    std::array<RoutineFunction, routines.size()> before_ = routineFunctions;
};

}

// Gives an address for one name and 0 for others. The case that expects AnsweredByLibrary looks
// for this address in the packet's code.
Addr32 FindLinkedFunction(const char* name) { return std::string_view(name) == "linkedFunction" ? linkedFunction : 0; }

TEST_CASE("a message is forwarded from the button to the system book, past those without a handler")
{
    const Notes notes;
    for (const bool suspend : {true, false}) {
        CAPTURE(suspend);
        TestMachine machine;
        environment.suspend = suspend;
        const VALUE group = machine.add("group", World::page), button = machine.add("button", group);
        environment.systemBooks = {machine.addBook("system book"), machine.addBook("other system book")};
        // In the order of forwarding. The second system book has no handler and is not on the
        // path.
        const VALUE path[] = {button, group, World::page, World::background, World::book, environment.systemBooks[0]};
        std::vector<std::string> expected;
        for (const VALUE object : path) {
            const std::string name = machine[object].name;
            const std::string forward = name == "system book" ? "" : "forward\n";
            // A handler notes its object's name before it forwards, so `noted` shows the order of
            // the path. The system book is the end of it and does not forward.
            REQUIRE(machine.script(object, "to handle tell\nput \"" + name + "\"\n" + forward + "end") == "");
            expected.push_back(name);
        }
        // "next" is noted after the send, which shows that control came back to the sender.
        REQUIRE(machine.script(button, "to handle buttonClick\nsend tell\nput \"next\"\nend") == "");

        // Each round takes the handler away from the lowest object that still has one. The first
        // round notes all six names and "next"; the second begins with the group, as the button no
        // longer handles "tell".
        for (const VALUE object : path) {
            CAPTURE(expected.size());
            noted.clear();
            machine.send("buttonClick", {}, MessageHandle, button);
            expected.push_back("next");
            CHECK(noted == expected);
            // No reference may be left over once the scripts have ended.
            CHECK(machine.held().empty());
            expected.pop_back();
            expected.erase(expected.begin());
            // Removes "tell" alone; the button keeps "buttonClick", which starts the next round.
            machine[object].handlers.erase({"tell", MessageHandle});
        }
        CHECK(machine.reported.empty());
        CHECK(environment.sysErrorNumber == 0);

        // Nobody is left.
        noted.clear();
        machine.send("buttonClick", {}, MessageHandle, button);
        // With `suspend` the error is reported and the script stops before "next". Without it
        // nothing is reported and the script goes on, but `sysErrorNumber` is set either way.
        CHECK(noted == std::vector<std::string>(suspend ? 0 : 1, "next"));
        CHECK(machine.reported == std::vector<uint16_t>(suspend ? 1 : 0, 8029));
        CHECK(environment.sysErrorNumber == 8029);
        ResetScriptError();

        // What the system knows needs no handler.
        CHECK(machine.send("buttonStillDown", {}, MessageHandle, button) == VALUE{0});
        // Still one report with `suspend` and none without: this message added no error.
        CHECK(machine.reported.size() == size_t(suspend));
    }
}

TEST_CASE("what no script answers: the object itself, a linked library, the system, or an error")
{
    const VALUE number = integer(5);
    enum Target { Button, Nobody, SystemBooks, Five };
    // An unanswered handle or notify message is error 8029, while an unanswered get or set is no
    // error here. The linked library answers a get, but not a handle message of the same name. A
    // search that starts at the system books does not come back to the book, so "bookOnly" is not
    // found, and the number 5 is no object to send to, which is 8151. A failure of the store is
    // passed on when it is 116, but 3 leaves no error.
    const struct {
        const char* name;
        uint16_t category;
        Target target;
        STATUS store;
        uint8_t outcome;
        ScriptMessage symbol;  // of the system's answer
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
        // "spin" and "cells" are names that the button itself declares. The system then answers
        // for it, with different symbols for getting and setting "cells".
        machine[button].methods = {"spin"};
        machine[button].indexed = {"cells"};
        environment.systemBooks = {other};
        machine.handle(World::book, "bookOnly", 0x10001);
        machine.handle(other, "shared", 0x10001);
        machine.failure = c.store;
        // Must match `Target`: the missing value stands for nobody, the empty value for the system
        // books.
        const VALUE target = c.target == Button ? button
            : c.target == Nobody                ? noValue
            : c.target == SystemBooks           ? emptyValue
                                                : number;
        MSGPACKET& packet = environment.message;
        const bool found = SendMsgByNameStr(c.category, &packet, c.name, {target, target});
        CHECK(found == (c.outcome != Unanswered));
        CHECK(environment.runMode == c.outcome);
        CHECK(environment.code == c.error);
        // The search may go up through other objects, but the packet keeps the target and starting
        // point it was given.
        CHECK(packet.target == target);
        CHECK(packet.searchFrom == target);
        // Symbol 0 marks a case without an answer from the system, so the code is not compared.
        if (c.symbol)
            CHECK(packet.code == BuiltinMsgSnippet(c.symbol));
        if (c.outcome == AnsweredByLibrary)
            CHECK(packet.code == linkedFunction);
    }
}

TEST_CASE("a window message that was translated reaches its default from its own handler only")
{
    // Static, so that the lambda needs no capture and can be stored as a plain function pointer.
    static int defaults;
    defaults = 0;
    constexpr size_t defaultOfTranslated = 139;
    // The old function is kept here and put back at the end of the test, as the table is shared.
    const CommandFunction before = std::exchange(commandFunctions[defaultOfTranslated],
                                                 [](const CommandCall&) -> uint32_t { return uint32_t(++defaults); });
    // "forward" in these scripts needs the `objectAbove` routine that this object installs.
    const Notes notes;
    TestMachine machine;
    REQUIRE(machine.script(World::book,
                           "to handle deviceChanged\nforward\nend\n"
                           "to handle deviceGone\nsend tell\nforward\nend\n"
                           "to handle tell\nforward\nend")
            == "");
    environment.translating16 = 1;
    // The book's handler forwards, nothing above handles the message, and so the default runs
    // once.
    machine.send("deviceChanged");
    CHECK(defaults == 1);
    CHECK(machine.reported.empty());

    // What it sends is a message like any other.
    environment.translating16 = 1;
    // "tell" is sent from within a translated message, yet its forward past the book gives error
    // 8029 and not the default. The count stays at 1.
    machine.send("deviceGone");
    CHECK(defaults == 1);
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
        // Succeeds in the first round too, although the button has no handler yet: the listener
        // alone is enough.
        REQUIRE(SendMsgByNameStr(MessageHandle, &packet, "mine", {button, button}));
        CHECK(environment.severity == 0);
        const NotificationRecord& event = *packet.event;
        // Without a handler the event is already done and has no owner. With one it is still open,
        // and the button is its owner.
        CHECK(event.done == !handled);
        CHECK(event.owner == (handled ? button : noValue));
        CHECK(event.page == World::page);
        CHECK(event.background == World::background);
        // Events are released through the call record that carries them, so one is made here just
        // to hold the list.
        SCRIPTCALLREC record;
        record.events = packet.event;
        ReleaseEventRecords(&record);
        CHECK(machine.held().empty());
    }
}

TEST_CASE("a handler's text is replaced in its place, whatever ends the lines around it")
{
    TestMachine machine;
    // A line break is added only where one is missing. In the first case offset 0 and length 16
    // cover "to handle a\r\nend", and the break behind it stays. A replacement that ends its own
    // line does not double that break. A handler that begins inside a line, at offset 5, gets a
    // break in front. Offsets beyond the text, such as 900, put the new handler at the end.
    const struct {
        const char* script;
        int start, length;  // -1: a new one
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
        // A null packet asks for a new handler to be appended, so the offsets converted from -1
        // are not used.
        const VALUE text = ReplaceHandlerInText(c.handler, c.script, c.start < 0 ? nullptr : &found);
        CHECK(textOf(&environment, text) == c.result);
    }
}

TEST_CASE("a tool sees the messages that it asked for, and not its own")
{
    // Static because the window procedure below cannot capture anything.
    static TestMachine* current;
    static std::vector<std::string> seen;
    seen.clear();
    constexpr uint32_t number = 0xC123;
    const auto watch = [](HWND window, uint32_t message, WPARAM wParam, LPARAM lParam) -> LRESULT {
        if (message != number)
            return DefWindowProc(window, message, wParam, lParam);
        const auto& record = *reinterpret_cast<const MONITORRECORD*>(lParam);
        seen.push_back(std::string(record.category) + " " + record.name + " to " + record.target[1]
                       + (record.owner[0] ? std::string(" by ") + record.owner[0] : ""));
        // The tool sends a message while it is being told of one. If that were reported as well,
        // it would show up in `seen` and call this procedure again without end.
        current->send("idle");
        return 0;
    };
    const WNDCLASS description{.lpfnWndProc = watch, .lpszClassName = "TestMonitor"};
    REQUIRE(RegisterClass(&description));
    const HWND window = CreateWindowEx(0, "TestMonitor", "", 0, 0, 0, 9, 9, 0, 0, 0, nullptr);
    REQUIRE(window);
    TestMachine machine;
    current = &machine;
    const VALUE button = machine.add("button", World::page);
    // "three" calls "one" with 1, 2 and 3 and adds up the results, which makes 6 and three further
    // get messages.
    REQUIRE(machine.script(button,
                           "to handle tell\nend\nto get one x\nreturn x\nend\n"
                           "to get three\nn = 0\nstep i from 1 to 3\nn = n + one(i)\nend\nreturn n\nend")
            == "");
    machine.send("three", {}, MessageGet, button);
    const auto sendAll = [&] {
        seen.clear();
        for (const VALUE object : {World::book, button}) {
            machine.send("idle", {}, MessageHandle, object);
            machine.send("enterPage", {}, MessageHandle, object);
            machine.send("shade", {}, MessageGet, object);
        }
        machine.send("tell", {}, MessageHandle, button);
        return seen;
    };
    // The message number goes in the high 16 bits and the window in the low 16. Nothing is
    // reported yet, as no kinds have been chosen.
    MessageMonitorControl(0, number << 16 | uint32_t(window));
    CHECK(sendAll().empty());
    // With `objects` 0 the book's idle is reported and the button's is not. Categories 1 lets
    // sends through, and 3 gets as well. "tell" names an owner because a script handles it;
    // "shade" has none.
    const struct {
        uint8_t kinds, objects, categories;
        std::vector<std::string> reported;
    } cases[] = {
        {MonitorIdle, 0, 1, {"Send idle to book"}},
        {MonitorSystem, MonitorObjects, 1, {"Send enterPage to book", "Send enterPage to button"}},
        {MonitorOther,
         MonitorObjects,
         3,
         {"Get shade to book", "Get shade to button", "Send tell to button by button"}},
    };
    for (const auto& c : cases) {
        CAPTURE(c.kinds);
        MessageMonitorControl(3, c.kinds);
        MessageMonitorControl(5, c.objects);
        MessageMonitorControl(7, c.categories);
        CHECK(sendAll() == c.reported);
    }
    seen.clear();
    CHECK(machine.send("three", {}, MessageGet, button) == integer(6));
    // One report for "three" and one for each of its three calls of "one". The sum is still 6, so
    // what the tool sends in between does not disturb the running script.
    CHECK(seen.size() == 4);
    DestroyWindow(window);
    // Nobody told the monitor to stop: it has to notice by itself that its window is gone.
    CHECK(sendAll().empty());
    CHECK(MessageMonitorControl(1, 0) == 0);
    UnregisterClass("TestMonitor", 0);
}
