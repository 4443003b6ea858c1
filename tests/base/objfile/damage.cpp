// Books that are cut short or hold wrong bytes: each opens or is refused with a
// status, and working with it harms nothing else.

#include "tests/base/objfile/books.h"
#include "tools/longloops.h"

namespace {

// All places take minutes.
constexpr size_t share = 31;

// Everything that the store holds, in the smallest book that has it.
struct SmallBook : Book {
    std::string bytes;
    size_t start;  // of the book behind its program

    SmallBook() : Book("small.vlk")
    {
        const OH page = newSegment(5, "page");
        newRecord(page, 9, "button");
        const OP op = ObjLock(&status, file, page);
        // Gives the page memory of its own behind a near handle, so that damage can hit this kind
        // of data as well.
        const uint16_t handle = must(ObjNewNearHandle(op, 0, 10));
        REQUIRE(handle != noNearHandle);
        ObjUnlock(&status, op);
        newHuge("picture");
        REQUIRE(save());
        close(1);
        // Read after closing, so that the bytes are those of a finished file.
        bytes = contentsOf(path);
        start = bytes.find("\x03JBO");
        REQUIRE(start != std::string::npos);
    }

    // Opens other bytes in the book's place and works with them.
    void use(std::string_view damaged)
    {
        // A book may be refused, but then a status has to say why. If it opens, the calls below
        // may fail in whatever way they like; what counts is that they come back and that the book
        // can be closed.
        writeFile(path, damaged);
        file = ObjFileOpen(&status, currentBookType, path.c_str(), nullptr);
        if (!file) {
            REQUIRE(status != 0);
            return;
        }
        // The answer is ignored, since damage may have cost records. The call is there to read
        // everything that the model knows.
        holds(model);
        for (const auto& [record, wanted] : model.records) {
            const OP op = ObjLock(&status, file, record);
            if (!op)
                continue;
            // In a damaged book handle 1 may lead nowhere, so its size is asked for only if there
            // is an address.
            if (const OP more = ObjNearHandleToOP(op, 1))
                ObjNearSize(more);
            ObjNewNear(&status, op, 9, 300);
            // The lower half of the record's own handle serves as a near handle here, whether or
            // not there is such a one.
            ObjFreeNear(&status, op, uint16_t(record));
            ObjUnlock(&status, op);
        }
        ObjNewSeg(&status, file, 5, 100);
        (void)HugeNewData(file, 50);
        (void)ObjFileSave(file, 0, 0);
        // Closing with 1 doesn't depend on the save before it, which may have failed.
        REQUIRE(ObjFileClose(&status, file, 1));
        file = 0;
    }
};

}

TEST_CASE("a book that is cut short harms nobody")
{
    const Store store;
    SmallBook book;
    // Places count from the book's signature, so the program in front of it stays whole and the
    // shortest lengths cut into the header.
    for (const size_t behind : placesToTry(book.bytes.size() - book.start, share)) {
        const size_t length = book.start + behind;
        CAPTURE(length);
        book.use(std::string_view(book.bytes).substr(0, length));
    }
}

TEST_CASE("a wrong byte anywhere in a book harms nobody")
{
    const Store store;
    SmallBook book;
    // The fixed seed makes a failure come back in the next run with the same bytes.
    std::mt19937 random(1);
    for (const size_t behind : placesToTry(book.bytes.size() - book.start, share))
        for (const int change : {1, 0x80, int(random() % 255 + 1)}) {
            const size_t at = book.start + behind;
            CAPTURE(at);
            CAPTURE(change);
            std::string damaged = book.bytes;
            // None of the changes is 0, so the byte is sure to differ: the first flips its lowest
            // bit, 0x80 its highest, and the third some mixture.
            damaged[at] = char(damaged[at] ^ change);
            book.use(damaged);
        }
}

