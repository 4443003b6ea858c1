// Records that are named by handles, in a segment without a file.

#include "base/objfile/banks.h"
#include "base/objfile/changes.h"
#include "base/objfile/file.h"
#include "base/objfile/near.h"
#include "common/guards.h"
#include "tests/must.h"

#include <doctest/doctest.h>

#include <cstring>
#include <map>
#include <random>
#include <string>

namespace {

// Serves bytes that somebody else owns, so they have to outlive it. Nothing can be written, and a
// read that would pass the end fails whole, which is how a shortened file shows itself to load.
struct ReadOnlyFile final : BookLocatorReader {
    explicit ReadOnlyFile(std::string_view bytes) : bytes(bytes) {}

    Result<void> read(uint32_t position, void* to, uint32_t count) override
    {
        if (uint64_t{position} + count > bytes.size())
            return Status::ReadFailed;
        std::memcpy(to, bytes.data() + position, count);
        return {};
    }
    Result<void> write(uint32_t, const void*, uint32_t) override { return Status::WriteFailed; }

    const std::string_view bytes;
};

struct NewFile final : BookLocatorReader {
    Result<void> read(uint32_t, void*, uint32_t) override { return Status::ReadFailed; }
    Result<void> write(uint32_t position, const void* from, uint32_t count) override
    {
        bytes.resize(std::max<size_t>(bytes.size(), size_t{position} + count));
        std::memcpy(bytes.data() + position, from, count);
        return {};
    }
    std::string bytes;
};

// An ObjSegment in a slot of its own, registered in segmentOfSlot while it lives. After
// construction it is still empty and needs create, load or copyTo.
struct Segment {
    Segment()
    {
        segment.memory = static_cast<std::byte*>(platform::SlotAddress(slot));
        static ObjFileRecord file;  // never saved; all segments may share it
        file.unsavedBytes = 0;
        segment.file = &file;
        segmentOfSlot[slot] = &segment;
    }
    ~Segment()
    {
        // The tables go first, while the slot still leads to the segment and its memory is still
        // there.
        segment.tables.reset();
        segmentOfSlot[slot] = nullptr;
        platform::SlotFree(slot);
    }
    void create()
    {
        const auto bytes = ObjSegment::imageBytesFor(50);
        REQUIRE(bytes);
        REQUIRE(segment.create(0x1230, *bytes, 5, 50));
    }

    // As a file holds it.
    std::string stored() const
    {
        NewFile to;
        FileRun run(to, 0);
        REQUIRE(segment.write(run));
        CHECK(to.bytes.size() == segment.imageBytes() + segment.tableBytes());
        return to.bytes;
    }
    Result<void> load(std::string_view bytes, uint32_t imageBytes)
    {
        // Follows the order in which stored() wrote: first the image, then open, which needs the
        // image in memory, and at last the tables, from where the run has stopped. Any failure
        // ends it at once.
        ReadOnlyFile from(bytes);
        FileRun run(from, 0);
        if (auto done = run.read(segment.memory + imageStart, imageBytes); !done)
            return done;
        if (auto done = segment.open(imageBytes); !done)
            return done;
        return segment.readTables(run);
    }

    uint16_t slot = platform::SlotAlloc(65536);
    ObjSegment segment;
};

using Records = std::map<uint16_t, std::string>;

// One record more, less, or of another size.
void change(ObjSegment& segment, Records& records, std::mt19937& random)
{
    // Checks a record, then fills its new part. Growing from 300 to 500 compares bytes 0 to 299
    // with the model and expects zeros in 300 to 499. After shrinking, `from` equals `size` and
    // the model is just cut.
    const auto fill = [&](uint16_t handle, size_t from, size_t size) {
        const auto record = segment.recordOf(handle);
        REQUIRE(record.data() == segment.handleAddress(handle));
        REQUIRE(record.size() >= size);
        auto* const data = reinterpret_cast<char*>(record.data());
        std::string& bytes = records[handle];
        REQUIRE(std::string(data, from) == bytes.substr(0, from));
        REQUIRE(std::string(data + from, size - from) == std::string(size - from, 0));
        bytes.resize(size);
        for (size_t i = from; i < size; i++)
            bytes[i] = char(random());
        std::memcpy(data, bytes.data(), size);
    };
    const int kind = random() % 30;
    // One change in 30 takes up to 200'000 bytes, more than a slot has, three take up to 30'000
    // and the others up to 300. Adding 1 rules out a size of zero.
    const uint32_t size = random() % (kind == 0 ? 200'000 : kind < 4 ? 30'000 : 300) + 1;
    // With no records the remainder isn't computed, as it would divide by zero, and the switch
    // makes a new record. Otherwise two of five outcomes create, two resize and one frees.
    const auto any = records.empty() ? records.end() : std::next(records.begin(), random() % records.size());
    switch (any == records.end() ? 0 : random() % 5) {
    case 0:
    case 1: {
        const auto handle = segment.newHandle(uint16_t(7 + size % 3), size);
        REQUIRE(handle);
        REQUIRE(!records.contains(*handle));
        fill(*handle, 0, size);
        break;
    }
    case 2:
    case 3:
        REQUIRE(segment.resizeHandle(any->first, size));
        fill(any->first, std::min<size_t>(size, any->second.size()), size);
        break;
    default:
        REQUIRE(*segment.freeHandle(any->first));
        REQUIRE(segment.handleAddress(any->first) == nullptr);
        records.erase(any);
    }
}

Records recordsOf(const ObjSegment& segment, const Records& expected)
{
    Records found;
    // A handle without an address is left out, so a lost record makes the maps differ. Lengths
    // come from `expected`.
    for (const auto& [handle, bytes] : expected)
        if (const OP data = segment.handleAddress(handle))
            found[handle] = std::string(static_cast<const char*>(data), bytes.size());
    return found;
}

}

