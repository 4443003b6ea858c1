// The network window and what the object store asks of it.

#include "net/service.h"
#include "base/objfile/streams.h"
#include "platform/file.h"
#include "platform/input.h"
#include "platform/process.h"
#include "platform/test.h"
#include "platform/window.h"
#include "tests/must.h"
#include "tests/platform/partner.h"
#include "util/config.h"

#include <doctest/doctest.h>

#include <atomic>
#include <cstring>
#include <filesystem>
#include <random>
#include <string>
#include <thread>
#include <vector>

namespace {

// Configuration and network thread for one test case. Each case declares it before its files, so
// that these are closed while the thread still runs.
struct Service {
    Service()
    {
        STATUS status = 0;
        InitConfig(&status, 0, folder().c_str(), 0, nullptr, nullptr);
        REQUIRE(StartVlkNet3Thread() == 1);
    }
    ~Service()
    {
        CHECK(StopVlkNet3Thread() == 0);
        ShutdownConfig();
    }
    // The home folder as a path with a drive. Without its first two characters it is the native
    // path again, which the backup test uses.
    static std::string folder() { return "C:" + std::string(std::getenv("VELLUMIA_HOME")); }
    static HWND window() { return FindWindow("VlkNet3VL90", nullptr); }
};

// A file of the network window that exists as long as this object: the constructor creates it, the
// destructor closes and deletes it.
struct File : ObjFileStream {
    explicit File(const std::string& name, std::string_view contents = {}, uint16_t more = 0)
    {
        const std::string full = Service::folder() + "\\" + name;
        std::memcpy(path, full.c_str(), full.size() + 1);
        REQUIRE(ObjStreamMarkNet(this));
        // Added before the file is created, as they decide how it is handled: with STREAM_ON_CDROM
        // the test of slow media expects a cache as soon as the file is there.
        flags |= more;
        REQUIRE(ObjFileCreateEmpty(this));
        if (!contents.empty())
            REQUIRE(ObjFileWriteLong(this, 0, contents.data(), uint32_t(contents.size())));
    }
    ~File()
    {
        ObjNetClose(this);
        DeleteFile(path);
    }
    std::string read(uint32_t position, uint32_t count)
    {
        // Bytes that aren't delivered stay question marks. They are returned after a failure too,
        // so a caller has to look at status as well.
        std::string bytes(count, '?');
        status = ObjFileReadLong(this, position, bytes.data(), count).status();
        return bytes;
    }
    Status status = Status::Ok;
};

std::string randomBytes(size_t size)
{
    // The fixed seed gives the same bytes in every run, so a failure can be repeated.
    std::mt19937 random(7);
    std::string bytes(size, 0);
    for (char& c : bytes)
        c = char(random());
    return bytes;
}

// The header of a book, with the word that cuts it into parts and its flags.
std::string bookHeader(uint16_t parts, uint32_t flags)
{
    std::string header("\x03JBO", 4);
    header.resize(278);
    std::memcpy(&header[230], &parts, 2);
    std::memcpy(&header[232], &flags, 4);
    return header;
}

std::string contentsOf(const std::string& path)
{
    std::string bytes(100, 0);
    uint32_t done = 0;
    // Shares reading and writing, because the File under test still has its own handle open.
    const HANDLE file = CreateFile(path, GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE, OPEN_EXISTING);
    ReadFile(file, bytes.data(), uint32_t(bytes.size()), &done);
    CloseHandle(file);
    return bytes.substr(0, done);
}

}

