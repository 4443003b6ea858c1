// What becomes of script errors, and what is known about the handlers that run.

#include "fixture.h"

#include "generated/scripterror.h"
#include "runtime/machine/frames.h"
#include "runtime/machine/inner/linked.h"

using namespace runtime;

// A table of pure decisions: outcomeOf gets all that it needs in its argument, so no machine is
// made.
TEST_CASE("an error is shown, recorded or ends the script as its settings say")
{
    using enum ErrorOutcome;
    constexpr uint16_t stack = 8118, media = 225, other = 8110;
    // One letter for each setting: s suspend, f stack full, m media; r a script
    // runs, n native code wants it shown now, h an earlier one is handed over.
    const struct {
        // Neighbouring rows differ in one setting to show what it decides. A full stack is shown
        // for f alone, and f does nothing for other errors. Media errors need both s and m. With
        // s, 13000 is still only recorded while 13001 is shown.
        uint16_t severity, code;
        std::string_view settings;
        ErrorOutcome outcome;
    } cases[] = {
        // clang-format off
        {0, other, "sr", Nothing}, {2, other, "sr", ShowAndUnwind}, {4, other, "r", Record},
        {2, other, "s", Show},     {2, other, "", Record},          {2, other, "srn", Show},
        {2, other, "rn", Show},    {2, other, "srh", Record},       {1, 0, "sr", Unwind},
        {1, 0, "r", HandOver},     {2, stack, "fr", ShowAndUnwind}, {2, stack, "r", Record},
        {2, other, "fr", Record},  {2, media, "sr", Record},        {2, media, "smr", ShowAndUnwind},
        {2, media, "mr", Record},  {2, 13000, "sr", Record},        {2, 13001, "sr", ShowAndUnwind},
        // clang-format on
    };
    for (const auto& c : cases) {
        CAPTURE(c.severity);
        CAPTURE(c.code);
        CAPTURE(c.settings);
        const auto has = [&](char setting) { return c.settings.find(setting) != std::string_view::npos; };
        CHECK(outcomeOf({.severity = c.severity,
                         .code = c.code,
                         .handedOver = has('h'),
                         .suspend = has('s'),
                         .suspendStackFull = has('f'),
                         .mediaSuspend = has('m'),
                         .scriptRuns = has('r'),
                         .showNow = has('n')})
              == c.outcome);
    }
}

TEST_CASE("the first error is the one that scripts and users see")
{
    TestMachine machine;
    raiseError(SeverityText, ScriptError::NoHandler, "first");
    raiseError(SeverityText, ScriptError::NoHandler, "second");
    // Without suspend the error is recorded rather than shown, so its text can be read from
    // sysError.
    environment.suspend = 0;
    ReportScriptError();
    CHECK(textOf(&environment, environment.sysError) == "No handler for message first.");
    // Reporting also clears the error, or the next script would start with it.
    CHECK(environment.severity == 0);
}

TEST_CASE("messages that scripts send stay out while an error is shown")
{
    uint32_t suspended = 0;
    TestMachine machine;
    // Runs while the box is up, the only time at which messages are held back. The error has been
    // taken out of the environment by then; afterwards the severity is SeverityAbort, since the
    // failing script still has to be ended.
    TestAnswer([&](const TestQuestion& box) {
        suspended = environment.suspendMessages;
        CHECK(environment.severity == 0);
        CHECK(box.title == "Vellumia");  // no window is open that bears the name
        CHECK(box.text.starts_with("Error: "));
        return 1;
    });
    REQUIRE(machine.script(machine.book, "to handle failing\nget 1 / 0\nend") == "");
    machine.send("failing");
    CHECK(suspended == 1);
    CHECK(environment.suspendMessages == 0);
    CHECK(environment.severity == SeverityAbort);
}