TEST_CASE("records with handles keep their bytes through changes, compaction, files and copies")
{
    for (int seed = 0; seed < 4; seed++) {
        CAPTURE(seed);
        std::mt19937 random(seed);
        auto holder = std::make_unique<Segment>();
        holder->create();
        Records records;
        for (int round = 0; round < 9; round++) {
            CAPTURE(round);
            for (int i = 0; i < 60; i++)
                change(holder->segment, records, random);
            REQUIRE(recordsOf(holder->segment, records) == records);
            REQUIRE(holder->segment.handleAddress(0) == holder->segment.memory + principalRecord);

            const std::string stored = holder->stored();
            auto other = std::make_unique<Segment>();
            // The records go through a file in odd rounds and through copyTo in even ones. Either
            // way the result must store the same bytes.
            if (round % 2) {
                REQUIRE(other->load(stored, holder->segment.imageBytes()));
            } else {
                storeNumber<uint16_t>(other->segment.memory + imageStart, holder->segment.number());
                REQUIRE(holder->segment.copyTo(other->segment));
            }
            REQUIRE(other->stored() == stored);
            // The old segment is destroyed here and the next rounds work on its successor, so an
            // address that still led into the old one would show.
            holder = std::move(other);

            if (round % 3 == 0) {
                REQUIRE(holder->segment.compactBanks());
                REQUIRE(recordsOf(holder->segment, records) == records);
            }
        }
        while (!records.empty()) {
            REQUIRE(*holder->segment.freeHandle(records.begin()->first));
            records.erase(records.begin());
        }
        for (const Bank& bank : holder->segment.tables->banks)
            CHECK(!bank.memory);
    }
}

TEST_CASE("whoever remembers where records lie hears when one has moved or gone")
{
    const Replaced quietly(bookChanges.onlyValues, true);  // all that isn't a mere change of a value counts anyway
    std::mt19937 random(1);
    auto holder = std::make_unique<Segment>();
    holder->create();
    Records records;
    for (int step = 0; step < 2000; step++) {
        CAPTURE(step);
        std::map<uint16_t, OP> places;
        for (const auto& [handle, bytes] : records)
            places[handle] = holder->segment.handleAddress(handle);
        const uint64_t before = bookChanges.ofPlaces;
        if (step % 50 == 0)
            REQUIRE(holder->segment.compactBanks());
        else
            change(holder->segment, records, random);
        // Only this direction is checked: an unchanged count means that no record has moved or
        // gone. The count may rise without any move.
        if (bookChanges.ofPlaces == before)
            for (const auto& [handle, place] : places)
                REQUIRE(holder->segment.handleAddress(handle) == place);
    }
    const uint64_t before = bookChanges.ofPlaces;
    holder.reset();
    CHECK(bookChanges.ofPlaces != before);
}