TEST_CASE("scattered writes are read back whatever else the window is sent")
{
    const Service service;
    File file("scattered");
    std::atomic<bool> done = false;
    std::thread flood([&] {
        for (int i = 0; !done; i++) {
            PostMessage(Service::window(), 5000, 0, 0);
            // A sent message waits for its answer, so the flood is never more than 16 posted
            // messages ahead of the window.
            if (i % 16 == 0)
                CHECK(SendMessage(Service::window(), 1025, 0, 0) == 1);
        }
    });
    const std::string bytes = randomBytes(200'000);
    std::mt19937 random(1);
    std::vector<uint32_t> pieces(400);
    // 400 pieces of 500 bytes cover the 200,000 bytes without gap or overlap, so each lost or
    // misplaced one shows in the comparison at the end.
    for (uint32_t i = 0; i < pieces.size(); i++)
        pieces[i] = i * 500;
    std::shuffle(pieces.begin(), pieces.end(), random);
    int failed = 0;
    for (const uint32_t at : pieces) {
        // True for every second piece: 0, 1000, 2000 and so on, 200 of the 400. Both ways of
        // writing are thus mixed on one file.
        if (at % 1000 == 0)
            file.serve = nullptr;  // this one goes through the window
        failed += !ObjFileWrite(&file, at, &bytes[at], 500);
    }
    CHECK(failed == 0);
    CHECK(file.read(0, 200'000) == bytes);
    // Set only after the reading, so that this is disturbed too. The thread is joined before the
    // service goes, as it sends to its window.
    done = true;
    flood.join();
}

TEST_CASE("another process can't hand the window an address")
{
    const Service service;
    const std::string toWindow = "send " + std::to_string(Service::window());
    Partner other;
    CHECK(other.ask(toWindow + " Anything else") == "taken");
    // This message carries a pointer, which means something only inside one process. The window
    // has to turn it away from others, but not messages in general.
    CHECK(other.ask(toWindow + " VlkNet IO Message") == "refused");
}

TEST_CASE("a request ends when the window dies, and the file can still be closed")
{
    const Service service;
    File file("orphan", "abc");
    // Sent off by another thread, so the window may die before, between or within the reads. The
    // loop reads through the window until one fails, and a read that never returned would hang the
    // test.
    std::thread killer([] { PostMessage(Service::window(), WM_CLOSE, 0, 0); });
    do {
        file.serve = nullptr;
        file.read(0, 3);
    } while (file.status == Status::Ok);
    killer.join();
    CHECK(file.status == Status::ReadFailed);
    CHECK(!ObjNetOpen(&file, 0, 0));
    ObjNetClose(&file);
    // With a share mode of 0 this succeeds only if nobody has the file open, so it proves that the
    // handle was closed without the window's help.
    const HANDLE alone = CreateFile(file.path, GENERIC_READ | GENERIC_WRITE, 0, OPEN_EXISTING);
    CHECK(alone != INVALID_HANDLE_VALUE);
    CloseHandle(alone);

    // The next one starts as if there had been none.
    StopVlkNet3Thread();
    REQUIRE(StartVlkNet3Thread() == 1);
    CHECK(ObjNetOpen(&file, 0, 0));
    CHECK(file.read(0, 3) == "abc");
}

TEST_CASE("how a file is opened")
{
    const Service service;
    SUBCASE("created once, it is opened again with what was written")
    {
        File file("created", "kept");
        // Closes the file behind the stream's back, so the next read has to open it again by
        // itself. The pointer is cast since the window knows only the base type.
        SendMessage(Service::window(), RegisterWindowMessage("VlkNet IO Message"), NET_CLOSE,
                    LPARAM(static_cast<ObjFileStream*>(&file)));
        CHECK(file.file == INVALID_HANDLE_VALUE);
        CHECK(file.read(0, 4) == "kept");
        ObjNetClose(&file);
        // With no request left, a closed stream isn't opened again and reading fails.
        file.openRequest = 0;
        file.read(0, 4);
        CHECK(file.status == Status::ReadFailed);
    }
    SUBCASE("a book that wants to be opened for reading only isn't opened for writing")
    {
        // The wish stands in the book's own header, as bit 14 of the flags at byte 232. It counts
        // when the file is opened again, hence the close.
        File file("readonly", bookHeader(0, 1 << 14));
        ObjNetClose(&file);
        CHECK(ObjStreamIsReadOnly(&file));
        CHECK(ObjNetOpen(&file, 0, 0));
        CHECK(file.read(0, 4) == "\x03JBO");
        CHECK(ObjFileWrite(&file, 0, "x", 1).status() == Status::WriteFailed);
    }
    SUBCASE("deleted")
    {
        File file("deleted");
        CHECK(ObjFileExists(&file));
        CHECK(ObjFileDelete(&file));
        CHECK(!ObjFileExists(&file));
        CHECK(!ObjFileDelete(&file));
    }
    SUBCASE("a path without a drive is refused")
    {
        ObjFileStream stream;
        // A bare name, a server without a share, and a server with an empty share.
        for (const char* path : {"book.vlk", "\\\\server", "\\\\server\\"}) {
            std::strcpy(stream.path, path);
            CHECK(ObjStreamMarkNet(&stream).status() == Status::BadPath);
        }
    }
    SUBCASE("temporary")
    {
        ObjFileStream stream;
        REQUIRE(ObjTempCreate(&stream));
        CHECK(ObjNetOpen(&stream, 0, 0));
        CHECK(ObjFileWrite(&stream, 0, "x", 1));
        CHECK(ObjFileDelete(&stream));
    }
}

TEST_CASE("a full disk is told apart from other failures")
{
    const Service service;
    File file("full", "abc");
    TestFullDisk(10);
    CHECK(ObjFileWrite(&file, 0, std::string(100, 'x').c_str(), 100).status() == Status::DiskFull);
    TestFullDisk(-1);
    // The write that failed has left the old bytes as they were.
    CHECK(file.read(0, 3) == "abc");
}

TEST_CASE("what is read ahead of slow media is what the file holds")
{
    {
        // This service ends with the block, so that the next one starts with the setting in place.
        const Service service;
        REQUIRE(WriteVlkIniProfileString("Cache Files", "UsePrivateCDROMReadCache", "true"));
    }
    const Service service;
    const std::string bytes = randomBytes(20'000);
    File file("slow", bytes, STREAM_BOOK | STREAM_ON_CDROM);
    REQUIRE(file.cache);
    std::mt19937 random(3);
    int wrong = 0;
    for (int i = 0; i < 5000; i++) {
        // Positions go up to 20,499, past the 20,000 bytes of the file. Short and long reads take
        // turns, so that the cache is both hit and left behind.
        const uint32_t at = random() % 20'500, count = random() % (i % 2 ? 100 : 9000);
        const bool inside = at + count <= bytes.size();
        const std::string read = file.read(at, count);
        // A read succeeds exactly if all of it lies inside, except that an empty one may do
        // either. From 19,900 on, 50 bytes succeed and 200 fail.
        wrong += (file.status == Status::Ok) != inside && count > 0;
        // Even a read that fails must deliver the bytes that exist, 100 in the case of 200 from
        // 19,900. Past the end substr() would throw, so nothing is expected there.
        const std::string held = at < bytes.size() ? bytes.substr(at, count) : "";
        wrong += read.substr(0, held.size()) != held;
    }
    CHECK(wrong == 0);
}

TEST_CASE("before a book changes the older copies move on, but only for a whole new one")
{
    const Service service;
    REQUIRE(WriteVlkIniProfileString("Vellumia", "MaxBackups", "3"));
    File file("book.vlk", "0");
    const std::string path = file.path;
    constexpr auto onlyMine = std::filesystem::perms(0600);
    const std::string native = Service::folder().substr(2) + "/book.vlk";
    std::filesystem::permissions(native, onlyMine);
    const auto change = [&](const char* contents) {
        // Announces the change of a whole book, which makes the backup. The write alone makes
        // none.
        ObjNetFlushDirty(&file, 1);
        CHECK(ObjFileWrite(&file, 0, contents, 1));
    };
    // Each change moves the copies on by one. After "4", .bak holds "3", .001 holds "2" and .002
    // holds "1", while "0" has dropped out because three are kept.
    for (const char* contents : {"1", "2", "3", "4"})
        change(contents);
    std::string told;
    const TestAnswers before = TestAnswer([&](const TestQuestion& question) {
        told += question.title + ": " + question.text;
        return question.usual;
    });
    // No room for a backup, yet "5" replaces a byte that is already there and can be written. The
    // older copies must not move in that case, so "4" is in none of them.
    TestFullDisk(0);
    change("5");
    TestFullDisk(-1);
    // The handler refers to a local string, so the earlier one is put back before the test ends.
    TestAnswer(before);
    CHECK(told == "Vellumia Error: Can't create backup file for 'book.vlk'. Your data will not be backed up.");
    CHECK(contentsOf(path) == "5");
    CHECK(contentsOf(path + ".bak") == "3");
    CHECK(contentsOf(path + ".001") == "2");
    CHECK(contentsOf(path + ".002") == "1");
    // A copy mustn't be open to more people than the book itself.
    CHECK(std::filesystem::status(native + ".bak").permissions() == onlyMine);
    CHECK(GetFileAttributes(path + ".003") == INVALID_FILE_ATTRIBUTES);
    // The setting is kept in the configuration file and would make backups in later tests.
    CHECK(WriteVlkIniProfileString("Vellumia", "MaxBackups", "0"));
}

TEST_CASE("both Shift keys raise the break flag")
{
    const Service service;
    void* address;
    REQUIRE(ObjNetGetBreakAddress(&address));
    const auto& flag = *static_cast<std::atomic<uint8_t>*>(address);
    const auto isRaised = [&] { return flag == 3; };
    // Waits up to 500 times 10 ms, since the flag follows the keys with a delay, and returns as
    // soon as it has the wanted state.
    const auto becomes = [&](bool raised) {
        TestPump(10);
        for (int i = 0; i < 500 && isRaised() != raised; i++)
            Sleep(10);
        return isRaised() == raised;
    };
    TestKey(VK_LSHIFT, true);
    TestPump(10);
    // That a flag stays down can't be waited for, so one Shift key gets a quarter of a second to
    // raise it wrongly.
    Sleep(250);
    CHECK_FALSE(isRaised());
    TestKey(VK_RSHIFT, true);
    CHECK(becomes(true));
    TestKey(VK_LSHIFT, false);
    CHECK(becomes(false));
    // No key may stay down for the tests that follow.
    TestKey(VK_RSHIFT, false);
    TestPump(10);
}
