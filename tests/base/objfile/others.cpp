// What other programs and accidents do to the files of an open book.

#include "tests/base/objfile/books.h"
#include "tests/base/objfile/disk.h"

#include "common/guards.h"
#include "platform/codepage.h"
#include "platform/filesharing.h"
#include "platform/inner/file.h"
#include "tests/account.h"
#include "tests/boxes.h"
#include "util/language.h"

#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cstring>
#include <fstream>
#include <thread>

namespace fs = std::filesystem;

namespace {

// Each path in this file starts here or at testPath. The variable must be set before a test runs,
// as a path can't be made from a null pointer.
fs::path home() { return std::getenv("VELLUMIA_HOME"); }

// Its rollback files: beside it, and among the user's own files.
fs::path undoBeside(const std::string& name) { return home() / (name + ".undo"); }

// Searches all folders below "data" and gives the first rollback file it meets, in no certain
// order, so a caller that wants one particular file must see to it that there is only one. An
// empty path means that there is none, and callers ask for that with empty().
fs::path undoElsewhere()
{
    for (const auto& entry : fs::recursive_directory_iterator(home() / "data"))
        if (entry.path().extension() == ".undo")
            return entry.path();
    return {};
}

// Lets the disk die as soon as the save has written that; the book is closed then.
void saveHalf(Book& book, std::string_view written)
{
    // Moves the moment of failure on by one until the wanted text is found in the file: n = 1
    // fails first, then 2, and so on. The file is looked at before each try, so a text that is
    // there from the start leads to no save at all; callers therefore pass something that the book
    // didn't contain before.
    for (int n = 1; contentsOf(book.path).find(written) == std::string::npos; n++) {
        // Ends the test if the text never reaches the file, where the loop would otherwise run on
        // for ever.
        REQUIRE(n < 100);
        Disk::failAt(n, Disk::Dies);
        // Each of these saves has to fail. One that succeeded would put the text into the file as
        // well, but as a finished save, with nothing left to mend.
        REQUIRE(!book.save());
        Disk::repair();
    }
    // The disk works again by now, so closing isn't cut short too. The rollback file is still
    // there afterwards; many tests read it or move it away next.
    book.close(1);
}

// A save that is complete, but for its rollback file.
void saveUntidily(Book& book, OH record, const std::function<fs::path()>& undo)
{
    // Counts down, unlike saveHalf, as the save has to succeed here. If a save took 12 steps, 40
    // to 13 would hit nothing, and 12 would hit the last one. The first failure that leaves the
    // rollback file behind ends the loop. The file that undo() names must not exist before, or
    // nothing is saved.
    for (int n = 40; !fs::exists(undo()); n--) {
        book.write(record, "older");
        Disk::failAt(n, Disk::Dies);
        // If n came so far down that the book itself was hit, the save would fail, and this ends
        // the test.
        REQUIRE(book.save());
        Disk::repair();
    }
}

// Nothing that is there now puts old bytes into a closed book.
void checkStaysAsItIs(Book& book)
{
    // The book must be closed when this is called. Opening is what would put old bytes back, so
    // the bytes from before it are compared with those after closing.
    const std::string left = contentsOf(book.path);
    const Boxes boxes;
    book.open();
    book.close(1);
    REQUIRE(contentsOf(book.path) == left);
}

// Opens a book as one that may not be saved; from then on it may.
void openToRead(Book& book)
{
    // The answer "no" is there just while the book is opened. Once this function returns, no hook
    // forbids a save any more, so whether a later one succeeds depends on the file and on who else
    // has it open.
    setStoreHooks({.mayBeSaved = [](const char*) { return false; }});
    // This takes away all hooks, also any that the caller had set before. A test that needs hooks
    // of its own has to set them after this call.
    const AtExit reset([] { setStoreHooks({}); });
    book.open();
}

// A closed book of which a save that had "new" on its page was cut short.
struct HalfSaved : SavedBook {
    // Filled after the base class has made and saved its book, but before the body of the
    // constructor writes "new". So it is what a mended book must hold, while model goes on to what
    // the interrupted save was to write.
    const Model old = model;

    explicit HalfSaved(const std::string& name) : SavedBook(name)
    {
        write(page, "new");
        saveHalf(*this, "new");
    }
};

}

