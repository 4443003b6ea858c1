// The record of one resource: its data, and how many use it.

#include "base/books/inner/resources.h"

#include "base/model/answer.h"
#include "base/model/blocks.h"
#include "base/model/builtins.h"
#include "base/model/handlercache.h"
#include "base/model/resourcedata.h"
#include "base/tables/storemessage.h"
#include "common/guards.h"
#include "pcode/property.h"

namespace base {
namespace {

// Keeps the bytes of a resource either in a handle block beside its record or, above this size, as
// huge data in the file; isHuge says which, and decides how data is read and freed. IconResMsgProc
// hands reference walks to walkRecord and other messages to answerMessage. A new record has to go
// through initRecord before its data can be copied, and copyData and upgradedData give out global
// memory that then belongs to the receiver.
constexpr size_t largestNearData = 65400;

Result<uint16_t> storeHuge(ObjFile file, Bytes data)
{
    TRY_SET(const uint16_t id, HugeNewData(file, uint32_t(data.size())));
    // Frees the new id again if writing the bytes fails. Only the cancel after a complete write
    // lets the data stay.
    AtExit undo([&] { (void)HugeFreeData(file, id); });
    TRY(HugePutData(file, id, data.data(), uint32_t(data.size())));
    undo.cancel();
    return id;
}

Result<uint16_t> storeNear(OP record, Bytes data)
{
    TRY_SET(const uint16_t handle, newHandleBlock(record, data.size()));
    std::ranges::copy(data, static_cast<std::byte*>(blockOf(record, handle)));
    return handle;
}

void freeData(ResourceRecord& record)
{
    if (record.isHuge && record.data != 0)
        (void)HugeFreeData(fileOfRecord(&record), record.data);
    else
        freeBlock(&record, record.data);
    // With data at 0, a second call does not free the same huge id again.
    record.uses = record.data = 0;
}

// Quietly: who uses a resource is no change of it.
Answer setUses(ResourceRecord& record, int uses)
{
    // Too many uses are refused and the count stays as it was. Too few are not: dropping a use at
    // 0 gives -1, which is stored as 0.
    if (uses > mostUses)
        return Status::TooLarge;
    record.uses = uint16_t(std::max(uses, 0));
    touchQuietly(&record);
    return record.uses;
}

// Releasing the block passes it on as the answer, so the receiver of the message has to free it.
Answer handOver(Result<GlobalBlock> block) { return block ? Answer(block->release()) : block.status(); }

// The record that gets the message serves only to find the file and the type. The data goes to
// placeRecord with the table of that type, and this function does not write to the old record
// itself.
Answer placeSibling(OP record, Bytes data)
{
    const ObjFile file = fileOfRecord(record);
    TRY_SET(const ResourceType type, typeOf(record));
    TRY_SET(const OH handle, ResMgrGetTypeDir(file, type));
    TRY_SET(const RecordLock lock, lockRecord(file, handle, ObjectClass::ResourceTable));
    TRY_SET(ResourceTableRecord* const table, lock.as<ResourceTableRecord>());
    return placeRecord(*table, type, data);
}

Answer answerMessage(OP op, StoreMessage message, ARG first, ARG second)
{
    TRY_SET(ResourceRecord* const record, storedAt<ResourceRecord>(op));
    switch (message) {
    case StoreMessage::Loaded:
        return 0;
    case StoreMessage::Free:
        freeData(*record);
        return 0;
    case StoreMessage::Initialise:
        // The first argument is the length and the second the address of the bytes.
        return initRecord(op, {pointerIn<const std::byte>(second), size_t(first)});
    case StoreMessage::AddResourceUse:
        return setUses(*record, record->uses + 1);
    case StoreMessage::DropResourceUse:
        return setUses(*record, record->uses - 1);
    case StoreMessage::GetResourceUses:
        return record->uses;
    case StoreMessage::CopyResourceData:
        return handOver(copyData(op));
    case StoreMessage::UpgradeResource:
        return handOver(upgradedData(op));
    case StoreMessage::ReplaceResourceData:
        return placeSibling(op, LockedGlobal(HGLOBAL(first)).bytes());
    default:
        // A message not known here is answered with the record itself, not with an error.
        return op;
    }
}

// The bits exist only in records of the current version, which are longer. An old record must be
// turned away before the field is touched.
Result<CurrentResourceRecord*> withExtraBits(OP op, Property property)
{
    if (property != Property::ChangedBits)
        return Status::NotSupported;
    TRY_SET(CurrentResourceRecord* const record, storedAt<CurrentResourceRecord>(op));
    if (record->version != ResourceRecord::currentVersion)
        return Status::NotSupported;
    return record;
}

}

Status initRecord(OP op, Bytes data)
{
    TRY_SET(CurrentResourceRecord* const record, storedAt<CurrentResourceRecord>(op));
    if (data.empty())
        return Status::BadResource;
    // 65400 bytes still go beside the record, and 65401 become huge data.
    const bool isHuge = data.size() > largestNearData;
    // The data is stored first, so that a failure returns before the other fields are written.
    TRY_SET(record->data, isHuge ? storeHuge(fileOfRecord(op), data) : storeNear(op, data));
    record->isHuge = isHuge;
    record->size = uint32_t(data.size());
    record->version = ResourceRecord::currentVersion;
    record->uses = 0;
    record->extraBits = 0xFFFF;
    touch(op);
    return Status::Ok;
}

// Answers a fresh global block of exactly the recorded size, and leaves the record as it is.
Result<GlobalBlock> copyData(OP op)
{
    TRY_SET(const ResourceRecord* const record, storedAt<ResourceRecord>(op));
    const ObjFile file = fileOfRecord(op);
    // The size is believed only when that much is there.
    TRY_SET(const Bytes near, nearDataOfResource(op));
    if (record->isHuge) {
        // Without a buffer the call answers how many bytes are stored. More than the record's size
        // is accepted: of 100 stored bytes and a size of 80, 80 are copied.
        TRY_SET(const uint32_t stored, ask(HugeGetData, file, record->data, nullptr, 0));
        if (stored < record->size || record->size == 0)
            return Status::Damaged;
    }
    GlobalBlock copy(CdbGlobalAlloc(GHND, record->size));
    if (!copy)
        return Status::NoMemory;
    if (record->isHuge)
        TRY(ask(HugeGetData, file, record->data, copy.bytes().data(), record->size));
    else
        std::ranges::copy(near, copy.bytes().begin());
    return copy;
}

// Only the copy is changed. The version in its header is raised if the record is old, the data is
// long enough for a header, the header itself is old and its type is not above Icon.
Result<GlobalBlock> upgradedData(OP op)
{
    TRY_SET(GlobalBlock copy, copyData(op));
    if (static_cast<ResourceRecord*>(op)->version == ResourceRecord::oldVersion
        && copy.bytes().size() >= sizeof(RESDATAHEADER)) {
        auto& header = *reinterpret_cast<RESDATAHEADER*>(copy.bytes().data());
        if (header.version == RESDATAHEADER::oldVersion && header.type <= ResourceType::Icon)
            header.version = RESDATAHEADER::currentVersion;
    }
    return copy;
}

// An empty span means huge data, which has to be fetched from the file. Near data of size 0 is
// reported as damage, so the two cannot be confused.
Result<std::span<std::byte>> nearDataOfResource(OP op)
{
    TRY_SET(const ResourceRecord* const record, storedAt<ResourceRecord>(op));
    if (record->isHuge)
        return std::span<std::byte>();
    if (record->size == 0)
        return Status::Damaged;
    return storedArray<std::byte>(blockOf(op, record->data), record->size);
}

ARG IconResMsgProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second)
{
    if (message == StoreMessage::WalkReferences)
        return answerWalk(status, record, first, second, walkRecord);
    return deliver(status, [&] { return answerMessage(record, message, first, second); });
}

ARG IconResGetProp(STATUS* status, OP op, Property property, ARG, ARG)
{
    return deliver(status, [&]() -> Answer {
        TRY_SET(const CurrentResourceRecord* const record, withExtraBits(op, property));
        return record->extraBits;
    });
}

ARG IconResSetProp(STATUS* status, OP op, Property property, ARG first, ARG)
{
    return deliver(status, [&]() -> Answer {
        TRY_SET(CurrentResourceRecord* const record, withExtraBits(op, property));
        // Only the low 16 bits of the argument are kept.
        record->extraBits = uint16_t(first);
        touchQuietly(op);  // the other way would set all bits again
        return Status::Ok;
    });
}

}
