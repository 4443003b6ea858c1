/*
 * Tests the platform's file calls on real files: finding, opening, sharing, copying, replacing,
 * searching, and the handling of paths, times, attributes and drives. The cases prepare and
 * inspect files by native path through the standard library, and give the drive path of the same
 * files to the calls under test. A File closes its handle when its scope ends, so the blocks and
 * temporaries within a case decide which handles are open together. Where a second process
 * matters, a Partner is asked to act. Some cases change state of the whole process, such as the
 * current folder, the simulated disk space or a resource limit, and put it back before they end.
 */
#include "platform/file.h"

#include "platform/download.h"
#include "platform/filesharing.h"
#include "platform/inner/filenames.h"
#include "platform/inner/path.h"
#include "platform/settings.h"
#include "platform/test.h"
#include "platform/text.h"
#include "tests/platform/partner.h"

#include <doctest/doctest.h>

#include <sys/resource.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>
#include <functional>
#include <memory>
#include <thread>

using namespace platform;

namespace {

// A folder of its own for each case, gone afterwards.
struct TestFolder {
    // The same folder twice: native for the standard library, path in drive form. The latter ends
    // in a backslash, so that a name can be appended directly.
    std::string native, path;

    TestFolder()
    {
        static int number = 0;
        native = FolderPath(Folder::Temporary) + "/Case" + std::to_string(++number);
        std::filesystem::create_directories(native);
        path = DrivePath(native) + "\\";
    }
    // A folder declared first in a case is destroyed last, so the File objects declared after it
    // have closed their handles by now.
    ~TestFolder() { std::filesystem::remove_all(native); }
};

// Owns one handle. Hand it on by reference or in a unique_ptr, because a copy would close the same
// handle a second time.
struct File {
    HANDLE handle;

    // A failed open doesn't throw: the object then tests false, and GetLastError() still has the
    // reason. The defaults are the most permissive sharing, so a case names just what it wants to
    // restrict.
    explicit File(const std::string& path, uint32_t how = OPEN_EXISTING, uint32_t access = GENERIC_READ | GENERIC_WRITE,
                  uint32_t share = FILE_SHARE_READ | FILE_SHARE_WRITE)
        : handle(CreateFile(path, access, share, how))
    {
    }
    ~File()
    {
        // Without a valid handle nothing is called here, so the error number of a failed open
        // outlives the temporary that caused it.
        if (*this)
            CloseHandle(handle);
    }
    explicit operator bool() const { return handle != INVALID_HANDLE_VALUE; }

    // Writes at the current position, wherever an earlier seek, read or write left it. A write
    // that stores fewer bytes than asked counts as failed.
    bool write(std::string_view text)
    {
        uint32_t done;
        return WriteFile(handle, text.data(), uint32_t(text.size()), &done) && done == text.size();
    }
    // Reads from the start, whatever the position was, and returns at most 100,000 bytes. It
    // leaves the position behind what it read, so a caller that writes next must seek first.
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
    // The temporary closes the file at the end of this statement, so the caller finds it unopened.
    REQUIRE(File(path, CREATE_ALWAYS).write(text));
}

// Asks for reading alone, so it also works on a read-only file and beside a writer that shares
// only reading.
std::string contents(const std::string& path) { return File(path, OPEN_EXISTING, GENERIC_READ).read(); }

}

