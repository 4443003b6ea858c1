// The tables and records in which a book keeps its resources.

#include "tests/base/resources.h"

#include "platform/test.h"

#include <random>

namespace {

constexpr ResourceType type = ResourceType::Sound;

// Every byte gets the value cut to eight bits, so step 300 of the random test stores bytes of 44.
// The checks cut the expected value with the same conversion.
GlobalBlock filled(size_t size, int value) { return must(joinInBlock({ResourceBytes(size, std::byte(value))})); }

// For changing what is stored.
struct Inside {
    // The members are initialized in the order of their declaration, so file has to stay declared
    // before lock, which is built from it.
    explicit Inside(const ResourceBook& book, ResourceType of = type)
        : file(book.objectFile()), lock(must(lockRecord(file, must(ResMgrGetTypeDir(file, of)))))
    {
    }

    ResourceTableRecord& table() const { return *static_cast<ResourceTableRecord*>(lock.op()); }
    // Near handles count from the segment of the table, so they are resolved against the locked
    // table.
    template<class R> R* block(uint16_t handle) const { return static_cast<R*>(ObjNearHandleToOP(lock.op(), handle)); }
    ResourceEntry& entry(int i) const { return block<ResourceEntry>(table().entryList)[i]; }
    ResourceNameEntry& name(int i) const { return block<ResourceNameEntry>(table().nameList)[i]; }
    // Each call locks the record once more and keeps the lock in the list, so the returned
    // reference stays good until this object goes. Growing the list moves the locks, not the
    // record.
    CurrentResourceRecord& record(int i)
    {
        records.push_back(must(lockRecord(file, entry(i).record)));
        return *static_cast<CurrentResourceRecord*>(records.back().op());
    }
    // Found through the record of the first resource, so the table needs at least one entry.
    ResourceSegmentHead& segment() { return *static_cast<ResourceSegmentHead*>(principalOf(&record(0))); }

    ObjFile file;
    RecordLock lock;
    std::vector<RecordLock> records;
};

// A failed lookup comes back as its status, so callers can either insist on an id with must or
// test whether there is one.
Result<uint16_t> idByName(const ResourceBook& book, const char* name)
{
    RESREF found;
    TRY(ResMgrLookup(book.number(), &found, type, ResourceBy::Name, toArg(name)));
    return found.id;
}

}

// The map holds what the book should hold. Each random step does the same work on both, and the
// whole book is compared with the map after the last reopening.
TEST_CASE("random work on resources agrees with a list, also after a save")
{
    struct Kept {
        std::string name;
        size_t size;
        int value;
        uint32_t uses = 0;
        uint8_t changes = 0;
    };
    std::map<uint16_t, Kept> model;
    uint16_t nextId = 100;
    std::mt19937 random(5);
    // 65400 bytes is the largest size that can still be locked in place and 65401 the first that
    // can't, as the last check of the test shows.
    const auto anySize = [&] { return std::array<size_t, 5>{1, 9, 3000, 65400, 65401}[random() % 5]; };

    ResourceBook book;
    for (int step = 1; step <= 400; step++) {
        // Every third step has an empty name. A resource added then has no name, and one renamed
        // then loses the name it had.
        const std::string name = step % 3 ? "Name" + std::to_string(step) : "";
        // With nothing in the model only adding is possible, and it keeps the modulo by the
        // model's size below from dividing by zero.
        const int what = model.empty() ? 0 : int(random() % 7);
        if (what <= 1) {
            const Kept& kept = model[nextId] = {name, anySize(), step};
            // Ids start at 100 and go up by one with each addition, also when resources were
            // deleted in between.
            REQUIRE(must(book.add(type, filled(kept.size, step), name.c_str())).id == nextId++);
            continue;
        }
        auto& [id, kept] = *std::next(model.begin(), long(random() % model.size()));
        // Holds a copy of the id, so the erase below isn't handed a reference into the element it
        // removes. The book number is read at each step because the book is reopened along the
        // way.
        const RESREF resource{type, id, book.number()};
        if (what == 2) {
            // A resource with uses left must refuse to go, and then the model keeps it too.
            REQUIRE(ask(ResMgrDelete, &resource).status() == (kept.uses ? Status::ResourceInUse : Status::Ok));
            if (!kept.uses)
                model.erase(resource.id);
        } else if (what == 3) {
            // Replacing the data keeps the name and the uses. It is the one step that raises the
            // change count, so additions, renaming and references must leave that count alone.
            kept = {kept.name, anySize(), step, kept.uses, uint8_t(kept.changes + 1)};
            must(ask(ResMgrReplaceData, &resource, filled(kept.size, step).handle()));
        } else if (what == 4) {
            must(ask(ResMgrSetName, (kept.name = name).c_str(), type, id, book.number()));
        } else if (what == 5) {
            // Adding and releasing a reference, and locking a record, take the id plus one, while
            // a RESREF holds the id itself: resource 100 is passed as 101.
            must(ask(ResMgrAddRef, book.objectFile(), type, id + 1));
            kept.uses++;
        } else {
            must(ask(ResMgrReleaseRef, book.objectFile(), type, id + 1, 0));
            // Releasing a resource that has no uses must succeed and leave the count at zero.
            kept.uses -= kept.uses != 0;
        }
        // True at steps 100, 101, 200, 201, 300, 301 and 400, but an adding step has already gone
        // on to the next one.
        if (step % 100 < 2)
            book.reopen();
    }
    book.reopen();

    CHECK(book.findings() == "");
    CHECK(book.ids(type).size() == model.size());
    for (const auto& [id, kept] : model) {
        CAPTURE(id);
        const RESREF resource{type, id, book.number()};
        CHECK(dataOf(resource) == ResourceBytes(kept.size, std::byte(kept.value)));
        CHECK(usesOf(resource) == kept.uses);
        CHECK(must(changeCountOfResource(&resource)) == kept.changes);
        // The lowered name must still find the resource. Zero can stand for not found because ids
        // start at 100, and a resource without a name must not be found by an empty one.
        const Result<uint16_t> found = idByName(book, CharLower(kept.name).c_str());
        CHECK((found ? *found : 0) == (kept.name.empty() ? 0 : id));
        const RecordLock inPlace(must(ResMgrLockRecord(book.objectFile(), type, id + 1)));
        CHECK(bool(inPlace) == (kept.size <= 65400));
    }
}