// Each case changes what lies at the path while the book is open with an unsaved change. Then the
// save must either succeed or leave the bytes there untouched, and in both cases nothing of the
// book may be lost: it is read again from its own path or from the rescued copy.
TEST_CASE("a book whose file has gone is saved anew, and another one in its place stays as it is")
{
    const Store store;
    const fs::path path = home() / "moved.vlk", other = home() / "other";
    const auto saveAsOther = [&] {
        // Opened for reading and writing, so that the file isn't emptied: with "out" alone,
        // everything but the four new bytes would be gone.
        std::fstream file(path, std::ios::in | std::ios::out | std::ios::binary);
        // Counts from the place where the marker is found. With the marker at 0, "tick" would take
        // bytes 236 to 239. The length of the file and all other bytes stay as they are, so a save
        // can't tell the change by the size.
        file.seekp(std::streamoff(contentsOf(testPath("moved.vlk")).find("\x03JBO") + 236));
        file << "tick";
    };
    // isSaved is what book.save() has to return after the change.
    const struct {
        const char* name;
        std::function<void()> happens;
        bool isSaved;
    } cases[] = {
        {"deleted", [&] { fs::remove(path); }, true},
        {"renamed", [&] { fs::rename(path, other); }, true},
        {"another one put in its place",
         [&] {
             // The stream is a temporary and closes at the end of this statement, so the text is
             // complete before the file is renamed. After that the path leads to the new file,
             // while the open book still holds the one that was there before.
             std::ofstream(other) << "somebody's work";
             fs::rename(other, path);
         },
         false},
        {"saved by somebody who asks nobody", saveAsOther, false},
        {"saved at another machine",
         [&] {
             // The bytes have to be taken before saveAsOther changes them, since Disk is to
             // remember the state from before for the descriptor of the open book.
             Disk::remembered = contentsOf(testPath("moved.vlk"));
             // Takes the first of the open files, so the book under test has to be that one.
             Disk::remembering = platform::findFile(openFiles.front()->book->file)->descriptor;
             saveAsOther();
         },
         false},
        {"the same put in its place",
         [&] {
             // Another file again, but with the same bytes. In contrast to the case with
             // somebody's work, the save has to go through, so being a different file is no reason
             // to refuse it.
             fs::copy_file(path, other);
             fs::rename(other, path);
         },
         true},
    };
    for (const auto& c : cases) {
        CAPTURE(std::string(c.name));
        Book book("moved.vlk");
        const OH record = book.newSegment(5, "old");
        book.newHuge("picture");
        REQUIRE(book.save());
        book.close(1);
        book.open();  // what isn't loaded is in the book alone
        book.write(record, "new");
        // Set while the book is open, so that the check after the save can tell whether the rights
        // were kept, even where the file had gone and a new one had to be made.
        fs::permissions(home() / "moved.vlk", fs::perms(0600));
        c.happens();
        // Read after the change and before the save. It is compared just where the save is
        // refused, so it doesn't matter what it holds when there is no file.
        const std::string there = contentsOf(book.path);
        CHECK(book.save() == c.isSaved);
        CHECK((!c.isSaved || fs::status(home() / "moved.vlk").permissions() == fs::perms(0600)));
        if (!c.isSaved) {
            CHECK(book.status == STATUS(Status::TargetIsOpen));
            CHECK(contentsOf(book.path) == there);
            // After the refused save, closing with 0 returns 0 and leaves the book open. The copy
            // below needs that, as it still works with book.file.
            CHECK(ObjFileClose(&book.status, book.file, 0) == 0);
            // It can still be saved elsewhere.
            ObjFileCOPY(&book.status, book.file, testPath("rescued.vlk").c_str(), 1, 0, currentBookType, 0);
            REQUIRE(book.status == 0);
        }
        book.close(1);
        if (!c.isSaved)
            book.path = testPath("rescued.vlk");
        book.open();
        // The picture was not touched after the book was opened again, so it can be right here
        // only if it was fetched from the old file, wherever that was by then.
        CHECK(book.isAsExpected());
        // The renamed book is still there under this name, and copy_file in a later round would
        // throw if its target existed. Where there is nothing to remove, this does nothing.
        fs::remove(other);
    }
}

TEST_CASE("what is saved at another machine while a save begins here stays as it is")
{
    const Store store;
    SavedBook book("both.vlk");
    // The hook below captures nothing, so it can reach these bytes only because they are static.
    static std::string others;
    // Both get the bytes as they are now. Just others is changed next, so Disk keeps the state
    // from before and the file gets the later one.
    Disk::remembered = others = contentsOf(book.path);
    others.replace(others.find("\x03JBO") + 236, 4, "tick");
    // Serves as the compact hook, which puts the foreign save into the middle of book.save():
    // whatever was looked at before this call is out of date after it.
    constexpr auto saveAsOther = [](ObjSegment*) -> Result<bool> {
        Disk::remembering = platform::findFile(openFiles.front()->book->file)->descriptor;
        std::fstream(home() / "both.vlk", std::ios::in | std::ios::out | std::ios::binary) << others;
        return false;
    };
    setStoreHooks({.compact = saveAsOther});
    const AtExit reset([] { setStoreHooks({}); });
    book.write(book.page, "new");
    CHECK(!book.save());
    CHECK(book.status == STATUS(Status::TargetIsOpen));
    // All bytes are compared, so even a part of our own save that came before the refusal would
    // show.
    CHECK(contentsOf(book.path) == others);
}

TEST_CASE("who opens a book while it is being saved at another machine soon has it whole, or is told")
{
    const Store store;
    HalfSaved book("both.vlk");
    // Both have to be read before the next open, which mends the book and has no more use for the
    // rollback file.
    const std::string halfSaved = contentsOf(book.path), undo = contentsOf(book.path + ".undo");
    book.open();
    book.close(1);
    const std::string whole = contentsOf(book.path);
    const AtExit reset([] { Disk::meanwhile = {}; });
    // With 3, the other machine finishes at the third call of the hook, and the open has to
    // succeed. With 20, the open must give up after fewer than 10 calls, so seconds never reaches
    // 20, and it has to fail with both files as they were.
    for (const int duration : {3, 20}) {
        CAPTURE(duration);
        writeFile(book.path, halfSaved);
        writeFile(book.path + ".undo", undo);
        int seconds = 0;
        Disk::meanwhile = [&] {
            if (++seconds == duration)
                std::ofstream(home() / "both.vlk", std::ios::binary) << whole;
            // Each call sets the time of the file one second further on, so it looks as if
            // somebody were still at work on it. Without that, it would look like a save that was
            // left long ago.
            fs::last_write_time(home() / "both.vlk", fs::file_time_type::clock::now() + std::chrono::seconds(seconds));
        };
        book.file = ObjFileOpen(&book.status, currentBookType, book.path.c_str(), nullptr);
        const bool isWhole = seconds == duration;
        CHECK(seconds < 10);
        CHECK(book.status == STATUS(isWhole ? Status::Ok : Status::OpenFailed));
        CHECK(contentsOf(book.path) == (isWhole ? whole : halfSaved));
        CHECK(contentsOf(book.path + ".undo") == undo);  // the next save may need it
        // The open may have failed, and then there is nothing to close.
        if (book.file)
            book.close(1);
    }
}

