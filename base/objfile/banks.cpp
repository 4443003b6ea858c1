// Banks and handles of segments.
//
// Between calls:
// - A handle in use names a record that is there, and the record names the handle.
// - No heap is empty: a bank goes with its last record.
// - segmentOfSlot knows the memory of all banks.
//
// Records move and go only in resizeHandle, freePlace and release, which count that.

#include "base/objfile/banks.h"

#include "base/objfile/changes.h"
#include "common/guards.h"

#include <algorithm>
#include <cstring>

namespace base {
namespace {

// Keeps the records of a segment that lie outside its own memory, names them by handles, and
// reads, writes and copies the tables that find them. newHandle has allocate find a place: a heap
// with room, a new heap, or a bank of its own for a record too large for one. Later calls go from
// the handle through the handles table to a bank and an offset, so a record may move as long as
// its entry follows. Resizing stays within the bank if it can and otherwise uses moveRecord, as
// compaction does. A bank's memory and segmentOfSlot change together, in makeBank, resizeSingle
// and release.
constexpr uint32_t headBytes = 4;              // of a record: its handle, its class
// An offset in a handle counts to the data, so the record's block begins blockHead bytes before it
// and its head headBytes before it.
constexpr uint32_t blockHead = 2 + headBytes;  // the arena's word too
constexpr uint16_t singleOffset = arenaStart + headBytes;
constexpr uint32_t numberBytes = arenaStart - imageStart;
constexpr uint16_t tablesVersion = 1;
// Keeps sums such as singleOffset + size within 32 bits; larger sizes are refused before such a
// sum is made.
constexpr uint32_t recordAtMost = 0x7FFFFFFF;

// Heaps have all their memory from the start: they grow without moving.
uint32_t memoryBytes(BankState state, uint32_t stored)
{
    return state == BankState::Single ? imageStart + stored : slotBytes;
}

// Each slot that the bank covers gets an entry, so a place far inside a large Single leads to its
// segment too. With slots of 65,536 bytes, 70,000 bytes of memory take (70,000 + 65,535) / 65,536
// = 2. State and bytes must fit the memory at the time of the call.
void setOwner(const Bank& bank, ObjSegment* owner)
{
    const uint32_t slots = (memoryBytes(bank.state, bank.bytes) + slotBytes - 1) / slotBytes;
    std::fill_n(segmentOfSlot + slotOf(bank.memory), slots, owner);
}

void release(Bank& bank)
{
    bookChanges.ofPlaces++;
    if (bank.memory) {
        // Must come before the bank is emptied, as the slots to clear are worked out from its
        // memory and bytes.
        setOwner(bank, nullptr);
        SlotFree(slotOf(bank.memory));
    }
    // The entry stays in the table as a free one, so the numbers of the other banks, which handles
    // use, don't shift.
    bank = {};
}

// Memory for a bank that isn't in the table yet.
Result<Bank> makeBank(ObjSegment& owner, BankState state, uint32_t stored)
{
    Bank bank;
    if (state == BankState::Heap)
        bank.starts = std::make_unique<BlockStarts>();
    const uint16_t slot = SlotAlloc(memoryBytes(state, stored));
    if (!slot)
        return Status::NoMemory;
    bank.memory = static_cast<std::byte*>(SlotAddress(slot));
    bank.bytes = stored;
    bank.state = state;
    storeNumber<uint16_t>(bank.memory + imageStart, owner.number());
    setOwner(bank, &owner);
    return bank;
}

// Takes the lowest free number before the table grows. Growing moves the Bank objects, so a Bank&
// from before the call may dangle; an Arena doesn't, as it refers to the bank's memory and starts.
Result<uint16_t> addBank(SegmentTables& t, BankState state, uint32_t stored)
{
    // From 1 on: bank 0 has no memory here and would pass for a free one.
    const auto free = std::find_if(t.banks.begin() + 1, t.banks.end(), [](const Bank& bank) { return !bank.memory; });
    const auto number = size_t(free - t.banks.begin());
    if (number == noBank)
        return Status::TooLarge;
    if (free == t.banks.end())
        t.banks.emplace_back();
    TRY_SET(t.banks[number], makeBank(t.owner, state, stored));
    return uint16_t(number);
}

// Whether little is lost between the records of a bank.
bool isInGoodShape(const Bank& bank)
{
    // A Single is out of shape once its record has shrunk so far that a fresh heap could take it.
    // Compaction then moves it into one.
    if (bank.state == BankState::Single) {
        constexpr uint32_t worthAHeap = 0xFEF8;
        return bank.bytes > worthAHeap || !ObjArenaNeeded(nullptr, 0, bank.bytes - numberBytes);
    }
    if (bank.state != BankState::Heap)
        return true;
    const ArenaFree free = freeBytesOfArena(bank.arena());
    const uint32_t lost = free.all - free.largest;
    // Allowed is a loss below 512 bytes and below a fifth of the largest free block: 100 lost
    // beside 500 gives 1000 / 500 = 2 and fails, beside 501 it gives 1 and passes. A full heap
    // loses nothing, so the first test spares it a division by 0.
    return lost == 0 || (lost < 512 && 10 * lost / free.largest < 2);
}

// Room for a block; the arena grows when it must. 0: this one can't hold it.
uint32_t allocateIn(Bank& bank, uint32_t size)
{
    const Arena arena = bank.arena();
    if (const uint32_t payload = ObjArenaAlloc(arena, size))
        return payload;
    const uint32_t needed = ObjArenaNeeded(&arena, 0, size);
    if (!needed)
        return 0;
    ObjArenaGrow(arena, needed);
    // needed is the whole length of the arena, not what was added. bytes must follow it, since it
    // says how much of the bank is saved.
    bank.bytes = numberBytes + needed;
    return ObjArenaAlloc(arena, size);
}

// A record with room for its head.
Result<RecordHandle> allocate(SegmentTables& t, uint32_t size, uint16_t notIn = noBank)
{
    // size includes the head. 0 means that not even a fresh heap would do, so the record gets a
    // bank of its own.
    const uint32_t arenaBytes = ObjArenaNeeded(nullptr, 0, size);
    if (!arenaBytes) {
        TRY_SET(const uint16_t bank, addBank(t, BankState::Single, numberBytes + size));
        return RecordHandle{bank, singleOffset};
    }
    for (size_t i = 1; i < t.banks.size(); i++) {
        Bank& bank = t.banks[i];
        // notIn is the bank being emptied, which must not get its own records back. While
        // compacting, heaps in bad shape are passed over too, since their own records are to leave
        // them.
        if (bank.state != BankState::Heap || i == notIn || (t.isCompacting && !isInGoodShape(bank)))
            continue;
        if (const uint32_t payload = allocateIn(bank, size))
            return RecordHandle{uint16_t(i), uint16_t(payload + headBytes)};
    }
    TRY_SET(const uint16_t number, addBank(t, BankState::Heap, numberBytes + arenaBytes));
    const Arena arena = t.banks[number].arena();
    ObjArenaInit(arena, arenaBytes);
    // The head is still unwritten: newHandle fills it in, moveRecord copies it.
    return RecordHandle{number, uint16_t(ObjArenaAlloc(arena, size) + headBytes)};
}

// Nothing here looks at the handles, so the caller must have cleared the handle or pointed it
// elsewhere. The bank may go too, and addresses in it with it.
void freePlace(SegmentTables& t, RecordHandle place)
{
    bookChanges.ofPlaces++;
    Bank& bank = t.banks[place.bank];
    if (bank.state == BankState::Heap) {
        ObjArenaFree(bank.arena(), place.offset - headBytes);
        if (!bank.arena().isEmpty())
            return;
    }
    release(bank);
}

std::byte* addressOf(const SegmentTables& t, RecordHandle place) { return t.banks[place.bank].memory + place.offset; }

uint32_t sizeAt(const SegmentTables& t, RecordHandle place)
{
    const Bank& bank = t.banks[place.bank];
    return bank.state == BankState::Single ? imageStart + bank.bytes - singleOffset
                                           : bank.arena().endOf(place.offset - blockHead) - place.offset;
}

// The new place is found before the old one is given up, so a failure leaves the record and its
// handle as they were. size counts the data without the head.
Result<void> moveRecord(SegmentTables& t, uint16_t handle, uint32_t size, uint16_t notIn = noBank)
{
    const RecordHandle old = t.handles[handle];
    TRY_SET(const RecordHandle place, allocate(t, size + headBytes, notIn));
    // Handle and class travel with the data. Shrinking from 500 to 300 bytes copies 4 + 300, and
    // so does growing from 300 to 500.
    std::memcpy(addressOf(t, place) - headBytes, addressOf(t, old) - headBytes,
                headBytes + std::min(size, sizeAt(t, old)));
    t.handles[handle] = place;
    freePlace(t, old);
    return {};
}

// The memory may get another address, but the offset stays singleOffset, so the handle needs no
// change.
Result<void> resizeSingle(Bank& bank, uint32_t size, ObjSegment& owner)
{
    const uint32_t before = imageStart + bank.bytes, after = singleOffset + size;
    // What was cut off earlier is still in memory.
    const uint32_t mapped = (before + slotBytes - 1) / slotBytes * slotBytes;
    // The entries for the old extent go first and those for the actual one come after the call.
    // When it fails, memory and bytes are unchanged, and the old entries are put back.
    setOwner(bank, nullptr);
    const uint16_t slot = SlotResize(slotOf(bank.memory), after);
    if (slot) {
        bank.memory = static_cast<std::byte*>(SlotAddress(slot));
        bank.bytes = after - imageStart;
        // Clears the new part only up to the end of the last slot held before. With before at
        // 100,000, mapped is 131,072: growing to 110,000 clears 10,000 bytes, growing to 150,000
        // clears 31,072.
        if (after > before)
            std::memset(bank.memory + before, 0, std::min(after, mapped) - before);
    }
    setOwner(bank, &owner);
    return slot ? Status::Ok : Status::NoMemory;
}

// In its own heap. False: no room there.
bool resizeInHeap(Bank& bank, RecordHandle& place, uint32_t size)
{
    const Arena arena = bank.arena();
    const uint32_t before = place.offset - headBytes;
    uint32_t payload = ObjArenaRealloc(arena, before, size + headBytes);
    if (!payload) {
        const uint32_t needed = ObjArenaNeeded(&arena, before, size + headBytes);
        if (!needed)
            return false;
        ObjArenaGrow(arena, needed);
        bank.bytes = numberBytes + needed;
        payload = ObjArenaRealloc(arena, before, size + headBytes);
    }
    // The block may have moved within its heap. place is the entry in handles itself, so this
    // brings the handle up to date.
    place.offset = uint16_t(payload + headBytes);
    return true;
}

// Records in banks. The principal record is none: it never moves.
bool isInBank(const SegmentTables* t, uint16_t handle)
{
    // A number beyond the list, a free handle and handle 0 all answer false, so callers may pass
    // on what they were given.
    return t && handle < t->handles.size() && t->handles[handle].bank != noBank && t->handles[handle].bank != 0;
}

// The records keep their sizes, and with the last one the bank is released. A failure halfway
// leaves those moved so far in their new places, with handles that fit.
Result<void> moveAll(SegmentTables& t, uint16_t bank)
{
    for (size_t i = 1; i < t.handles.size(); i++)
        if (t.handles[i].bank == bank)
            TRY(moveRecord(t, uint16_t(i), sizeAt(t, t.handles[i]), bank));
    return {};
}

// What is stored of each table.

struct StoredBank {
    uint16_t headBytes = imageStart;
    uint32_t bytes = 0;

