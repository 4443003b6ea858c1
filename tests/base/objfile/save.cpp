// Saves that are cut short. Whatever happens, the old book or the new one opens,
// and it is complete.

#include "tests/base/objfile/books.h"
#include "tests/base/objfile/disk.h"

#include "common/guards.h"
#include "platform/test.h"
#include "tools/longloops.h"

#include <csignal>
#include <sys/wait.h>
#include <unistd.h>

namespace {

// A saved book that has something for every kind of change; made once.
struct OldBook {
    std::string bytes;
    Model model;
    OH page, grows, goes;
    uint16_t replaced, freed;

    // Each item has a letter of its own, so a search of the file can tell whose bytes were left.
    // Nobody changes the 'h' item, which must come through each save.
    OldBook()
    {
        Book book("attacked.vlk");
        page = book.newSegment(5, std::string(3000, 'p'));
        grows = book.newSegment(4, std::string(500, 'g'));
        goes = book.newSegment(4, std::string(4000, 'd'));
        book.newHuge(std::string(30000, 'h'));
        replaced = book.newHuge(std::string(5000, 'r'));
        freed = book.newHuge(std::string(7000, 'f'));
        REQUIRE(book.save());
        model = book.model;
        book.close(1);
        bytes = contentsOf(book.path);
    }
    static const OldBook& made()
    {
        static const OldBook book;
        return book;
    }
};

// The same, changed in every way that a save has to deal with.
struct ChangedBook : Book {
    const Model& old = OldBook::made().model;

    ChangedBook() : Book("attacked.vlk", OldBook::made().bytes, OldBook::made().model)
    {
        // The names bind by position and have to follow the order of OldBook's fields. The old
        // model is called `saved` because `model` must go on meaning the inherited one, which is
        // changed below.
        const auto& [bytes, saved, page, grows, goes, replaced, freed] = OldBook::made();
        write(page, std::string(3000, 'P'));
        newRecord(grows, 9, std::string(6000, 'n'));
        newSegment(5, std::string(2000, 's'));
        ObjFreeSeg(&status, file, goes);
        model.records.erase(goes);
        must(HugePutData(file, replaced, std::string(5000, 'R').data(), 5000));
        model.huge[replaced] = std::string(5000, 'R');
        must(HugeFreeData(file, freed));
        model.huge.erase(freed);
        newHuge(std::string(20000, 'H'));
        // This header number is the mark of the new state: it is zero in the old book, and
        // isOldOrNew reads it after reopening.
        must(ObjSetHdrLong(file, HDR_BOOK, page));
    }