TEST_CASE("a book can be read on when its server has been away, also while others are at work on it")
{
    const Store store;
    SavedBook book("away.vlk");
    book.close(1);
    for (const bool isOnlyRead : {false, true}) {
        CAPTURE(isOnlyRead);
        isOnlyRead ? openToRead(book) : book.open();
        // Closes the handle behind the back of the book, which stands for a lost connection. The
        // next use of the book has to get a new one by itself.
        CloseHandle(fileOfNumber[book.file]->book->file);
        CHECK(bytesOfBook(book.file));
        CloseHandle(fileOfNumber[book.file]->book->file);
        // It lets others read but not write, so it can be had only while the book has no handle
        // open for writing. From then on the book has to be content with reading, which
        // isAsExpected() tries out.
        const HANDLE other = CreateFile(book.path, GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ, OPEN_EXISTING);
        CHECK(other != INVALID_HANDLE_VALUE);
        CHECK(book.isAsExpected());
        CloseHandle(other);
        book.close(1);
    }
}

TEST_CASE("a book can be saved when its server has been started anew, or else saved elsewhere")
{
    const Store store;
    for (const bool isOnlyRead : {false, true}) {
        CAPTURE(isOnlyRead);
        SavedBook book("away.vlk");
        book.close(1);
        book.open();
        book.write(book.page, "new");
        // The book keeps its handle, but Disk no longer knows the descriptor behind it, so the
        // save has to open the file anew. Rights are looked at when a file is opened, which is why
        // the 0400 set below can stop a book that was opened for writing.
        Disk::forgotten = platform::findFile(fileOfNumber[book.file]->book->file)->descriptor;
        fs::permissions(home() / "away.vlk", fs::perms(isOnlyRead ? 0400 : 0600));
        CHECK(book.save() == !isOnlyRead);
        if (isOnlyRead) {
            CHECK(book.status == STATUS(Status::ReadOnly));
            ObjFileCOPY(&book.status, book.file, testPath("rescued.vlk").c_str(), 1, 0, currentBookType, 0);
            REQUIRE(book.status == 0);
            // Connected once more, and no longer read-only.
            CloseHandle(fileOfNumber[book.file]->book->file);
            fs::permissions(home() / "away.vlk", fs::perms(0600));
            // The earlier failure must not stick: with a new handle and the rights back, the same
            // book can be saved in its own place, although it has been copied elsewhere meanwhile.
            CHECK(book.save());
        }
        book.close(1);
        if (isOnlyRead)
            book.path = testPath("rescued.vlk");
        book.open();
        CHECK(book.isAsExpected());
        book.close(1);
    }
}

TEST_CASE("whichever write its server dies at, a book that comes back read-only can be saved elsewhere")
{
    const Store store;
    // Fails one step later in each round, and ends after the first round in which the save
    // succeeds. That round is checked as well, since the loop is left at its very end.
    for (int failing = 1;; failing++) {
        CAPTURE(failing);
        SavedBook book("away.vlk");
        book.close(1);
        book.open();
        book.write(book.page, "new");
        Disk::failAt(failing, Disk::Dies);
        const bool isSaved = book.save();
        Disk::repair();
        // Without a handle the copy has to open the file again, which is read-only by now and may
        // hold half of a save. What it writes must still be the whole new state.
        CloseHandle(fileOfNumber[book.file]->book->file);
        fs::permissions(home() / "away.vlk", fs::perms(0400));
        ObjFileCOPY(&book.status, book.file, testPath("rescued.vlk").c_str(), 1, 0, currentBookType, 0);
        REQUIRE(book.status == 0);
        book.close(1);
        // The next round makes its book under the same name and has to be able to write it.
        fs::permissions(home() / "away.vlk", fs::perms(0600));
        book.path = testPath("rescued.vlk");
        book.open();
        CHECK(book.isAsExpected());
        book.close(1);
        if (isSaved)
            break;
    }
}

TEST_CASE("a book whose server is away is left to nobody else")
{
    const Store store;
    SavedBook book("away.vlk");
    book.write(book.page, "new");
    Disk::forgotten = platform::findFile(fileOfNumber[book.file]->book->file)->descriptor;
    // Just for the one save: the descriptor is forgotten and the server can't be reached, so there
    // is no new handle to be had. The save has to fail without giving up the book.
    Disk::isAway = true;
    CHECK(!book.save());
    Disk::isAway = false;
    // The attempt of somebody else comes before our next save, and must fail: otherwise he could
    // write between the two, and our save would meet a changed file.
    CHECK(CreateFile(book.path, GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ, OPEN_EXISTING) == INVALID_HANDLE_VALUE);
    CHECK(book.save());
}

TEST_CASE("who only reads a book keeps nobody from writing it, and can save it once it is free")
{
    const Store store;
    SavedBook book("club.vlk");
    book.close(1);
    openToRead(book);
    // Succeeds only if the book has the file open for reading and lets others write, since this
    // handle allows nobody else to write.
    const HANDLE writer = CreateFile(book.path, GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ, OPEN_EXISTING);
    CHECK(writer != INVALID_HANDLE_VALUE);
    book.write(book.page, "new");
    CHECK(!book.save());
    CHECK(book.status == STATUS(Status::ReadOnly));
    CloseHandle(writer);
    // The same change that was refused a moment ago. The book has to ask anew whether it can
    // write, and not remember the first answer.
    CHECK(book.save());
    book.close(1);
    book.open();
    CHECK(book.isAsExpected());
}