TEST_CASE("a wrong bit in the list of free space costs no record, and no room")
{
    const Store store;
    Book made("free.vlk");
    // This segment is saved before the larger ones are made and is freed after them, so it leaves
    // a gap for the list of free space.
    const OH hole = made.newSegment(5, std::string(300, 'h'));
    REQUIRE(made.save());
    for (const char letter : {'a', 'b', 'c'}) {
        // With tables, whose length the directory doesn't tell.
        const OP op = ObjLock(&made.status, made.file, made.newSegment(5, std::string(5000, letter)));
        REQUIRE(must(ObjNewNearHandle(op, 0, 10)) != noNearHandle);
        ObjUnlock(&made.status, op);
    }
    REQUIRE(made.save());
    ObjFreeSeg(&made.status, made.file, hole);
    made.model.records.erase(hole);
    REQUIRE(made.save());
    // Has to be asked before the book is closed, while the file's header is still in memory.
    const uint32_t list = fileOfNumber[made.file]->header.freePos;
    made.close(1);
    const std::string sound = contentsOf(made.path);

    const uint16_t extents = loadNumber<uint16_t>(&sound[list]);
    REQUIRE(extents > 1);
    const auto changeBits = [&](size_t from, size_t bytes) {
        // Bits are numbered through the whole file: bit 8 * list + 11 is bit 3 of the byte at list
        // + 1. Each round starts from the sound bytes, so one bit is wrong at a time.
        for (size_t bit = 8 * from; bit < 8 * (from + bytes); bit++) {
            CAPTURE(bit);
            std::string damaged = sound;
            damaged[bit / 8] ^= char(1 << bit % 8);
            Book book("free.vlk", damaged, made.model);
            // A small and a large segment make the book look for room in the damaged list. Had the
            // list offered a place in use, one of the records would be overwritten.
            book.newSegment(5, std::string(200, 's'));
            book.newSegment(5, std::string(2000, 'l'));
            REQUIRE(book.save());
            book.close(1);
            // The new segments hold 2200 bytes. A file that grows by 4000 or more has lost room or
            // has taken a wrong length for true.
            REQUIRE(contentsOf(book.path).size() < sound.size() + 4000);
            book.open();
            REQUIRE(book.isAsExpected());
        }
    };
    changeBits(list, 4 + 8u * extents);
    changeBits(sound.find("\x03JBO") + 264, 6);  // where it lies, and how long it is
}

TEST_CASE("what is deleted from a damaged book takes nothing along that lies in the same place")
{
    const Store store;
    Book made("overlap.vlk");
    const OH earlier = made.newSegment(5, "deleted before");
    const uint16_t wrong = made.newHuge(std::string(3000, 'w'));
    made.newHuge(std::string(3000, 'b'));
    made.newHuge(std::string(9000, 'c'));
    REQUIRE(made.save());
    // Entries of huge data take 12 bytes, so entry 2 would begin 24 bytes behind the start of its
    // page.
    const uint32_t entry = fileOfNumber[made.file]->huge.pageOf(wrong).bookPos + 12u * wrong;
    made.close(1);
    std::string damaged = contentsOf(made.path);
    // 3000 is 0x0BB8. Its second byte turns from 0x0B into 0x1B, which makes 0x1BB8, or 7096.
    damaged[entry + 1] ^= 0x10;  // 4096 bytes longer
    made.model.huge.erase(wrong);
    made.model.records.erase(earlier);
    Book book("overlap.vlk", damaged, made.model);
    ObjFreeSeg(&book.status, book.file, earlier);
    REQUIRE(book.save());
    // Frees 7096 bytes by the entry's word, though 3000 belong to it. The blocks of b and c are
    // still in the model, so the last check finds out whether they have suffered.
    must(HugeFreeData(book.file, wrong));
    REQUIRE(book.save());
    CHECK(book.isAsExpected());
}

TEST_CASE("a segment that bears another number isn't taken for the one that was asked for")
{
    const Store store;
    Book made("numbers.vlk");
    const OH record = made.newSegment(5, "page");
    REQUIRE(made.save());
    // The upper half of a handle is the number of the segment, and the directory tells where that
    // segment lies in the file.
    const uint32_t image = fileOfNumber[made.file]->directory.findLoaded(uint16_t(record >> 16))->bookPos;
    made.close(1);
    std::string damaged = contentsOf(made.path);
    damaged[image] ^= 1;
    Book book("numbers.vlk", damaged, made.model);
    CHECK(ObjLock(&book.status, book.file, record) == nullptr);
    CHECK(Status(book.status) == Status::Damaged);
}

