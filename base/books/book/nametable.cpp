// The names of pages and backgrounds. An index in the book's segment names buckets, each a
// segment of its own with a list of names in the order of their hashes, and for each name
// the layers that carry it.
//
// Between calls no bucket is empty and no name is without a layer. What fails leaves the
// table as it was.

#include "base/books/inner/bookparts.h"

#include "base/books/inner/pagelist.h"
#include "base/model/blocks.h"
#include "base/model/layer.h"
#include "base/model/walk.h"
#include "base/tables/storemessage.h"
#include "base/value/pathnames.h"
#include "common/guards.h"
#include "platform/letters.h"

#include <algorithm>
#include <string>

namespace base {
namespace {

constexpr size_t hashedCharacters = 31, keptCharacters = 32;
constexpr uint16_t countLimit = 16384;  // of buckets, of the names in one, of the layers of a name

struct NAMEBUCKET {
    Stored<uint16_t> count;
    Stored<uint16_t> entries;  // near offset
};

struct NameEntry {
    Stored<uint16_t> key;
    Stored<uint16_t> record;  // near offset
};

// The characters and their NUL follow it, and a spare byte.
struct NAMEREC {
    Stored<uint16_t> count;
    Stored<uint16_t> layers;  // near offset of their handles, the one that was entered first in front
    Stored<uint16_t> storedLength;

    const char* name() const { return reinterpret_cast<const char*>(this + 1); }
};
static_assert(liesInPlace<NAMEBUCKET>(4) && liesInPlace<NameEntry>(4) && liesInPlace<NAMEREC>(6));

constexpr uint32_t nameRecordBytes(size_t storedLength) { return uint32_t(sizeof(NAMEREC) + storedLength + 1); }

// An array in a block of its own. A long one has room for some more elements: it seldom moves, and leaves few gaps.

template<class E> Result<std::span<E>> arrayAt(OP anyOfSegment, uint16_t nearOffset, uint16_t count)
{
    return storedArray<E>(ObjNearToOP(anyOfSegment, nearOffset), count);
}

template<class E>
Status insertInto(OP anyOfSegment, Stored<uint16_t>& nearOffset, Stored<uint16_t>& count, size_t index, E element)
{
    if (count + 1 >= countLimit)
        return Status::TooLarge;
    if (nearOffset == 0 || storedBytesFrom(ObjNearToOP(anyOfSegment, nearOffset)) < (count + 1) * sizeof(E)) {
        const auto bytes = uint32_t((count + 1 + count / 8) * sizeof(E));
        TRY_SET(nearOffset,
                nearOffset == 0 ? newNearBlock(anyOfSegment, bytes) : resizeNearBlock(anyOfSegment, nearOffset, bytes));
    }
    E* const elements = static_cast<E*>(ObjNearToOP(anyOfSegment, nearOffset));
    std::copy_backward(elements + index, elements + count, elements + count + 1);
    elements[index] = element;
    ++count;
    touchQuietly(anyOfSegment);
    return Status::Ok;
}

// Never the only element.
template<class E> void removeFrom(OP anyOfSegment, Stored<uint16_t>& nearOffset, Stored<uint16_t>& count, size_t index)
{
    E* const elements = static_cast<E*>(ObjNearToOP(anyOfSegment, nearOffset));
    std::copy(elements + index + 1, elements + count, elements + index);
    --count;
    touchQuietly(anyOfSegment);
}

// The book's index: the buckets, or 0 where there is none yet.
Result<std::span<Stored<OH>>> slotsOf(OP book, LayerList list)
{
    TRY_SET(auto* const count, storedNear<Stored<uint16_t>>(book, bookOf(book).list(list).nameIndex));
    TRY_SET(const auto slots, storedBehind<Stored<OH>>(count, *count));
    if (slots.empty())
        return Status::Damaged;
    return slots;
}

Result<Stored<OH>*> slotOf(OP book, LayerList list, const char* name)
{
    TRY_SET(const auto slots, slotsOf(book, list));
    return &slots[uint16_t(NameHash(name)) % slots.size()];
}

struct Bucket {
    static Result<Bucket> open(OP book, OH handle)
    {
        TRY_SET(RecordLock lock, lockRecord(fileOfRecord(book), handle, ObjectClass::NameTable));
        TRY_SET(auto* const head, lock.as<NAMEBUCKET>());
        TRY_SET(const auto entries, arrayAt<NameEntry>(head, head->entries, head->count));
        return Bucket{std::move(lock), head, entries};
    }

