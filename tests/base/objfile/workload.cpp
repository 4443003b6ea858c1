// A book under random work, against a plain model.

#include "tests/base/objfile/books.h"

#include "common/guards.h"
#include "tools/longloops.h"

#include <array>

namespace {

// The map must not be empty, or the remainder would be taken by zero. Callers see to that:
// change() never frees the last record and tests the huge data first.
template<class Map> auto anyOf(Map& map, std::mt19937& random)
{
    return std::next(map.begin(), ptrdiff_t(random() % map.size()));
}

// A record with a handle more, less or of another size, in this segment.
void changeHandled(Book& book, OH anyOfSegment, std::mt19937& random)
{
    auto& handled = book.model.handled;
    // The upper 16 bits of an OH name the segment, the lower 16 the record in it. For 0x00030012
    // the range runs from 0x00030000 to 0x0003FFFF.
    const OH segment = anyOfSegment & 0xFFFF0000;
    const auto first = handled.lower_bound(segment), behind = handled.upper_bound(segment | 0xFFFF);
    const auto count = size_t(std::distance(first, behind));
    // One time in ten the size may go up to 100,000, beyond what 16 bits hold.
    const auto size = uint32_t(random() % (random() % 10 ? 400 : 100'000) + 1);
    const OP op = ObjLock(&book.status, book.file, anyOfSegment);
    REQUIRE(op);
    // Unlocks on every way out, also on the early return and when a REQUIRE throws.
    const AtExit unlock([&] { ObjUnlock(&book.status, op); });
    // Three choices beyond the existing records mean a new one, so an empty segment always gets
    // one. At nine records additions and frees balance: 3 of 12 add, and a third of the other 9 of
    // 12 free.
    const size_t chosen = random() % (count + 3);
    uint16_t handle = 0;
    if (chosen >= count) {
        handle = must(ObjNewNearHandle(op, 7, size));
        REQUIRE(handle != noNearHandle);
        REQUIRE(!handled.contains(segment | handle));
    } else {
        const OH record = std::next(first, ptrdiff_t(chosen))->first;
        handle = uint16_t(record);
        if (random() % 3 == 0) {
            REQUIRE(must(ObjFreeNearHandle(op, handle)));
            handled.erase(record);
            return;
        }
        // The handle must survive the change of size, since the model's key is made of it.
        REQUIRE(must(ObjReallocNearHandle(op, handle, size)) == handle);
    }
    // Makes the entry or replaces the old one. The whole record is then filled anew, so old and
    // new sizes need no separate handling.
    Model::Record& record = handled[segment | handle];
    record = {7, randomText(random, size)};
    std::memcpy(ObjNearHandleToOP(op, handle), record.bytes.data(), size);
}

// All that lies in the segment of a record, in a new one. Both must find room in memory.
void copySegment(Book& book, OH anyOfSegment)
{
    // Running out of memory is a permitted outcome, and the model then stays as it was.
    const auto copied = ObjCopySeg(book.file, anyOfSegment, book.file);
    if (copied.status() == Status::NoMemory)
        return;
    const OH copy = must(copied) & 0xFFFF0000, segment = anyOfSegment & 0xFFFF0000;
    for (auto* const records : {&book.model.records, &book.model.handled}) {
        const auto behind = records->upper_bound(segment | 0xFFFF);
        // The copy's records keep their lower 16 bits. New entries may land between the segment's
        // last one and the end of the range and be visited too; they are then assigned to
        // themselves, and the loop still ends.
        for (auto next = records->lower_bound(segment); next != behind; ++next)
            (*records)[copy | uint16_t(next->first)] = next->second;
    }
}

// Makes one random change to the book and the same one to the model. New records and overwriting
// come up more often than the rest. The model must hold at least one record on entry, and does so
// on return.
void change(Book& book, std::mt19937& random)
{
    auto& records = book.model.records;
    auto& huge = book.model.huge;
    const auto length = [&] { return size_t(random() % (random() % 20 ? 200 : 20000)) + 1; };
    const auto record = anyOf(records, random);
    switch (random() % 12) {
    case 0:
        book.newSegment(uint16_t(random() % 57 + 1), randomText(random, length()));
        break;
    case 1:
    case 2:
    case 3:
        book.newRecord(record->first, uint16_t(random() % 57 + 1), randomText(random, length()));
        break;
    case 4:
    case 5:
        book.write(record->first, randomText(random, record->second.bytes.size()));
        break;
    case 6: {
        const OP op = ObjLock(&book.status, book.file, record->first);
        REQUIRE(op);
        auto& [classNumber, bytes] = record->second;
        const size_t size = length();
        // Zero leaves the model as it is. Otherwise the answer is the record's offset, which may
        // be a new one. A shrunk record loses its tail in the model, while a grown one keeps its
        // old length there.
        if (const uint16_t offset = ObjReallocNear(&book.status, op, uint16_t(record->first), uint32_t(size))) {
            bytes.resize(std::min(bytes.size(), size));
            // A map's key can't be changed in place, so the entry is taken out and put back under
            // its new offset.
            auto node = records.extract(record);
            node.key() = (node.key() & 0xFFFF0000) | offset;
            records.insert(std::move(node));
        }
        ObjUnlock(&book.status, op);
        break;
    }
    case 7:
        if (records.size() > 1) {
            REQUIRE(ObjFree(&book.status, book.file, record->first));
            const OH segment = record->first & 0xFFFF0000;
            records.erase(record);
            // The last one takes the segment with it.
            const auto next = records.lower_bound(segment);
            // No record of the segment is left if the next key lies beyond its range. The records
            // with handles went with it and leave the model too.
            if (next == records.end() || next->first > (segment | 0xFFFF))
                std::erase_if(book.model.handled,
                              [&](const auto& handled) { return (handled.first & 0xFFFF0000) == segment; });
        }
        break;
    case 8:
        book.newHuge(randomText(random, random() % 100000 + 1));
        break;
    case 9:
        changeHandled(book, record->first, random);
        break;
    case 10:
        copySegment(book, record->first);
        break;
    default:
        if (huge.empty())
            break;
        const auto data = anyOf(huge, random);
        if (random() % 2) {
            must(HugeFreeData(book.file, data->first));
            huge.erase(data);
        } else {
            // A part of it: the rest stays.
            const std::string part = randomText(random, random() % data->second.size() + 1);
            // The part is 1 byte up to the whole length, so the data never grows, and the count
            // written must be the count given.
            REQUIRE(must(HugePutData(book.file, data->first, part.data(), uint32_t(part.size()))) == part.size());
            data->second.replace(0, part.size(), part);
        }
    }
}

}

TEST_CASE("a book holds what was put into it, through saves, closes and copies")
{
    // The seed decides the changes and, by its remainder, how much memory the store gets. It is
    // captured, so a failing run can be repeated.
    for (int seed = 0; seed < stepsOr(3); seed++) {
        CAPTURE(seed);
        const Store store(std::array{Store::Little, Store::Some, Store::Enough}[size_t(seed % 3)]);
        std::mt19937 random(seed);
        Book book("workload.vlk");
        // What the file on disk should hold. It follows the model at each save and takes the
        // model's place when changes are dropped.
        Model saved = book.model;
        for (int step = 0; step < 25; step++) {
            CAPTURE(step);
            for (int i = 0; i < 40; i++)
                change(book, random);
            REQUIRE(book.isAsExpected());
            // A 5 matches no case: the changes then pile up unsaved into the next step.
            switch (random() % 6) {
            case 0:
            case 1:
                REQUIRE(book.save());
                saved = book.model;
                break;
            case 2:
                book.close(0);
                saved = book.model;
                book.open();
                break;
            case 3:
                // Closing with 1 drops what wasn't saved, so the model goes back as well; closing
                // with 0, above, keeps it.
                book.close(1);
                book.model = saved;
                book.open();
                break;
            case 4: {
                const std::string copy = testPath("copy.vlk");
                // The copy must contain the unsaved changes too, as it is compared with the
                // current model. The original is closed without them, then overwritten with the
                // copy's bytes while neither is open, so from there on the model counts as saved.
                ObjFileCOPY(&book.status, book.file, copy.c_str(), 1, 0, currentBookType, 0);
                REQUIRE(book.status == 0);
                book.close(1);
                const std::string original = std::exchange(book.path, copy);
                book.open();
                REQUIRE(book.isAsExpected());
                book.close(1);
                writeFile(original, contentsOf(copy));
                book.path = original;
                saved = book.model;
                book.open();
                break;
            }
            }
            REQUIRE(book.isAsExpected());
        }
    }
}
