// Compaction of a page or background: every place in its records that holds a near offset.
// Who gives a class another such place names it here, or segments that use it are never
// compacted.
//
// Only a layer that isn't loaded is compacted where it lies. So no selection, focus or
// reference holds an offset into it.

#include "base/model/compaction.h"

#include "base/books/packing.h"
#include "base/display/view.h"
#include "base/model/button.h"
#include "base/model/classes.h"
#include "base/model/containers.h"
#include "base/model/group.h"
#include "base/model/picture.h"
#include "base/model/scripts.h"
#include "base/model/textrecords.h"
#include "base/tables/storemessage.h"
#include "common/guards.h"

namespace base {
namespace {

// While a class is answering CopyForCompaction.
struct Asked {
    Packing& packing;
    Status status = Status::Ok;
};
Asked* asked;

Status askClass(Packing& packing, OP record)
{
    Asked now{packing};
    const Replaced asking(asked, &now);
    TRY(sendMessage(record, StoreMessage::CopyForCompaction, packing.copyOf(record), &ClassRowOfObject(record)));
    return now.status;
}

Status followScript(Packing& packing, Stored<uint16_t>& script, uint8_t form)
{
    return ScriptStorage(form) == ScriptStorage::Near ? packing.follow(script).status() : Status::Ok;
}

Status followObject(Packing& packing, Stored<uint16_t>& place)
{
    const OP object = scriptedObjectAt(packing.principal(), place);
    if (!object)
        return Status::Damaged;
    TRY(copyObjectRecords(packing, object));
    return packing.follow(place).status();
}

Status copyGroup(Packing& packing, OP group)
{
    const GroupNesting nesting;
    TRY(nesting.status());
    TRY(packing.follow(groupOf(group).members));
    if (membersOfGroup(group).size() != groupOf(group).memberCount)
        return Status::Damaged;
    for (GroupMember& member : membersOfGroup(group))
        TRY(followObject(packing, member.object));
    return Status::Ok;
}

Status copyPartsOfClass(Packing& packing, OP object)
{
    if (VertexList* const vertices = vertexListOf(object))
        return packing.follow(vertices->block).status();
    using enum ObjectClass;
    switch (classOf(object)) {
    case Button:
        TRY(packing.follow(buttonOf(object).caption));
        return packing.follow(buttonOf(object).pictures).status();
    case Field:
    case RecordField:
    case ComboBox:
        return copyFieldRecords(packing, object);
    case Group:
        return copyGroup(packing, object);
    case PaintObject:
    case Picture:
    case Stage:
        TRY(packing.follow(pictureOf(object).header));
        return pictureOf(object).dataIsHuge ? Status::Ok : packing.follow(pictureOf(object).data).status();
    case Hotword:
    case RecordHotword:
        return Status::Ok;
    default:
        return askClass(packing, object);
    }
}

Status copyRecordTexts(Packing& packing, OP page)
{
    TRY(packing.follow(pageOf(page).recordTexts));
    for (Stored<uint16_t>& place : recordTextsOfPage(page)) {
        TRY_SET(const OP text, packing.follow(place));
        TRY(copyTextRecords(packing, text));
    }
    return Status::Ok;
}

Status copyLayer(Packing& packing, OP layer)
{
    LAYERREC& record = layerOf(layer);
    if (record.version <= LAYERREC::lastNearVersion)
        return Status::UnknownClass;
    IDTABLE* const ids = idTableOfLayer(layer);
    const OBJTABLE* const objects = objectTableOfLayer(layer);
    if (!ids || !objects || idTableEntries(ids).size() != ids->count || membersOfLayer(layer).size() != objects->count)
        return Status::Damaged;

    TRY(followScript(packing, record.script, record.scriptForm));
    for (Stored<uint16_t>* const place : {&record.sharedScript, &record.idTable, &record.objectTable})
        TRY(packing.follow(*place));
    TRY(classOf(layer) == ObjectClass::Page ? copyRecordTexts(packing, layer)
                                            : packing.set(backgroundOf(layer).heldPage, BackgroundRecord::noPage));
    for (Stored<uint16_t>& member : membersOfLayer(layer))
        TRY(followObject(packing, member));
    for (IdEntry& entry : idTableEntries(ids))
        TRY(followObject(packing, entry.object));
    TRY(packing.follow(record.extra));
    return copyWidgetLists(packing, layer);
}

// The record fields of a background may still point at the texts of a page that was only searched.
Status takeTextsFromBackground(OP page)
{
    TRY_SET(const RecordLock background, lockBackgroundOf(page));
    if (backgroundOf(background.op()).heldPage != HIWORD(handleOfRecord(page)))
        return Status::Ok;
    return BackgroundSyncRecordFields(background.op(), nullptr, 0, 1).status();
}

}

Result<bool> compactForSave(ObjSegment* segment)
{
    TRY_SET(const OP start, ObjSegLock(segment));
    const RecordLock lock(start);
    const OP principal = principalOf(start);
    if (!principal || !ClassTblOfObject(principal))
        return false;
    if (classOf(principal) == ObjectClass::Page && takeTextsFromBackground(principal) != Status::Ok)
        return false;
    if (!compactSegment(segment, SavedTo::Book))
        return false;
    ViewsInvalidateLists();
    return true;
}

// Resources lie in banks. The small records that their tables point at keep their handles.
Status copySegmentRecords(Packing& packing)
{
    const OP principal = packing.principal();
    if (isLayer(principal))
        return copyLayer(packing, principal);
    return classOf(principal) == ObjectClass::ResourceTable ? Status::Ok : Status::UnknownClass;
}

Status copyObjectRecords(Packing& packing, OP object)
{
    if (packing.copyOf(object))
        return Status::Ok;
    TRY(packing.copy(object));
    ScriptedRecord& record = scriptedOf(object);
    // The owner of a record field's hotword lies in another segment, and is set when the page is shown.
    if (classOf(object) != ObjectClass::RecordHotword) {
        const OP owner = ownerOf(object);
        if (!owner || !packing.copyOf(owner))
            return Status::Damaged;
        TRY(packing.follow(record.owner));
    }
    TRY(followScript(packing, record.script, record.scriptForm));
    return copyPartsOfClass(packing, object);
}

OP LinkNearCompact(const CLASSROW*, OP record, uint32_t size)
{
    Asked* const asker = asked;
    if (!asker)
        return nullptr;
    STATUS status;
    const OP copy = answer(&status, [&]() -> Result<OP> {
        Packing& packing = asker->packing;
        if (storedBytesFrom(record) < size)
            return Status::Damaged;
        const bool isNew = !packing.copyOf(record);
        TRY(packing.copy(record));
        if (isNew && classOf(record) != ObjectClass::MemoryBlock)
            TRY(askClass(packing, record));
        return packing.copyOf(record);
    });
    if (status)
        asker->status = Status(status);
    return copy;
}

}
