// The programs and libraries of the system, under the names and numbers that others know them by.

#include "platform/exports.h"
#include "tests/launch/loader/programs.h"

#include <set>

// Checks the built libraries and programs from outside, as other software meets them. The first
// test goes through all exports of each library, the second pins chosen numbers to their names,
// and the third starts the programs with command lines they can't fulfil. The first would still
// pass if two functions swapped their numbers; the second is there to notice that.
TEST_CASE("each library loads, and name and number of an export lead to the same function")
{
    for (const char* name :
         {"VLUTIL",   "VLBASE", "VLRUN",          "VLCOMP",   "VLRESED", "VLFILTER", "VLGRAPH", "VLMEDIA",
          "VLMMNOTE", "VLACTX", "VLOLE",          "VLINET",   "VLNET",   "VLWIN",    "VLCBT",   "VLREG",
          "VLDLG",    "VLF32",  "MimrecAnalyzer", "VL90ENU2", "VLGRFLT", "URLMON",   "WININET"}) {
        const std::string file = std::string(name) + ".DLL";
        CAPTURE(file);
        const HMODULE library = LoadLibrary(file.c_str());
        REQUIRE(library);
        CHECK(!ModuleExports(library).empty());
        // insert tells whether the entry is new, so a name or number given twice fails the check.
        // The views refer to the names of the exports and are used only while the library is
        // loaded.
        std::set<std::string_view> names;
        std::set<uint16_t> numbers;
        for (const ExportItem& item : ModuleExports(library)) {
            const std::string_view function = item.name;
            CAPTURE(function);
            CHECK(names.insert(function).second);
            CHECK(GetProcAddress(library, item.name) == item.function);
            // An ordinal of 0 means that the export has no number, and many may share it.
            if (item.ordinal) {
                CHECK(numbers.insert(item.ordinal).second);
                CHECK(GetProcAddress(library, item.ordinal) == item.function);
            }
        }
        FreeLibrary(library);
    }
}

TEST_CASE("exports keep the numbers by which books link them")
{
    const struct {
        std::string library;
        int number;
        const char* name;
    } cases[] = {
        // clang-format off
        {"VLUTIL", 469, "CopyFile32"},   {"VLUTIL", 323, "VLRegisterClass"}, {"VLUTIL", 161, "cVector::Add"},
        {"VLBASE", 8, "CdbFileOpen"},    {"VLBASE", 109, "VALUEnewSTRING"},  {"VLACTX", 130, "UrlDownloadEx"},
        {"VLOLE", 7, "DataStubSetData"}, {"VLINET", 30, "INetUrlPost"},      {"VLNET", 3, "StartVlkNet3Thread"},
        {"VLWIN", 43, "PopText"},        {"VLCBT", 18, "_PopText@12"},       {"VLREG", 3, "RegistryGetKey"},
        {"VLDLG", 48, "SortList"},       {"VL90ENU2", 3, "IsDBCS"},
        // clang-format on
    };
    for (const auto& c : cases) {
        CAPTURE(c.library);
        CAPTURE(c.number);
        const HMODULE library = LoadLibrary(c.library.c_str());
        // Needed beside the comparison below, which would also hold if number and name both led to
        // nothing.
        CHECK(GetProcAddress(library, c.number));
        CHECK(GetProcAddress(library, c.number) == GetProcAddress(library, c.name));
        FreeLibrary(library);
    }
}

TEST_CASE("each program starts, says what it misses and ends with its code")
{
    // The atom in the second row doesn't exist, which start.cpp expects to end with code 1 as
    // well. The loader ends with 0 even though its book is missing.
    const struct {
        std::string commandLine;
        const char* box;
        uint32_t exitCode;
    } cases[] = {
        {"VLSHELL.EXE /SYS:NATIVE", "Vellumia", 2},  // the authors' library
        {"VLSHELLR.EXE /SYS:ATOM0XFFF0", "Vellumia", 1},
        {"VLLOAD.EXE none.vlk", "Vellumia Version Loader", 0},
    };
    for (const auto& c : cases) {
        CAPTURE(c.commandLine);
        const HANDLE process = CreateProcess(c.commandLine, "", SW_SHOWNORMAL);
        REQUIRE(process);
        // "#32770" is the window class of dialogs in Windows. Two rows wait for the same title, so
        // each process has to end before the next one starts, or the old box would be found.
        const HWND box = waitFor([&] { return FindWindow("#32770", c.box); });
        REQUIRE(box);
        PostMessage(box, WM_CLOSE, 0, 0);
        REQUIRE(WaitForSingleObject(process, 60000) == WAIT_OBJECT_0);
        // A value that no row expects, so that a failed query can't pass for exit code 0.
        uint32_t code = UINT32_MAX;
        GetExitCodeProcess(process, &code);
        CHECK(code == c.exitCode);
        CloseHandle(process);
    }
}