    // Of what the disk has now: exactly one of the two.
    bool isOldOrNew(bool mustBeNew)
    {
        const bool isNew = ObjGetHdrLong(&status, file, HDR_BOOK) != 0;
        // An old book has to be back at its old length as well, so nothing that a failed save
        // appended may stay. A new one is judged by its content alone.
        const bool isWhole = isNew || contentsOf(path).size() == OldBook::made().bytes.size();
        // Without mustBeNew either state will do, since a save can report a failure after all of
        // it has reached the disk.
        return (isNew || !mustBeNew) && isWhole && holds(isNew ? model : old);
    }
};

// After Dies the program's own memory no longer counts: attack skips the checks of the open book
// and the second try, and judges by the reopened file.
enum class Program { Survives, Dies };

// Runs a save again and again, each time with a later failure, until it gets
// through. `repair` answers whether the disk has failed at all.
template<class Break, class Repair> int attack(Break breakDisk, Repair repair, Program program = Program::Survives)
{
    // The loop ends at the first save that succeeds without meeting the failure. With 25 places to
    // fail, round 26 is the last and the answer is 25.
    for (int n = 1;; n++) {
        CAPTURE(n);
        ChangedBook book;
        breakDisk(n);
        const bool saved = book.save();
        const bool reached = repair();
        if (program == Program::Survives)
            REQUIRE(book.holds(book.model));  // nothing of what the user did is lost
        // Failures with odd n go on to a second save in the same program; those with even n reopen
        // the file just as the first save left it.
        if (program == Program::Survives && !saved && n % 2) {
            // The disk is well again. New work gets no place that the failed save has meant for other things.
            book.newSegment(5, std::string(2000, 'l'));
            REQUIRE(book.save());
            book.close(1);
            book.open();
            REQUIRE(book.isOldOrNew(true));
        } else {
            book.close(1);
            book.open();
            REQUIRE(book.isOldOrNew(saved));
            // And it can be worked with.
            book.newSegment(5, "later");
            REQUIRE(book.save());
        }
        if (n % 10 == 0) {
            const Finding finding = inspect("attacked.vlk");
            CAPTURE(finding.text);
            REQUIRE(finding.code == 0);
        }
        if (saved && !reached)
            return n - 1;
    }
}

// Saves a change on a disk that dies at each write in turn, until it gets through. Each time the book opens as it was,
// or with the whole change. Answers how often only a part of that had reached the file.
template<class Change> int saveOnDyingDisk(Book& book, Change change)
{
    // Both are taken once, before the first round. A reopened book may have lost the change, so
    // `change` runs in each round and has to give the same result every time.
    const Model old = book.model;
    const std::string oldBytes = contentsOf(book.path);
    for (int n = 1, halfSaved = 0;; n++) {
        CAPTURE(n);
        change();
        Disk::failAt(n, Disk::Dies);
        const bool saved = book.save();
        Disk::repair();
        book.close(1);
        // Looked at before open, which can put old bytes back into the file and so wipe out the
        // trace.
        const bool isChanged = contentsOf(book.path) != oldBytes;
        book.open();
        if (saved) {
            CHECK(book.isAsExpected());
            return halfSaved;
        }
        const bool isOld = book.holds(old);
        // Only the last flush can fail when all is written.
        REQUIRE((isOld || book.isAsExpected()));
        // Counts a round where the file was altered and the book still opened as it was: old bytes
        // had to be restored, or new ones lay there unused.
        halfSaved += isOld && isChanged;
    }
}

}

TEST_CASE("whichever write fails, the old book or the new one opens")
{
    const Store store;
    for (const auto kind :
         {Disk::FailsOnce, Disk::Dies, Disk::Tears, Disk::Vanishes, Disk::LosesPower, Disk::KeepsLastPage}) {
        CAPTURE(kind);
        const auto program = kind >= Disk::LosesPower ? Program::Dies : Program::Survives;
        // At least 21 failures must have been met. If the breakage never took hold, the first
        // round would succeed and the answer would be 0, which would prove nothing.
        CHECK(attack([&](int n) { Disk::failAt(n, kind); }, Disk::repair, program) > 20);
    }
}

TEST_CASE("whichever write fails while others read the book, the old one or the new one opens")
{
    const Store store;
    for (const auto kind : {Disk::FailsOnce, Disk::Dies, Disk::LosesPower}) {
        CAPTURE(kind);
        HANDLE reader = INVALID_HANDLE_VALUE;
        // The reader opens before failures are counted, and shares reading and writing so that the
        // book's own access isn't refused. `repair` closes it before the book is opened again.
        const auto breakDisk = [&](int n) {
            reader =
                CreateFile(testPath("attacked.vlk"), GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE, OPEN_EXISTING);
            REQUIRE(reader != INVALID_HANDLE_VALUE);
            Disk::failAt(n, kind);
        };
        const auto repair = [&] {
            CloseHandle(reader);
            return Disk::repair();
        };
        attack(breakDisk, repair, kind == Disk::LosesPower ? Program::Dies : Program::Survives);
    }
}

TEST_CASE("what a save overwrites is kept elsewhere when the book's folder can't hold it")
{
    const Store store;
    // One more letter, and the path is too long.
    SavedBook book(std::string(254 - testPath("").size(), 'n') + ".vlk");
    // A folder path of 30 characters gives 224 letters and, with the ending, a path of 258. With
    // `.undo` behind it that would be 263, so the old bytes have to go somewhere else.
    CHECK(saveOnDyingDisk(book, [&] { book.write(book.page, "new"); }) > 1);
}

