// Opening books: who may open what, and books that are read through a copy of
// their beginning.

#include "tests/base/objfile/books.h"
#include "tests/base/objfile/disk.h"

#include <fstream>

TEST_CASE("a book that is opened twice is one file until both have closed it")
{
    const Store store;
    Book book("twice.vlk");
    STATUS status;
    CHECK(ObjFileOpen(&status, currentBookType, book.path.c_str(), nullptr) == book.file);
    // The second byte of the state counts how often the book is open, here 2. After one close it
    // is 1, and the shared flag is gone.
    CHECK(must(ObjGetFileState(book.file)) == (OBJ_SHARED | 2 << 8));
    CHECK(ObjFileClose(&status, book.file, 1));
    CHECK(must(ObjGetFileState(book.file)) == 1 << 8);
    // Even a book that is open already is refused if it is asked for with another type.
    CHECK(ObjFileOpen(&status, 0x08000001, book.path.c_str(), nullptr) == 0);
    CHECK(status == 9);
}

// Handles are stored in books, and other writers of books count the same way.
TEST_CASE("new segments fill the directory from the last entry of its first leaf on")
{
    const Store store;
    STATUS status;
    const ObjFile file = must(ObjFileNewTemp(currentBookType));
    std::vector<OH> records;
    for (int i = 0; i < 18; i++)
        records.push_back(ObjNewSeg(&status, file, 5, 10));
    // The upper half is the segment's number. Its first digit counts down from F to 0 through
    // sixteen segments; then the second digit goes up and the first begins at F again.
    CHECK(records[0] == 0xF0000014);
    CHECK(records[1] == 0xE0000014);
    CHECK(records[15] == 0x00000014);
    CHECK(records[16] == 0xF1000014);
    // This is 0xC0000014, in the leaf that holds fifteen others, while the next leaf holds two.
    // The freed entry is taken before a new one there.
    ObjFreeSeg(&status, file, records[3]);
    CHECK(ObjNewSeg(&status, file, 5, 10) == records[3]);  // where most of them are
    CHECK(ObjFileClose(&status, file, 1));
}

TEST_CASE("each reason not to open, save or reach something has its status")
{
    const Store store;
    Book book("refused.vlk");
    const std::string bytes = contentsOf(book.path);
    const size_t start = bytes.find("\x03JBO");
    // Places count from the signature, as a program may lie in front of the book.
    const auto changed = [&](size_t at, char value) {
        std::string copy = bytes;
        copy[start + at] = value;
        return copy;
    };
    const struct {
        const char* name;
        std::string bytes;
        STATUS status;
    } cases[] = {
        {"no book",
         "This is a letter. It is long enough to hold the header of a book, but it doesn't." + std::string(300, '.'),
         3},
        {"a program without a book", "MZ" + std::string(300, 0), 3},
        {"another type", changed(7, 8), 9},
        {"a flag that nobody sets", changed(234, 1), 3},
        {"too short", "short", 3},
    };
    STATUS status;
    for (const auto& c : cases) {
        CAPTURE(c.name);
        writeFile(testPath("case.vlk"), c.bytes);
        CHECK(ObjFileOpen(&status, currentBookType, testPath("case.vlk").c_str(), nullptr) == 0);
        CHECK(status == c.status);
    }
    CHECK(ObjFileOpen(&status, currentBookType, testPath("missing.vlk").c_str(), nullptr) == 0);
    CHECK(status == 2);

    const ObjFile fresh = must(ObjFileNewTemp(currentBookType));
    CHECK(ObjFileSave(fresh, 0, 0).status() == Status(17));
    // The target is a book that is open here, which is refused although the argument 1 is given.
    // The next copy passes 0 and meets a file that the loop above has left.
    ObjFileCOPY(&status, fresh, book.path.c_str(), 1, 0, currentBookType, 0);
    CHECK(status == 77);
    ObjFileCOPY(&status, fresh, testPath("case.vlk").c_str(), 0, 0, currentBookType, 0);
    CHECK(status == 43);
    CHECK(ObjFileClose(&status, fresh, 1));
    CHECK(ObjGetHdrLong(&status, fresh, 0) == 0);
    CHECK(status == 5);

    CHECK(ObjGetHdrLong(&status, book.file, 239) == 0);
    CHECK(status == 4);
    CHECK(ObjLock(&status, book.file, 0x12340014) == nullptr);
    CHECK(status == 6);
    const OH record = book.model.records.begin()->first;
    const OP op = ObjLock(&status, book.file, record);
    // The segment is there but has no record at this handle. The failed call must not leave a lock
    // behind, which the count of 1 shows.
    CHECK(ObjLock(&status, book.file, record + 2) == nullptr);
    CHECK(Status(status) == Status::Damaged);
    CHECK(ObjGetSegLockCount(op) == 1);
    // Together with the first lock these 254 make 255, the most a segment takes. One more is
    // refused and leaves the count as it was.
    for (int i = 1; i < 255; i++)
        ObjLock(&status, book.file, record);
    CHECK(ObjLock(&status, book.file, record) == nullptr);
    CHECK(status == 44);
    CHECK(ObjGetSegLockCount(op) == 255);
    CHECK(HugeNewData(book.file, 0).status() == Status::BadArgument);
}