TEST_CASE("a segment goes with its last resource, however often that was replaced")
{
    ResourceBook book;
    const RESREF resource = must(book.add(type, filled(9, 1)));
    // Kept from before the replacement, since after the deletion there is no entry to read it
    // from.
    const OH record = Inside(book).entry(0).record;
    must(ask(ResMgrReplaceData, &resource, filled(9, 2).handle()));
    must(ask(ResMgrDelete, &resource));
    CHECK(!lockRecord(book.objectFile(), record));
    CHECK(must(book.add(type, filled(9, 3))).id == 101);
    CHECK(book.findings() == "");
}

TEST_CASE("ids go round within those that a check accepts, and stay in order")
{
    ResourceBook book;
    must(book.add(type, filled(9, 1)));
    // 65435 is the last id given out. The next addition starts again from 100, finds it taken and
    // gets 101, which is listed before 65435 although it was added later.
    Inside(book).table().nextId = 65435;
    must(book.add(type, filled(9, 2), "last"));
    must(book.add(type, filled(9, 3), "again"));
    CHECK(book.ids(type) == std::vector<uint16_t>{100, 101, 65435});
    CHECK(must(idByName(book, "last")) == 65435);
    CHECK(book.findings() == "");
}

TEST_CASE("a table takes resources until its lists would outgrow a segment")
{
    ResourceBook book;
    const GlobalBlock data = filled(1, 1);
    int count = 0;
    Result<RESREF> added = book.add(type, data);
    // Counts the additions that succeeded: the one that fails ends the loop before it is counted.
    for (; added; count++)
        added = book.add(type, data);
    CHECK(added.status() == Status::TooManyResources);
    CHECK(count == 7688);
    CHECK(book.findings() == "");
}

TEST_CASE("an old record is brought up to date when it is first used, which is no change of the book")
{
    ResourceBook book;
    const GlobalBlock old = plainBitmap(0);
    reinterpret_cast<RESDATAHEADER*>(old.bytes().data())->version = RESDATAHEADER::oldVersion;
    RESREF bitmap = must(book.add(ResourceType::Bitmap, old));
    {
        // The inner block ends the locks before the book is reopened.
        Inside inside(book, bitmap.type);
        inside.record(0).version = ResourceRecord::oldVersion;
        inside.record(0).uses = 3;
    }
    book.reopen();
    // The reference still holds the number from before the reopening.
    bitmap.book = book.number();
    CHECK(dataOf(bitmap) == bytesIn(plainBitmap(0)));
    CHECK(usesOf(bitmap) == 3);
    CHECK(Inside(book, bitmap.type).record(0).extraBits == 0xFFFF);
    // Reading the data and the uses above has already converted the old forms, and that must not
    // mark the file as changed.
    CHECK(!(must(ObjGetFileState(book.objectFile())) & OBJ_DIRTY));
}

