/*
 * Calls functions whose libraries are loaded when first needed. If a library can't be had, the
 * caller still gets an answer, in the form that the function itself uses for failure. A library
 * that was released is loaded again by the next call.
 */
#include <doctest/doctest.h>

#include "platform/download.h"
#include "platform/file.h"
#include "platform/module.h"
#include "util/late.h"
#include "util/spelling.h"

TEST_CASE("a missing library gives each function's own failing answer")
{
    CHECK(ScriptEd(0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0) == 0xFFFE);
    CHECK(GetToolbarHeight(0) == 0);
    CHECK(UxIsAppThemed() == 0);
    const OSSTRING32 result = vlkGraphicFX("open", 0, 0);
    CHECK(std::string(OSSTRING32_GetString(result)) == "");
    CHECK(OSSTRING32_GetError(result) == libraryMissing);
    OSSTRING32_Free(result);
}

TEST_CASE("the folder of a book can't bring a library that we look for")
{
    const std::string before = GetCurrentDirectory(), folder = GetTempPath() + "book";
    REQUIRE(CreateDirectory(folder));
    // An empty file under the library's name lies in the current folder. The call below still gets
    // an answer about the protocol, so this file wasn't taken for the library.
    CloseHandle(CreateFile(folder + "\\URLMON.DLL", GENERIC_WRITE, 0, CREATE_NEW));
    REQUIRE(SetCurrentDirectory(folder));
    CHECK(UrlDownloadToFileA(nullptr, "other://host/a", "a", 0, nullptr) == int32_t(DownloadResult::UnknownProtocol));
    // The current folder belongs to the whole process, so later tests need the old one back.
    SetCurrentDirectory(before);
}

TEST_CASE("a call passes its arguments on, also after the library was released")
{
    // The second round starts with the library gone and must load it anew. GetModuleHandle finds
    // only what is loaded, so it proves both the loading and the release.
    for (int round = 0; round < 2; round++) {
        CHECK(SpellSuggest(7, 6, 5, 4, 3, 2, 1) == 84);
        CHECK(SpellGetLex(0, 0, 0, -1) == -4);
        CHECK(GetModuleHandle("SSCE5532.DLL") != 0);
        ShutdownW32to16(1);
        CHECK(GetModuleHandle("SSCE5532.DLL") == 0);
    }
}