TEST_CASE("a book that can't be written opens for reading, and its changes are refused")
{
    const Store store;
    Book book("fixed.vlk");
    book.close(1);
    REQUIRE(SetFileAttributes(book.path, FILE_ATTRIBUTE_READONLY));
    book.open();
    CHECK(must(ObjGetFileState(book.file)) == (OBJ_READ_ONLY | 1 << 8));
    CHECK(book.isAsExpected());
    book.write(book.model.records.begin()->first, "changed");
    // Closing with 0 wants the change saved, which fails with 34. The book stays open and still
    // holds the change, until closing with 1 gives it up.
    CHECK(ObjFileClose(&book.status, book.file, 0) == 0);
    CHECK(book.status == 34);
    CHECK(book.isAsExpected());
    book.close(1);
    SetFileAttributes(book.path, FILE_ATTRIBUTE_NORMAL);
}

// Reads a book on a slow disc whose own bytes have changed since the copy was made.
TEST_CASE("the beginning of a book on a slow disc is read from its copy")
{
    const Store store;
    // Kind 1 has its copy made in a temporary file while the book is opened. Kind 2 finds a copy
    // that is ready and named in the settings.
    for (const uint32_t kind : {1, 2}) {
        CAPTURE(kind);
        Book book("slow.vlk");
        const OH record = book.newSegment(5, "from the copy");
        // Twice: the first copy tells how long the second will be.
        must(ObjSetHdrLong(book.file, HDR_FLAGS, kind));
        const std::string disc = testPath("disc.vlk");
        for (int i = 0; i < 2; i++) {
            ObjFileCOPY(&book.status, book.file, disc.c_str(), 1, 0, currentBookType, 0);
            REQUIRE(book.status == 0);
            must(ObjSetHdrLong(book.file, HDR_CACHE_LENGTH, uint32_t(contentsOf(disc).size())));
        }
        book.close(1);

        std::string bytes = contentsOf(disc);
        const size_t start = bytes.find("\x03JBO");
        const std::string copy = testPath("disc.cache");
        // The copy begins at the signature and bears another one, with the rest unchanged. The
        // letter C is written as \x43 because \x03C would be read as a single number.
        writeFile(copy, "\x03\x43LV" + bytes.substr(start + 4));
        WriteVlkIniProfileString("Cache Files", "disc.vlk", kind == 2 ? copy.c_str() : nullptr);
        // Both texts have 13 letters, so the record changes in its place and nothing behind it
        // moves.
        const auto changeDisc = [&] {
            std::fstream file(std::string(std::getenv("VELLUMIA_HOME")) + "/disc.vlk",
                              std::ios::in | std::ios::out | std::ios::binary);
            file.seekp(std::streamoff(bytes.find("from the copy")));
            file << "from the disc";
        };

        // The ready copy exists by now, so the disc may change before the book is opened. For kind
        // 1 the change has to wait until the copy has been made from the old bytes.
        if (kind == 2)
            changeDisc();
        Disk::isCdrom = true;
        book.path = disc;
        book.open();
        Disk::isCdrom = false;
        if (kind == 1)
            changeDisc();
        CHECK(std::string(must(ObjGetCacheFileName(book.file))).ends_with(kind == 1 ? "temporary" : "\\disc.cache"));
        const OP op = ObjLock(&book.status, book.file, record);
        REQUIRE(op);
        CHECK(std::string(static_cast<char*>(op), 13) == "from the copy");
        ObjUnlock(&book.status, op);
        // Changes go behind the copy in the temporary file.
        book.newHuge(std::string(5000, 'h'));
        CHECK(book.isAsExpected());
        // Once it is saved, the copy is out of date.
        book.write(record, "from the save");
        REQUIRE(book.save());
        // With little memory the new segment pushes others out, so the check that follows has to
        // read them from the file again.
        startCache({}, Store::Little);
        book.newSegment(5, "needs the memory");
        CHECK(book.isAsExpected());
    }
}