    static constexpr void layout(auto& bytes, auto& b)
    {
        bytes.unused(2);
        bytes.fields(b.headBytes, b.bytes);
        bytes.unused(4);
    }
};

struct StoredState {
    BankState state = BankState::None;

    static constexpr void layout(auto& bytes, auto& s)
    {
        bytes.fields(s.state);
        bytes.unused(2);
    }
};

struct StoredHandle {
    uint16_t bank = noBank, offset = 0;

    static constexpr void layout(auto& bytes, auto& h)
    {
        bytes.fields(h.bank, h.offset);
        bytes.unused(4);
    }
};

template<class Record> Result<std::vector<Record>> readList(FileRun& from)
{
    uint16_t count = 0;
    TRY(from.read(&count, sizeof count));
    std::vector<std::byte> bytes(count * storedSize<Record>());
    TRY(from.read(bytes.data(), uint32_t(bytes.size())));
    std::vector<Record> records(count);
    RecordReader reader{bytes};
    for (Record& record : records)
        Record::layout(reader, record);
    return records;
}

Result<void> readVersion(FileRun& from)
{
    uint16_t version = 0;
    TRY(from.read(&version, sizeof version));
    return version == tablesVersion ? Status::Ok : Status::Damaged;
}

// What a bank holds, once its state is known.
Result<void> openBank(Bank& bank, BankState state)
{
    // readTables made the bank a Single before its state was known, so only its length is left to
    // check: the number and a head must fit in.
    if (state == BankState::Single)
        return bank.bytes >= numberBytes + headBytes ? Status::Ok : Status::Damaged;
    if (state != BankState::Heap || bank.bytes > slotBytes - imageStart || bank.bytes < numberBytes)
        return Status::Damaged;
    bank.state = state;
    // arena() dereferences starts, so they must exist before openArena is called.
    bank.starts = std::make_unique<BlockStarts>();
    TRY(openArena(bank.arena(), bank.bytes - numberBytes));
    // From here on the arena's own end counts, not the length given in the file.
    bank.bytes = bank.arena().end() - imageStart;
    return {};
}

bool isSound(const SegmentTables& t, size_t handle)
{
    const RecordHandle place = t.handles[handle];
    if (place.bank == noBank)
        return true;
    if (place.bank == 0)
        return handle == 0;
    // The bound on the offset also keeps the subtractions of blockHead and headBytes below from
    // reaching before the bank.
    if (place.bank >= t.banks.size() || place.offset < singleOffset)
        return false;
    const Bank& bank = t.banks[place.bank];
    const bool isRecord = bank.state == BankState::Single
        ? place.offset == singleOffset
        : bank.state == BankState::Heap && bank.starts->has(place.offset - blockHead);
    // The record must name the handle in turn, so two handles can't share one record.
    return isRecord && loadNumber<uint16_t>(bank.memory + place.offset - headBytes) == handle;
}

}

SegmentTables::~SegmentTables()
{
    // Bank has no destructor that would give its slots back.
    for (Bank& bank : banks)
        release(bank);
}

uint32_t ObjSegment::handleTableBytes() const
{
    if (!hasTables)
        return 0;
    // Must agree with the lists that write builds. Two banks besides bank 0 and five handles make
    // 4 + 2 * 12 + 4 + 3 * 4 + 2 + 5 * 8 = 86 bytes.
    return uint32_t(2 + 2 + (tables->banks.size() - 1) * storedSize<StoredBank>() + 2 + 2
                    + tables->banks.size() * storedSize<StoredState>() + 2
                    + tables->handles.size() * storedSize<StoredHandle>());
}

uint32_t ObjSegment::tableBytes() const
{
    uint32_t bytes = handleTableBytes();
    if (hasTables)
        for (const Bank& bank : tables->banks)
            bytes += bank.bytes;
    return bytes;
}

Result<void> ObjSegment::readTables(FileRun& from)
{
    // Built aside and handed over only when complete; on an early return its destructor releases
    // the banks read so far.
    auto read = std::make_unique<SegmentTables>(*this);
    TRY(readVersion(from));
    TRY_SET(const auto banks, readList<StoredBank>(from));
    read->banks.resize(1 + banks.size());
    for (size_t i = 0; i < banks.size(); i++) {
        const StoredBank& stored = banks[i];
        // A free bank. It still takes up its number, since handles go by it.
        if (stored.bytes == 0)
            continue;
        if (stored.headBytes != imageStart || stored.bytes > recordAtMost)
            return Status::Damaged;
        Bank& bank = read->banks[i + 1];
        // The state comes later in the file, so the bank begins as a Single, but with at least a
        // whole slot in case it proves to be a heap, which must grow in place: 1,000 stored bytes
        // still get 65,536 bytes of memory.
        TRY_SET(bank, makeBank(*this, BankState::Single, std::max(stored.bytes, slotBytes - imageStart)));
        bank.bytes = stored.bytes;
        TRY(from.read(bank.memory + imageStart, stored.bytes));
        // The bytes just read began with the number in the file, which replaced the one makeBank
        // had put there.
        storeNumber<uint16_t>(bank.memory + imageStart, number());
    }
    TRY(readVersion(from));
    TRY_SET(const auto states, readList<StoredState>(from));
    // The two lists may differ in length; a missing state counts as None. A bank with memory but
    // no state is refused by openBank.
    for (size_t i = 1; i < std::max(read->banks.size(), states.size()); i++) {
        const BankState state = i < states.size() ? states[i].state : BankState::None;
        const bool hasMemory = i < read->banks.size() && read->banks[i].memory;
        if (!hasMemory && state != BankState::None)
            return Status::Damaged;
        if (hasMemory)
            TRY(openBank(read->banks[i], state));
    }
    TRY_SET(const auto handles, readList<StoredHandle>(from));
    for (const StoredHandle& handle : handles)
        read->handles.push_back({handle.bank, handle.offset});
    // Must wait until the banks are open, as isSound looks up block starts and reads the heads of
    // records.
    for (size_t i = 0; i < read->handles.size(); i++)
        if (!isSound(*read, i))
            return Status::Damaged;
    tables = std::move(read);
    hasTables = true;
    return {};
}

Result<void> ObjSegment::write(FileRun& to) const
{
    clearFreeBlocks(arena());
    TRY(to.write(memory + imageStart, imageBytes()));
    if (!hasTables)
        return {};
    for (const Bank& bank : tables->banks)
        if (bank.state == BankState::Heap)
            clearFreeBlocks(bank.arena());

    // first goes before the bytes of the banks and second behind them, the order in which
    // readTables expects them.
    RecordWriter first, second;
    first.fields(tablesVersion, uint16_t(tables->banks.size() - 1));
    second.fields(tablesVersion, uint16_t(tables->banks.size()));
    for (const Bank& bank : tables->banks) {
        // The list of banks begins with bank 1 and that of states with bank 0, so their counts
        // differ by one.
        if (&bank != &tables->banks[0])
            first.fields(StoredBank{.headBytes = uint16_t(bank.memory ? imageStart : 0), .bytes = bank.bytes});
        second.fields(StoredState{bank.state});
    }
    second.fields(uint16_t(tables->handles.size()));
    for (const RecordHandle handle : tables->handles)
        second.fields(StoredHandle{handle.bank, handle.offset});

    TRY(to.write(first.out.data(), uint32_t(first.out.size())));
    for (const Bank& bank : tables->banks)
        if (bank.memory)
            TRY(to.write(bank.memory + imageStart, bank.bytes));
    return to.write(second.out.data(), uint32_t(second.out.size()));
}

std::optional<ObjSegment::Heap> ObjSegment::heapOf(const void* place) const
{
    // Slots begin at multiples of 64 KB, so the low 16 bits are the offset: a place at 0x123456
    // belongs to the slot at 0x120000.
    const auto* const start = static_cast<const std::byte*>(place) - uint16_t(reinterpret_cast<uintptr_t>(place));
    if (start == memory)
        return Heap{arena(), end, recordHead};
    if (tables)
        for (const Bank& bank : tables->banks)
            if (bank.state == BankState::Heap && start == bank.memory)
                return Heap{bank.arena(), imageStart + bank.bytes, blockHead};
    return {};
}

uint32_t ObjSegment::bytesFrom(const void* place) const
{
    const auto offset = uint16_t(reinterpret_cast<uintptr_t>(place));
    if (memory + offset == place)
        return arenaBytesFrom(arena(), offset, recordHead);
    if (!tables)
        return 0;
    for (const Bank& bank : tables->banks) {
        if (bank.state == BankState::Heap && bank.memory + offset == place)
            return arenaBytesFrom(bank.arena(), offset, blockHead);
        // A Single may span several slots, so the distance is measured and not taken from the low
        // 16 bits. It is signed because the place may lie before the bank. If the record ends at
        // 200,000, a place at 150,000 has 50,000 left.
        const ptrdiff_t at = static_cast<const std::byte*>(place) - bank.memory,
                        behind = ptrdiff_t{imageStart} + bank.bytes;
        if (bank.state == BankState::Single && at >= singleOffset && at < behind)
            return uint32_t(behind - at);
    }
    return 0;
}

Result<uint16_t> ObjSegment::newHandle(uint16_t classNumber, uint32_t size)
{
    if (size > recordAtMost)
        return Status::TooLarge;
    constexpr uint32_t forTables = 64;
    TRY(reserveInBook(*this, size + forTables));
    if (!tables)
        tables = std::make_unique<SegmentTables>(*this);

    auto& handles = tables->handles;
    if (handles.empty())
        handles.push_back({0, principalRecord});
    // A reference, so the next search goes on from here and doesn't pass the used handles again.
    size_t& handle = tables->lowestFree;
    while (handle < handles.size() && handles[handle].bank != noBank)
        handle++;
    if (handle == noNearHandle)
        return Status::TooLarge;
    if (handle == handles.size())
        handles.emplace_back();
    TRY_SET(handles[handle], allocate(*tables, size + headBytes));
    std::byte* const data = addressOf(*tables, handles[handle]);
    storeNumber<uint16_t>(data - headBytes, uint16_t(handle));
    storeNumber<uint16_t>(data - 2, classNumber);
    // Set only when a record is there: after a failure above, tables may exist that are neither
    // counted nor written.
    hasTables = true;
    markChanged(*this);
    return uint16_t(handle);
}

Result<void> ObjSegment::resizeHandle(uint16_t handle, uint32_t size)
{
    if (!isInBank(tables.get(), handle))
        return Status::Damaged;
    if (size > recordAtMost)
        return Status::TooLarge;
    // Counted ahead, as resizeSingle and resizeInHeap may move the record without counting it.
    bookChanges.ofPlaces++;
    RecordHandle& place = tables->handles[handle];
    if (const uint32_t before = sizeAt(*tables, place); size > before)
        TRY(reserveInBook(*this, size - before));
    Bank& bank = tables->banks[place.bank];
    if (bank.state == BankState::Single) {
        TRY(resizeSingle(bank, size, *this));
    } else if (!resizeInHeap(bank, place, size)) {
        // May add a bank and so leave the reference bank dangling; place stays good, since handles
        // keeps its length.
        TRY(moveRecord(*tables, handle, size));
    }
    markChanged(*this);
    return {};
}

Result<bool> ObjSegment::freeHandle(uint16_t handle)
{
    if (!isInBank(tables.get(), handle))
        return Status::Damaged;
    TRY_SET(const bool allowed, mayFree(handleAddress(handle)));
    if (!allowed)
        return false;
    if (!isInBank(tables.get(), handle))  // its class freed it itself
        return true;
    // The exchange clears the handle before its place goes, so it never names a freed record.
    freePlace(*tables, std::exchange(tables->handles[handle], RecordHandle()));
    tables->lowestFree = std::min<size_t>(tables->lowestFree, handle);
    markChanged(*this);
    return true;
}

OP ObjSegment::handleAddress(uint16_t handle) const
{
    if (isInBank(tables.get(), handle))
        return addressOf(*tables, tables->handles[handle]);
    return handle == 0 && hasTables && mainClass() ? memory + principalRecord : nullptr;
}

std::span<std::byte> ObjSegment::recordOf(uint16_t handle) const
{
    if (!isInBank(tables.get(), handle))
        return {};
    const RecordHandle place = tables->handles[handle];
    return {addressOf(*tables, place), sizeAt(*tables, place)};
}

bool ObjSegment::needsCompaction() const { return tables && !std::ranges::all_of(tables->banks, isInGoodShape); }

Result<void> ObjSegment::compactBanks()
{
    if (!tables)
        return {};
    const Replaced compacting(tables->isCompacting, true);
    auto& banks = tables->banks;
    constexpr uint32_t heapAtMost = 0xFFF8;
    const auto before = uint16_t(banks.size());
    // Marked before the first move, since a failure may come when some records have moved already.
    markChanged(*this);
    // If the contents of two banks would fit into one, the second is emptied. allocate chooses
    // where its records go, so the first only shows that there is room. The sum needs 64 bits: two
    // Singles of 0x80000000 bytes would add up to 0 in 32.
    for (uint16_t into = 1; into < before; into++)
        for (uint16_t from = into + 1; from < before; from++)
            if (banks[into].memory && banks[from].memory
                && uint64_t{banks[into].bytes} + banks[from].bytes < heapAtMost)
                TRY(moveAll(*tables, from));
    for (uint16_t i = 1; i < before; i++)
        if (!isInGoodShape(banks[i]))
            TRY(moveAll(*tables, i));
    return {};
}

Result<void> ObjSegment::copyTo(ObjSegment& target) const
{
    // Begins at arenaStart, so the target keeps its own segment number, which lies before it.
    std::memcpy(target.memory + arenaStart, memory + arenaStart, end - arenaStart);
    TRY(target.open(imageBytes()));
    if (!hasTables)
        return {};
    auto copy = std::make_unique<SegmentTables>(target);
    // The handles hold as they are, because each bank gets the same number in the copy and its
    // records the same offsets.
    copy->handles = tables->handles;
    copy->lowestFree = tables->lowestFree;
    copy->banks.resize(tables->banks.size());
    for (size_t i = 1; i < copy->banks.size(); i++) {
        const Bank& bank = tables->banks[i];
        if (!bank.memory)
            continue;
        TRY_SET(copy->banks[i], makeBank(target, bank.state, bank.bytes));
        std::memcpy(copy->banks[i].memory + arenaStart, bank.memory + arenaStart, bank.bytes - numberBytes);
        if (bank.state == BankState::Heap)
            TRY(openArena(copy->banks[i].arena(), bank.bytes - numberBytes));
    }
    target.tables = std::move(copy);
    target.hasTables = true;
    return {};
}

}