TEST_CASE("every function finds a file whatever the letters and separators of its path")
{
    const TestFolder folder;
    std::filesystem::create_directories(folder.native + "/Books/Sub");
    std::ofstream(folder.native + "/Books/Sub/File.vlk") << "text";
    // Differs from the disk in letters and in one separator, and the next line makes the drive
    // letter small as well.
    std::string path = folder.path + "BOOKS\\sub/FILE.VLK";
    path[0] = 'c';

    CHECK(contents(path) == "text");
    CHECK(GetLongPathName(path) == folder.path + "Books\\Sub\\File.vlk");
    CHECK(SameFile(path, folder.path + "Books\\Sub\\File.vlk"));
    CHECK(GetFileAttributes(path) == FILE_ATTRIBUTE_ARCHIVE);
    FindData found;
    FindClose(FindFirstFile(path, &found));
    CHECK(found.name == "File.vlk");
    // The result keeps the folder and name as the caller spelled them, unlike GetLongPathName()
    // above, which gives the letters on the disk.
    CHECK(SearchPath((folder.path + "books\\SUB").c_str(), "file", ".VLK") == folder.path + "books\\SUB\\file.VLK");

    CHECK(CopyFile(path, folder.path + "bOOKS\\Copy.vlk", true));
    CHECK(MoveFile(path, folder.path + "bOOKS\\moved.vlk"));
    CHECK(SetFileAttributes(folder.path + "BOOKS\\MOVED.VLK", FILE_ATTRIBUTE_ARCHIVE));
    // Source and target are one file here, so the move must change the letters and not fail
    // because the name is taken. The native check that follows tells the letters apart.
    CHECK(MoveFile(folder.path + "BOOKS\\MOVED.VLK", folder.path + "BOOKS\\Moved.vlk"));
    CHECK(std::filesystem::exists(folder.native + "/Books/Moved.vlk"));
    CHECK(DeleteFile(folder.path + "BOOKS\\MOVED.VLK"));
    // Works because the first move took the file out of Sub; a folder with contents would be
    // refused.
    CHECK(RemoveDirectory(folder.path + "BOOKS\\SUB"));
    CHECK_FALSE(std::filesystem::exists(folder.native + "/Books/Sub"));
}

TEST_CASE("a file is found whatever letters its name has")
{
    const TestFolder folder;
    // Polish, Russian, an accent apart from its letter as some systems write it, no UTF-8 at all; what would be a
    // pattern, and what looks like that.
    for (const std::string name : {"ksi\u0105\u017Cka.vlk", "\u041A\u043D\u0438\u0433\u0438", "cafe\u0301.txt",
                                   "\xFF.txt", "1: Who?.vlk", "1\uFF1A Who\uFF1F.vlk", "ksi\u0105\u017Cka.txt~"}) {
        CAPTURE(name);
        const std::string native = folder.native + "/" + name;
        std::ofstream(native) << "text";
        FindData found;
        // The folder holds one file at a time, so the first match is the one just made. The
        // deletion at the end of each round keeps it that way.
        FindClose(FindFirstFile(folder.path + "*", &found));
        CHECK(contents(folder.path + found.name) == "text");
        CHECK(DrivePath(native) == folder.path + found.name);
        // The shown name must survive a change of its letters too, since callers may pass it on in
        // capitals.
        CHECK(GetLongPathName(folder.path + CharUpper(found.name)) == folder.path + found.name);
        // Nobody takes its place with a file that is called as this one is shown.
        if (const std::string other = folder.native + "/" + found.name; found.name.find('~') != std::string::npos) {
            // Made by native path, this second file really bears the name under which the first is
            // shown. The shown name must still lead to the first one.
            std::ofstream(other) << "a stranger's";
            CHECK(contents(folder.path + found.name) == "text");
            // Has to go before the next steps, which count on a single file in the folder.
            std::filesystem::remove(other);
        }
        CHECK(MoveFile(folder.path + found.name, folder.path + "plain"));
        CHECK_FALSE(std::filesystem::exists(native));
        CHECK(DeleteFile(folder.path + "plain"));
    }
}

TEST_CASE("a copy and a moved file keep the letters that the code page lacks")
{
    const TestFolder folder;
    const std::string name = "/ksi\u0105\u017Cka.vlk";
    std::ofstream(folder.native + name) << "text";
    FindData found;
    FindClose(FindFirstFile(folder.path + "*", &found));
    REQUIRE(CreateDirectory(folder.path + "Sub"));
    // The target is built from the shown name, yet the copy on the disk must get the original
    // letters, as the native check proves.
    CHECK(CopyFile(folder.path + found.name, folder.path + "Sub\\" + found.name, true));
    CHECK(std::filesystem::exists(folder.native + "/Sub" + name));
    // The variable holds the native path, as another program would set it. What
    // GetEnvironmentVariable() returns must open the file once a drive is put before it.
    setenv("VELLUMIA_PROOF", (folder.native + name).c_str(), 1);
    CHECK(contents("C:" + GetEnvironmentVariable("VELLUMIA_PROOF")) == "text");
    unsetenv("VELLUMIA_PROOF");
    // What a program makes of the name is the name of another file.
    const std::string stem = found.name.substr(0, found.name.size() - 3);
    for (const std::string& derived : {"old " + found.name, found.name + ".bak", stem + "txt", "\xA7" + found.name}) {
        CAPTURE(derived);
        CHECK(GetFileAttributes(folder.path + derived) == INVALID_FILE_ATTRIBUTES);
        // With true as the last argument the copy fails if the target exists, so success shows
        // that the derived name didn't lead back to the original file.
        CHECK(CopyFile(folder.path + found.name, folder.path + derived, true));
    }
    // The capitals of a shown name still mean the same file, so this move must leave its real name
    // alone.
    CHECK(MoveFile(folder.path + found.name, folder.path + CharUpper(found.name)));
    CHECK(std::filesystem::exists(folder.native + name));
    // Also one that somebody has removed while it was open.
    const File open(folder.path + found.name);
    std::filesystem::remove(folder.native + name);
    // The open handle still reaches the contents after the name is gone. The file must come back
    // under its original letters, not under the shown ones.
    CHECK(RestoreFile(open.handle, folder.path + found.name));
    CHECK(std::filesystem::exists(folder.native + name));
}

