// Who answers a message.

#include "fixture.h"

#include "base/model/handlers.h"
#include "base/model/selection.h"
#include "base/tables/objectclass.h"
#include "base/tables/storemessage.h"
#include "generated/scriptmessage.h"
#include "platform/window.h"
#include "runtime/machine/dispatch.h"
#include "runtime/machine/inner/linked.h"
#include "runtime/machine/monitor.h"

using namespace runtime;

// Every object on the path gets a handler for tell that notes its own name and forwards. Each
// round then takes that handler from the foremost one, so the list of notes gets shorter from the
// front and the search has to pass one more object.
TEST_CASE("a message is forwarded from the button to the system book, past those without a handler")
{
    for (const bool suspend : {true, false}) {
        CAPTURE(suspend);
        const TestBook systemBook, otherSystemBook;
        TestMachine machine;
        machine.linkLibrary();
        environment.suspend = suspend;
        const VALUE button = machine.add(ObjectClass::Button);
        machine.add(ObjectClass::Ellipse);
        // Grouping the button with the ellipse puts a group between the button and the page, one
        // more station on the path.
        for (const SelectCommand command : {SelectCommand::SelectAll, SelectCommand::Group})
            must(ask(CdbSendSelect, machine.file.instance, command, 0, 0));
        // Whatever is in held is counted by referenceCounts, so the group and the system books are
        // watched for leaks as well.
        const VALUE group = *machine.held.emplace_back(must(askReference(CdbParentVALUE, button)));
        for (const TestBook* const book : {&systemBook, &otherSystemBook})
            environment.systemBooks.push_back(*machine.held.emplace_back(book->book()));
        const VALUE path[] = {
            button, group, machine.page, machine.background, machine.book, environment.systemBooks[0]};
        // "next" is noted by buttonClick after its send has come back, which shows that the sender
        // goes on once the whole chain has answered.
        Texts expected = {"button", "group", "page", "background", "book", "system book", "next"};
        const std::string click = "to handle buttonClick\nsend tell\nget note(\"next\")\nend\n";
        for (size_t n = 0; n < std::size(path); n++) {
            // The last one must not forward: the other system book has no script, so the message
            // would end as an error.
            const std::string forward = n + 1 < std::size(path) ? "forward\n" : "";
            REQUIRE(
                machine.script(path[n], click + "to handle tell\nget note(\"" + expected[n] + "\")\n" + forward + "end")
                == "");
        }

        // Taken when all scripts are set, so that a difference later can only come from sending.
        const auto counts = machine.referenceCounts();
        for (const VALUE object : path) {
            CAPTURE(expected.size());
            machine.send("buttonClick", {}, MessageHandle, button);
            CHECK(std::exchange(machine.noted, {}) == expected);
            CHECK(machine.referenceCounts() == counts);
            // The first round expects all seven texts, the sixth only "system book" and "next".
            // The object's new script keeps buttonClick, which the button needs to start the next
            // round.
            expected.erase(expected.begin());
            machine.script(object, click);
        }
        CHECK(machine.reported.empty());
        CHECK(environment.sysErrorNumber == 0);

        // Nobody is left.
        machine.send("buttonClick", {}, MessageHandle, button);
        // With suspend the error is shown and ends the handler before it notes "next"; without it
        // the handler goes on and no box appears. The error number is set either way.
        CHECK(machine.noted == Texts(suspend ? 0 : 1, "next"));
        CHECK(machine.reported == std::vector<uint16_t>(suspend ? 1 : 0, 8029));
        CHECK(environment.sysErrorNumber == 8029);
        ResetScriptError();

        // What the system knows needs no handler.
        CHECK(machine.send("buttonStillDown", {}, MessageHandle, button) == VALUE{0});
        // The count is still that of the error before: this message has added none.
        CHECK(machine.reported.size() == size_t(suspend));
    }
}

