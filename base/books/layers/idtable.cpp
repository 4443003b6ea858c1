// The ID table: every object of a layer, or every viewer of a book, by its id.
//
// Between calls:
// - The entries ascend by id, and no id is there twice.
// - What is in the table is in the layer's widget lists, and nothing else is.
// - No focus, entered group or live reference names what has left it.
// - A background's count of record fields is that of the table.

#include "base/books/inner/layers.h"

#include "base/books/widgetlists.h"
#include "base/model/builtins.h"
#include "base/model/handlercache.h"
#include "base/model/instance.h"
#include "base/model/loaded.h"
#include "base/model/root.h"
#include "base/model/textrecords.h"
#include "base/tables/classkinds.h"
#include "base/tables/storemessage.h"
#include "common/guards.h"
#include "platform/memory.h"

#include <algorithm>

namespace base {
namespace {

// Entries live in an array apart from the table's head, are found by binary search, and shift to
// make or close a gap. IdTableInsert and IdTableRemove surround that with upkeep elsewhere: widget
// lists, the background's field count, focus, entered groups and graphic references. Messages come
// in through IdTableMsgProc, which passes walks to walkIdTable and the rest to idTableMessage.
// Resizing can move the array, so a span of entries must be fetched again after it.
IDTABLE& tableOf(OP table) { return *static_cast<IDTABLE*>(table); }

// A table given explicitly wins over the layer's own. On success the result is never null, so
// callers needn't test it.
Result<OP> chosenTable(OP layer, OP table)
{
    if (const OP chosen = table ? table : idTableOfLayer(layer))
        return chosen;
    return Status::Damaged;
}

// Relies on the ascending order. For ids 2, 5, 9 it gives 1 for id 5, 2 for id 6 and 3, the size,
// for id 10, so the result must be checked before it is used as an index.
size_t firstNotBelow(std::span<const IdEntry> entries, uint32_t id)
{
    return size_t(std::ranges::lower_bound(entries, id, {}, [](const IdEntry& entry) { return entry.id.get(); })
                  - entries.begin());
}

// The head's capacity changes only once the array has been resized, so a failure leaves both as
// they were. The count is the caller's affair.
Status setCapacity(OP table, size_t capacity)
{
    TRY(resizeArray(table, tableOf(table).entries, capacity * sizeof(IdEntry)));
    tableOf(table).capacity = uint16_t(capacity);
    return Status::Ok;
}

void eraseEntry(OP table, size_t index)
{
    const auto entries = idTableEntries(table);
    std::shift_left(entries.begin() + ptrdiff_t(index), entries.end(), 1);
    IDTABLE& head = tableOf(table);
    --head.count;
    // Shrinks only when more than a whole step is spare, so what remains is still larger than the
    // count. The entries have moved down already, so no live one is cut off. A failure is ignored
    // because a roomy array does no harm.
    if (head.capacity > head.count + tableGrowthStep)
        (void)setCapacity(table, head.capacity - tableGrowthStep);
    touchQuietly(table);
}

// False: it was there already.
Result<bool> insertEntry(OP table, uint16_t object, uint32_t id)
{
    IDTABLE& head = tableOf(table);
    const auto before = idTableEntries(table);
    // A span that differs from the stored count means the array can't be read in full. Searching
    // it would give a wrong index.
    if (before.size() != head.count)
        return Status::Damaged;
    const size_t index = firstNotBelow(before, id);
    // The same id for the same object counts as done already; for another object it would make the
    // id ambiguous, so it is refused.
    if (index < before.size() && before[index].id == id) {
        if (before[index].object != object)
            return Status::Damaged;
        return false;
    }

    if (head.count >= head.capacity)
        TRY(setCapacity(table, head.count + tableGrowthStep));
    // Fetched anew because growing may have moved the array, and one longer than the count to take
    // in the free slot. Inserting 6 into 2, 5, 9 gives index 2, and 9 moves to index 3.
    TRY_SET(const auto entries, storedArray<IdEntry>(ObjNearHandleToOP(table, head.entries), head.count + 1u));
    std::shift_right(entries.begin() + ptrdiff_t(index), entries.end(), 1);
    entries[index] = {id, object};
    ++head.count;
    touchQuietly(table);

    if (const OP record = scriptedObjectAt(table, object)) {
        if (const auto listed = CdbAddToWidgetLists(record); !listed) {
            // An object that the widget lists refuse must not stay in the table either, so the
            // insertion is undone.
            eraseEntry(table, index);
            return listed.status();
        }
    }
    HCachePurge();
    return true;
}

void countRecordField(OP layer, OP object, int change)
{
    if (classOf(object) != ObjectClass::RecordField || classOf(layer) != ObjectClass::Background)
        return;
    BackgroundRecord& background = backgroundOf(layer);
    // Held at 0, because a count that was already too low would otherwise wrap to 65535.
    background.recordFieldCount = uint16_t(std::max(background.recordFieldCount + change, 0));
    ++background.recordFieldChanges;
    // The page is free to drop that text now.
    if (change < 0)
        fieldOf(object).text = 0;
}

// Needs the record intact, since its class, id and offset are read here. IdTableRemove therefore
// calls it before erasing the entry.
void objectLeaves(OP layer, OP object)
{
    (void)CdbRemoveFromWidgetLists(object);
    countRecordField(layer, object, -1);
    if (classOf(object) == ObjectClass::RecordField)
        GraphicRefMarkStaleRecordField(layer, scriptedOf(object).id);
    // An entered group is kept as a near offset only, which could equally match an object in
    // another layer, so the thread's selection must be in this layer too.
    for (THREADREC* thread : allThreads())
        if (thread->owner->enteredGroup == nearOffsetOf(object) && ViewLayerOfSelection(thread) == layer)
            thread->owner->enteredGroup = 0;
}

// What is damaged is passed over: it is for the book's check to find.
std::vector<OP> listedRecords(OP table)
{
    std::vector<OP> records;
    for (const IdEntry& entry : idTableEntries(table))
        if (const OP record = listedRecordAt(table, entry.object))
            records.push_back(record);
    return records;
}

ARG countOfClass(OP table, ARG wanted)
{
    // The total comes straight from the head and so includes damaged entries; the other counts
    // take in only records that can be reached.
    if (int16_t(wanted) == everyClass)
        return tableOf(table).count;
    return std::ranges::count_if(listedRecords(table), [&](OP record) {
        return wanted == graphicsOnly ? !isControlClass(classOf(record)) && !isHotword(classOf(record))
                                      : classOf(record) == ObjectClass(wanted);
    });
}

Status rebindAll(OP table, const RebindRequest& rebind)
{
    TRY(RootRebindClass(table, &rebind));
    for (const OP record : listedRecords(table)) {
        RebindRequest ofRecord = rebind;
        // Each record's copy lies at the record's own near offset within the copied segment. The
        // request is duplicated so that the caller's stays as it was.
        ofRecord.copy = ObjNearToOP(rebind.copy, nearOffsetOf(record));
        TRY(sendMessage(record, StoreMessage::RebindToBook, &ofRecord));
    }
    return Status::Ok;
}

Result<ARG> idTableMessage(OP table, StoreMessage message, ARG first, ARG second)
{
    TRY(storedAt<IDTABLE>(table));
    switch (message) {
    case StoreMessage::Free:
        // Goes before the count is cleared, so that a failure to release the array leaves the
        // count untouched.
        TRY(setCapacity(table, 0));
        tableOf(table).count = 0;
        break;
    case StoreMessage::Loaded:
        for (const OP record : listedRecords(table))
            TRY(sendMessage(record, message));
        return 0;
    case StoreMessage::CountOfClass:
        return countOfClass(table, first);
    case StoreMessage::FindMember:
        return IdTableLookup(table, uint32_t(second));
    case StoreMessage::EnumObjects:
        // The records were gathered before the first visit, so the loop does not follow entries
        // added or removed meanwhile.
        for (const OP record : listedRecords(table))
            pointerIn<const ObjectEnumeration>(first)->visit(record, pointerIn<void>(second));
        return 0;
    case StoreMessage::RebindToBook:
        TRY(rebindAll(table, *pointerIn<const RebindRequest>(first)));
        return 0;
    default:
        break;
    }
    // Free arrives here too, after the array is gone, as do the messages not handled above.
    return ask(RootDefaultMsgProc, table, message, first, second);
}

}

std::span<IdEntry> idTableEntries(OP table)
{
    if (!storedAt<IDTABLE>(table))
        return {};
    return arrayOf<IdEntry>(table, tableOf(table).entries, tableOf(table).count);
}

IDTABLE* idTableOfLayer(OP layer) { return tableAt<IDTABLE>(layer, layerOf(layer).idTable, ObjectClass::IdTable); }

// Narrowing to 16 bits keeps the near offset and drops the segment half of the handle.
OP findObjectOfLayer(OP layer, uint32_t id)
{
    return scriptedObjectAt(layer, uint16_t(IdTableLookup(idTableOfLayer(layer), id)));
}

Result<uint16_t> newIdTable(OP owner)
{
    TRY_SET(const uint16_t offset, ask(ObjNewNear, owner, uint16_t(ObjectClass::IdTable), uint32_t(sizeof(IDTABLE))));
    const OP table = ObjNearToOP(owner, offset);
    // The table starts without an array; the first insertion finds count and capacity both 0 and
    // allocates one step.
    tableOf(table) = {.capacity = 0, .count = 0, .owner = handleOfRecord(owner), .entries = noNearHandle};
    TRY(RootAddClassUse(table));
    return offset;
}

void IdTableInsert(STATUS* status, uint16_t object, uint32_t id, OP layer, OP table, int quiet)
{
    answer(status, [&]() -> Result<void> {
        TRY_SET(const OP chosen, chosenTable(layer, table));
        TRY_SET(const bool added, insertEntry(chosen, object, id));
        // Only an insertion into the layer's own table looks up the record; with an explicit table
        // neither the field count nor the references are touched. The count rises only for a new
        // entry, whereas references are revived even if the entry was there before, unless the
        // caller asks for quiet.
        const OP record = table ? nullptr : scriptedObjectAt(layer, object);
        if (record && added)
            countRecordField(layer, record, 1);
        if (record && !quiet)
            GraphicRefRevive(layer, id, record);
        return {};
    });
}

void IdTableRemove(uint32_t id, OP layer, OP table)
{
    const auto chosen = chosenTable(layer, table);
    const uint16_t offset = chosen ? uint16_t(IdTableLookup(*chosen, id)) : 0;
    if (offset == 0)
        return;

    // While the object is still all there: it is told, and drawn without the focus.
    const OP object = scriptedObjectAt(*chosen, offset);
    if (object)
        resetFocusOfObject(object);
    // Searched only now, since resetting the focus may have changed the table and moved or removed
    // the entry.
    const int index = IdTableSearch(*chosen, id);
    if (index < 0)
        return;
    // The layer is taken from the object itself, not from the argument.
    if (object)
        objectLeaves(principalOf(object), object);
    HCachePurge();
    eraseEntry(*chosen, size_t(index));
    GraphicRefMarkStale(*chosen, offset);
}

// The low word is the near offset, the high word the table's segment: offset 0x0120 in segment 3
// gives 0x00030120. An unknown id gives 0x00030000, which is not zero, so callers must test the
// low word.
OH IdTableLookup(OP table, uint32_t id)
{
    const int index = IdTableSearch(table, id);
    return MAKELONG(index < 0 ? 0 : idTableEntries(table)[size_t(index)].object.get(), HIWORD(handleOfRecord(table)));
}

int IdTableSearch(OP table, uint32_t id)
{
    const auto entries = idTableEntries(table);
    const size_t index = firstNotBelow(entries, id);
    return index < entries.size() && entries[index].id == id ? int(index) : -1;
}

uint16_t IdTableCount(OP layer) { return uint16_t(idTableEntries(idTableOfLayer(layer)).size()); }

// Grows to exactly what is needed, without the usual step, and never shrinks. With 10 entries,
// room for 12 and 5 more to come, the capacity becomes 15.
Result<void> IdTableReserve(OP layer, uint16_t more)
{
    TRY_SET(const OP table, chosenTable(layer, nullptr));
    const size_t needed = size_t(tableOf(table).count) + more;
    return needed > tableOf(table).capacity ? setCapacity(table, needed) : Status::Ok;
}

// Sized by capacity rather than count, so that the spare room moves along and the head stays true.
// IdTableToNear does the same.
Result<void> IdTableToHandle(OP table)
{
    return arrayToHandle(table, tableOf(table).entries, tableOf(table).capacity * sizeof(IdEntry));
}

Result<void> IdTableToNear(OP table)
{
    return arrayToNear(table, tableOf(table).entries, tableOf(table).capacity * sizeof(IdEntry));
}

ARG IdTableMsgProc(STATUS* status, OP table, StoreMessage message, ARG first, ARG second)
{
    if (message == StoreMessage::WalkReferences)
        return answerWalk(status, table, first, second, walkIdTable);
    return answer(status, [&] { return idTableMessage(table, message, first, second); });
}

}
