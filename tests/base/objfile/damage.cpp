// Books that are cut short or hold wrong bytes: each opens or is refused with a
// status, and working with it harms nothing else.

#include "tests/base/objfile/books.h"

namespace {

// All places take minutes.
const size_t stride = std::getenv("VELLUMIA_LONG_TESTS") ? 1 : 11;

// Everything that the store holds, in the smallest book that has it.
struct SmallBook : Book {
    std::string bytes;
    size_t start;  // of the book behind its program

    SmallBook() : Book("small.vlk")
    {
        const OH page = newSegment(5, "page");
        newRecord(page, 9, "button");
        const OP op = ObjLock(&status, file, page);
        const uint16_t handle = ObjNewNearHandle(&status, op, 0, 10);
        REQUIRE(handle != noNearHandle);
        ObjUnlock(&status, op);
        newHuge("picture");
        REQUIRE(save());
        close(1);
        bytes = contentsOf(path);
        start = bytes.find("\x03JBO");
        REQUIRE(start != std::string::npos);
    }

    // Opens other bytes in the book's place and works with them.
    void use(std::string_view damaged)
    {
        writeFile(path, damaged);
        file = ObjFileOpen(&status, currentBookType, path.c_str(), nullptr);
        if (!file) {
            REQUIRE(status != 0);
            return;
        }
        holds(model);
        for (const auto& [record, wanted] : model.records) {
            const OP op = ObjLock(&status, file, record);
            if (!op)
                continue;
            if (const OP more = ObjNearHandleToOP(op, 1))
                ObjNearSize(&status, more);
            ObjNewNear(&status, op, 9, 300);
            ObjFreeNear(&status, op, uint16_t(record));
            ObjUnlock(&status, op);
        }
        ObjNewSeg(&status, file, 5, 100);
        HugeNewData(&status, file, 50);
        ObjFileSave(&status, file, 0, 0);
        REQUIRE(ObjFileClose(&status, file, 1));
        file = 0;
    }
};

}

TEST_CASE("a book that is cut short harms nobody")
{
    const Store store;
    SmallBook book;
    for (size_t length = book.start; length < book.bytes.size(); length += stride) {
        CAPTURE(length);
        book.use(std::string_view(book.bytes).substr(0, length));
    }
}

TEST_CASE("a wrong byte anywhere in a book harms nobody")
{
    const Store store;
    SmallBook book;
    std::mt19937 random(1);
    for (size_t at = book.start; at < book.bytes.size(); at += stride)
        for (const int change : {1, 0x80, int(random() % 255 + 1)}) {
            CAPTURE(at);
            CAPTURE(change);
            std::string damaged = book.bytes;
            damaged[at] = char(damaged[at] ^ change);
            book.use(damaged);
        }
}