TEST_CASE("a book that fits its disk is saved, though what is overwritten finds no room beside it")
{
    const Store store;
    SavedBook book("tight.vlk");
    book.write(book.page, "new");
    Disk::fullFor = "tight.vlk.undo";
    CHECK(book.save());
    Disk::fullFor = "";
    book.close(1);
    book.open();
    CHECK(book.isAsExpected());
}

TEST_CASE("a book that is made read-only while it is open can be saved again and again")
{
    const Store store;
    SavedBook book("readonly.vlk");
    REQUIRE(SetFileAttributes(book.path, FILE_ATTRIBUTE_READONLY));
    WriteVlkIniProfileString("Vellumia", "MaxBackups", "1");
    for (const char* text : {"one", "two", "six"}) {
        const std::string before = contentsOf(book.path);
        book.write(book.page, text);
        CHECK(book.save());
        CHECK(contentsOf(book.path + ".bak") == before);
    }
    WriteVlkIniProfileString("Vellumia", "MaxBackups", nullptr);
}

TEST_CASE("old bytes are put back only when all are there, and only into a book whose save was cut short")
{
    const Store store;
    int tried = 0;
    for (int n = 1;; n++) {
        CAPTURE(n);
        ChangedBook book;
        Disk::failAt(n, Disk::Dies);
        book.save();
        Disk::repair();
        book.close(1);
        // The old bytes are partly overwritten by now, and the kept ones lie beside the book.
        // Another book of the same length and header takes its place, and opening must leave it
        // alone.
        if (!contentsOf(book.path).starts_with(OldBook::made().bytes)) {
            // Anybody may have put them beside a book that has the same header.
            std::string other = OldBook::made().bytes;
            other.replace(other.find("pppp"), 4, "mine");
            writeFile(book.path, other);
            book.open();
            REQUIRE(contentsOf(book.path) == other);
            break;
        }
        std::string kept = contentsOf(book.path + ".undo");
        if (const size_t page = kept.find("pppp"); page != std::string::npos) {
            // So far the save hasn't overwritten the old bytes. Four of the kept ones are zeroed
            // with the length unchanged, so if open used them, the page would lose four letters
            // and holds would fail.
            writeFile(book.path + ".undo", kept.replace(page, 4, 4, 0));
            tried++;
        }
        book.open();
        REQUIRE(book.holds(book.old));
    }
    CHECK(tried > 0);
    DeleteFile(testPath("attacked.vlk.undo"));
}

TEST_CASE("data of many megabytes that a save has half overwritten go back whole")
{
    const Store store;
    std::mt19937 random(1);
    const std::string old = randomText(random, 2'500'000), changed = randomText(random, old.size());
    Book book("picture.vlk");
    const uint16_t picture = book.newHuge(old);
    REQUIRE(book.save());
    const int halfSaved = saveOnDyingDisk(book, [&] {
        must(HugePutData(book.file, picture, changed.data(), uint32_t(changed.size())));
        book.model.huge[picture] = changed;
    });
    CHECK(halfSaved > 1);
}

TEST_CASE("a page of huge data is found from the one before it, whichever of them has changed")
{
    const Store store;
    Book book("pages.vlk");
    const auto saveAndReopen = [&] {
        REQUIRE(book.save());
        book.close(1);
        book.open();
    };
    for (const int more : {hugePageEntries + 1, 2 * hugePageStep}) {
        for (int i = 0; i < more; i++)
            book.newHuge(std::to_string(i));
        saveAndReopen();
        CHECK(book.isAsExpected());
    }
    saveAndReopen();  // nobody has asked for the later pages yet
    // The map is sorted, so this is the lowest number. It is freed in a book just reopened, and
    // the entries behind it must still be found afterwards.
    const uint16_t first = book.model.huge.begin()->first;
    must(HugeFreeData(book.file, first));
    book.model.huge.erase(first);
    saveAndReopen();
    CHECK(HugeGetData(&book.status, book.file, first, nullptr, 0) == 0);
    CHECK(book.isAsExpected());
}

TEST_CASE("a file that is being written in place of another has no name that could be left behind")
{
    const auto files = [] {
        return std::ranges::distance(std::filesystem::directory_iterator(std::getenv("VELLUMIA_HOME")));
    };
    const auto before = files();
    // Counted inside the callback, while the new file is being written: a temporary file with a
    // name in that folder would make the number one higher.
    CHECK(ReplaceFile(testPath("replaced"), [&](HANDLE) { return files() == before; }));
}