TEST_CASE("a file whose disk has gone doesn't come back on the one beneath")
{
    const TestFolder folder;
    // This file lies on another file system than the temporary folder, so restoring it there must
    // fail and leave the folder empty.
    const File open(DrivePath("/proc/version"), OPEN_EXISTING, GENERIC_READ);
    REQUIRE(open);
    CHECK_FALSE(RestoreFile(open.handle, folder.path + "version"));
    CHECK(std::filesystem::is_empty(folder.native));
}

TEST_CASE("a gap that doesn't fit on the disk is refused before anything changes")
{
    const TestFolder folder;
    const std::string path = folder.path + "a.vlk";
    makeFile(path);
    File file(path);

    uint64_t free;
    REQUIRE(GetDiskFreeSpaceEx(folder.path, nullptr, nullptr, &free));
    // A page from a URL can't have all.
    CHECK((LeavesRoomForOthers(folder.path, 1) && !LeavesRoomForOthers(folder.path, free)));
    // Lies 1 GiB beyond the free space, so that space which others free meanwhile hardly matters.
    // A single byte written there would need the whole gap before it.
    SetFilePointer(file.handle, int64_t(free) + (1 << 30), FILE_BEGIN);
    CHECK_FALSE(file.write("x"));
    CHECK(GetLastError() == ERROR_DISK_FULL);
    CHECK(file.read() == "old");

    // Allows 100 more bytes. The file has 3, so it may grow to 103: a byte at position 103 would
    // make it 104 long and is refused, while one at 102 just fits.
    TestFullDisk(100);
    SetFilePointer(file.handle, 103, FILE_BEGIN);
    CHECK_FALSE(file.write("x"));
    CHECK(GetLastError() == ERROR_DISK_FULL);
    CHECK(file.read() == "old");
    // Needed again because read() has moved the position.
    SetFilePointer(file.handle, 102, FILE_BEGIN);
    CHECK(file.write("x"));
    // Takes the simulated limit away again; it would otherwise hold for the following cases.
    TestFullDisk(-1);
    // The gap from position 3 to 101 reads as 99 zero bytes, which gives 3 + 99 + 1 = 103.
    CHECK(file.read() == "old" + std::string(99, '\0') + "x");
    CHECK(std::filesystem::file_size(folder.native + "/a.vlk") == 103);

    // So is the end of what this account may write into a file.
    rlimit before;
    getrlimit(RLIMIT_FSIZE, &before);
    // Lowers just the soft limit to 1 MiB. The hard one stays, because an ordinary account
    // couldn't raise it again afterwards.
    const rlimit lower{1 << 20, before.rlim_max};
    setrlimit(RLIMIT_FSIZE, &lower);
    SetFilePointer(file.handle, 1 << 20, FILE_BEGIN);
    // A write beyond the limit makes the system send SIGXFSZ, which by default ends the process,
    // so coming back with an error is part of what is tested. The results are kept until the limit
    // is restored, since a report of the test itself may go to a file.
    const bool wasWritten = file.write("x");
    const uint32_t reason = GetLastError();
    setrlimit(RLIMIT_FSIZE, &before);
    CHECK_FALSE(wasWritten);
    CHECK(reason == ERROR_DISK_FULL);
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
    // The text is written in full, but the callback reports failure, and that alone must keep the
    // old file in place.
    CHECK_FALSE(ReplaceFile(path, [&](HANDLE file) { return write(file) && false; }));
    CHECK(contents(path) == "old");
    // Five bytes are too few for the eight of the new text.
    TestFullDisk(5);
    CHECK_FALSE(ReplaceFile(path, write));
    CHECK(GetLastError() == ERROR_DISK_FULL);
    TestFullDisk(-1);
    CHECK(contents(path) == "old");
    {
        // Even a handle that shares reading and writing stands in the way of a replacement.
        const File open(path);
        CHECK_FALSE(ReplaceFile(path, write));
        CHECK(GetLastError() == ERROR_SHARING_VIOLATION);
    }
    std::unique_ptr<File> openedMeanwhile;
    // The file is free when the replacement begins and is opened while the new text is being
    // written. The callback succeeds, so the refusal has to come from a check made after it.
    CHECK_FALSE(ReplaceFile(path, [&](HANDLE file) {
        openedMeanwhile = std::make_unique<File>(path);
        return write(file);
    }));
    // This handle would block the replacement that should now succeed.
    openedMeanwhile.reset();
    CHECK(ReplaceFile(path, write));
    CHECK(contents(path) == "new text");
    // Counts the entries after all attempts, so a temporary file left by any of them would show.
    CHECK(std::distance(std::filesystem::directory_iterator(folder.native), {}) == 1);
}