TEST_CASE("what the directory calls unreadable is not read, also after a save")
{
    const Store store;
    Book made("unreadable.vlk");
    const OH record = made.newSegment(5, "page");
    REQUIRE(made.save());
    const auto segment = uint16_t(record >> 16);
    const Directory& directory = fileOfNumber[made.file]->directory;
    // Four bits of the segment's number choose an entry at each level. Number 0xE000 leads to
    // entry 14 of the first block, 336 bytes behind its start, and to entry 0 of the second.
    const uint32_t entries[] = {directory.block(3, segment).bookPos + 24u * (segment >> 12),
                                directory.block(2, segment).bookPos + 20u * (segment >> 8 & 15)};
    made.close(1);
    const std::string sound = contentsOf(made.path);
    for (const uint32_t entry : entries) {
        std::string damaged = sound;
        damaged[entry + 9] |= char(0x80);
        // The model is empty because the records behind the marked entry can't be expected any
        // more.
        Book book("unreadable.vlk", damaged, {});
        // Something new has to be saved, so that the mark is tested after the book has been
        // written and opened again.
        book.newSegment(5, "later");
        REQUIRE(book.save());
        book.close(1);
        book.open();
        CHECK(!ObjLock(&book.status, book.file, record));
        CHECK(book.status == Status::ReadFailed);
    }
}

TEST_CASE("segments that lie over each other don't fill the memory")
{
    const Store store(Store::Little);
    Book book("nested.vlk");
    std::vector<OH> pages;
    const std::string marks[] = {"first of them", "second of them", "third of them"};
    for (const std::string& mark : marks) {
        pages.push_back(book.newSegment(5, "page"));
        const OP op = ObjLock(&book.status, book.file, pages.back());
        const uint16_t handle = must(ObjNewNearHandle(op, 0, 100'000));
        // The mark goes to the beginning of the large piece, where the search in the file's bytes
        // finds it later.
        mark.copy(static_cast<char*>(ObjNearHandleToOP(op, handle)), mark.size());
        ObjUnlock(&book.status, op);
    }
    REQUIRE(book.save());
    const auto isLoaded = [&](OH page) {
        const OP op = ObjLock(&book.status, book.file, page);
        if (op)
            ObjUnlock(&book.status, op);
        return op != nullptr;
    };
    // Sound ones are read as often as memory has let them go.
    book.close(1);
    book.open();
    // Reading the same sound segments again and again must not count as if they were ever more
    // data.
    for (int round = 0; round < 3; round++)
        CHECK(std::ranges::all_of(pages, isLoaded));
    book.close(1);

    // Each is to reach to the end of the last one.
    std::string bytes = contentsOf(book.path);
    // A mark lies 6 bytes behind the start of its bank, and the bank's length is stored 8 bytes
    // before that start.
    constexpr size_t headBytes = 6, lengthBefore = 8;
    std::vector<size_t> banks;
    for (const std::string& mark : marks)
        banks.push_back(bytes.find(mark) - headBytes);
    // The order in the file need not be the order in which the pages were made.
    std::ranges::sort(banks);
    // If banks began at 1000, 102000 and 204000 and the last were 100500 long, the end would be
    // 304500 and the first bank would claim 303500 bytes.
    const size_t end = banks.back() + loadNumber<uint32_t>(&bytes[banks.back() - lengthBefore]);
    for (const size_t bank : banks)
        storeNumber<uint32_t>(&bytes[bank - lengthBefore], uint32_t(end - bank));
    writeFile(book.path, bytes);

    book.open();
    CHECK(!std::ranges::all_of(pages, isLoaded));
}

TEST_CASE("a copy of a book whose huge data lie over each other doesn't fill the disk")
{
    const Store store;
    Book book("overlaid.vlk");
    for (const size_t length : {100'000, 10, 10})
        book.newHuge(std::string(length, 'x'));
    REQUIRE(book.save());
    book.close(1);
    std::string bytes = contentsOf(book.path);
    const std::string_view stored = std::string_view(bytes).substr(bytes.find("\x03JBO"));
    const ObjFileHeader header = must(readRecord<ObjFileHeader>(std::as_bytes(std::span(stored))));
    constexpr size_t entryBytes = storedSize<HugeDataEntry>();
    const size_t first = header.hugePos + storedSize<HugePageHeader>();
    // Three entries now claim the same 100,000 bytes. A copy that believed them would write about
    // 300,000 from a file not much larger than a third of that.
    for (const size_t other : {first + entryBytes, first + 2 * entryBytes})
        bytes.replace(other, entryBytes, bytes.substr(first, entryBytes));
    writeFile(book.path, bytes);

    book.open();
    ObjFileCOPY(&book.status, book.file, testPath("copy.vlk").c_str(), 1, 0, currentBookType, 0);
    CHECK(book.status == Status::Damaged);
}