    RecordLock lock;
    NAMEBUCKET* head;
    std::span<NameEntry> entries;  // as they were when it was opened
};

struct FoundName {
    size_t index = 0;           // of its entry, or where that would go
    NAMEREC* record = nullptr;  // null: it isn't there
    std::span<Stored<OH>> layers = {};
};

// Names that differ only in the order of their digits have one hash, so many are compared.
// Most of them differ in a character that has no other case.
bool isSameName(const char* stored, const char* name, size_t count)
{
    for (size_t i = 0; i < count; i++) {
        if (stored[i] != name[i])
            return uint8_t(stored[i]) >= 'A' && uint8_t(name[i]) >= 'A' && ANSIlstrncmpi(stored, name, count) == 0;
        if (name[i] == 0)
            break;
    }
    return true;
}

// What stands behind the entry, if it has this name; else null.
Result<NAMEREC*> recordIfCalled(const Bucket& bucket, const NameEntry& entry, const char* name)
{
    auto* const record = static_cast<NAMEREC*>(ObjNearToOP(bucket.head, entry.record));
    const uint32_t bytes = storedBytesFrom(record);
    if (bytes < sizeof(NAMEREC) || bytes - sizeof(NAMEREC) < record->storedLength)
        return Status::Damaged;
    return isSameName(record->name(), name, std::min<size_t>(record->storedLength, keptCharacters)) ? record : nullptr;
}

Result<std::span<Stored<OH>>> layersOf(NAMEREC* record)
{
    TRY_SET(const auto layers, arrayAt<Stored<OH>>(record, record->layers, record->count));
    if (layers.empty())
        return Status::Damaged;
    return layers;
}

Result<FoundName> findName(const Bucket& bucket, const char* name)
{
    const auto key = uint16_t(NameHash(name));
    auto entry = std::ranges::partition_point(bucket.entries, [&](const NameEntry& e) { return e.key < key; });
    const auto index = [&] { return size_t(entry - bucket.entries.begin()); };
    for (; entry != bucket.entries.end() && entry->key == key; ++entry) {
        TRY_SET(NAMEREC* const record, recordIfCalled(bucket, *entry, name));
        if (record) {
            TRY_SET(const auto layers, layersOf(record));
            return FoundName{index(), record, layers};
        }
    }
    return FoundName{index()};
}

// Its hash depends on the case of letters beyond ASCII, so "École" stands in another bucket than "école".
bool mayHaveOtherHash(std::string_view name)
{
    return !HashTellsName(name) || std::ranges::any_of(name, [](char c) { return uint8_t(c) >= 128; });
}

Result<OH> findInAllBuckets(OP book, LayerList list, const char* name)
{
    TRY_SET(const auto slots, slotsOf(book, list));
    for (const OH handle : slots) {
        if (handle == 0)
            continue;
        TRY_SET(const Bucket bucket, Bucket::open(book, handle));
        for (const NameEntry& entry : bucket.entries) {
            TRY_SET(NAMEREC* const record, recordIfCalled(bucket, entry, name));
            if (record) {
                TRY_SET(const auto layers, layersOf(record));
                return layers.front().get();
            }
        }
    }
    return Status::NotFound;
}

void freeName(NAMEREC* record)
{
    if (record->layers != 0)
        (void)freeNearBlock(record, record->layers);
    (void)freeNearBlock(record, nearOffsetOf(record));
}

Status addToBucket(OP book, OH bucketHandle, const char* name, OH layer)
{
    TRY_SET(const Bucket bucket, Bucket::open(book, bucketHandle));
    TRY_SET(const FoundName found, findName(bucket, name));
    NAMEBUCKET* const head = bucket.head;
    if (NAMEREC* const known = found.record)
        return insertInto<Stored<OH>>(head, known->layers, known->count, known->count, layer);

    const size_t length = strnlen(name, keptCharacters);
    TRY_SET(const uint16_t offset, newNearBlock(head, nameRecordBytes(length + 1)));
    auto* const record = static_cast<NAMEREC*>(ObjNearToOP(head, offset));
    AtExit undo([&] { freeName(record); });
    record->storedLength = uint16_t(length + 1);
    std::memcpy(reinterpret_cast<char*>(record + 1), name, length);
    TRY(insertInto<Stored<OH>>(head, record->layers, record->count, 0, layer));
    TRY(insertInto(head, head->entries, head->count, found.index, NameEntry{uint16_t(NameHash(name)), offset}));
    undo.cancel();
    return Status::Ok;
}

Status addName(OP book, LayerList list, const char* name, OH layer)
{
    TRY_SET(Stored<OH>* const slot, slotOf(book, list, name));
    if (*slot != 0)
        return addToBucket(book, *slot, name, layer);
    const ObjFile file = fileOfRecord(book);
    TRY_SET(const OH bucket, ask(ObjNewSeg, file, uint16_t(ObjectClass::NameTable), sizeof(NAMEBUCKET)));
    AtExit undo([&] { (void)ask(ObjFreeSeg, file, bucket); });
    TRY(addToBucket(book, bucket, name, layer));
    undo.cancel();
    *slot = bucket;
    touch(book);
    return Status::Ok;
}

// A damaged book may lack the name. Then there is nothing to remove.
Status removeName(OP book, LayerList list, const char* name, OH layer)
{
    TRY_SET(Stored<OH>* const slot, slotOf(book, list, name));
    if (*slot == 0)
        return Status::Ok;
    TRY_SET(const Bucket bucket, Bucket::open(book, *slot));
    TRY_SET(const FoundName found, findName(bucket, name));
    const auto carrier = std::ranges::find_if(found.layers, [&](OH handle) { return handle == layer; });
    if (carrier == found.layers.end())
        return Status::Ok;
    NAMEBUCKET* const head = bucket.head;
    if (found.layers.size() > 1) {
        removeFrom<Stored<OH>>(head, found.record->layers, found.record->count, size_t(carrier - found.layers.begin()));
    } else if (bucket.entries.size() > 1) {
        freeName(found.record);
        removeFrom<NameEntry>(head, head->entries, head->count, found.index);
    } else {
        TRY(ask(ObjFreeSeg, fileOfRecord(book), *slot));
        *slot = 0;
        touch(book);
    }
    return Status::Ok;
}

Status walkName(const Walk& walk, const NameEntry& entry)
{
    auto* const record = static_cast<NAMEREC*>(ObjNearToOP(walk.op(), entry.record));
    TRY(walk.block(record, nameRecordBytes(0)));
    const size_t storedLength = record->storedLength;
    TRY(walk.require(storedLength >= 2 && storedLength <= keptCharacters + 1));
    TRY(walk.require(storedBytesFrom(record) >= nameRecordBytes(storedLength) && record->count < countLimit));
    const auto layers = arrayAt<Stored<OH>>(record, record->layers, record->count);
    if (!layers)
        return walk.fail(WalkFinding::Unreadable);
    if (!layers->empty())
        TRY(walk.block(layers->data(), layers->size_bytes()));
    for (Stored<OH>& layer : *layers)
        TRY(walk.link(layer));
    if (!walk.checks())
        return Status::Ok;
    const std::string name(record->name(), strnlen(record->name(), std::min(storedLength, keptCharacters)));
    return walk.require(name.size() + 1 == storedLength && entry.key == uint16_t(NameHash(name.c_str())));
}

// Layers are collected through their lists.
Status walkBucket(const Walk& walk)
{
    if (walk.collects())
        return walk.enter().status();
    TRY_SET(auto* const head, walk.record<NAMEBUCKET>());
    TRY(walk.require(head->count < countLimit));
    const auto entries = arrayAt<NameEntry>(head, head->entries, head->count);
    if (!entries)
        return walk.fail(WalkFinding::Unreadable);
    for (const NameEntry& entry : *entries)
        TRY(walkName(walk, entry));
    return Status::Ok;
}

}

Status makeNameIndex(OP book, LayerList list)
{
    const uint16_t buckets = shapeOf(list).nameBuckets;
    auto& index = bookOf(book).list(list).nameIndex;
    TRY_SET(index, newNearBlock(book, sizeof buckets + buckets * sizeof(OH)));
    storeNumber<uint16_t>(ObjNearToOP(book, index), buckets);
    return Status::Ok;
}

Result<RecordLock> holdNameBucket(OP book, LayerList list, std::string_view name)
{
    if (name.empty())
        return RecordLock();
    const std::string text(name);
    TRY_SET(const Stored<OH>* const slot, slotOf(book, list, text.c_str()));
    if (*slot == 0)
        return RecordLock();
    TRY_SET(Bucket bucket, Bucket::open(book, *slot));
    TRY(findName(bucket, text.c_str()));
    return std::move(bucket.lock);
}

Status walkNameIndex(const Walk& whole, uint16_t nearOffset)
{
    const Walk walk = whole.in("NSTAB");
    TRY_SET(auto* const count, walk.near<Stored<uint16_t>>(nearOffset));
    TRY(walk.require(*count != 0 && *count < countLimit));
    TRY(walk.block(count, sizeof *count + *count * sizeof(OH)));
    for (Stored<OH>& bucket : std::span(reinterpret_cast<Stored<OH>*>(count + 1), *count))
        TRY(walk.child(bucket));
    return Status::Ok;
}

// The hash is stored in books: only A to Z are folded, and bytes from 0x80 on count as negative.
uint32_t NameHash(const char* name)
{
    uint32_t sum = 0;
    for (size_t i = 0; i < hashedCharacters && name[i]; i++) {
        const int c = name[i] >= 'A' && name[i] <= 'Z' ? name[i] - 'A' + 'a' : int8_t(name[i]);
        sum += uint32_t(c * c);
    }
    return sum;
}

Result<OH> NameTableFind(OP book, LayerList list, const char* name)
{
    if (!name)
        return Status::NotFound;
    TRY_SET(const Stored<OH>* const slot, slotOf(book, list, name));
    if (*slot != 0) {
        TRY_SET(const Bucket bucket, Bucket::open(book, *slot));
        TRY_SET(const FoundName found, findName(bucket, name));
        if (found.record)
            return found.layers.front().get();
    }
    return mayHaveOtherHash(name) ? findInAllBuckets(book, list, name) : Status::NotFound;
}

Result<void> NameTableAdd(OP book, LayerList list, OP layer, const char* name)
{
    if (name && *name)
        TRY(addName(book, list, name, handleOfRecord(layer)));
    return {};
}

Result<void> NameTableRename(OP book, LayerList list, OP layer, const char* newName)
{
    const std::string oldName(layerOf(layer).name());
    const OH handle = handleOfRecord(layer);
    TRY_SET(const RecordLock oldBucket, holdNameBucket(book, list, oldName));
    // The new name first: that is what can be refused.
    if (newName && *newName)
        TRY(addName(book, list, newName, handle));
    if (!oldName.empty())
        TRY(removeName(book, list, oldName.c_str(), handle));
    return {};
}

ARG NameTableMsgProc(STATUS* status, OP bucket, StoreMessage message, ARG first, ARG second)
{
    return message == StoreMessage::WalkReferences ? answerWalk(status, bucket, first, second, walkBucket) : 0;
}

}