TEST_CASE("a disk that is full at any point costs no book")
{
    const Store store;
    constexpr int step = 1501;
    // Round n leaves room for n times 1501 bytes, so round 11 has 16'511 and must still fail. This
    // repair always answers false, so the first save that succeeds ends the loop.
    CHECK(attack([](int n) { TestFullDisk(int64_t{n} * step); },
                 [] {
                     TestFullDisk(-1);
                     return false;
                 })
          > 10);
}

TEST_CASE("a save leaves a copy of the book as it was to those who want one, however often it is tried")
{
    const Store store;
    Book book("kept.vlk");
    WriteVlkIniProfileString("Vellumia", "MaxBackups", "2");
    std::string older;
    for (int i = 0; i < 2; i++) {
        const std::string before = contentsOf(book.path);
        book.newSegment(5, "page");
        TestFullDisk(int64_t(before.size()));  // the copy alone finds room
        CHECK(!book.save());
        TestFullDisk(-1);
        // The failed save has already made its copy. If this one made another, .001 would equal
        // .bak; in the second pass it must hold the book from before the first.
        CHECK(book.save());
        CHECK(contentsOf(book.path + ".bak") == before);
        CHECK(contentsOf(book.path + ".001") == older);
        older = before;
    }
    WriteVlkIniProfileString("Vellumia", "MaxBackups", nullptr);
    book.close(1);
    book.open();
    CHECK(book.isAsExpected());
}

