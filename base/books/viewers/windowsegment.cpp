// The window segment: it holds a book's viewers, numbers them and finds them through its
// ID table. Ids only grow.

#include "base/model/viewer.h"

#include "base/books/inner/bookparts.h"
#include "base/model/answer.h"
#include "base/model/classes.h"
#include "base/model/layer.h"
#include "base/model/undo.h"
#include "base/model/userproperties.h"
#include "base/model/walk.h"
#include "base/tables/objectclass.h"
#include "base/tables/storemessage.h"
#include "common/guards.h"
#include "pcode/property.h"

namespace base {
namespace {

constexpr uint32_t idLimit = 0xFFFF0000;

Status initialise(WindowSegmentRecord& segment, OP book)
{
    segment = {};
    segment.userProperties = noNearHandle;
    segment.book = handleOfRecord(book);
    TRY_SET(segment.idTable, newIdTable(&segment));
    return giveHandleTable(&segment);
}

Status freeContents(WindowSegmentRecord& segment)
{
    if (const uint16_t table = std::exchange(segment.idTable, 0))
        TRY(ask(ObjFreeNear, &segment, table));
    return UserPropDeleteAll(&segment, std::exchange(segment.userProperties, noNearHandle)).status();
}

// The list of old stays until the table has been converted too.
Status convertToHandles(WindowSegmentRecord& segment)
{
    const uint16_t oldList = segment.userProperties == noNearHandle ? 0 : segment.userProperties.get();
    TRY(giveHandleTable(&segment));
    TRY_SET(const uint16_t list, UserPropListToHandle(&segment, oldList));
    AtExit undo([&] { UserPropListFreeHandle(&segment, list); });
    if (segment.idTable != 0) {
        TRY_SET(auto* const table, storedNear<IDTABLE>(&segment, segment.idTable));
        TRY(IdTableToHandle(table));
    }
    undo.cancel();
    segment.userProperties = list;
    UserPropListFree(&segment, oldList);
    return Status::Ok;
}

Result<ARG> askTable(WindowSegmentRecord& segment, StoreMessage message, ARG first, ARG second)
{
    return segment.idTable != 0 ? sendMessage(&segment, segment.idTable, message, first, second) : 0;
}

Result<ViewerRecord*> viewerAt(WindowSegmentRecord& segment, uint16_t nearOffset)
{
    TRY_SET(const RecordLock lock, lockNear(&segment, nearOffset));
    if (classOf(lock.op()) != ObjectClass::Viewer)
        return Status::WrongKind;
    return lock.as<ViewerRecord>();
}

Result<uint32_t> addViewer(WindowSegmentRecord& segment, ObjectClass viewerClass, uint16_t existing)
{
    TRY_SET(auto* const table, storedNear<IDTABLE>(&segment, segment.idTable));
    const uint32_t id = segment.nextId;
    if (id >= idLimit)
        return Status::NoMoreIds;
    uint16_t viewer = existing;
    if (existing) {
        TRY_SET(ViewerRecord* const record, viewerAt(segment, existing));
        record->id = id;
    } else {
        TRY_SET(viewer, ViewerNewRecord(&segment, id, viewerClass));
    }
    if (const auto entered = ask(IdTableInsert, viewer, id, &segment, table, 0); !entered) {
        if (!existing)
            (void)ask(ObjFreeNear, &segment, viewer);
        return entered.status();
    }
    ++segment.nextId;
    touch(&segment);
    return id;
}

Status removeViewer(WindowSegmentRecord& segment, uint16_t nearOffset)
{
    TRY_SET(auto* const table, storedNear<IDTABLE>(&segment, segment.idTable));
    TRY_SET(const ViewerRecord* const viewer, viewerAt(segment, nearOffset));
    IdTableRemove(viewer->id, &segment, table);
    touch(&segment);
    return ask(ObjFreeNear, &segment, nearOffset).status();
}

Status walkSegment(const Walk& walk)
{
    TRY_SET(const bool isFirstVisit, walk.enter());
    if (!isFirstVisit)
        return Status::Ok;
    TRY_SET(auto* const segment, walk.record<WindowSegmentRecord>());
    TRY(walk.require(!walk.checks() || segment->reserved == 0));
    TRY(walk.link(segment->book));
    TRY(walk.userProperties(segment->userProperties));
    if (segment->idTable != 0)
        TRY(walk.visitNear(segment->idTable));
    return walk.require(!walk.checks() || segment->nextId <= idLimit);
}

Answer handleMessage(OP record, StoreMessage message, ARG first, ARG second)
{
    TRY(storedAt<WindowSegmentRecord>(record));
    WindowSegmentRecord& segment = windowSegmentOf(record);
    switch (message) {
    case StoreMessage::Free:
        return freeContents(segment);
    case StoreMessage::Loaded:
        if (!hasHandleTable(record))
            TRY(convertToHandles(segment));
        return askTable(segment, message, first, second).status();
    case StoreMessage::Initialise:
        return initialise(segment, pointerIn<void>(first));
    case StoreMessage::AddObject: {
        const auto id = addViewer(segment, ObjectClass(first), LOWORD(second));
        return id ? Answer(id) : Answer(-1, id.status());
    }
    case StoreMessage::RemoveObject:
        return removeViewer(segment, LOWORD(first));
    case StoreMessage::FindMember:
    case StoreMessage::EnumObjects:
        return askTable(segment, message, first, second);
    default:
        return 0;
    }
}

}

ARG WindowSegMsgProc(STATUS* status, OP segment, StoreMessage message, ARG first, ARG second)
{
    if (message == StoreMessage::WalkReferences)
        return answerWalk(status, segment, first, second, walkSegment);
    return deliver(status, [&] { return handleMessage(segment, message, first, second); });
}

ARG WindowSegGetProp(STATUS* status, OP segment, Property property, ARG, ARG)
{
    if (property == Property::SegmentChanged)
        return ObjIsSegDirty(segment);
    if (property == Property::ClassNumber)
        return toArg(ObjectClass::WindowSegment);
    *status = STATUS(Status::NotSupported);
    return 0;
}

ARG WindowSegSetProp(STATUS* status, OP segment, Property property, ARG first, ARG)
{
    answer(status, [&] { return UndoRecordProperty(segment, ObjectClass::WindowSegment, property, first); });
    if (*status == Status::Ok)
        *status = STATUS(Status::NotSupported);
    return 0;
}

Result<OH> WindowSegNew(ObjFile file, OP book)
{
    TRY_SET(const OH segment, ask(ObjNewSeg, file, uint16_t(ObjectClass::WindowSegment), sizeof(WindowSegmentRecord)));
    AtExit undo([&] { (void)ask(ObjFreeSeg, file, segment); });
    TRY(sendMessage(file, segment, StoreMessage::Initialise, book));
    undo.cancel();
    return segment;
}

}
