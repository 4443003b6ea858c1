// Where the help file is looked for, and names as they are typed.

#include "util/help.h"

#include "platform/file.h"
#include "platform/module.h"
#include "util/blanks.h"
#include "util/classkeys.h"
#include "util/config.h"

#include <doctest/doctest.h>

// The viewer is looked for once in a process, so nothing may ask for help before this.
TEST_CASE("a viewer that the registry names is started once, and gets topics and keywords")
{
    // The registry entry must stand before the first request for help, as that is when the viewer
    // is looked for.
    setClassesValue("CLSID\\{ADB880A6-D8FF-11CF-9377-00AA003B7A11}\\InprocServer32", "VLTESTMODULE.DLL");
    STATUS status = 0;
    InitConfig(&status, 0, GetTempPath().c_str(), 0, nullptr, nullptr);
    const HMODULE viewer = LoadLibrary("VLTESTMODULE.DLL");
    const auto watch = reinterpret_cast<void (*)(std::string*)>(GetProcAddress(viewer, "WatchHelp"));
    std::string commands;
    watch(&commands);
    CHECK(CxtHelpShowContextHelp(0, 6, 7));
    // An empty keyword is no failure: it leads to another command than "step" does, as the record
    // below shows.
    for (const char* keyword : {"step", ""})
        CHECK(WinHelpWrapper(0, "a.chm", HelpCommand::Keyword, reinterpret_cast<ARG>(keyword)));
    UninitializeHtmlHelp();
    // Three requests gave a single 28, so the viewer was set up once. The 7 of the context call,
    // "step" and the empty keyword follow in order, and closing adds the last two commands.
    CHECK(commands == "28: 15:7 13:step 2:0 18:0 29:77 ");
    // The module holds a pointer to a string that dies with this test, so it has to let go of it
    // first.
    watch(nullptr);
    FreeLibrary(viewer);
    ShutdownConfig();
}

TEST_CASE("the help file is the usual one unless the settings name another, and without it nothing shows")
{
    STATUS status = 0;
    InitConfig(&status, 0, GetTempPath().c_str(), 0, nullptr, nullptr);
    char name[300];
    CHECK(GetVlkHelpFileName(name, sizeof name));
    CHECK(std::string(name) == "VL90.CHM");

    CxtHelpSetContext(4, 5);
    CHECK(!CxtHelpShowContextHelp(0, 6, 7));
    HelpContext after;
    CxtHelpGetContext(&after);
    // The request that failed asked for 7, and the context set before it is still in place.
    CHECK(after.word == 5);

    WriteVlkIniProfileString("Vellumia", "HelpFile", "own.html");
    GetVlkHelpFileName(name, sizeof name);
    // A name without a folder gets one put before it.
    CHECK(std::string(name).ends_with("\\own.html"));
    WriteVlkIniProfileString("Vellumia", "HelpFile", nullptr);
    ShutdownConfig();
}

TEST_CASE("only the last part of a path loses its blanks")
{
    // A part begins behind a backslash or a colon, so "C: a" becomes "C:a". Blanks inside the last
    // part stay, as in "b c", and so do those of earlier parts.
    const std::pair<std::string, std::string> cases[] = {
        {" C:\\ a \\  b c ", " C:\\ a \\b c"}, {"C: a", "C:a"}, {"  a ", "a"}, {"a\\ ", "a\\"}, {"   ", ""}};
    // The pair is copied, since the function changes the text in place and the table is constant.
    for (auto [path, stripped] : cases) {
        StripOuterBlanks(path);
        CHECK(path == stripped);
    }
}