TEST_CASE("a program that is killed while it saves costs no book, and no save that was done")
{
    const Store store;
    Book book("killed.vlk");
    OH next = 0;
    for (int i = 0; i < 20; i++) {
        // The first four bytes are for the number of a save, the next four link to the record made
        // before. The first record links to 0, which ends the chain.
        std::string bytes(size_t(i) * 500 + 8, 0);
        std::memcpy(&bytes[4], &next, sizeof next);
        next = book.newSegment(5, bytes);
    }
    must(ObjSetHdrLong(book.file, HDR_BOOK, next));
    book.newHuge(std::string(40000, 0));
    REQUIRE(book.save());

    const std::string program = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "save-book";
    std::mt19937 random(1);
    uint32_t saves = 0;
    for (int round = 0; round < stepsOr(5); round++) {
        CAPTURE(round);
        book.close(1);
        int output[2];
        REQUIRE(pipe(output) == 0);
        const pid_t child = fork();
        if (child == 0) {
            dup2(output[1], 1);
            setenv("TMPDIR", std::getenv("VELLUMIA_HOME"), 1);
            execl(program.c_str(), program.c_str(), book.path.c_str(), nullptr);
            // Reached only if the program couldn't be started. The parent then finds the pipe
            // closed without a dot, and the test fails.
            _exit(127);
        }
        // The parent's own writing end has to go, or the loop that drains the pipe after the kill
        // would wait forever for its end.
        close(output[1]);
        char dots[1000];
        REQUIRE(read(output[0], dots, 1) == 1);
        // Nobody else opens it meanwhile, whatever the other program is about to write.
        REQUIRE(ObjFileOpen(&book.status, currentBookType, book.path.c_str(), nullptr) == 0);
        REQUIRE(book.status == 119);
        usleep(random() % 50'000);
        kill(child, SIGKILL);
        waitpid(child, nullptr, 0);
        saves++;
        for (ssize_t count; (count = read(output[0], dots, sizeof dots)) > 0;)
            saves += uint32_t(count);
        close(output[0]);

        book.open();
        const uint32_t save = ObjGetHdrLong(&book.status, book.file, 4);
        REQUIRE(save >= saves);
        // The kill may fall between a finished save and its dot: after 7 dots the file says 7 or
        // 8. Less would mean that a reported save was lost.
        REQUIRE(save <= saves + 1);
        saves = save;
        for (OH record = next; record != 0;) {
            const OP op = ObjLock(&book.status, book.file, record);
            REQUIRE(op);
            // A different number in any record shows a mix of two saves. The link is read before
            // the unlock, while the record is still held.
            REQUIRE(loadNumber<uint32_t>(op) == save);
            record = loadNumber<OH>(static_cast<char*>(op) + 4);
            ObjUnlock(&book.status, op);
        }
        std::vector<uint32_t> picture(10000);
        REQUIRE(HugeGetData(&book.status, book.file, 1, picture.data(), 40000) == 40000);
        REQUIRE(picture == std::vector<uint32_t>(10000, save));
        const Finding finding = inspect("killed.vlk");
        CAPTURE(finding.text);
        REQUIRE(finding.code == 0);
    }
}

TEST_CASE("opening and saving cost what changes, whatever the size of the book")
{
    const Store store;
    Book book("large.vlk");
    const int segments = std::getenv("VELLUMIA_STEPS") ? 3300 : 300;  // 200 MB, 18 MB
    OH last = 0;
    for (int i = 0; i < segments; i++)
        REQUIRE((last = ObjNewSeg(&book.status, book.file, 5, 62000)));
    REQUIRE(book.save());
    book.close(1);
    const uint64_t readBefore = Disk::read;
    book.open();
    book.write(last, "changed");
    // The limit is below the size of two segments and the same for 300 as for 3300, so reading the
    // whole book would far exceed it.
    CHECK(Disk::read - readBefore < 100'000);
    const uint64_t writtenBefore = Disk::written;
    REQUIRE(book.save());
    CHECK(Disk::written - writtenBefore < 200'000);
}

TEST_CASE("a book whose records come and go, run after run, doesn't grow")
{
    const Store store;
    Book book("runs.vlk");
    size_t size = 0;
    for (int run = 0; run < 8; run++) {
        const OH record = book.newSegment(5, std::string(5000, 'r'));
        REQUIRE(book.save());
        // exchange stores the new size and returns that of the run before. From the third run on,
        // the place freed by one run must serve the next.
        const size_t before = std::exchange(size, contentsOf(book.path).size());
        CHECK((run < 2 || size == before));
        ObjFreeSeg(&book.status, book.file, record);
        REQUIRE(book.save());
        book.close(1);
        book.open();
    }
}

TEST_CASE("what has gone from a book is in its file no more")
{
    const Store store;
    ChangedBook book;
    REQUIRE(book.save());
    const std::string saved = contentsOf(book.path);
    for (const char gone : {'d', 'f', 'r'}) {
        CAPTURE(gone);
        CHECK(saved.find(std::string(50, gone)) == saved.npos);
    }
}

TEST_CASE("a page that has grown leaves nothing where it lay in the file")
{
    const Store store;
    Book book("grown.vlk");
    book.newSegment(5, "behind it");
    const OH page = book.newSegment(5, std::string(3000, 'g'));
    REQUIRE(book.save());
    book.write(page, std::string(3000, 'w'));
    // The page gains 6000 bytes and no longer fits where it lay. Its letters were changed first,
    // so a row of 'g' can only come from the old place.
    book.newRecord(page, 9, std::string(6000, 'n'));
    REQUIRE(book.save());
    CHECK(contentsOf(book.path).find(std::string(50, 'g')) == std::string::npos);
}

TEST_CASE("a copy that fails leaves the file that it was to replace")
{
    const Store store;
    const std::string target = testPath("target.vlk");
    for (const auto kind : {Disk::Dies, Disk::Tears, Disk::LosesPower})
        for (int n = 1;; n++) {
            CAPTURE(kind);
            CAPTURE(n);
            ChangedBook book;
            writeFile(target, "somebody's work");
            Disk::failAt(n, kind);
            ObjFileCOPY(&book.status, book.file, target.c_str(), 1, 0, currentBookType, 0);
            const bool copied = book.status == 0;
            const bool reached = Disk::repair();
            // Only the flush of its name can fail when the copy has taken its place.
            if (copied || contentsOf(target) != "somebody's work")
                REQUIRE(inspect("target.vlk").code == 0);
            if (kind != Disk::LosesPower)
                REQUIRE(book.holds(book.model));
            if (!reached) {
                REQUIRE(copied);
                break;
            }
        }
}
