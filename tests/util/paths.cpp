#include "util/paths.h"

#include "platform/file.h"
#include "util/inner/filelist.h"
#include "util/inner/files.h"
#include "util/inner/filetime.h"
#include "util/inner/paths.h"

#include <doctest/doctest.h>

using namespace util;

namespace {

// A fresh folder with what a test puts there.
struct TestFolder {
    TestFolder() : path(GetTempPath() + "Files" + std::to_string(++made)) { REQUIRE(CreateDirectory(path)); }

    std::string file(const char* name, const std::string& contents = "") const
    {
        const std::string full = path + '\\' + name;
        const HANDLE file = CreateFile(full, GENERIC_WRITE, 0, CREATE_ALWAYS);
        REQUIRE(file != INVALID_HANDLE_VALUE);
        uint32_t done = 0;
        WriteFile(file, contents.data(), uint32_t(contents.size()), &done);
        CloseHandle(file);
        return full;
    }

    std::string path;
    static inline int made = 0;
};

}

TEST_CASE("a path loses what leads nowhere and never climbs above its root")
{
    const struct {
        const char *path, *result;
    } cases[] = {
        {"http://h/a/../b", "http://h/b"},
        {"http://h/a/./b/", "http://h/a/b/"},
        {"http://h/a/b/../../c", "http://h/c"},
        {"http://h/../b", nullptr},
        {"http://h/a/../../b", nullptr},
        {"C:\\a\\.\\b", "C:\\a\\b"},
        {"C:\\a\\..\\b", "C:\\b"},
        {"C:\\..\\b", nullptr},
        {"\\\\server\\share\\a\\..\\b", "\\\\server\\share\\b"},
        {"\\\\server\\share\\..\\b", nullptr},
    };
    for (const auto& c : cases) {
        CAPTURE(c.path);
        const auto result = normalised(c.path);
        CHECK(result.has_value() == (c.result != nullptr));
        if (result && c.result)
            CHECK(*result == c.result);
    }
    char buffer[20];
    CHECK(BRIS__fullpath(buffer, "http://h/a/../b", sizeof buffer) == buffer);
    CHECK(std::string(buffer) == "http://h/b");
    CHECK(!BRIS__fullpath(buffer, "http://h/a/../b", 10));
    CHECK(!BRIS__fullpath(buffer, "http://h/../b", sizeof buffer));
}

TEST_CASE("names and folders are cut and joined at their separators")
{
    CHECK(folderOf("C:\\dir\\file") == "C:\\dir");
    CHECK(folderOf("C:file") == "C:");
    CHECK(folderOf("file") == "");
    CHECK(fileNameOf("C:\\dir/file") == "file");
    CHECK(fileNameOf("C:file") == "file");
    CHECK(joined("C:\\", "\\a") == "C:\\a");
    CHECK(relativeTo("http://h/books/a.vlk", "media/b.wav") == "http://h/books/media/b.wav");
    CHECK(relativeTo("http://h", "b.wav") == "http://h/b.wav");
    CHECK(relativeTo("http://h//a.vlk", "b.wav") == "http://h//b.wav");
    CHECK(relativeTo("http://h/a.vlk", "in C#.wav") == "http://h/in C%23.wav");
    CHECK(relativeTo("http://h/books/a.vlk", "D:\\b.wav") == "D:\\b.wav");
    CHECK(relativeTo("C:\\a.vlk", "b.wav") == "b.wav");
}

TEST_CASE("system errors become the codes that scripts know")
{
    const struct {
        uint32_t error;
        int code;
    } cases[] = {{0, 1},     {2, -8},   {5, -12},  {32, -15},   {38, -5},    {39, -29},  {80, -33}, {82, -31},
                 {84, -27},  {86, -23}, {90, -3},  {112, -29},  {123, -18},  {145, -32}, {161, -9}, {183, -33},
                 {206, -19}, {267, -9}, {300, -4}, {1203, -23}, {1314, -30}, {9999, -3}};
    for (const auto& c : cases) {
        CAPTURE(c.error);
        CHECK(codeOfError(c.error) == c.code);
    }
}

TEST_CASE("names of old disks are short and plain")
{
    CHECK(checkDosName("C:\\DIR\\..\\FILE_1.TXT") == 1);
    CHECK(checkDosName("abcdefghijkl.txt") == -36);
    CHECK(checkDosName("a.b.c") == -36);
    CHECK(checkDosName("a.text") == -36);
    CHECK(checkDosName("a\\\\b") == -36);
    CHECK(checkDosName("a+b.txt") == -37);
    CHECK(hasValidCharacters(" \"a b\" "));
    CHECK(!hasValidCharacters("a?b"));
}

