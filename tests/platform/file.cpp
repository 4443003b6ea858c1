#include "platform/file.h"

#include "platform/inner/path.h"
#include "platform/test.h"

#include <doctest/doctest.h>

#include <filesystem>
#include <fstream>

using namespace platform;

namespace {

// A folder of its own for each case, gone afterwards.
struct TestFolder {
    std::string native, path;

    TestFolder()
    {
        static int number = 0;
        native = FolderPath(Folder::Temporary) + "/Case" + std::to_string(++number);
        std::filesystem::create_directories(native);
        path = DrivePath(native) + "\\";
    }
    ~TestFolder() { std::filesystem::remove_all(native); }
};

struct File {
    HANDLE handle;

    explicit File(const std::string& path, uint32_t how = OPEN_EXISTING, uint32_t access = GENERIC_READ | GENERIC_WRITE,
                  uint32_t share = FILE_SHARE_READ | FILE_SHARE_WRITE)
        : handle(CreateFile(path, access, share, how))
    {
    }
    ~File() { CloseHandle(handle); }
    explicit operator bool() const { return handle != INVALID_HANDLE_VALUE; }

    bool write(std::string_view text)
    {
        uint32_t done;
        return WriteFile(handle, text.data(), uint32_t(text.size()), &done) && done == text.size();
    }
    std::string read()
    {
        std::string text(100'000, 0);
        uint32_t done = 0;
        SetFilePointer(handle, 0, FILE_BEGIN);
        ReadFile(handle, text.data(), uint32_t(text.size()), &done);
        text.resize(done);
        return text;
    }
};

void makeFile(const std::string& path, std::string_view text = "old")
{
    REQUIRE(File(path, CREATE_ALWAYS).write(text));
}

std::string contents(const std::string& path)
{
    return File(path, OPEN_EXISTING, GENERIC_READ).read();
}

}

TEST_CASE("every function finds a file whatever the letters and separators of its path")
{
    const TestFolder folder;
    std::filesystem::create_directories(folder.native + "/Books/Sub");
    std::ofstream(folder.native + "/Books/Sub/File.vlk") << "text";
    std::string path = folder.path + "BOOKS\\sub/FILE.VLK";
    path[0] = 'c';

    CHECK(contents(path) == "text");
    CHECK(GetLongPathName(path) == folder.path + "Books\\Sub\\File.vlk");
    CHECK(SameFile(path, folder.path + "Books\\Sub\\File.vlk"));
    CHECK(GetFileAttributes(path) == FILE_ATTRIBUTE_ARCHIVE);
    FindData found;
    FindClose(FindFirstFile(path, &found));
    CHECK(found.name == "File.vlk");
    CHECK(SearchPath((folder.path + "books\\SUB").c_str(), "file", ".VLK") == folder.path + "books\\SUB\\file.VLK");

    CHECK(CopyFile(path, folder.path + "bOOKS\\Copy.vlk", true));
    CHECK(MoveFile(path, folder.path + "bOOKS\\moved.vlk"));
    CHECK(SetFileAttributes(folder.path + "BOOKS\\MOVED.VLK", FILE_ATTRIBUTE_ARCHIVE));
    CHECK(MoveFile(folder.path + "BOOKS\\MOVED.VLK", folder.path + "BOOKS\\Moved.vlk"));
    CHECK(std::filesystem::exists(folder.native + "/Books/Moved.vlk"));
    CHECK(DeleteFile(folder.path + "BOOKS\\MOVED.VLK"));
    CHECK(RemoveDirectory(folder.path + "BOOKS\\SUB"));
    CHECK_FALSE(std::filesystem::exists(folder.native + "/Books/Sub"));
}

TEST_CASE("a gap that doesn't fit on the disk is refused before anything changes")
{
    const TestFolder folder;
    const std::string path = folder.path + "a.vlk";
    makeFile(path);
    File file(path);

    uint64_t free;
    REQUIRE(GetDiskFreeSpaceEx(folder.path, nullptr, nullptr, &free));
    SetFilePointer(file.handle, int64_t(free) + (1 << 30), FILE_BEGIN);
    CHECK_FALSE(file.write("x"));
    CHECK(GetLastError() == ERROR_DISK_FULL);
    CHECK(file.read() == "old");

    TestFullDisk(100);
    SetFilePointer(file.handle, 103, FILE_BEGIN);
    CHECK_FALSE(file.write("x"));
    CHECK(GetLastError() == ERROR_DISK_FULL);
    CHECK(file.read() == "old");
    SetFilePointer(file.handle, 102, FILE_BEGIN);
    CHECK(file.write("x"));
    TestFullDisk(-1);
    CHECK(file.read() == "old" + std::string(99, '\0') + "x");
    CHECK(std::filesystem::file_size(folder.native + "/a.vlk") == 103);
}

TEST_CASE("a replacement that fails leaves the old file and nothing beside it")
{
    const TestFolder folder;
    const std::string path = folder.path + "a.ini";
    makeFile(path);
    const auto write = [](HANDLE file) {
        uint32_t done;
        return WriteFile(file, "new text", 8, &done);
    };
    CHECK_FALSE(ReplaceFile(path, [&](HANDLE file) { return write(file) && false; }));
    CHECK(contents(path) == "old");
    TestFullDisk(5);
    CHECK_FALSE(ReplaceFile(path, write));
    CHECK(GetLastError() == ERROR_DISK_FULL);
    TestFullDisk(-1);
    CHECK(contents(path) == "old");
    {
        const File open(path);
        CHECK_FALSE(ReplaceFile(path, write));
        CHECK(GetLastError() == ERROR_SHARING_VIOLATION);
    }
    CHECK(ReplaceFile(path, write));
    CHECK(contents(path) == "new text");
    CHECK(std::distance(std::filesystem::directory_iterator(folder.native), {}) == 1);
}