TEST_CASE("who only reads a book has nothing of what others save into the same file, even while he is about to save it")
{
    const Store store;
    Book book("club.vlk");
    const OH shown = book.newSegment(5, "old"), other = book.newSegment(5, "old");
    const uint16_t picture = book.newHuge("old");
    REQUIRE(book.save());
    // This state and the one taken into now come from the same book and differ in what was written
    // to "other". The reader opens the first and has the second put under him.
    const std::string old = contentsOf(book.path);
    book.write(other, "new");
    REQUIRE(book.save());
    static std::string now;
    now = contentsOf(book.path);
    // Used in two ways: called directly, it changes the file before the reader does anything, and
    // as a hook it does so just when he asks whether he may save, and then says yes.
    constexpr auto saveAsOther = [](const char*) {
        std::fstream(home() / "club.vlk", std::ios::in | std::ios::out | std::ios::binary) << now;
        return true;
    };
    const AtExit reset([] { setStoreHooks({}); });
    for (const bool isLate : {false, true}) {
        CAPTURE(isLate);
        book.close(1);
        writeFile(book.path, old);
        openToRead(book);
        book.write(shown, "own");
        if (isLate)
            setStoreHooks({.mayBeSaved = saveAsOther});
        else
            saveAsOther(nullptr);

        CHECK((must(stateToSave(book.file)) & OBJ_READ_ONLY) != 0);  // though he may write it now
        // This segment wasn't loaded since the book was opened, so it would have to come from the
        // file, which holds the "new" of somebody else by now. An error is right, and neither
        // "old" nor "new" is.
        CHECK(!ObjLock(&book.status, book.file, other));
        CHECK(book.status == STATUS(Status::OpenFailed));
        CHECK(HugeGetData(&book.status, book.file, picture, nullptr, 0) == 0);
        ObjFileCOPY(&book.status, book.file, testPath("mixed.vlk").c_str(), 1, 0, currentBookType, 0);
        CHECK(book.status == STATUS(Status::OpenFailed));
        // The copy fails on something it can't read, and must not leave a part of a book behind
        // under the new name.
        CHECK(!fs::exists(home() / "mixed.vlk"));
        CHECK(!book.save());
        CHECK(book.status == STATUS(Status::ReadOnly));
        CHECK(contentsOf(book.path) == now);
        // Since he can't save it any more, he keeps nobody else from that.
        CHECK((isLate
               || CloseHandle(CreateFile(book.path, GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ, OPEN_EXISTING))));
    }
}

TEST_CASE("who only reads a book takes no old file for it that others have left him")
{
    const Store store;
    SavedBook book("club.vlk");
    book.close(1);
    openToRead(book);
    book.write(book.page, "own");
    writeFile(testPath("theirs"), "saved by others");
    // The path leads to the other file now, while the reader's handle still leads to the earlier
    // one, which has no name any more. A save into that one would seem to succeed and be lost.
    fs::rename(home() / "theirs", home() / "club.vlk");
    CHECK(!book.save());
    CHECK(book.status == STATUS(Status::ReadOnly));
}

TEST_CASE("who may write a book that is in use can't open it, unless it is only to be read")
{
    const Store store;
    for (const uint32_t flag : {0u, uint32_t(BOOK_OPEN_READ_ONLY)}) {
        CAPTURE(flag);
        Book book("busy.vlk");
        // Has to be saved with the book, as the flag is read from the file when it is opened the
        // next time.
        must(ObjSetHdrLong(book.file, HDR_FLAGS, flag));
        REQUIRE(book.save());
        book.close(1);
        for (const uint32_t access : {GENERIC_READ, GENERIC_READ | GENERIC_WRITE}) {
            CAPTURE(access);
            // Even with GENERIC_READ this handle shares the file for reading only, so nobody can
            // open it for writing. A book with the flag needs no more than reading, and can be
            // opened all the same.
            const HANDLE other = CreateFile(book.path, access, FILE_SHARE_READ, OPEN_EXISTING);
            const ObjFile file = ObjFileOpen(&book.status, currentBookType, book.path.c_str(), nullptr);
            CHECK(book.status == (flag ? 0 : STATUS(Status::OpenFailed)));
            CHECK(ObjFileType(&book.status, book.path.c_str()) == currentBookType);
            if (file)
                ObjFileClose(&book.status, file, 1);
            CloseHandle(other);
        }
    }
}

TEST_CASE("copies of a book that is being saved are whole")
{
    const Store store;
    SavedBook book("busy.vlk");
    std::atomic<bool> isDone = false;
    int whole = 0, halfSaved = 0;
    // The thread gets its own copies of the paths, so it shares just the flag and the two counters
    // with this function. The counters are read after join().
    std::thread copier([&, from = book.path, to = testPath("copy")] {
        while (!isDone)
            if (CopyFile(from, to, false)) {
                uint32_t flags;
                const std::string bytes = contentsOf(to);
                // The place in the file needn't be aligned for a number of four bytes, so it is
                // copied and not read through a pointer. The flag found there tells a copy that
                // was taken in the middle of a save.
                std::memcpy(&flags, bytes.data() + bytes.find("\x03JBO") + 8 + HDR_FLAGS, sizeof flags);
                (flags & BOOK_SAVE_RUNS ? halfSaved : whole)++;
            }
    });
    for (int i = 0; i < 300; i++) {
        // Changes between the two texts, so each save has something to write: "new" for 0, "old"
        // for 1, and so on to 299.
        book.write(book.page, i % 2 ? "old" : "new");
        CHECK(book.save());
    }
    isDone = true;
    copier.join();
    // Without this the test would also pass if no copy had ever succeeded.
    CHECK(whole > 0);
    CHECK(halfSaved == 0);
}

TEST_CASE("copies of a book whose old bytes are put back are whole")
{
    const Store store;
    Book book("mended.vlk");
    const OH first = book.newSegment(5, std::string(60000, 'o')), last = book.newSegment(5, std::string(60000, 'o'));
    REQUIRE(book.save());
    const std::string old = contentsOf(book.path);
    book.write(first, std::string(60000, 'n'));
    book.write(last, std::string(60000, 'n'));
    // Stops when one full run of 60000 letters is in the file. With two such segments there is a
    // good deal to put back, so the copier has time to come in between.
    saveHalf(book, std::string(60000, 'n'));
    const std::string halfSaved = contentsOf(book.path), undo = contentsOf(book.path + ".undo");
    std::atomic<bool> isDone = false;
    int whole = 0, torn = 0;
    std::thread copier([&, from = book.path, to = testPath("copy")] {
        while (!isDone)
            if (CopyFile(from, to, false)) {
                const std::string bytes = contentsOf(to);
                (bytes == old || bytes == halfSaved ? whole : torn)++;
            }
    });
    for (int i = 0; i < 50; i++) {
        // The rollback file comes first, so that it is there when the half-saved book appears. The
        // book itself is written under another name and then renamed, which happens in one step:
        // the copier could otherwise catch a piece of this preparation and count it as torn.
        writeFile(book.path + ".undo", undo);
        writeFile(testPath("next"), halfSaved);
        fs::rename(home() / "next", home() / "mended.vlk");
        book.open();
        book.close(1);
    }
    isDone = true;
    copier.join();
    CHECK(whole > 0);
    CHECK(torn == 0);
}