// Each row sends one name in one category to one target and tells who should answer. For an
// unanswered name, the rows expect error 8029 where the message is to be handled or notified,
// while a get or set just reports that nothing was found.
TEST_CASE("what no script answers: the object itself, a linked library, the system, or an error")
{
    const TestBook systemBook;
    TestMachine machine;
    machine.linkLibrary();
    const VALUE button = machine.add(ObjectClass::Button), control = machine.add(ObjectClass::Ellipse),
                damaged = machine.add(ObjectClass::Button);
    // As targets these stand for no object and for the system books alone: "shared" is found
    // through the second, "bookOnly" is not.
    const VALUE nobody = noValue, systemBooks = emptyValue;
    // The ellipse claims one method, "spin", and one indexed property, "cells". Other questions go
    // on to the usual procedure, without which the object could not work as a graphic.
    machine.handlersOf(ObjectClass::Ellipse).message = [](STATUS* status, OP object, StoreMessage message, ARG first,
                                                          ARG second) -> ARG {
        if (message != StoreMessage::HasMethod && message != StoreMessage::HasIndexedProperty)
            return GraphicMsgProc(status, object, message, first, second);
        return pointerIn<const char>(first) == std::string_view(message == StoreMessage::HasMethod ? "spin" : "cells");
    };
    environment.systemBooks = {*machine.held.emplace_back(systemBook.book())};
    machine.script(machine.book, "to handle bookOnly; end");
    machine.script(environment.systemBooks[0], "to handle shared; end");
    // The jump leads 1000 bytes on, far out of this small block. The handler bears the right name,
    // yet the last row expects it not to be found.
    machine.setScript(damaged, blockOf({{"mine", Assembler().op(OP_JUMP, {1000}), MessageGet}}));

    using enum ScriptMessage;
    const struct {
        const char* name;
        uint16_t category;
        VALUE target;
        uint8_t outcome;
        ScriptMessage symbol;  // of the system's answer
        uint16_t error;
    } cases[] = {
        {"Paste", MessageHandle, button, AnsweredBySystem, Paste, 0},
        {"Paste", MessageHandle, nobody, AnsweredBySystem, Paste, 0},
        {"mine", MessageHandle, button, Unanswered, None, 8029},
        {"mine", MessageNotifyBefore, button, Unanswered, None, 8029},
        {"mine", MessageGet, button, Unanswered, None, 0},
        {"mine", MessageSet, button, Unanswered, None, 0},
        {"Paste", MessageGet, button, Unanswered, None, 0},
        {"AllowDrag", MessageGet, button, AnsweredBySystem, AllowDrag, 0},
        {"probe", MessageGet, button, AnsweredByLibrary, None, 0},
        {"probe", MessageHandle, button, Unanswered, None, 8029},
        {"spin", MessageGet, control, AnsweredBySystem, CallMethod, 0},
        {"cells", MessageGet, control, AnsweredBySystem, GetIndexedProperty, 0},
        {"cells", MessageSet, control, AnsweredBySystem, SetIndexedProperty, 0},
        {"bookOnly", MessageHandle, systemBooks, Unanswered, None, 8029},
        {"shared", MessageHandle, systemBooks, AnsweredByScript, None, 0},
        {"mine", MessageHandle, integer(5), Unanswered, None, 8151},
        {"mine", MessageGet, damaged, Unanswered, None, 0},
    };
    // The packet is checked on failure too: target and searchFrom must come back as they were
    // given, whoever answered.
    for (const auto& c : cases) {
        CAPTURE(&c - cases);
        MSGPACKET& packet = environment.message;
        const bool found = SendMsgByNameStr(c.category, &packet, c.name, {c.target, c.target});
        CHECK(found == (c.outcome != Unanswered));
        CHECK(environment.runMode == c.outcome);
        CHECK(environment.code == c.error);
        CHECK(packet.target == c.target);
        CHECK(packet.searchFrom == c.target);
        if (c.symbol != None)
            CHECK(packet.code == BuiltinMsgSnippet(c.symbol));
        // Holds in both directions: code of the other outcomes must not pass for a linked
        // function.
        CHECK(IsLinkedStubPointer(packet.code) == (c.outcome == AnsweredByLibrary));
        // Otherwise the error of this row would still be in environment.code when the next one
        // expects 0.
        ResetScriptError();
    }
}

// The default of a translated message belongs to that message alone. Forwarding deviceChanged from
// the book, where the search ends, leads to it; forwarding tell, sent from within deviceGone, must
// not.
TEST_CASE("a window message that was translated reaches its default from its own handler only")
{
    TestMachine machine;
    REQUIRE(machine.script(machine.book,
                           "to handle deviceChanged\nforward\nend\n"
                           "to handle deviceGone\nsend tell\nforward\nend\n"
                           "to handle tell\nforward\nend")
            == "");
    environment.translating16 = 1;
    machine.send("deviceChanged");
    CHECK(environment.message.code == BuiltinMsgSnippet(ScriptMessage::TranslatedMessage));
    ResetScriptError();
    // The list has to be empty for the exact comparison below.
    machine.reported.clear();

    // What it sends is a message like any other.
    environment.translating16 = 1;
    machine.send("deviceGone");
    // The one error is that of tell, which is not translated and so finds nobody behind the book.
    CHECK(machine.reported == std::vector<uint16_t>{8029});
}

// The ellipse asks to be told of "mine" after it was handled. The first round has no handler for
// the message, the second has one on the page; the send succeeds in both, because somebody
// listens.
TEST_CASE("objects that want to hear of a message are told where they are, and let go")
{
    TestMachine machine;
    const VALUE button = machine.add(ObjectClass::Button);
    machine.script(machine.add(ObjectClass::Ellipse), "notifyAfter mine; end");
    const auto counts = machine.referenceCounts();
    for (const bool handled : {false, true}) {
        CAPTURE(handled);
        if (handled)
            machine.script(machine.page, "to handle mine; end");
        MSGPACKET& packet = environment.message;
        REQUIRE(SendMsgByNameStr(MessageHandle, &packet, "mine", {button, button}));
        // No handler is no error here, unlike the same send without a listener, which gives 8029.
        CHECK(environment.severity == 0);
        REQUIRE(packet.event);
        const NotificationRecord& event = *packet.event;
        // With nobody to handle the message it counts as done from the start, and has no owner.
        CHECK(event.done == !handled);
        CHECK(event.owner == (handled ? machine.page : noValue));
        CHECK(event.page == machine.page);
        CHECK(event.background == machine.background);
        SCRIPTCALLREC record;
        // Releasing goes by way of a call record, so the packet's events are hung into an empty
        // one. After that the event above must not be read any more; what is left to see is that
        // the reference counts are back.
        record.events = packet.event;
        releaseEventRecords(&record);
        CHECK(machine.referenceCounts() == counts);
    }
}