TEST_CASE("an opener is refused exactly where one denies what the other does")
{
    const TestFolder folder;
    const std::string path = folder.path + "a.vlk";
    makeFile(path);
    constexpr uint32_t accesses[] = {GENERIC_READ, GENERIC_WRITE, GENERIC_READ | GENERIC_WRITE};
    // Tells whether a handle opened with this share keeps out somebody who wants this access.
    const auto denies = [](uint32_t share, uint32_t access) {
        return ((access & GENERIC_READ) && !(share & FILE_SHARE_READ))
            || ((access & GENERIC_WRITE) && !(share & FILE_SHARE_WRITE));
    };

    Partner other;
    for (const uint32_t firstAccess : accesses) {
        // The two share flags are the lowest two bits, so 0 to 3 are all their combinations. With
        // three accesses that makes 12 ways to open, and 144 pairs.
        for (uint32_t firstShare = 0; firstShare < 4; firstShare++) {
            const File first(path, OPEN_EXISTING, firstAccess, firstShare);
            REQUIRE(first);
            for (const uint32_t access : accesses) {
                for (uint32_t share = 0; share < 4; share++) {
                    CAPTURE(firstAccess);
                    CAPTURE(firstShare);
                    CAPTURE(access);
                    CAPTURE(share);
                    // The rule works both ways. If the first reads and shares reading, a second
                    // that reads but shares nothing is refused: the first would allow it, but the
                    // second denies what the first already does.
                    const bool refused = denies(firstShare, access) || denies(share, firstAccess);
                    {
                        // Has to be closed before the partner tries the same, or the partner would
                        // meet two handles instead of one.
                        const File second(path, OPEN_EXISTING, access, share);
                        CHECK(bool(second) == !refused);
                        if (refused)
                            CHECK(GetLastError() == ERROR_SHARING_VIOLATION);
                    }
                    // The same must hold between processes. The partner answers with the error
                    // number, and 32 is ERROR_SHARING_VIOLATION.
                    CHECK(other.ask("open " + path + " " + std::to_string(access) + " " + std::to_string(share))
                          == (refused ? "32" : "0"));
                    other.ask("close");
                }
            }
        }
    }
    CHECK(other.ask("open " + path + " " + std::to_string(GENERIC_WRITE) + " 0") == "0");
    CHECK_FALSE(DeleteFile(path));
    // The partner ends without having been asked to close the file, and its hold must end with it.
    other.die();
    CHECK(File(path));
}

