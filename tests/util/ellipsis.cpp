/*
 * Checks how a path is shortened to a number of characters, and then to a width in a given font. A
 * result carries either a text or a negative code, so the loop reads both before it frees the
 * result. The table runs from cases that fit to those for which there is no answer.
 */
#include "util/ellipsis.h"

#include <doctest/doctest.h>

#include <string>

TEST_CASE("a long path is shown by its root, a gap and as much of its end as fits")
{
    const char* const sample = "C:\\Program Files\\Sample\\readme.txt";
    const char* const longName = "C:\\dir\\verylongfilename.txt";
    // With a limit of 20 the gap may cut into "Sample" and leave "le"; with wholeFolders the
    // folder goes entirely, which makes 17 characters. A limit of 16 is too small for that, so
    // only the file's name is left. With keepFileName the name stays whole even beyond the limit.
    const struct {
        int limit;
        const char* path;
        int keepFileName, wholeFolders;
        const char* result;
        int code;
    } cases[] = {
        {20, sample, 0, 0, "C:\\...le\\readme.txt", 0},
        {20, sample, 0, 1, "C:\\...\\readme.txt", 0},
        {25, sample, 0, 1, "C:\\...\\Sample\\readme.txt", 0},
        {16, sample, 0, 1, "readme.txt", 0},
        {34, "  C:\\Program Files\\Sample\\readme.txt ", 0, 0, sample, 0},
        {10, longName, 0, 0, "verylon...", 0},
        {10, longName, 1, 0, "verylongfilename.txt", 0},
        {3, longName, 0, 0, nullptr, -1},
        {0, longName, 0, 0, nullptr, -1},
        {24, "\\\\server\\share\\folder\\a.txt", 0, 1, "\\\\server\\share\\...\\a.txt", 0},
        {5, "folder\\a.txt", 0, 0, nullptr, -1},
        {5, "http://host/a.txt", 0, 0, nullptr, -1},
        {5, "", 0, 0, nullptr, -9},
    };
    for (const auto& c : cases) {
        CAPTURE(c.path);
        CAPTURE(c.limit);
        const OSSTRING32 result = GetEllipsisByCharCount32(c.limit, c.path, c.keepFileName, c.wholeFolders);
        // The code is the low 16 bits, read with their sign.
        CHECK(int16_t(OSSTRING32_GetError(result)) == c.code);
        const char* const text = OSSTRING32_GetString(result);
        // A failed result has no text, and a string can't be made from a null pointer.
        CHECK(std::string(text ? text : "null") == (c.result ? c.result : "null"));
        OSSTRING32_Free(result);
    }
    // The same by the widths of a font: an inch and a half.
    const OSSTRING32 drawn = GetEllipsisByFont32("Arial", 10, 0, 0, sample, 2160, 0, 1);
    CHECK(std::string(OSSTRING32_GetString(drawn)) == "C:\\...\\Sample\\readme.txt");
    OSSTRING32_Free(drawn);
    // Bold letters are wider, so "Sample" no longer fits into the same width.
    const OSSTRING32 bold = GetEllipsisByFont32("Arial", 10, 1, 0, sample, 2160, 0, 1);
    CHECK(std::string(OSSTRING32_GetString(bold)) == "C:\\...\\readme.txt");
    OSSTRING32_Free(bold);
    // 260 characters in all, which leaves no room for the closing zero in a path of MAX_PATH.
    const std::string tooLong = "C:\\" + std::string(257, 'x');
    CHECK(int16_t(GetEllipsisByCharCount32(5, tooLong.c_str(), 0, 0)) == -19);
}
