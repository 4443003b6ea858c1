// Command lines in atoms, and what a start program says when it can't start.

#include "launch/start/arguments.h"
#include "launch/start/program.h"
#include "platform/module.h"
#include "platform/process.h"
#include "platform/test.h"
#include "platform/text.h"
#include "platform/window.h"

#include <doctest/doctest.h>

// Tests the steps of a start program one by one and then as a whole. A long command line is packed
// into global atoms and unpacked again, numbers and the book's name are picked out of the text,
// and runStartProgram is run inside the test with libraries that can't do the job. The tests share
// no state, but global atoms outlive the process, so each test deletes those it made.
TEST_CASE("a command line comes out of its atoms as it went in")
{
    // A piece holds up to 250 characters: 251 need two and 1100 need five. An empty line still
    // takes one.
    const struct {
        std::string text;
        size_t pieces;
    } cases[] = {
        {std::string(90, 'a'), 1},
        {std::string(250, 'b'), 1},
        {std::string(251, 'c'), 2},
        {std::string(1100, 'd'), 5},  // equal pieces are one atom
        {"", 1},
    };
    for (const auto& c : cases) {
        CAPTURE(c.text.size());
        const std::string tokens = PackArgsIntoAtoms(c.text).value();
        CHECK(size_t(std::ranges::count(tokens, '/')) == c.pieces);
        // The digits of a token may stand earlier in the line, too.
        const std::string line = "/SYS:P " + tokens.substr(11, 4) + ".vlk " + tokens;
        CHECK(UnpackAtomArgs(line) == c.text);
        // Unpacking leaves the atoms in place, so they can still be deleted here. After that, both
        // calls have to fail.
        CHECK(DeleteArgAtoms(line));
        CHECK_FALSE(UnpackAtomArgs(line));
        CHECK_FALSE(DeleteArgAtoms(line));
    }
    CHECK_FALSE(PackArgsIntoAtoms(std::string(4000, 'e')));
}

TEST_CASE("atoms that hold more than they announce are refused")
{
    // Announces 5 characters and holds 16.
    const ATOM atom = GlobalAddAtom("5 longer than five");
    CHECK_FALSE(UnpackAtomArgs(Format("/SYS:ATOM0X%X", atom)));
    GlobalDeleteAtom(atom);
}

TEST_CASE("numbers of a command line")
{
    // As in C, 0x means hexadecimal and a leading 0 octal: 017 is 8 + 7, and 08 is refused. Blanks
    // around the number and one plus sign are allowed. The largest value is 4294967295; one more
    // gives nothing instead of wrapping to 0.
    const std::pair<const char*, std::optional<uint32_t>> cases[] = {
        // clang-format off
        {"0XC01A", 49178}, {"017", 15}, {" +25 ", 25}, {"0x", 0},   {"4294967295", 4294967295}, {"4294967296", {}},
        {"25x", {}},       {"08", {}},  {"", {}},      {"++1", {}}, {"1 2", {}},                {"-1", {}},
        // clang-format on
    };
    for (const auto& [text, number] : cases) {
        CAPTURE(text);
        CHECK(ParseUnsignedNumber(text) == number);
    }
}

TEST_CASE("the book is the first word that is no switch of the system")
{
    const BookArgument quoted = FindBookArgument("/SYS:P \"C:\\My Books\\a.vlk\" /SYS:HP32=0x1A2B");
    CHECK(quoted.name == "C:\\My Books\\a.vlk");
    CHECK(quoted.quoted);
    CHECK(FindBookArgument("/sys:p\ta.vlk b.vlk").name == "a.vlk");
    CHECK(FindBookArgument("/SYS:P ").name == "");
    // A dash works like the slash, and a quoted value with a blank belongs to its switch.
    // "/System/..." begins like a switch but has no colon after "Sys", so it is the book.
    CHECK(FindBookArgument("-SYS:PG=\"My page\" -sys:s \"/System/a b.vlk\"").name == "/System/a b.vlk");
}

TEST_CASE("a library that can't run the program is named in one box")
{
    const struct {
        const char *library, *commandLine, *text;
        int exitCode;
        bool splash;
    } cases[] = {
        {"VLNONE.DLL", "/SYS:NATIVE", "Cannot find VLNONE.DLL (or one of its components).", 2, true},
        {"VLUTIL.DLL", "a.vlk", "An Executable is corrupt.", 2, false},
        {"VLUTIL.DLL", "/SYS:ATOM0XFFF0", "Not enough memory.", 1, false},
    };
    for (const auto& c : cases) {
        CAPTURE(c.commandLine);
        std::string shown;
        bool splash = false;
        const TestAnswers before = TestAnswer([&](const TestQuestion& question) {
            // Added to, not replaced, so that a second box would spoil the comparison.
            shown += question.text;
            // Has to be asked while the box is open, since the splash window is gone once the
            // program returns.
            splash = IsWindowVisible(FindWindow(readerProgram.splashClass, nullptr));
            return question.usual;
        });
        StartProgram program = readerProgram;
        program.library = c.library;
        CHECK(runStartProgram(program, GetModuleHandle(nullptr), c.commandLine, SW_SHOWNORMAL) == c.exitCode);
        TestAnswer(before);
        CHECK(shown == c.text);
        CHECK(splash == c.splash);
        CHECK_FALSE(FindWindow(readerProgram.splashClass, nullptr));
    }
}
