// Where the help file is looked for, and names as they are typed.

#include "util/help.h"

#include "platform/file.h"
#include "util/blanks.h"
#include "util/config.h"

#include <doctest/doctest.h>

TEST_CASE("the help file is the usual one unless the settings name another, and without it nothing shows")
{
    STATUS status = 0;
    InitConfig(&status, 0, GetTempPath().c_str(), 0, nullptr, nullptr);
    char name[300];
    CHECK(GetVlkHelpFileName(name, sizeof name));
    CHECK(std::string(name) == "VL90.CHM");

    CxtHelpSetContext(4, 5);
    CHECK(!CxtHelpShowContextHelp(0, 6, 7));
    HELPCONTEXT after;
    CxtHelpGetContext(&after);
    CHECK(after.word == 5);

    WriteVlkIniProfileString("Vellumia", "HelpFile", "own.html");
    GetVlkHelpFileName(name, sizeof name);
    CHECK(std::string(name).ends_with("\\own.html"));
    WriteVlkIniProfileString("Vellumia", "HelpFile", nullptr);
    ShutdownConfig();
}

TEST_CASE("only the last part of a path loses its blanks")
{
    const std::pair<std::string, std::string> cases[] = {
        {" C:\\ a \\  b c ", " C:\\ a \\b c"}, {"C: a", "C:a"}, {"  a ", "a"}, {"a\\ ", "a\\"}, {"   ", ""}};
    for (auto [path, stripped] : cases) {
        StripOuterBlanks(path);
        CHECK(path == stripped);
    }
}