TEST_CASE("compaction joins banks instead of giving each record one")
{
    Segment holder;
    holder.create();
    for (int i = 0; i < 300; i++)
        REQUIRE(holder.segment.newHandle(7, 1000));
    // Handles were given out from 1 on. Each sixth record stays, so 50 of 300 remain with 50'000
    // bytes, few enough for a single bank.
    for (uint16_t handle = 1; handle <= 300; handle++)
        if (handle % 6 != 0)
            REQUIRE(*holder.segment.freeHandle(handle));
    CHECK(holder.segment.needsCompaction());
    REQUIRE(holder.segment.compactBanks());
    CHECK(!holder.segment.needsCompaction());
    CHECK(std::ranges::count_if(holder.segment.tables->banks, [](const Bank& bank) { return bank.memory != nullptr; })
          == 1);
    CHECK(holder.segment.tableBytes() < 60'000);
}

TEST_CASE("damaged tables are refused, or nothing leaves the banks")
{
    Segment holder;
    holder.create();
    for (const uint32_t size : {10, 20, 30, 66'000, 40, 50})
        REQUIRE(holder.segment.newHandle(7, size));
    REQUIRE(*holder.segment.freeHandle(2));
    std::string stored = holder.stored();
    const uint32_t imageBytes = holder.segment.imageBytes();

    int refused = 0;
    // Goes byte by byte through the first 400 bytes of the tables and about the last 200, and in
    // steps of 4999 between them.
    for (size_t at = imageBytes; at<stored.size(); at += at> imageBytes + 400 && at + 200 < stored.size() ? 4999 : 1) {
        CAPTURE(at);
        REQUIRE(!Segment().load(std::string_view(stored).substr(0, at), imageBytes));
        for (const int mask : {1, 0x10, 0xFF}) {
            const Replaced damage(stored[at], char(stored[at] ^ mask));
            Segment other;
            if (!other.load(stored, imageBytes)) {
                refused++;
                continue;
            }
            // Damage that goes unnoticed may spoil contents but not bounds: each record is written
            // to its full claimed length, then resized and freed. A handle without an address,
            // such as the freed 2, is passed over.
            for (uint16_t handle = 0; handle < 10; handle++) {
                const OP data = other.segment.handleAddress(handle);
                if (!data || handle == 0)
                    continue;
                std::memset(data, 1, other.segment.recordOf(handle).size());
                CHECK(other.segment.resizeHandle(handle, 60));
                CHECK(other.segment.freeHandle(handle));
            }
        }
    }
    CHECK(refused > 100);
}

TEST_CASE("a record that its class wants to keep stays, large or small")
{
    ObjStoreHooks hooks;
    hooks.send = [](STATUS*, int, OP record, int number, ARG, ARG) -> ARG {
        // The first byte decides: 'k' keeps the record. For freeHandle that is a success with the
        // answer false, unlike the error for handle 0 below.
        return number == 10 && *static_cast<char*>(record) == 'k';
    };
    const Replaced replaced(base::hooks, hooks);
    Segment holder;
    holder.create();
    for (const uint32_t size : {10, 100'000}) {
        CAPTURE(size);
        const auto handle = holder.segment.newHandle(7, size);
        REQUIRE(handle);
        auto* const data = static_cast<char*>(holder.segment.handleAddress(*handle));
        *data = 'k';
        CHECK(!*holder.segment.freeHandle(*handle));
        CHECK(holder.segment.handleAddress(*handle) == data);
        *data = 'f';
        CHECK(*holder.segment.freeHandle(*handle));
    }
    CHECK(holder.segment.freeHandle(0).status() == Status::Damaged);  // the principal record
}

TEST_CASE("a check of the heap finds what was overwritten")
{
    Segment holder;
    holder.create();
    ObjSegment& segment = holder.segment;
    const OP first = segment.memory + *segment.newRecord(7, 20), second = segment.memory + *segment.newRecord(8, 20);
    const OP banked = segment.handleAddress(*segment.newHandle(9, 20));
    // Two records lie in the segment itself and one in a bank. 20 bytes are just allowed, 21 are
    // too many, and an address 2 bytes into a record isn't one.
    for (const OP record : {first, second, banked}) {
        CHECK(ObjNearCheck(record, 20, 1, 0, nullptr));
        CHECK(ObjNearCheck(record, 21, 1, 0, nullptr).status() == Status::Damaged);
        CHECK(!ObjNearCheck(static_cast<char*>(record) + 2, 1, 1, 0, nullptr));
    }
    NearCensus census;
    census.isClass = [](void*, uint16_t classNumber) { return classNumber != 8; };
    // The class of `second`, 8, now counts as unknown. With 0 as third argument only the given
    // record is looked at, so `first` passes; with 1 its neighbour makes the check fail.
    CHECK(ObjNearCheck(first, 20, 0, 0, &census));
    CHECK(!ObjNearCheck(first, 20, 1, 0, &census));

    std::string reported;
    census = {.context = &reported, .report = [](void* context, OP, const char* what, uint32_t) {
                  *static_cast<std::string*>(context) = what;
              }};
    const uint32_t size = segment.end - arenaStart;
    // The arena's size stands in its first two bytes and is made 10 too large. The check reports
    // that, and with nearRepairsSize it puts the true size back.
    storeNumber<uint16_t>(segment.memory + arenaStart, uint16_t(size + 10));
    CHECK(!ObjNearCheck(first, 20, 1, 0, &census));
    CHECK(reported == "ArenaSize to Big");
    CHECK(ObjNearCheck(first, 20, 1, nearRepairsSize, &census));
    CHECK(loadNumber<uint16_t>(segment.memory + arenaStart) == size);

    // 22 bytes go into a record of 20, so the last two hit what lies behind it. The record alone
    // still passes, and only the check of the whole heap notices.
    std::memset(first, 0xFF, 22);  // a record that was too small for what was put there
    CHECK(ObjNearCheck(first, 20, 0, 0, nullptr));
    CHECK(!ObjNearCheck(first, 20, 1, 0, nullptr));
}
