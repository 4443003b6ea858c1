#include <doctest/doctest.h>

#include "platform/module.h"
#include "util/late.h"
#include "util/spelling.h"

TEST_CASE("a missing library gives each function's own failing answer")
{
    CHECK(vlkMCINew("play", "clip") == libraryMissing);
    CHECK(ACXStartup() == 0);
    CHECK(UrlDownloadToFileA(nullptr, "http://localhost/", "C:\\x", 0, nullptr) == int32_t(0x80004005));
    CHECK(SpellCheckWord(0, 0, 0, 0) == 0xFFFF);
    CHECK(SpellGetMainLexPath(0, 0) == 0);
    CHECK(SpellGetLex(0, 0, 0, 0) == -1);
    const OSSTRING32 result = vlkGraphicFX("open", 0, 0);
    CHECK(std::string(OSSTRING32_GetString(result)) == "");
    CHECK(OSSTRING32_GetError(result) == libraryMissing);
    OSSTRING32_Free(result);
}

TEST_CASE("a released library is loaded again by the next call")
{
    for (int round = 0; round < 2; round++) {
        CHECK(VersionGetFileVersionInfoSize("VLTESTMODULE.DLL", nullptr) > 0);
        ShutdownW32to16(1);
    }
}