// Places count characters, with two for a line end: "to handle a\r\nend" has 16. The new text must
// stand on lines of its own, without doubling line ends that are there already.
TEST_CASE("a handler's text is replaced in its place, whatever ends the lines around it")
{
    TestMachine machine;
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
        // A start of -1 becomes 65535 here, but it is not used: such a row passes no packet at
        // all.
        found.sourceOffset = uint16_t(c.start);
        found.sourceLength = uint16_t(c.length);
        const VALUE text = ReplaceHandlerInText(c.handler, c.script, c.start < 0 ? nullptr : &found);
        CHECK(textOf(&environment, text) == c.result);
    }
}

TEST_CASE("a tool sees the messages that it asked for, and not its own")
{
    // Static, because the window procedure must be a plain function pointer and so cannot capture.
    static TestMachine* current;
    static std::vector<std::string> seen;
    seen.clear();
    constexpr uint32_t number = 0xC123;
    const auto watch = [](HWND window, uint32_t message, WPARAM wParam, LPARAM lParam) -> LRESULT {
        if (message != number)
            return DefWindowProc(window, message, wParam, lParam);
        const auto& record = *reinterpret_cast<const MonitorRecord*>(lParam);
        // Keeps the first word of a description and drops what follows it, which may differ from
        // run to run.
        const auto kind = [](std::string name) { return name.substr(0, name.find(' ')); };
        seen.push_back(std::string(record.category) + " " + record.name + " to " + kind(record.target[1])
                       + (record.owner[0] ? " by " + kind(record.owner[0]) : ""));
        // Sent while the tool handles a record. Were it reported like others, it would come back
        // here and send again without end.
        current->send("idle");
        return 0;
    };
    const WNDCLASS description{.lpfnWndProc = watch, .lpszClassName = "TestMonitor"};
    REQUIRE(RegisterClass(&description));
    const HWND window = CreateWindowEx(0, "TestMonitor", "", 0, 0, 0, 9, 9, 0, 0, 0, nullptr);
    REQUIRE(window);
    TestMachine machine;
    current = &machine;
    const VALUE button = machine.add(ObjectClass::Button);
    REQUIRE(machine.script(button,
                           "to handle tell\nend\nto get one x\nreturn x\nend\n"
                           "to get three\nn = 0\nstep i from 1 to 3\nn = n + one(i)\nend\nreturn n\nend")
            == "");
    // Runs once before a tool watches. The calls must be reported later all the same, though these
    // handlers have already run unwatched.
    machine.send("three", {}, MessageGet, button);
    const auto sendAll = [&] {
        seen.clear();
        for (const VALUE object : {machine.book, button}) {
            machine.send("idle", {}, MessageHandle, object);
            machine.send("enterPage", {}, MessageHandle, object);
            machine.send("shade", {}, MessageGet, object);
        }
        machine.send("tell", {}, MessageHandle, button);
        return seen;
    };
    // The message number goes into the upper 16 bits and the window into the lower: 0xC123 and a
    // window 0x42 give 0xC1230042.
    MessageMonitorControl(0, number << 16 | uint32_t(window));
    // A tool that has not yet said what it wants hears nothing.
    CHECK(sendAll().empty());
    const struct {
        uint8_t kinds, objects, categories;
        std::vector<std::string> reported;
    } cases[] = {
        {MonitorIdle, 0, 1, {"Send idle to Book"}},
        {MonitorSystem, MonitorObjects, 1, {"Send enterPage to Book", "Send enterPage to Button"}},
        {MonitorOther,
         MonitorObjects,
         3,
         {"Get shade to Book", "Get shade to Button", "Send tell to Button by Button"}},
    };
    // Controls 3, 5 and 7 set the kinds, the objects and the categories. Without MonitorObjects
    // only what goes to the book is reported; category 3 lets get messages in beside the sent
    // ones. "by" appears only where a script has a handler, as the button has for tell.
    for (const auto& c : cases) {
        CAPTURE(c.kinds);
        MessageMonitorControl(3, c.kinds);
        MessageMonitorControl(5, c.objects);
        MessageMonitorControl(7, c.categories);
        CHECK(sendAll() == c.reported);
    }
    seen.clear();
    CHECK(machine.send("three", {}, MessageGet, button) == integer(6));
    // The settings of the last row still hold: one record for "three" and one for each of its
    // three calls of "one".
    CHECK(seen.size() == 4);
    DestroyWindow(window);
    // The runtime has to notice by itself that the window is gone, for nobody has told it to stop.
    CHECK(sendAll().empty());
    CHECK(MessageMonitorControl(1, 0) == 0);
    UnregisterClass("TestMonitor", 0);
}