TEST_CASE("a failure has the number that callers tell apart")
{
    const TestFolder folder;
    std::filesystem::create_directories(folder.native + "/Full/Sub");
    const std::string file = folder.path + "a.vlk", locked = folder.path + "Locked.vlk";
    makeFile(file);
    makeFile(locked);
    REQUIRE(SetFileAttributes(locked, FILE_ATTRIBUTE_READONLY | FILE_ATTRIBUTE_ARCHIVE));
    // Nobody has the other end of this pipe open, so a plain blocking open for reading or writing
    // would wait. The case below expects a refusal instead.
    REQUIRE(mkfifo((folder.native + "/pipe").c_str(), 0600) == 0);
    const auto opened = [](const std::string& path, uint32_t how = OPEN_EXISTING) { return bool(File(path, how)); };
    // Each call runs later, in the loop, and must fail with exactly this number. Similar calls may
    // differ in it: a copy onto the read-only file gives ERROR_FILE_EXISTS if it mustn't replace,
    // and ERROR_ACCESS_DENIED if it may.
    const struct {
        const char* name;
        std::function<bool()> call;
        uint32_t error;
    } cases[] = {
        {"no file", [&] { return opened(folder.path + "none.vlk"); }, ERROR_FILE_NOT_FOUND},
        {"no folder", [&] { return opened(folder.path + "none\\a.vlk"); }, ERROR_PATH_NOT_FOUND},
        {"a drive that isn't there", [&] { return opened("Q:\\a.vlk"); }, ERROR_PATH_NOT_FOUND},
        {"a share that isn't there", [&] { return opened("\\\\server\\share\\a.vlk"); }, ERROR_BAD_NETPATH},
        {"a folder as a file", [&] { return opened(folder.path + "Full"); }, ERROR_ACCESS_DENIED},
        {"a new file as a folder", [&] { return opened(folder.path + "new\\", CREATE_ALWAYS); }, ERROR_PATH_NOT_FOUND},
        {"a pipe", [&] { return opened(folder.path + "pipe"); }, ERROR_ACCESS_DENIED},
        {"a read-only file for writing", [&] { return opened(locked); }, ERROR_ACCESS_DENIED},
        {"a new file that exists", [&] { return opened(file, CREATE_NEW); }, ERROR_FILE_EXISTS},
        {"a bad name", [&] { return opened(folder.path + "a?.vlk", CREATE_ALWAYS); }, ERROR_INVALID_NAME},
        {"a long path", [&] { return opened(folder.path + std::string(260, 'x')); }, ERROR_FILENAME_EXCED_RANGE},
        {"move to a taken name", [&] { return MoveFile(file, locked); }, ERROR_ALREADY_EXISTS},
        {"copy to a taken name", [&] { return CopyFile(file, locked, true); }, ERROR_FILE_EXISTS},
        {"copy over a read-only file", [&] { return CopyFile(file, locked, false); }, ERROR_ACCESS_DENIED},
        {"copy into a folder that isn't there", [&] { return CopyFile(file, folder.path + "new/", false); },
         ERROR_PATH_NOT_FOUND},
        {"copy a device without an end", [&] { return CopyFile("C:\\dev\\zero", folder.path + "new", false); },
         ERROR_ACCESS_DENIED},
        {"delete a folder", [&] { return DeleteFile(folder.path + "Full"); }, ERROR_ACCESS_DENIED},
        {"delete a file as a folder", [&] { return DeleteFile(file + '\\'); }, ERROR_PATH_NOT_FOUND},
        {"delete a read-only file", [&] { return DeleteFile(locked); }, ERROR_ACCESS_DENIED},
        {"make a folder that exists", [&] { return CreateDirectory(folder.path + "full"); }, ERROR_ALREADY_EXISTS},
        {"remove a folder with contents", [&] { return RemoveDirectory(folder.path + "Full"); }, ERROR_DIR_NOT_EMPTY},
        {"remove a file as a folder", [&] { return RemoveDirectory(file); }, ERROR_DIRECTORY},
    };
    for (const auto& c : cases) {
        INFO(std::string(c.name));
        // Clears the number, so that one left by the previous case can't pass for this one's.
        SetLastError(0);
        CHECK_FALSE(c.call());
        CHECK(GetLastError() == c.error);
    }
    // Several calls aimed at these two files to create, copy over or delete them; none may have
    // touched the contents.
    CHECK(contents(file) == "old");
    CHECK(contents(locked) == "old");
}

TEST_CASE("a copy that takes the place of a file stays with those who had that")
{
    const TestFolder folder;
    const std::string from = folder.native + "/from", to = folder.native + "/to";
    // Makes both files with the given modes, copies one over the other and returns the permissions
    // that the target ends up with.
    const auto modeAfterCopy = [&](mode_t source, mode_t target) {
        for (const auto& [path, mode] : {std::pair{from, source}, {to, target}}) {
            std::ofstream(path) << "text";
            // Set after creation, because the process's umask would take bits away from a mode
            // given while creating.
            chmod(path.c_str(), mode);
        }
        CHECK(CopyFile(folder.path + "from", folder.path + "to", false));
        struct stat state;
        REQUIRE(stat(to.c_str(), &state) == 0);
        // A source left read-only couldn't be written by another round. The target isn't removed,
        // so a pair that makes it read-only belongs last.
        std::filesystem::remove(from);
        return state.st_mode & 0777;
    };
    // The target's permissions win: others could read the source, but they get no access to the
    // copy.
    CHECK(modeAfterCopy(0644, 0660) == 0660);
    CHECK(modeAfterCopy(0444, 0660) == 0440);  // it is as read-only as the other
}