TEST_CASE("a file exists also while somebody else has it")
{
    const TestFolder folder;
    const std::string path = folder.file("Mixed Case.TXT");
    const HANDLE held = CreateFile(path, GENERIC_READ | GENERIC_WRITE, 0, OPEN_EXISTING);
    int created = -1, exists = -1;
    CHECK(BRIS_FileExists(path.c_str(), 1, &created, &exists) == 1);
    CHECK((created == 0 && exists == 1));
    CloseHandle(held);

    const std::string fresh = folder.path + "\\new";
    CHECK(BRIS_FileExists(fresh.c_str(), 0, &created, &exists) == 1);
    CHECK((created == 0 && exists == 0));
    CHECK(BRIS_FileExists(fresh.c_str(), 1, &created, &exists) == 1);
    CHECK((created == 1 && exists == 1));
    CHECK(BRIS_FileExists((folder.path + "\\no\\file").c_str(), 1, &created, &exists) == -7);

    char name[261];
    const std::string typed = folder.path + "\\mixed case.txt";
    CHECK(BRIS_GetLongFileName(typed.c_str(), 1, name, sizeof name) == 1);
    CHECK(std::string(name) == path);
    CHECK(BRIS_GetLongFileName(typed.c_str(), 1, name, 10) == -25);
    CHECK(BRIS_GetLongFileName(folder.path.c_str(), 1, name, sizeof name) == -8);
    CHECK(BRIS_GetLongFileName("a*b", 1, name, sizeof name) == -18);

    // Found beside the name that is given, then in a list.
    CHECK(BRIS_SearchPath(nullptr, typed.c_str(), name, sizeof name, 0) == path.size());
    CHECK(BRIS_SearchPath(("C:\\nowhere;" + folder.path).c_str(), "mixed case.txt", name, sizeof name, 0)
          == path.size());
    CHECK(BRIS_SearchPath("C:\\nowhere", "mixed case.txt", name, sizeof name, 0) == 0);
    CHECK(BRIS_SearchPath(folder.path.c_str(), "mixed case.txt", name, 5, 0) == 0);
}

TEST_CASE("copying and moving keep what they may not replace")
{
    const TestFolder folder;
    const std::string one = folder.file("one", "1"), two = folder.file("two", "22");
    const std::string sub = folder.path + "\\sub";
    REQUIRE(CreateDirectory(sub));
    CHECK(copyFile(one, sub) == FILE_DONE);
    CHECK(copyFile(two, sub + "\\one") == FILE_DONE);
    CHECK(copyFile(one, folder.path + "\\ONE") == FILE_SAME);
    CHECK(copyFile(one, folder.path) == FILE_SAME);
    CHECK(copyFile(sub, folder.path + "\\other") == FILE_NO_SOURCE);
    CHECK(copyFile(folder.path + "\\none", sub) == FILE_NO_SOURCE);
    CHECK(copyFile(one, "") == FILE_NO_TARGET);
    CHECK(copyFile(one, "Q:\\a") == FILE_NO_DRIVE);
    CHECK(moveFile(one, two) == FILE_EXISTS);
    CHECK(moveFile(sub, two) == FILE_EXISTS);
    CHECK(moveFile(sub, folder.path + "\\moved") == FILE_DONE);

    std::string list;
    CHECK(listFiles({.pattern = folder.path + "\\moved\\", .order = FileListRequest::ByName}, &list) == FILE_DONE);
    CHECK(list == "one");
    FindData found;
    FindClose(FindFirstFile(folder.path + "\\moved\\one", &found));
    CHECK(found.size == 2);
}

TEST_CASE("file lists are filtered, sorted and limited")
{
    const TestFolder folder;
    folder.file("b.txt", "333");
    folder.file("C.doc", "1");
    folder.file("a.txt", "22");
    CreateDirectory(folder.path + "\\dir");
    const struct {
        FileListRequest::Kind kind;
        const char *order, *list;
    } cases[] = {
        {FileListRequest::All, "n", "a.txt\r\nb.txt\r\nC.doc\r\ndir"},
        {FileListRequest::FilesOnly, "-N", "C.doc\r\nb.txt\r\na.txt"},
        {FileListRequest::FilesOnly, "E", "C.doc\r\na.txt\r\nb.txt"},
        {FileListRequest::FilesOnly, "S", "C.doc\r\na.txt\r\nb.txt"},
        {FileListRequest::FilesOnly, "-s", "b.txt\r\na.txt\r\nC.doc"},
        {FileListRequest::FoldersOnly, "", "dir"},
    };
    const std::string pattern = folder.path + "\\";
    for (const auto& c : cases) {
        CAPTURE(c.order);
        FileListRequest request = {.pattern = pattern, .kind = c.kind};
        readOrder(c.order, &request);
        std::string list;
        CHECK(listFiles(request, &list) == FILE_DONE);
        CHECK(list == c.list);
    }
    for (int i = 0; i < 360; i++)
        folder.file((std::to_string(1000 + i) + std::string(180, 'x')).c_str());
    std::string list;
    CHECK(listFiles({.pattern = pattern}, &list) == FILE_LONG_LIST);
    CHECK(listFiles({.pattern = folder.path + "\\*.none"}, &list) == FILE_NOT_FOUND);
}

TEST_CASE("dates and times of files are read whole or not at all")
{
    const struct {
        const char *date, *time;
        int dateBits, timeBits;
    } cases[] = {
        {"12/31/99", "23:59:58", 19 << 9 | 12 << 5 | 31, 23 << 11 | 59 << 5 | 29},
        {"1/2/2005", "8:05:01", 25 << 9 | 1 << 5 | 2, 8 << 11 | 5 << 5},
        {"1/2", "8:05", -1, -1},
        {"1/2/79", "24:00:00", -1, -1},
        {"13/1/2005", "8.05.01", -1, -1},
        {"1/2/2005x", "8:05:01 ", -1, -1},
        {"", "", -1, -1},
    };
    for (const auto& c : cases) {
        CAPTURE(c.date);
        const auto date = dosDateOf(c.date), time = dosTimeOf(c.time);
        CHECK((date ? int(*date) : -1) == c.dateBits);
        CHECK((time ? int(*time) : -1) == c.timeBits);
    }
}
