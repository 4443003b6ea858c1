// Messages and properties on their way to the handlers of a record's class. A handler
// never sees a record that is shorter than its class says.

#include "base/model/classes.h"

#include "base/objfile/changes.h"
#include "base/objfile/streams.h"
#include "base/store/classtableparts.h"
#include "base/tables/storemessage.h"

namespace base {
namespace {

const CLASSROW noRow;

ARG callHandler(STATUS* status, const ClassHandlers& handlers, Slot slot, OP record, uint16_t number, ARG first,
                ARG second)
{
    if (slot == Slot::Message)
        return handlers.message ? handlers.message(status, record, StoreMessage(number), first, second) : 0;
    const PropertyHandler handler = slot == Slot::Get ? handlers.get : handlers.set;
    return handler ? handler(status, record, Property(number), first, second) : 0;
}

// The messages by which objects and pages are looked for.
bool changesNothing(StoreMessage message)
{
    using enum StoreMessage;
    constexpr StoreMessage questions[] = {FindPage,    FindLayerPosition, PageNumber,        EnumObjects,
                                          FindMember,  FindMemberId,      GetMemberPosition, CountMembers,
                                          ListMembers, HasMethod,         CountOfClass,      HasIndexedProperty};
    return std::ranges::find(questions, message) != std::end(questions);
}

ARG sendToLocked(STATUS* status, const Result<RecordLock>& lock, Slot slot, uint16_t number, ARG first, ARG second)
{
    *status = STATUS(lock.status());
    return lock ? ObjSendMsgOP(status, slot, lock->op(), number, first, second) : 0;
}

}

ARG ObjSendMsgOP(STATUS* status, Slot slot, OP record, uint16_t number, ARG first, ARG second)
{
    *status = 0;
    if (slot == Slot::Message && StoreMessage(number) == StoreMessage::GetClass)
        return fileOfRecord(record) ? ARG(classOf(record)) : 0;
    const CLASSROW& row = ClassRowOfObject(record);
    if (row.constants.instanceSize != 0 && storedBytesFrom(record) < row.constants.instanceSize) {
        *status = STATUS(Status::Damaged);
        return 0;
    }
    const ARG result = callHandler(status, row.handlers, slot, record, number, first, second);
    if (slot == Slot::Set || (slot == Slot::Message && !changesNothing(StoreMessage(number))))
        countChangeOfValue();
    ObjFlushPendingCloses();
    return result;
}

ARG ObjSendMsgOH(STATUS* status, Slot slot, ObjFile file, OH record, uint16_t number, ARG first, ARG second)
{
    return sendToLocked(status, lockRecord(file, record), slot, number, first, second);
}

ARG ObjSendMsgNear(STATUS* status, Slot slot, OP anyOfSegment, uint16_t nearOffset, uint16_t number, ARG first,
                   ARG second)
{
    return sendToLocked(status, lockNear(anyOfSegment, nearOffset), slot, number, first, second);
}

ARG ObjExportMsgNear(STATUS* status, OP anyOfSegment, uint16_t nearOffset, uint16_t number, ARG first, ARG second,
                     Slot slot)
{
    return ObjSendMsgNear(status, slot, anyOfSegment, nearOffset, number, first, second);
}

CLASSTABLE* ClassTblOfObject(const void* record)
{
    return static_cast<CLASSTABLE*>(ObjClassTableFromPtr(const_cast<OP>(record)));
}

const CLASSROW& ClassRowOfObject(const void* record)
{
    const CLASSTABLE* const table = ClassTblOfObject(record);
    const CLASSROW* const row = table ? table->find(classOf(record)) : nullptr;
    return row ? *row : noRow;
}

int ClassRowFlag(const CLASSTABLE* table, ObjectClass number) { return table && table->find(number); }

int ClassRowFlagOfObject(const void* record) { return ClassRowOfObject(record).inUse; }

void* ClassInstanceData(OP record, ObjectClass number)
{
    const CLASSTABLE* const table = ClassTblOfObject(record);
    const CLASSROW* const row = table ? table->find(number == ObjectClass{} ? classOf(record) : number) : nullptr;
    const CLASSROW* const parent = row ? parentOf(*table, *row) : nullptr;
    return static_cast<std::byte*>(record) + (parent ? parent->constants.instanceSize : 0);
}

uint32_t ClassInstanceDataOffset(const CLASSTABLE* table, ObjectClass number)
{
    uint32_t bytes = 0;
    for (const CLASSROW* row : lineageOf(*table, number))
        bytes += row->constants.instanceSize;
    return bytes;
}

Result<CLASSTABLE*> tableOf(const void* record)
{
    CLASSTABLE* const table = ClassTblOfObject(record);
    if (!table)
        return Status::Failed;
    return table;
}

const CLASSROW* parentOf(const CLASSTABLE& table, const CLASSROW& row)
{
    return row.entry->parent == ObjectClass{} ? nullptr : table.find(row.entry->parent);
}

std::vector<const CLASSROW*> lineageOf(const CLASSTABLE& table, ObjectClass number)
{
    std::vector<const CLASSROW*> rows;
    // In a damaged book the parents may go round.
    for (const CLASSROW* row = table.find(number); row && std::ranges::find(rows, row) == rows.end();
         row = parentOf(table, *row))
        rows.push_back(row);
    return rows;
}

}