TEST_CASE("a file that was opened to be read can be written once the others have closed it")
{
    const TestFolder folder;
    makeFile(folder.path + "a");
    File file(folder.path + "a", OPEN_EXISTING, GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE);
    {
        // Shares reading but not writing, so while it is open the first handle can't become a
        // writer.
        const File other(folder.path + "a", OPEN_EXISTING, GENERIC_READ, FILE_SHARE_READ);
        CHECK(!TakeForWriting(file.handle));
        CHECK(GetLastError() == ERROR_SHARING_VIOLATION);
    }
    CHECK(TakeForWriting(file.handle));
    // Goes through the handle that was opened with GENERIC_READ alone, so taking the file has to
    // change what that handle may do.
    CHECK(file.write("new"));
    CHECK(!File(folder.path + "a", OPEN_EXISTING, GENERIC_READ, FILE_SHARE_READ));  // who reads lets nobody write
    // The handle was opened to share writing, but once taken it lets no second writer in. A reader
    // that accepts a writer still gets in, as the next check shows.
    CHECK(!File(folder.path + "a", OPEN_EXISTING, GENERIC_READ | GENERIC_WRITE));
    CHECK(File(folder.path + "a", OPEN_EXISTING, GENERIC_READ));
}

TEST_CASE("of those who want to write a file that they read, one at most gets it")
{
    const TestFolder folder;
    makeFile(folder.path + "a");
    int taken = 0;
    for (int round = 0; round < 500; round++) {
        // The counter is a meeting point for both threads. Up to 2 it makes sure that both have
        // the file open before either tries to take it; up to 4 it keeps both open until both have
        // tried. Without the second wait one could close early, the other would rightly succeed as
        // well, and two writers would be counted.
        std::atomic<int> ready = 0, writers = 0;
        const auto take = [&] {
            const File file(folder.path + "a", OPEN_EXISTING, GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE);
            for (ready++; ready < 2;)
                continue;
            writers += TakeForWriting(file.handle);
            for (ready++; ready < 4;)
                continue;
        };
        std::thread other(take);
        take();
        other.join();
        // None is allowed as well, since each may stand in the other's way at the same moment. The
        // check after the loop demands that somebody succeeds at least once in the 500 rounds.
        REQUIRE(writers <= 1);
        taken += writers;
    }
    CHECK(taken > 0);
}

TEST_CASE("who reads a file and lets others write keeps it as it is while they change it")
{
    const TestFolder folder;
    makeFile(folder.path + "a", "old");
    const File reader(folder.path + "a", OPEN_EXISTING, GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE);
    File writer(folder.path + "a", OPEN_EXISTING, GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ);
    {
        const FileChange change(writer.handle);
        // Comes before the write: from here on the reader's handle keeps the old contents, while
        // the path and the writer go on with the new ones.
        CHECK(LeaveToReaders(writer.handle, folder.path + "a"));
        CHECK(writer.write("new"));
    }
    // Zero-filled and one longer than the text, so the three bytes read are followed by a
    // terminator.
    char kept[4] = "";
    CHECK(ReadFile(reader.handle, kept, 3, nullptr));
    CHECK(std::string(kept) == "old");
    CHECK(RealPathOf(reader.handle) == folder.path + "a");
    CHECK(contents(folder.path + "a") == "new");
    // The writer is still open and shares just reading, so its hold must apply to what the path
    // now leads to.
    CHECK(!File(folder.path + "a", OPEN_EXISTING, GENERIC_READ | GENERIC_WRITE));
}

TEST_CASE("a file that has two names changes under both, also while others read it")
{
    const TestFolder folder;
    makeFile(folder.path + "a", "old");
    std::filesystem::create_hard_link(folder.native + "/a", folder.native + "/b");
    const File reader(folder.path + "a", OPEN_EXISTING, GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE);
    File writer(folder.path + "a", OPEN_EXISTING, GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ);
    const FileChange change(writer.handle);
    // Separate contents for the readers would part the two names, so the call declines and the
    // write goes into the file that both share.
    CHECK(!LeaveToReaders(writer.handle, folder.path + "a"));
    CHECK(writer.write("new"));
    CHECK(contents(folder.path + "b") == "new");
}

