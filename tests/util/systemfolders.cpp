#include "util/systemfolders.h"

#include "platform/file.h"

#include <doctest/doctest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <fstream>
#include <string>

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

TEST_CASE("no library is taken that a stranger has left beside the book")
{
    if (geteuid() != 0)
        return;
    const std::string home = std::getenv("VELLUMIA_HOME"), folder = home + "/common/";
    REQUIRE(mkdir(folder.c_str(), 0777) == 0);
    REQUIRE(chmod(folder.c_str(), 01777) == 0);
    for (const char* const name : {"book.vlk", "tool.so"})
        std::ofstream(folder + name) << name;
    const std::string book = "C:" + folder + "book.vlk";
    const auto isFound = [&] { return !findLibraryFile("tool.so", book).empty(); };
    constexpr uid_t stranger = 65534;
    CHECK(isFound());
    REQUIRE(chown((folder + "tool.so").c_str(), stranger, stranger) == 0);
    CHECK(!isFound());
    // It is his book, too.
    REQUIRE(chown((folder + "book.vlk").c_str(), stranger, stranger) == 0);
    CHECK(isFound());
}