TEST_CASE("whichever allocation fails, the resources are the old ones or the new ones")
{
    int failures = 0;
    // One size below and one above the 65400 bytes that can be locked in place, so both ways of
    // storing data meet failures.
    for (const size_t size : {size_t{50000}, size_t{70000}})
        for (int failing = 1; failing <= 10; failing++) {
            CAPTURE(failing);
            ResourceBook book;
            const RESREF first = must(book.add(type, filled(50000, 1)));
            // Made before the failure is armed, so that the failure falls on the book's work and
            // not on the test's own data.
            const GlobalBlock data = filled(size, 2);
            TestFailAllocation(failing);
            const bool added = bool(book.add(ResourceType::Score, data, "name"));
            const bool replaced = bool(ask(ResMgrReplaceData, &first, data.handle()));
            // Switched off before the checks, which allocate memory themselves.
            TestFailAllocation(0);
            CHECK(book.ids(ResourceType::Score).size() == added);
            CHECK(dataOf(first) == bytesIn(replaced ? filled(size, 2) : filled(50000, 1)));
            CHECK(book.findings() == "");
            failures += !added + !replaced;
        }
    // Without a single failure the loop would have proved nothing.
    CHECK(failures > 0);
}

TEST_CASE("the check finds damaged resources, and a repair keeps the others")
{
    // Of three resources the one in the middle is hit.
    const struct {
        std::string_view damage;
        void (*inflict)(Inside&);
        // How many resources are left after the repair: damage to a record or its entry costs the
        // resource, while damage to a name leaves all three.
        size_t kept;
    } cases[] = {
        {"version", [](Inside& in) { in.record(1).version = 7; }, 2},
        {"uses", [](Inside& in) { in.record(1).uses = 65535; }, 2},
        {"size", [](Inside& in) { in.record(1).size = 60000; }, 2},
        {"no data", [](Inside& in) { in.record(1).data = 0; }, 2},
        {"huge data", [](Inside& in) { in.record(1).isHuge = 1; }, 2},
        {"id", [](Inside& in) { in.entry(1).id = 500; }, 2},
        {"no record", [](Inside& in) { in.entry(1).record = 0x7F7F0020; }, 2},
        {"hash", [](Inside& in) { ++in.name(1).hash; }, 3},
        {"no name", [](Inside& in) { in.name(1).block = 900; }, 3},
        {"endless name", [](Inside& in) { in.block<char>(in.name(1).block)[5] = 'x'; }, 3},
    };
    for (const auto& c : cases) {
        CAPTURE(c.damage);
        ResourceBook book;
        for (const char* name : {"one", "two", "three"})
            must(book.add(type, filled(9, 1), name));
        {
            Inside inside(book);
            c.inflict(inside);
        }
        const OH table = must(ResMgrGetTypeDir(book.objectFile(), type));
        TestWalker walker(book.objectFile());
        walker.walkedType = type;
        // Without leave to repair, the walk must fail and name the type. With leave, it must
        // succeed and leave a book without findings, in which the third resource still has its
        // name and id.
        CHECK(!walker.walk(table, WalkMode::Check, WALK_CHECKS_RESOURCE_TYPE));
        CHECK(walker.findings.find("SOUND") != std::string::npos);
        CHECK(walker.walk(table, WalkMode::Check, WALK_MAY_REPAIR));
        CHECK(book.findings() == "");
        CHECK(book.ids(type).size() == c.kept);
        CHECK(must(idByName(book, "three")) == 102);
    }
}

TEST_CASE("whichever byte of a table or a record is wrong, work on them ends with a status")
{
    const auto partsOf = [](Inside& in) {
        const auto of = [](auto& record) { return std::as_writable_bytes(std::span(&record, 1)); };
        return std::array<std::span<std::byte>, 6>{
            of(in.table()),   of(in.entry(0)),  of(in.name(0)),
            of(in.segment()), of(in.record(0)), of(*in.block<ResourceSegmentSlot>(in.table().segmentList))};
    };
    // The length of a part is known only once a book exists, so size starts at 1 to let the first
    // round in and is then set to the real length.
    for (size_t part = 0; part < 6; part++)
        for (size_t at = 0, size = 1; at < size; at++) {
            ResourceBook book;
            const RESREF resource = must(book.add(type, filled(9, 1), "one"));
            {
                Inside inside(book);
                const std::span<std::byte> bytes = partsOf(inside)[part];
                size = bytes.size();
                // Flips the highest and the lowest bit, so 0x00 becomes 0x81 and 0x01 becomes
                // 0x80.
                bytes[at] ^= std::byte{0x81};
            }
            // The results from here on are ignored, since what they are depends on the byte. What
            // counts is that each call returns.
            book.findings();
            (void)idByName(book, "one");
            const Result<HGLOBAL> copy = ask(ResMgrExtract, type, resource.id, resource.book);
            const GlobalBlock owned(copy ? *copy : 0);
            (void)book.add(type, filled(9, 2), "two");
            (void)ask(ResMgrReplaceData, &resource, filled(9, 3).handle());
            (void)ask(ResMgrDelete, &resource);
        }
}