// Who is told that a record has changed.
TEST_CASE("a change tells the segment's principal record and the book")
{
    const Store store;
    Book book("told.vlk");
    const OH bookRecord = book.newSegment(1, "book");
    must(ObjSetHdrLong(book.file, HDR_BOOK, bookRecord));
    const OH page = book.newSegment(5, "page");

    // Static, because the hook captures nothing and still has to reach it.
    static std::vector<OH> told;
    ObjStoreHooks hooks;
    hooks.send = [](STATUS* status, int slot, OP record, int number, ARG value, ARG) -> ARG {
        if (slot == 2 && number == 17055 && value == -1)
            told.push_back(ObjOPtoOH(status, record));
        return 0;
    };
    setStoreHooks(hooks);
    // A touched record of class 9 or 57 tells its page, one of class 42 tells itself, and the book
    // hears of it after them. Classes 58 and 37 tell nobody.
    const struct {
        uint16_t classNumber;
        bool tellsItself, tells;
    } cases[] = {
        {9, false, true}, {42, true, true}, {57, false, true}, {58, false, false}, {37, false, false},
    };
    for (const auto& c : cases) {
        CAPTURE(c.classNumber);
        const OH record = book.newRecord(page, c.classNumber, "record");
        const OP op = ObjLock(&book.status, book.file, record);
        // Making and locking the record may have sent messages too, and those don't belong to the
        // touch.
        told.clear();
        ObjTouch(op, 1);
        ObjUnlock(&book.status, op);
        CHECK(told == (c.tells ? std::vector<OH>{c.tellsItself ? record : page, bookRecord} : std::vector<OH>{}));
    }
    setStoreHooks({});
}

TEST_CASE("a segment that its class refuses is read from the book as it was saved")
{
    const Store store(Store::Little);
    Book book("refusing.vlk");
    const OH record = book.newSegment(5, "good");
    REQUIRE(book.save());
    int table = 0;
    must(ObjSetClassTable(book.file, &table));
    ObjStoreHooks hooks;
    hooks.send = [](STATUS* status, int, OP segment, int number, ARG, ARG) -> ARG {
        *status = number == 14 && std::memcmp(segment, "bad", 3) == 0 ? 116 : 0;
        return 0;
    };
    setStoreHooks(hooks);
    book.write(record, "bad");
    // These push the changed segment out of memory. The hook refuses it at that point, so the
    // change is lost and the next lock finds what was saved.
    for (int i = 0; i < 20; i++)
        book.newSegment(5, "others need the memory");
    const OP op = ObjLock(&book.status, book.file, record);
    REQUIRE(op);
    CHECK(std::string(static_cast<char*>(op), 4) == "good");
    ObjUnlock(&book.status, op);
    setStoreHooks({});
}

// Of a book in parts: while one is fetched, scripts run.
TEST_CASE("whatever is read, others may read the same meanwhile")
{
    static int readsToGo;
    static ObjFile file;
    static OH page;
    static uint16_t picture;
    static OP seenMeanwhile;
    static decltype(ObjFileStream::serve) serve;

    const Store store;
    Book book("waits.vlk");
    page = book.newSegment(5, "page");
    picture = book.newHuge("picture");
    REQUIRE(book.save());
    // Each round lets others in at a later read. When a round ends before its read has come, each
    // read has had its turn.
    for (int waiting = 1;; waiting++) {
        CAPTURE(waiting);
        // Opening the book anew forgets what was loaded, so the reads start from the beginning.
        book.close(1);
        book.open();
        file = book.file;
        readsToGo = waiting;
        ObjFileStream& stream = *fileOfNumber[file]->book;
        serve = std::exchange(stream.serve, [](StreamRequest request, ObjFileStream* from) {
            // True just once in a round: the reads made inside come through here too, but they
            // take the count below 0 and go straight on.
            if (--readsToGo == 0) {
                // The reads inside use the same stream and overwrite its request. Without putting
                // these three back, the outer read would fetch the wrong bytes to the wrong place.
                const auto [position, buffer, count] = std::tuple(from->position, from->buffer, from->count);
                STATUS status;
                seenMeanwhile = ObjLock(&status, file, page);
                ObjUnlock(&status, seenMeanwhile);
                HugeGetData(&status, file, picture, nullptr, 0);
                std::tie(from->position, from->buffer, from->count) = std::tuple(position, buffer, count);
            }
            return serve(request, from);
        });
        const OP seen = ObjLock(&book.status, file, page);
        CHECK(book.isAsExpected());
        stream.serve = serve;
        if (readsToGo > 0)
            break;
        // Both have to get the same address. Two would mean that the segment was loaded twice, and
        // a change to one would be missing in the other.
        CHECK(seen == seenMeanwhile);
        ObjUnlock(&book.status, seen);
    }
}