// probe(1) sends "inner" from native code and probe(0) in there looks at all frames; probe(2) does
// nothing but leave a call to be counted. So inner has 1 call left, middle 2 and outer 1. The text
// that execute runs lies between outer and middle, and is not listed as a handler.
TEST_CASE("every running handler tells where it stands, through native code and texts that run")
{
    const std::string script = "to handle inner\n get probe(0)\n get probe(2)\nend\n\n"
                               "to handle middle a\n get probe(1)\n get probe(2)\n get probe(2)\nend\n\n"
                               "to handle outer\n get probe(2)\n execute \"send middle 5\"\n get probe(2)\nend";
    std::string seen;
    TestMachine machine;
    machine.linkLibrary();
    machine.onProbe = [&](int number) {
        if (number == 1)
            machine.send("inner");
        ScriptFrame frame;
        // From the innermost frame outwards, until ScriptFrameInfo finds no more.
        for (uint16_t level = environment.frame; number == 0 && ScriptFrameInfo(level, &frame); level--) {
            // Calls behind the place where it stands: those that are still to come.
            int left = 0;
            const auto* const code = static_cast<const uint8_t*>(PtrOf(frame.handler + handlerHeaderBytes));
            // Goes from instruction to instruction by their lengths, since an operand byte may
            // look like an opcode. It relies on the OP_END behind each handler's code.
            for (uint32_t at = frame.offset; code[at] != OP_END; at += opcodes[code[at]].length())
                left += code[at] == OP_SEND_ACCESSOR;
            CHECK(script.substr(frame.sourceStart, frame.sourceLength)
                      .starts_with("to handle " + std::string(frame.name)));
            seen += std::string(frame.name) + " " + std::to_string(left) + ", ";
        }
    };
    REQUIRE(machine.script(machine.book, script) == "");
    machine.send("outer");
    CHECK(seen == "inner 1, middle 2, outer 1, ");
}

TEST_CASE("faults of mathematics become errors with their names")
{
    TestMachine machine;
    raiseMathError(MathFaultKind::Domain, "pow", 2, 3);
    CHECK(environment.code == 8022);
    CHECK(textOf(&environment, environment.text) == "Domain error in pow(2,3)");
}

// The converter takes over the record that it is given and must free it. An error text becomes
// sysError as it is; without one the number does, as in the last row, where the result "half" is
// kept too.
TEST_CASE("extension libraries answer a text, an error or both")
{
    TestMachine machine;
    const auto text = [](std::string_view characters) {
        if (characters.empty())
            return Addr32{0};
        // One byte more than the text, zeroed by the allocation, ends the string. An empty text is
        // passed as address 0 instead.
        void* const block = HeapAlloc(GetProcessHeap(), HEAP_ZERO_MEMORY, characters.size() + 1);
        std::memcpy(block, characters.data(), characters.size());
        return AddrOf(block);
    };
    const struct {
        const char *text, *errorText;
        uint16_t error;
        const char* sysError;
    } cases[] = {
        {"done", "", 0, ""},
        {"", "broken", 7, "broken"},
        {"half", "", 9, "9"},
    };
    for (const auto& c : cases) {
        CAPTURE(c.text);
        // A row without an error leaves sysError alone, so the text of an earlier one has to go
        // first.
        environment.sysError = emptyValue;
        const uint32_t words[] = {0, text(c.text), text(c.errorText), c.error};
        void* const record = HeapAlloc(GetProcessHeap(), 0, sizeof words);
        std::memcpy(record, words, sizeof words);
        CHECK(textOf(&environment, ExtResultRecordToVALUE(AddrOf(record))) == c.text);
        VALUE error;
        VALUEtoSTRING(&environment, &error, environment.sysError);
        CHECK(textOf(&environment, error) == c.sysError);
        // The block must no longer be valid: the conversion has freed it.
        CHECK_FALSE(HeapValidate(GetProcessHeap(), 0, record));
    }
    // So small a number is no address but an error code by itself: the result is empty and the
    // number becomes the error.
    CHECK(ExtResultRecordToVALUE(31) == emptyValue);
    CHECK(environment.sysErrorNumber == 31);
    CHECK(environment.sysError == integer(31));
    // A function that went well leaves what another one has reported.
    machine.run(Assembler().enter(0).op(OP_PUSH_DWORD, {0}).op(OP_STRING_RESULT, {9}).op(OP_LEAVE_VALUE));
    CHECK(environment.sysErrorNumber == 31);
}