TEST_CASE("a file that changes in several steps is copied when it is whole")
{
    const TestFolder folder;
    makeFile(folder.path + "a", "half");
    File file(folder.path + "a", OPEN_EXISTING, GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ);
    // Held by pointer so that the change can end in the middle of the case, while the file stays
    // open.
    auto change = std::make_unique<FileChange>(file.handle);
    bool isCopied = false;
    std::thread copier([&] { isCopied = CopyFile(folder.path + "a", folder.path + "b", true); });
    // Gives the copier time to reach the file while it still says "half". If the thread starts
    // later than that, the case passes all the same; a slow machine can't make it fail.
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    CHECK(file.write("whole"));
    change.reset();
    // Has to come before isCopied is read, which the other thread writes without a lock.
    copier.join();
    CHECK(isCopied);
    CHECK(contents(folder.path + "b") == "whole");
}

TEST_CASE("a search lists what matches, ordered by name")
{
    const TestFolder folder;
    // Each file contains its own name, so the size expected later is the length of the name.
    for (const char* name : {"b.VLK", "A1.vlk", "a22.vlk", "c.txt", "noending"})
        makeFile(folder.path + name, name);
    std::filesystem::create_directories(folder.native + "/Dir.vlk");
    // A question mark stands for one character, so the second pattern takes A1 but not a22. The
    // fourth also finds a name without a dot. Order ignores case: Dir.vlk follows c.txt, where
    // plain byte order would put it before a22.vlk.
    const struct {
        const char* pattern;
        std::string names;
    } cases[] = {
        {"*.vlk", "A1.vlk a22.vlk b.VLK Dir.vlk "},
        {"A?.VLK", "A1.vlk "},
        {"*2*", "a22.vlk "},
        {"*.*", "A1.vlk a22.vlk b.VLK c.txt Dir.vlk noending "},
        {"*.sbk", ""},
    };
    for (const auto& c : cases) {
        CAPTURE(c.pattern);
        std::string names;
        FindData found;
        const HANDLE search = FindFirstFile(folder.path + c.pattern, &found);
        for (bool any = search != INVALID_HANDLE_VALUE; any; any = FindNextFile(search, &found)) {
            names += found.name + " ";
            CHECK(found.size == (found.attributes & FILE_ATTRIBUTE_DIRECTORY ? 0 : found.name.size()));
        }
        CHECK(names == c.names);
        // With no match the first call itself fails and sets the number; otherwise it comes from
        // the FindNextFile() that ended the loop.
        CHECK(GetLastError() == (names.empty() ? ERROR_FILE_NOT_FOUND : ERROR_NO_MORE_FILES));
        FindClose(search);
    }
}

TEST_CASE("paths are made absolute by their drive's current folder")
{
    const TestFolder folder;
    std::filesystem::create_directories(folder.native + "/Sub");
    // The current folder belongs to the whole process, so it is put back at the end for the cases
    // that follow.
    const std::string before = GetCurrentDirectory();
    REQUIRE(SetCurrentDirectory(folder.path + "SUB"));
    const std::string here = folder.path.substr(0, folder.path.size() - 1);
    // The current folder keeps the letters it was set with, SUB, though the disk has Sub. Steps up
    // stop at the root, which for a network path is the server with its share: two steps up from x
    // still give \\Server\share.
    const struct {
        std::string path, full;
    } cases[] = {
        {"a.vlk", here + "\\SUB\\a.vlk"},   {"..\\a.vlk", here + "\\a.vlk"},
        {"c:a.vlk", here + "\\SUB\\a.vlk"}, {"/books//x/./a.vlk", "C:\\books\\x\\a.vlk"},
        {"c:\\..\\..\\a.vlk", "C:\\a.vlk"}, {"\\\\Server\\share\\x\\..\\..\\a.vlk", "\\\\Server\\share\\a.vlk"},
    };
    for (const auto& c : cases) {
        CAPTURE(c.path);
        CHECK(GetFullPathName(c.path) == c.full);
    }
    CHECK(SetCurrentDirectory(before));
}

