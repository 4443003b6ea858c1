#include "util/services.h"

#include "platform/file.h"
#include "platform/memory.h"

#include <doctest/doctest.h>

#include <cstring>
#include <map>
#include <random>
#include <string>
#include <thread>

TEST_CASE("blocks of a small heap keep their contents, and gaps are used again from below")
{
    void* const heap = gheapCreate(0, 0x8000, 66);
    REQUIRE(heap);
    REQUIRE(AddrOf(heap) % 65536 == 0);

    std::mt19937 random(7);
    std::map<uint16_t, std::string> blocks;
    const auto check = [&](uint16_t block) {
        const std::string& text = blocks[block];
        REQUIRE(gheapSize(heap, block) == text.size());
        REQUIRE(std::string_view(static_cast<char*>(gheapPointer(heap, block)), text.size()) == text);
    };
    for (int step = 0; step < 20000; step++) {
        const uint16_t size = uint16_t(random() % (step % 97 ? 200 : 9000));
        const auto chosen = blocks.lower_bound(uint16_t(random()));
        if (chosen == blocks.end() || random() % 3 == 0) {
            const uint16_t block = gheapAlloc(heap, GHEAP_ZEROED, size);
            if (!block)
                continue;
            REQUIRE(block % 2 == 0);
            blocks[block] = std::string(size, '\0');
            check(block);
            blocks[block] = std::string(size, char(step));
            std::memset(gheapPointer(heap, block), char(step), size);
        } else if (random() % 2) {
            check(chosen->first);
            REQUIRE(gheapFree(heap, chosen->first));
            REQUIRE(gheapSize(heap, chosen->first) == 0);
            blocks.erase(chosen);
        } else if (const uint16_t moved = gheapReAlloc(heap, chosen->first, size, GHEAP_ZEROED)) {
            std::string text = std::move(chosen->second);
            blocks.erase(chosen);
            text.resize(size);
            blocks[moved] = std::move(text);
            check(moved);
        } else {
            check(chosen->first);
        }
    }
    for (const auto& [block, text] : blocks) {
        check(block);
        REQUIRE(gheapFree(heap, block));
    }
    const uint16_t first = gheapAlloc(heap, 0, 65500);
    CHECK(first == 16);
    CHECK(gheapAlloc(heap, 0, 100) == 0);
    CHECK(gheapDelete(heap));
}

TEST_CASE("a long path is shown by its root, a gap and as much of its end as fits")
{
    const char* const sample = "C:\\Program Files\\Sample\\readme.txt";
    const char* const longName = "C:\\dir\\verylongfilename.txt";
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
        CHECK(int16_t(OSSTRING32_GetError(result)) == c.code);
        const char* const text = OSSTRING32_GetString(result);
        CHECK(std::string(text ? text : "null") == (c.result ? c.result : "null"));
        OSSTRING32_Free(result);
    }
    // The same by the widths of a font: an inch and a half.
    const OSSTRING32 drawn = GetEllipsisByFont32("Arial", 10, 0, 0, sample, 2160, 0, 1);
    CHECK(std::string(OSSTRING32_GetString(drawn)) == "C:\\...\\Sample\\readme.txt");
    OSSTRING32_Free(drawn);
    const OSSTRING32 bold = GetEllipsisByFont32("Arial", 10, 1, 0, sample, 2160, 0, 1);
    CHECK(std::string(OSSTRING32_GetString(bold)) == "C:\\...\\readme.txt");
    OSSTRING32_Free(bold);
    const std::string tooLong = "C:\\" + std::string(257, 'x');
    CHECK(int16_t(GetEllipsisByCharCount32(5, tooLong.c_str(), 0, 0)) == -19);
}

TEST_CASE("a file is found beside the base path, and its name comes as the disk spells it")
{
    char path[260], found[260];
    REQUIRE(GetTemporaryFileName("VLK", path, sizeof path) == 1);
    REQUIRE(GetFileAttributes(path) != INVALID_FILE_ATTRIBUTES);
    const std::string folder(path, std::string_view(path).rfind('\\') + 1);
    const std::string file = folder + "Some File.txt";
    REQUIRE(MoveFile(path, file));
    CHECK(FileInWinPath("SOME FILE.TXT", (folder + "book.vlk").c_str(), found) == 1);
    CHECK(std::string(found) == file);
    CHECK(FileInWinPath((folder + "some file.txt").c_str(), nullptr, found) == 1);
    CHECK(std::string(found) == file);
    CHECK(FileInWinPath("some file.txt", nullptr, found) == 0);
    CHECK(FileInWinPath("http://host/some file.txt", nullptr, found) == 0);

    // A name that doesn't fit leaves no file behind.
    CHECK(GetTemporaryFileName("QQQ", path, 10) == 0);
    FindData any;
    CHECK(FindFirstFile(folder + "QQQ*", &any) == INVALID_HANDLE_VALUE);
}

TEST_CASE("a named lock is held by one thread at a time and survives a thread that died with it")
{
    const auto takenByThread = [](const char* name) {
        int answer = -1;
        std::thread([&] { answer = WaitForSingleObject32(name, 10); }).join();
        return answer;
    };
    CHECK(WaitForSingleObject32("one", 0) == 0);
    CHECK(CreateMutex32("one") == 1);
    CHECK(CreateMutex32("two") == 1);
    CHECK(CreateMutex32("one") == 1);
    CHECK(WaitForSingleObject32("one", 10) == 1);
    CHECK(takenByThread("one") == 0);
    CHECK(ReleaseMutex32("one") == 1);
    CHECK(ReleaseMutex32("one") == 0);

    // Releasing one lock leaves the other, and a failed wait keeps nothing.
    for (int i = 0; i < 2; i++) {
        CHECK(takenByThread("two") == 1);
        CHECK(WaitForSingleObject32("two", 10) == 0);
    }
}
