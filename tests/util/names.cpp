#include "util/names.h"

#include <doctest/doctest.h>

TEST_CASE("both hashes count accented letters as stored books do")
{
    CHECK(SymHash(0, "") == 0);
    CHECK(SymHash(0, "Book") == 0xB27F);
    CHECK(SymHash(2, "Book") == SymHash(0, "bO"));
    CHECK(SymHash(0, "\xC9") == 23 * 23);           // 0xE9 as a signed number
    CHECK(CompilerHashName("\xC9", 5) == 0xE9 * 0xE9 + 5);
    CHECK(CompilerHashName("\x8E", 0) == 0x9E * 0x9E);
}
