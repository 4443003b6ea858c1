// Saved books before a witness that shares no code with the store.

#include "tests/base/objfile/books.h"

TEST_CASE("a book that was changed and saved many times is sound to a witness")
{
    const Store store;
    Book book("witness.vlk");
    std::mt19937 random(1);
    for (int round = 0; round < 8; round++) {
        CAPTURE(round);
        const OH segment = book.newSegment(5, randomText(random, 100));
        const OP op = ObjLock(&book.status, book.file, segment);
        for (int i = 0; i < 20; i++)
            REQUIRE(must(ObjNewNearHandle(op, 7, random() % 300)) != noNearHandle);
        // 70,000 is more than 16 bits can count, so this record can't lie in a heap of 64 KB like
        // the others.
        REQUIRE(must(ObjNewNearHandle(op, 7, 70'000)) != noNearHandle);
        // Leaves a gap among the handles for the witness to cope with.
        REQUIRE(must(ObjFreeNearHandle(op, 3)));
        ObjUnlock(&book.status, op);
        for (int i = 0; i < 30; i++)
            book.newRecord(segment, 7, randomText(random, random() % 500 + 1));
        book.newHuge(randomText(random, 5000));
        // From the fourth round on, the segment of the record with the highest handle is freed.
        // The model still lists its records, so isAsExpected can't be asked after this.
        if (round > 2)
            ObjFreeSeg(&book.status, book.file, std::prev(book.model.records.end())->first);
        // The witness reads the file, so it sees only what was saved.
        REQUIRE(book.save());
        const Finding finding = inspect("witness.vlk");
        CAPTURE(finding.text);
        REQUIRE(finding.code == 0);
    }
}

TEST_CASE("the witness finds what was damaged")
{
    const Store store;
    Book book("damage.vlk");
    const OH segment = book.newSegment(5, "principal");
    const OP op = ObjLock(&book.status, book.file, segment);
    REQUIRE(must(ObjNewNearHandle(op, 7, 20)) == 1);
    ObjUnlock(&book.status, op);
    const OH freed = book.newRecord(segment, 7, "a record that is freed");
    book.newRecord(segment, 7, "another");
    // Freed between two others in use, so that the saved heap has a free block to damage.
    REQUIRE(ObjFree(&book.status, book.file, freed));
    book.newHuge("huge");
    REQUIRE(book.save());
    // Everything was saved just before, so discarding loses nothing, and the file is free to be
    // overwritten below.
    book.close(1);

    const std::string path = testPath("damage.vlk"), sound = contentsOf(path);
    const Finding before = inspect("damage.vlk");
    CAPTURE(before.text);
    // The untouched book must pass, or the findings below would prove nothing.
    REQUIRE(before.code == 0);
    char name[20];
    std::snprintf(name, sizeof name, "segment %04x", segment >> 16);
    // The witness tells where each part lies in the file, so the damage can be aimed without
    // asking the store.
    const size_t header = before.positionOf("header"), leaf = before.positionOf("directory 3/000"),
                 image = before.positionOf(name), huge = before.positionOf("huge page 0"),
                 hugeData = before.positionOf("huge data");
    // An entry has 24 bytes and is chosen by the top four bits of the handle: 0x20010000 would be
    // entry 2, 48 bytes into the leaf. The 16-bit size at offset 12 of the entry leads from the
    // start of the segment to its tables.
    const size_t entry = leaf + 24 * (segment >> 28), tables = image + loadNumber<uint16_t>(&sound[entry + 12]);

    // Each case overwrites 16 bits at one place in the file and names a piece of the text that the
    // witness must then print.
    const struct {
        const char* name;
        size_t at;
        uint16_t value;
        const char* found;
    } cases[] = {
        {"number of segments", header + 274, 9, "9 are counted"},
        {"unknown flag", header + 234, 1, "flags"},
        {"root of the directory", header + 272, 0xFFFF, "behind the file"},
        {"free list", header + 268, 8, "free list has"},
        {"number of a segment", image, 5, "is called"},
        {"class of a segment", entry + 22, 6, "its class is 5"},
        {"size of a segment", entry + 12, 40, "hold a heap"},
        {"place of a segment", entry, uint16_t(image + 4), "damaged"},
        {"link of a block", image + 10, 0xFFF1, "leads to"},
        {"free block", image + 4, 16, "list of free blocks breaks"},
        {"blocks in use", image + 8, 0x8007, "blocks are in use"},
        {"version of the tables", tables, 2, "tables have version 2"},
        {"place in the directory", leaf - 0, uint16_t(hugeData), "damaged"},
        {"size of huge data", huge + 12, 0xFFFF, "huge data"},
    };
    for (const auto& c : cases) {
        CAPTURE(std::string(c.name));
        // Starts from the sound bytes each time, so damage from one case doesn't reach the next.
        std::string bytes = sound;
        storeNumber<uint16_t>(&bytes[c.at], c.value);
        writeFile(path, bytes);
        // The store may open it all the same, and then finds its records sound.
        for (const char* const switches : {"", "--check"}) {
            const Finding finding = inspect("damage.vlk", switches);
            CAPTURE(finding.text);
            CHECK(finding.code == 1);
            CHECK(finding.text.find(c.found) != std::string::npos);
        }
    }
}

TEST_CASE("a book behind a program gets its code page, and the program stays whole")
{
    const Store store;
    Book book("program.vlk");
    book.close(1);
    const std::string before = contentsOf(book.path);
    const size_t header = inspect("program.vlk").positionOf("header");
    // At 0 there would be no program in front, and the comparison below would hold for an empty
    // piece.
    REQUIRE(header > 0);
    REQUIRE(inspect("program.vlk", "--codepage 1250").code == 0);
    // Only the part before the header is compared, since the code page is written to the book
    // behind it.
    CHECK(contentsOf(book.path).starts_with(before.substr(0, header)));
    CHECK(inspect("program.vlk").text.find("code page 1250") != std::string::npos);
}