TEST_CASE("the system's own files have the names that scripts know")
{
    const std::string folder = DrivePath(FolderPath(Folder::Program)) + "\\";
    CHECK(GetFileAttributes(folder + "VLPLATFORM.DLL") != INVALID_FILE_ATTRIBUTES);
    // The file is reached both by its Windows name and by its name on the disk, and both must
    // count as one file.
    CHECK(SameFile(folder + "VLPLATFORM.DLL", folder + "libvlplatform.so"));
    CHECK(GetLongPathName(folder + "partner.exe") == folder + "PARTNER.EXE");
    FindData found;
    FindClose(FindFirstFile(folder + "vlplat*.dll", &found));
    CHECK(found.name == "VLPLATFORM.DLL");
}

TEST_CASE("times survive the way to a file and back")
{
    const TestFolder folder;
    makeFile(folder.path + "a.vlk");
    const File file(folder.path + "a.vlk");
    // The third field is the day of the week, with 0 for Sunday. The comparison below covers it,
    // so it has to be right for 29 February 2004.
    const SYSTEMTIME time = {2004, 2, 0, 29, 13, 45, 58, 250};
    FILETIME written, read, back;
    uint16_t date, clock;
    REQUIRE(SystemTimeToFileTime(&time, &written));
    CHECK(SetFileTime(file.handle, nullptr, nullptr, &written));
    CHECK(GetFileTime(file.handle, nullptr, nullptr, &read));
    CHECK(read == written);
    SYSTEMTIME parts;
    CHECK(FileTimeToSystemTime(&read, &parts));
    CHECK(parts == time);
    CHECK(FileTimeToDosDateTime(&read, &date, &clock));
    CHECK(DosDateTimeToFileTime(date, clock, &back));
    // The DOS format counts in steps of two seconds. The even 58 survives and just the 250
    // milliseconds are lost, which is 2,500,000 steps of 100 nanoseconds.
    CHECK(written.steps() - back.steps() == 2'500'000);
    // 2005 has no 29 February, so the conversion must refuse it rather than move on to March.
    const SYSTEMTIME wrong = {2005, 2, 0, 29, 0, 0, 0, 0};
    CHECK_FALSE(SystemTimeToFileTime(&wrong, &back));
}

TEST_CASE("attributes are kept, or refused where the disk has no place for them")
{
    const TestFolder folder;
    const std::string path = folder.path + "a.vlk";
    makeFile(path);
    // Which of these can be stored depends on the disk, so either outcome is accepted, but a
    // success must read back exactly. Read-only comes before plain archive, so the last round also
    // shows that it can be taken off again.
    for (const uint32_t attributes : {FILE_ATTRIBUTE_HIDDEN | FILE_ATTRIBUTE_SYSTEM, FILE_ATTRIBUTE_NORMAL,
                                      FILE_ATTRIBUTE_ARCHIVE | FILE_ATTRIBUTE_READONLY, FILE_ATTRIBUTE_ARCHIVE}) {
        CAPTURE(attributes);
        if (SetFileAttributes(path, attributes))
            CHECK(GetFileAttributes(path) == attributes);
        else
            CHECK(GetLastError() == ERROR_NOT_SUPPORTED);
    }
}

TEST_CASE("a drive letter stands for the folder that the settings name")
{
    const TestFolder folder;
    std::filesystem::create_directories(folder.native + "/Disc/Books");
    const std::string settings = FolderPath(Folder::Roaming) + "/Vellumia";
    // The real settings are put aside and come back at the end, where the rename replaces the file
    // written here.
    std::filesystem::rename(settings + "/platform.ini", settings + "/kept.ini");
    std::ofstream(settings + "/platform.ini") << "[Drives]\nD=" << folder.native << "/Disc,cdrom\n";
    const std::string before = GetCurrentDirectory();
    // The partner inherits the current folder when it starts, so this is set before and undone
    // right after.
    CHECK(SetCurrentDirectory(DrivePath(folder.native + "/Disc")));
    Partner other;
    CHECK(SetCurrentDirectory(before));
    // An absolute path in other letters and a path relative to the inherited folder must both end
    // at D:\Books, on a drive of the kind that the settings give after the comma.
    for (const std::string books : {"d:\\BOOKS", "books"})
        CHECK(other.ask("drive " + books) == std::to_string(DRIVE_CDROM) + " D:\\Books D:\\Books");
    // The settings written here name no drive E, so both paths in the answer are empty and just
    // the blanks before them remain.
    CHECK(other.ask("drive E:\\") == std::to_string(DRIVE_NO_ROOT_DIR) + "  ");
    std::filesystem::rename(settings + "/kept.ini", settings + "/platform.ini");
}