TEST_CASE("who only reads a book has it whole, whenever others save it")
{
    const Store store;
    Book book("read.vlk");
    std::vector<OH> records;
    for (int i = 0; i < 20; i++)
        records.push_back(book.newSegment(5, std::string(60000, 'a')));
    REQUIRE(book.save());
    std::atomic<bool> isDone = false;
    int whole = 0, torn = 0;
    std::thread reader([&, path = book.path] {
        while (!isDone) {
            // Lets others write, so it doesn't keep the saver from opening the file. What holds
            // him back while this handle is in use has to come from AwaitChange.
            const HANDLE file = CreateFile(path, GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE, OPEN_EXISTING);
            if (file == INVALID_HANDLE_VALUE)
                continue;
            AwaitChange(file);
            const auto read = [&] {
                std::string bytes(size_t(GetFileSize(file)), 0);
                // Without going back to the start, the second reading would begin at the end of
                // the file and get nothing.
                SetFilePointer(file, 0, FILE_BEGIN);
                ReadFile(file, bytes.data(), uint32_t(bytes.size()), nullptr);
                return bytes;
            };
            const std::string first = read();
            // Gives a save time to come in between. If one did, the two readings through the same
            // handle would differ.
            usleep(20'000);
            (read() == first ? whole : torn)++;
            CloseHandle(file);
        }
    });
    for (int i = 0; i < 50; i++) {
        // All 20 segments get the same letter, another one in each round: 'a' for 0, 't' for 19,
        // and 'a' again for 20. So two saves in a row leave different bytes in each of them.
        for (const OH record : records)
            book.write(record, std::string(60000, char('a' + i % 20)));
        CHECK(book.save());
    }
    isDone = true;
    reader.join();
    CHECK(whole > 0);
    CHECK(torn == 0);
}

TEST_CASE("who waits for a save that is never ended has the book as it was before")
{
    const Store store;
    HalfSaved book("waiting.vlk");
    // The program that saves it is still there.
    const HANDLE saver = CreateFile(book.path, GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ, OPEN_EXISTING);
    const FileChange change(saver);
    // Has to be started before the book is opened, as opening waits for the saver and nobody else
    // would close his handle. After a tenth of a second he is gone without having ended his save.
    std::thread death([&] {
        usleep(100'000);
        CloseHandle(saver);
    });
    openToRead(book);
    death.join();
    // The book was opened as one that may not be saved, so the old bytes have to be shown without
    // being put into the file.
    CHECK(book.holds(book.old));
}

TEST_CASE("whoever empties the temporary folder takes nothing from an open book")
{
    const Store store(Store::Little);
    Book book("untidy.vlk");
    for (int round = 0; round < 3; round++) {
        CAPTURE(round);
        for (int i = 0; i < 5; i++)
            book.newSegment(5, std::string(1000, char('a' + i)));
        book.newHuge(std::string(5000, 'h'));
        // The segments of this round aren't saved yet, so nothing in the book's own file could
        // replace them. An open file outlives its name on this platform, so the book has to rely
        // on its handles and not find its temporary files by name.
        for (const auto& entry : fs::directory_iterator(home() / "temporary"))
            fs::remove_all(entry);
        REQUIRE(book.isAsExpected());
        REQUIRE(book.save());
        CHECK(fs::is_empty(home() / "temporary"));  // nothing of the book for others to read
        REQUIRE(book.isAsExpected());
    }
}

TEST_CASE("whatever cuts the way back of a book short, the next try brings it back")
{
    const Store store;
    Book book("twice.vlk");
    const OH first = book.newSegment(5, std::string(9000, 'o')), second = book.newSegment(5, std::string(9000, 'o'));
    REQUIRE(book.save());
    const Model old = book.model;
    book.write(first, std::string(9000, 'n'));
    book.write(second, std::string(9000, 'n'));
    saveHalf(book, std::string(9000, 'n'));
    const std::string halfSaved = contentsOf(book.path), undo = contentsOf(book.path + ".undo");
    const Boxes boxes;
    for (const auto kind : {Disk::Dies, Disk::LosesPower, Disk::KeepsLastPage, Disk::Misreads})
        for (int n = 1, isReached = 1; isReached; n++) {
            CAPTURE(kind);
            CAPTURE(n);
            // The try before may have changed or removed either file, so both are put back for
            // each n.
            writeFile(book.path, halfSaved);
            writeFile(book.path + ".undo", undo);
            Disk::failAt(n, kind);
            // This try may fail or succeed. What counts is that the next one, on a disk that
            // works, finds enough to bring back the old state.
            if (const ObjFile file = ObjFileOpen(&book.status, currentBookType, book.path.c_str(), nullptr))
                ObjFileClose(&book.status, file, 1);
            isReached = Disk::repair();
            book.open();
            REQUIRE(book.holds(old));
            book.close(1);
        }
}

TEST_CASE("a book that was half saved before an update of the reader comes back, too")
{
    const Store store;
    HalfSaved book("update.vlk");
    // Its header had the time of the save before until the end.
    constexpr size_t timeAt = 8 + HDR_SAVED_AT, oldHeaderInUndo = 20;
    std::string bytes = contentsOf(book.path);
    // Takes four bytes out of the old header, which begins at byte 20 of the rollback file, and
    // puts them at the same place of the header in the book.
    bytes.replace(bytes.find("\x03JBO") + timeAt, 4, contentsOf(book.path + ".undo"), oldHeaderInUndo + timeAt, 4);
    writeFile(book.path, bytes);
    book.open();
    CHECK(book.holds(book.old));
}

TEST_CASE("a half-saved book is mended in whatever code page its name is read")
{
    const Store store;
    SavedBook book("plain.vlk");
    const Model old = book.model;
    book.close(1);
    fs::rename(home() / "plain.vlk", home() / "ksi\u0105\u017Cka.vlk");
    const auto openIn = [&](uint32_t page) {
        ChangeCodePage(page, "");
        // The two Polish letters exist in code page 1250 but not in 1252, so the name is spelt
        // differently in each. It is searched for and taken as the system gives it, not written
        // down here.
        FindData found;
        FindClose(FindFirstFile(testPath("ksi*.vlk"), &found));
        book.path = testPath(found.name);
        book.open();
    };
    // The page is read now, before the first change, and set again however the test ends.
    const AtExit usual([page = GetACP()] { ChangeCodePage(page, ""); });
    fs::path undo;
    const auto breakAndMend = [&] {
        openIn(1252);
        book.write(book.page, "new");
        saveHalf(book, "new");
        // Found by its ending, since the name under which it was made depends on the code page.
        for (const auto& entry : fs::directory_iterator(home()))
            if (entry.path().extension() == ".undo")
                undo = entry.path();
        openIn(1250);
        CHECK(book.holds(old));
        book.close(1);
    };
    breakAndMend();
    std::ofstream(undo) << "somebody's work";  // what is overwritten has no place beside the book
    breakAndMend();
    fs::remove(undo);
}

TEST_CASE("a rollback file that can't be removed isn't taken for that of a later save")
{
    const Store store;
    for (int n = 1, saved = 0; !saved; n++) {
        CAPTURE(n);
        // Left from the round before, where saveUntidily would take it for its own and save
        // nothing.
        fs::remove(undoBeside("leftover.vlk"));
        Book book("leftover.vlk");
        const OH record = book.newSegment(5, "first");
        const OH second = book.newSegment(5, "first");
        REQUIRE(book.save());
        saveUntidily(book, record, [] { return undoBeside("leftover.vlk"); });
        // Now the next save can neither remove this file nor write over it, so it has to keep its
        // old bytes elsewhere.
        REQUIRE(SetFileAttributes(book.path + ".undo", FILE_ATTRIBUTE_READONLY));
        const Model old = book.model;
        book.write(record, "newer");
        book.write(second, "newer");
        Disk::failAt(n, Disk::Dies);
        saved = book.save();
        Disk::repair();
        book.close(1);
        // Nor by those who can't see that one.
        const fs::path kept = undoElsewhere();
        if (!kept.empty())
            fs::rename(kept, home() / "hidden");
        checkStaysAsItIs(book);
        if (!kept.empty())
            fs::rename(home() / "hidden", kept);
        book.open();
        // The two segments are changed together, so "newer" beside "first" would be a mixture. If
        // the save failed, all new or all old is right, and if it succeeded, just all new.
        REQUIRE((book.isAsExpected() || (!saved && book.holds(old))));
        if (saved) {
            book.write(record, "newest");
            REQUIRE(book.save());
            CHECK(undoElsewhere().empty());
        }
    }
}

TEST_CASE("what a save of one user has left isn't taken for that of another's")
{
    const Store store;
    for (int n = 1, saved = 0; !saved; n++) {
        CAPTURE(n);
        Book book("class.vlk");
        const OH first = book.newSegment(5, "first"), second = book.newSegment(5, "first");
        REQUIRE(book.save());
        writeFile(book.path + ".undo", "somebody's work");  // so both have theirs among their own files
        saveUntidily(book, first, undoElsewhere);
        const fs::path undo = undoElsewhere();
        // Hidden while the second save runs, as one user doesn't see the files of the other. It
        // comes back under its old name before the book is opened again.
        fs::rename(undo, home() / "theirs");
        usleep(2000);  // nobody saves twice in a thousandth of a second
        book.write(second, "newer");
        Disk::failAt(n, Disk::Dies);
        saved = book.save();
        Disk::repair();
        book.close(1);
        fs::rename(home() / "theirs", undo);
        checkStaysAsItIs(book);
        fs::remove(undo);
    }
}

TEST_CASE("a link in the place of the rollback file leads a save to nobody's work")
{
    const Store store;
    Book book("linked.vlk");
    writeFile(testPath("victim"), "somebody's work");
    // If the save followed the link, it would write the old bytes of the book over the victim.
    fs::create_symlink(home() / "victim", undoBeside("linked.vlk"));
    book.newSegment(5, "page");
    CHECK(book.save());
    CHECK(contentsOf(testPath("victim")) == "somebody's work");
}

TEST_CASE("a file that is called like a rollback file stays, and the book is saved beside it")
{
    const Store store;
    Book book("named.vlk");
    writeFile(book.path + ".undo", "somebody's work");
    book.newSegment(5, "page");
    CHECK(book.save());
    book.close(1);
    const HANDLE reader = CreateFile(book.path, GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE, OPEN_EXISTING);
    book.open();  // beside others, as any book
    CHECK(book.isAsExpected());
    CloseHandle(reader);
    CHECK(contentsOf(book.path + ".undo") == "somebody's work");
}

TEST_CASE("nothing is written where another user's link leads")
{
    writeFile(testPath("private"), "somebody's work");
    writeFile(testPath("handout"), "for all");
    fs::create_symlink(home() / "private", home() / "planted");
    Disk::foreignLink = "planted";
    CHECK(!CopyFile(testPath("handout"), testPath("planted"), false));
    // The function that is to write the contents says that all went well, so a failure can only
    // come from the link itself.
    CHECK(!ReplaceFile(testPath("planted"), [](HANDLE) { return true; }));
    // Set back by hand, since Disk keeps it beyond this test.
    Disk::foreignLink = "";
    CHECK(contentsOf(testPath("private")) == "somebody's work");
}

TEST_CASE("a book that somebody else has half saved is mended by all who may write it, or else only read")
{
    if (!Account::canChange())
        return;
    localizedString(220);  // loads all texts now: other accounts may not enter the folder of this program
    const Store store;
    const passwd* const nobody = getpwnam("nobody");  // every system has one
    REQUIRE(nobody);
    const uid_t user = nobody->pw_uid;
    const gid_t pupils = nobody->pw_gid;
    SavedBook book("words.vlk");
    book.close(1);
    const Model old = book.model;
    REQUIRE(chown((home() / "words.vlk").c_str(), 0, pupils) == 0);
    REQUIRE(chown(home().c_str(), 0, pupils) == 0);
    // The book belongs to another account than the two that use it, and both may write it through
    // the group.
    fs::permissions(home() / "words.vlk", fs::perms(0660));
    std::vector<fs::path> folders = {home() / "temporary"};
    for (const auto& entry : fs::recursive_directory_iterator(home() / "data"))
        if (entry.is_directory())
            folders.push_back(entry.path());
    for (const fs::path& folder : folders)
        fs::permissions(folder, fs::perms(0777));
    const auto breakSave = [&] {
        const Account account(user, 4001, pupils);
        book.open();
        book.write(book.page, "new");
        saveHalf(book, "new");
    };
    const auto mend = [&] {
        const Account account(4002, 4002, pupils);
        book.open();
        CHECK(book.holds(old));
        book.write(book.page, "old");
        CHECK(book.save());
        book.close(1);
    };
    // With 01770 the folder has the sticky bit: whoever may write there can add files, but not
    // remove or rename those of others. So the one who mends the book can't clear away the
    // rollback file of the one who broke it.
    const auto tryBoth = [&](int rights) {
        CAPTURE(rights);
        fs::permissions(home(), fs::perms(rights));
        breakSave();
        mend();
    };
    tryBoth(0770);
    tryBoth(01770);
    // Let in one by one, and not as a group.
    REQUIRE(chown((home() / "words.vlk").c_str(), 0, 0) == 0);
    letIn(home() / "words.vlk", {user, 4002});
    tryBoth(01770);

    // In a folder that takes no new file, only he who saved has what the save has overwritten.
    fs::permissions(home(), fs::perms(0750));
    // One may be left from the rounds with the sticky bit, and the next save is to find no such
    // file beside the book.
    fs::remove(undoBeside("words.vlk"));
    breakSave();
    const fs::path kept = undoElsewhere();
    fs::rename(kept, home() / "kept");
    {
        const Boxes boxes;
        const Account account(4002, 4002, pupils);
        book.open();
        CHECK(boxes.told("whoever saved this book last"));
        // Changes the header without touching the page, so that there is something to save. The
        // save must be refused, as it would make the half-saved state final.
        must(ObjSetHdrLong(book.file, HDR_BOOK, book.page));
        CHECK(!book.save());
        CHECK(book.status == STATUS(Status::ReadOnly));
        book.close(1);
    }
    fs::rename(home() / "kept", kept);
    mend();

    // One that stays there holds up nobody who has room beside the book.
    std::ofstream(kept) << "left";
    book.open();
    book.write(book.page, "new");
    CHECK(book.save());
    book.close(1);
    fs::remove(kept);
    fs::permissions(home(), fs::perms(0700));
}

TEST_CASE("a book that was half saved through a link is mended by its own name")
{
    const Store store;
    SavedBook book("real.vlk");
    const Model old = book.model;
    book.close(1);
    fs::permissions(home() / "real.vlk", fs::perms(0600));
    fs::create_directories(home() / "desk");
    fs::create_symlink(home() / "real.vlk", home() / "desk/link.vlk");
    // Sets the path to the link and keeps the real one for later.
    const std::string path = std::exchange(book.path, testPath("desk\\link.vlk"));
    book.open();
    book.write(book.page, "new");
    saveHalf(book, "new");
    // Beside the real file and not beside the link, as it would otherwise not be found by somebody
    // who opens the book by its own name. It holds bytes of the book, so it may be read by no more
    // people than the book itself.
    CHECK(fs::status(undoBeside("real.vlk")).permissions() == fs::perms(0600));
    book.path = path;
    book.open();
    CHECK(book.holds(old));
}

TEST_CASE("a book that was half saved by one of its names can only be read by the others until that one mends it")
{
    const Store store;
    HalfSaved book("one.vlk");
    fs::create_hard_link(home() / "one.vlk", home() / "two.vlk");
    const std::string path = std::exchange(book.path, testPath("two.vlk"));
    const Boxes boxes;
    // The rollback file is called after the first name, so there is none to be found beside this
    // one. That a save was cut short has to be seen from the book alone.
    book.open();
    CHECK(boxes.told("it can only be read"));
    book.write(book.page, "bad");
    CHECK(!book.save());
    book.close(1);
    book.path = path;
    book.open();
    CHECK(book.holds(book.old));
}

TEST_CASE("a rollback file lies beside the book, too, where nobody can change rights")
{
    const Store store;
    const Replaced fixed(Disk::hasFixedRights, true);
    const HalfSaved book("shared.vlk");
    CHECK(fs::exists(undoBeside("shared.vlk")));
}

TEST_CASE("what others put in the place of the rollback file is neither believed nor waited for")
{
    const Store store;
    HalfSaved book("shared.vlk");
    const fs::path undo = undoBeside("shared.vlk");
    const std::string halfSaved = contentsOf(book.path);
    const auto openAsItIs = [&] {
        const Boxes boxes;
        book.open();
        // rfind looks for the last place of the text. That this is 0 means that the message comes
        // first and isn't repeated later.
        CHECK(boxes.texts.rfind("The most recent save was interrupted.") == 0);  // once
        CHECK(contentsOf(book.path) == halfSaved);
        book.close(1);
    };
    // A way back of the user's own, but for another book.
    fs::rename(undo, home() / "another.undo");
    fs::create_symlink(home() / "another.undo", undo);
    openAsItIs();
    // Renaming replaces the link itself and not the file it leads to, so the real rollback file is
    // back in its place for the next case.
    fs::rename(home() / "another.undo", undo);
    if (geteuid() == 0) {
        REQUIRE(chown(undo.c_str(), 65534, 65534) == 0);
        openAsItIs();
    }
    fs::remove(undo);
    // Opening a pipe to read it waits until somebody writes into it, so the book would hang here
    // if it didn't look at the kind of file first.
    REQUIRE(mkfifo(undo.c_str(), 0666) == 0);
    openAsItIs();
    fs::remove(undo);
    // There is no other way back, so he may go on with what he has.
    const Boxes boxes;
    book.open();
    book.write(book.page, "yes");
    CHECK(book.save());
}

TEST_CASE("what nobody can need, or no save has written, isn't read through in place of the rollback file")
{
    const Store store;
    HalfSaved book("gift.vlk");
    const std::string halfSaved = contentsOf(book.path), undo = contentsOf(book.path + ".undo");
    book.open();
    book.close(1);
    const std::string whole = contentsOf(book.path);
    constexpr size_t rangesAt = 4, bookBytesAt = 8, headerEnd = 20 + 2 * headerBytes;
    // Keeps the beginning of a real rollback file up to its first range, and changes three
    // numbers: how many ranges there are, how long the book is, and, in the upper half of the
    // eight bytes behind the headers, how long the first range is.
    const auto forged = [&](uint32_t ranges, uint64_t bookBytes, uint32_t rangeBytes) {
        std::string bytes = undo.substr(0, headerEnd + 8);
        storeNumber<uint32_t>(bytes.data() + rangesAt, ranges);
        storeNumber<uint64_t>(bytes.data() + bookBytesAt, bookBytes);
        storeNumber<uint64_t>(bytes.data() + headerEnd, uint64_t{rangeBytes} << 32);
        return bytes;
    };
    const struct {
        const char* name;
        const std::string& book;
        std::string undo;
    } cases[] = {
        {"for a whole book", whole, undo.substr(0, 4) + std::string(4, '\xFF')},
        {"nothing, many times", halfSaved, forged(UINT32_MAX, halfSaved.size(), 0)},
        {"more than the book has", halfSaved, forged(9, halfSaved.size(), UINT32_MAX)},
        {"of a longer book", halfSaved, forged(9, uint64_t{1} << 40, UINT32_MAX)},
    };
    const Boxes boxes;
    for (const auto& c : cases) {
        CAPTURE(std::string(c.name));
        writeFile(book.path, c.book);
        writeFile(book.path + ".undo", c.undo);
        // One of many GB takes no more room on the disk.
        fs::resize_file(undoBeside("gift.vlk"), 16 << 20);
        const uint64_t before = Disk::read;
        book.open();
        CHECK(Disk::read - before < 1 << 20);
        book.close(1);
    }
}

TEST_CASE("a rollback file of another version of the book changes nothing")
{
    const Store store;
    SavedBook book("versions.vlk");
    const std::string backup = contentsOf(book.path);
    book.write(book.page, "new");
    REQUIRE(book.save());
    book.write(book.page, "bad");
    saveHalf(book, "bad");
    REQUIRE(fs::exists(undoBeside("versions.vlk")));
    // The half-saved book would need its rollback file to get back to "new". The backup is older
    // than that and complete, so the same file must not touch it.
    writeFile(book.path, backup);
    book.open();
    CHECK(contentsOf(book.path) == backup);
    CHECK(fs::exists(undoBeside("versions.vlk")));  // who puts the half-saved book back needs it
    book.write(book.page, "yes");
    REQUIRE(book.save());
    CHECK(!fs::exists(undoBeside("versions.vlk")));
}

TEST_CASE("a half-saved book that can't be written is shown with a warning, and mended when it can")
{
    const Store store;
    HalfSaved book("halfsaved.vlk");
    Boxes boxes;
    // With the book read-only, the old bytes can't be put back, and the user has to be told what
    // he is looking at.
    REQUIRE(SetFileAttributes(book.path, FILE_ATTRIBUTE_READONLY));
    book.open();
    CHECK(boxes.told("The most recent save was interrupted."));
    book.close(1);
    REQUIRE(SetFileAttributes(book.path, FILE_ATTRIBUTE_NORMAL));
    // Another save would make the damage final while the old bytes may still be read one day.
    Disk::unreadable = "halfsaved.vlk.undo";
    book.open();
    Disk::unreadable = "";
    CHECK(boxes.told("it can only be read"));
    book.write(book.page, "bad");
    CHECK(!book.save());
    book.close(1);
    // The messages of the first two openings are dropped, so the check below is about the last one
    // alone.
    boxes.texts = "";
    book.open();
    CHECK(boxes.texts == "");
    CHECK(book.holds(book.old));
}

TEST_CASE("a copy that may not replace anything doesn't replace what appears meanwhile")
{
    const Store store;
    Book book("source.vlk");
    // A segment with handles is loaded to be copied, and its class is told.
    const OP page = ObjLock(&book.status, book.file, book.newSegment(5, "page"));
    REQUIRE(must(ObjNewNearHandle(page, 7, 10)) == 1);
    ObjUnlock(&book.status, page);
    REQUIRE(book.save());
    book.close(1);
    book.open();
    int table = 0;
    // Set after the book is opened again. The segment then has a class that can be told of the
    // copy, which is what calls the hook below.
    must(ObjSetClassTable(book.file, &table));
    static std::string target;
    target = testPath("appears.vlk");
    ObjStoreHooks hooks;
    // Called in the middle of the copy. The target didn't exist when the copy began, so looking
    // for it once at the start isn't enough: it has to be refused at the moment when the finished
    // copy gets its name.
    hooks.send = [](STATUS*, int, OP, int, ARG, ARG) -> ARG {
        writeFile(target, "somebody's work");
        return 0;
    };
    setStoreHooks(hooks);
    const AtExit reset([] { setStoreHooks({}); });
    ObjFileCOPY(&book.status, book.file, target.c_str(), 0, 0, currentBookType, 0);
    CHECK(book.status == 43);
    CHECK(contentsOf(target) == "somebody's work");
}
