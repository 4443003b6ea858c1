// The object table: the drawing order of a layer's objects that are in no group,
// and the next id. It answers for the layer as a container; what groups answer too
// is in containers.cpp.
//
// Between calls:
// - Every member is in the ID table, and its owner is the layer.
// - Whatever changes the list has marked the views' draw lists as stale.

#include "base/books/inner/layers.h"

#include "base/display/damage.h"
#include "base/model/answer.h"
#include "base/model/builtins.h"
#include "base/model/context.h"
#include "base/model/group.h"
#include "base/model/handlercache.h"
#include "base/model/instance.h"
#include "base/model/root.h"
#include "base/tables/storemessage.h"
#include "common/guards.h"
#include "pcode/property.h"
#include "platform/memory.h"

#include <algorithm>

namespace base {
namespace {

// walkObjectTable refuses a capacity of this size or more. At two bytes a member the highest that
// passes, 0x7FFF, makes an array of 0xFFFE bytes, which still fits in 16 bits.
constexpr size_t capacityLimit = 0x8000;
// Equality still passes: walkObjectTable takes a next id of exactly this value and refuses the one
// after it.
constexpr uint32_t highestSoundNextId = 0xFFFF0000;

using Member = Stored<uint16_t>;

// What SaveDrawingOrder makes; the members follow.
struct SavedOrder {
    // The capacity is kept beside the count so that restoreOrder can ask for the same room again,
    // spare places included.
    Stored<uint32_t> capacity, count;
};

OBJTABLE& tableOf(OP table) { return *static_cast<OBJTABLE*>(table); }

// The count is the caller's business: whoever shrinks the array must lower the count too, because
// walkObjectTable requires capacity >= count. An unchanged capacity leaves the array alone.
Status setCapacity(OBJTABLE& table, size_t capacity)
{
    if (capacity != table.capacity)
        TRY(resizeArray(&table, table.members, capacity * sizeof(Member)));
    // Written after the resize has succeeded, so on failure the table still describes the array
    // that it has.
    table.capacity = uint16_t(capacity);
    return Status::Ok;
}

// An offset at which no object is found is passed over, and an object that can't be freed doesn't
// keep the others from being freed.
Status freeMembers(OP layer, OBJTABLE& table)
{
    for (const uint16_t member : offsetsOfContainer(layer))
        if (objectAt(layer, member))
            (void)ask(ObjFreeNear, layer, member);
    // The count goes first, so that it doesn't exceed the capacity when the array is given up.
    table.count = 0;
    return setCapacity(table, 0);
}

// While the members of a group are being edited, new objects join them.
Status addObject(OP layer, uint16_t offset, uint16_t position)
{
    const OP object = objectAt(layer, offset);
    if (!object)
        return Status::BadValue;
    const uint32_t id = scriptedOf(object).id;
    // The id goes in before any list changes. If it is refused, nothing has to be undone; if a
    // later step fails, takeBack removes it again.
    TRY(ask(IdTableInsert, offset, id, layer, nullptr, 1));
    AtExit takeBack([&] { IdTableRemove(id, layer, nullptr); });

    THREADREC* const thread = storeContext.thread;
    // The entered group counts only if the thread's selection lies in this same layer. The group
    // isn't told the position, which matters just to the layer's own list.
    if (const OP group = ViewLayerOfSelection(thread) == layer ? enteredGroup(thread) : nullptr)
        TRY(sendMessage(group, StoreMessage::AddMember, 0, offset));
    else
        TRY(ObjectInsertInContainer(object, layer, position));
    takeBack.cancel();
    return Status::Ok;
}

// The record stays, and still tells where it was.
Status removeObject(OP layer, uint16_t offset)
{
    const OP object = objectAt(layer, offset);
    if (!object)
        return Status::BadValue;
    // Windows leave the instances while the object is still linked, so a failure here stops the
    // removal with the object in its place.
    if (ClassRowOfObject(object).has(Behaviour::PlacesWindow))
        for (const CDBID instance : instancesShowing(layer))
            TRY(sendMessage(object, StoreMessage::LeaveView, 0, instance));

    // Put back after the unlinking, whatever that leaves in the field: the record must go on
    // telling where it was.
    const uint16_t owner = scriptedOf(object).owner;
    TRY(ObjectUnlinkFromParent(object));
    scriptedOf(object).owner = owner;
    // The entry goes only if the id still leads to this very object. Otherwise the removal would
    // take the entry of another object with the same id.
    if (findObjectOfLayer(layer, scriptedOf(object).id) == object)
        IdTableRemove(scriptedOf(object).id, layer, nullptr);
    ViewsInvalidateLayer(layer, offset, 0);
    InvalidateObject(object);
    damageLayer(layer, DAMAGE_ORDER);
    touch(layer);
    return Status::Ok;
}

// Lets the container find the member and turns its handle into an id. The dereference relies on
// answerAsContainer having an answer for FindMember; an empty optional must not come back here.
Result<ARG> findMemberId(OP layer, FindBy by, ARG key)
{
    if (by != FindBy::Position && by != FindBy::Name)
        return Status::BadValue;
    TRY_SET(const ARG handle, *answerAsContainer(layer, StoreMessage::FindMember, ARG(by), key));
    // The low word of the handle is the member's near offset in the layer's segment.
    const OP member = objectAt(layer, LOWORD(handle));
    if (!member)
        return Status::NotFound;
    return scriptedOf(member).id.get();
}

// The block holds the header and then the near offsets in drawing order, not ids, so it means
// something only while the records stay where they are. With three members, three offsets follow
// the header. The block passes to the caller; restoreOrder unlocks it but doesn't free it.
Result<ARG> saveOrder(OP layer, const OBJTABLE& table)
{
    const auto members = membersOfLayer(layer);
    const HGLOBAL block = CdbGlobalAlloc(GMEM_MOVEABLE, uint32_t(sizeof(SavedOrder) + members.size_bytes()));
    if (!block)
        return Status::NoMemory;
    auto* const saved = static_cast<SavedOrder*>(GlobalLock(block));
    *saved = {table.capacity.get(), uint32_t(members.size())};
    std::ranges::copy(members, reinterpret_cast<Member*>(saved + 1));
    GlobalUnlock(block);
    return block;
}

// Puts back an order made by saveOrder for the same layer. A block that can't be locked is a
// BadValue, and the table is then untouched.
Status restoreOrder(OP layer, HGLOBAL block)
{
    const auto* const saved = static_cast<const SavedOrder*>(GlobalLock(block));
    if (!saved)
        return Status::BadValue;
    const AtExit unlock([&] { GlobalUnlock(block); });
    const auto* const first = reinterpret_cast<const Member*>(saved + 1);
    // Both lists are copies, since setMembersOfLayer overwrites the table and the comparison
    // afterwards needs the old one.
    const std::vector<uint16_t> before = offsetsOfContainer(layer), after(first, first + saved->count);
    TRY(setMembersOfLayer(layer, after, saved->capacity));

    // Objects that come or go must be painted. From {A, B, C} to {A, C, D}, the first call damages
    // B and the second D; for A and C the order damage from setMembersOfLayer has to do.
    const auto damageThoseOnlyIn = [&](const std::vector<uint16_t>& list, const std::vector<uint16_t>& other) {
        for (const uint16_t offset : list)
            if (const OP object = objectAt(layer, offset); object && std::ranges::count(other, offset) == 0)
                InvalidateObject(object);
    };
    damageThoseOnlyIn(before, after);
    damageThoseOnlyIn(after, before);
    return Status::Ok;
}

// Objects at any depth for which `wanted` holds.
Result<std::vector<OP>> collect(OP layer, ObjectEnumeration how, auto wanted)
{
    std::vector<OP> objects;
    TRY(forEachObject(layer, how, [&](OP object) {
        if (wanted(object))
            objects.push_back(object);
        // False lets the enumeration go on to the next object.
        return false;
    }));
    return objects;
}

Result<std::vector<OP>> objectsOfClass(OP layer, ObjectClass wanted)
{
    // Hotwords are gone through only when they are what is wanted.
    return collect(layer, {.skipHotwords = wanted != ObjectClass::Hotword},
                   [&](OP object) { return classOf(object) == wanted; });
}

Result<ARG> countOfClass(OP layer, ObjectClass wanted)
{
    TRY_SET(const auto objects, objectsOfClass(layer, wanted));
    return ARG(objects.size());
}

// The index counts from 0 in the order of the enumeration that countOfClass counts too, so valid
// ones run from 0 to that count less one.
Result<ARG> recordFieldId(OP layer, size_t index)
{
    TRY_SET(const auto fields, objectsOfClass(layer, ObjectClass::RecordField));
    if (index >= fields.size())
        return Status::OutOfRange;
    return scriptedOf(fields[index]).id.get();
}

// Sends the message to the objects for which `hears` holds and stops at the first failure, which
// becomes the answer. Those that heard it before then aren't told otherwise. The answer is 1 even
// if no object hears.
Result<ARG> broadcast(OP layer, StoreMessage message, ARG first, ARG second, auto hears)
{
    Status result = Status::Ok;
    TRY(forEachObject(layer, {}, [&](OP object) {
        if (hears(object))
            result = sendMessage(object, message, first, second).status();
        // The callback can only say whether to stop, so the failure itself is carried out in
        // `result`.
        return result != Status::Ok;
    }));
    TRY(result);
    return 1;
}

auto withBehaviour(Behaviour behaviour)
{
    return [=](OP object) { return ClassRowOfObject(object).has(behaviour); };
}

// Built-in classes don't have the property, which means no.
bool wantsAmbient(OP object)
{
    const auto flags = getProperty(object, Property::InputFlags);
    return flags && *flags & takesInput;
}

// Stops at the first object that fails or says yes. A failure is passed on and not taken for a no;
// any other answer is brought down to 0 or 1.
Result<ARG> usesResource(OP layer, ARG type, ARG storedId)
{
    Result<ARG> used = 0;
    TRY(forEachObject(layer, {.skipHotwords = true}, [&](OP object) {
        used = sendMessage(object, StoreMessage::UsesResource, type, storedId);
        return !used || *used;
    }));
    TRY(used);
    return *used != 0;
}

// `members` is the number still to come, on top of those present. With 10 members and a capacity
// of 12, asking for 5 makes the capacity 15, while asking for 1 leaves it at 12. The array isn't
// made smaller here.
Status reserve(OP layer, OBJTABLE& table, uint16_t members, uint16_t ids)
{
    TRY(setCapacity(table, std::max<size_t>(table.capacity, size_t(table.count) + members)));
    touchQuietly(layer);
    return IdTableReserve(layer, ids).status();
}

// Without checks only the link to the owner is walked. With them, the numbers of the record are
// tested first, then the array's block, and the members last, so that nothing is read through a
// number that hasn't been tested.
Status walkObjectTable(const Walk& walk)
{
    TRY_SET(OBJTABLE * table, walk.record<OBJTABLE>());
    if (!walk.checks())
        return walk.link(table->owner);
    TRY(walk.require(table->capacity >= table->count && table->nextId <= highestSoundNextId));
    TRY(walk.link(table->owner));
    // No capacity and no array go together, as newObjectTable leaves them; one without the other
    // is damage.
    if (table->capacity == 0)
        return walk.require(table->members == noNearHandle);
    TRY(walk.require(table->members != noNearHandle && table->capacity < capacityLimit));
    TRY(walk.block(ObjNearHandleToOP(table, table->members), table->capacity * sizeof(Member)));

    const auto members = arrayOf<Member>(table, table->members, table->count);
    // Zero offsets are closed up in place and the order of the rest stays. {12, 0, 40} becomes 12,
    // 40 and a leftover, one is dropped, and the count falls from 3 to 2.
    if (const auto dropped = walk.mayRepair() ? std::ranges::remove(members, uint16_t{0}, &Member::get).size() : 0) {
        table->count -= int64_t(dropped);
        walk.touch();
    }
    // `members` still has the old length after a repair, so the loop is cut to the new count and
    // leaves out the leftovers.
    for (const uint16_t member : members.first(table->count)) {
        TRY(walk.near<GraphicRecord>(member));
        uint32_t id = 0;
        // It is the success that counts here; the id itself isn't used.
        TRY(WalkIdOfHandle(table, member, walk.mode(), &walk.context(), &id));
    }
    return Status::Ok;
}

// Messages whose answer is 0.
std::optional<Status> command(OP layer, OBJTABLE& table, StoreMessage message, ARG first, ARG second)
{
    switch (message) {
    case StoreMessage::Loaded:
        return Status::Ok;
    // Position and offset come in the reverse order of addObject's parameters: the offset is the
    // second argument.
    case StoreMessage::AddObject:
        return addObject(layer, uint16_t(second), uint16_t(first));
    case StoreMessage::RemoveObject:
        return removeObject(layer, uint16_t(first));
    case StoreMessage::GroupObjects:
        return groupObjects(layer, pointerIn<const SELECTIONLIST>(first)->objects, findThread(CDBID(second)));
    case StoreMessage::Ungroup:
        return ungroup(layer, pointerIn<const SELECTIONLIST>(first)->objects, findThread(CDBID(second)));
    case StoreMessage::RestoreDrawingOrder:
        return restoreOrder(layer, HGLOBAL(first));
    case StoreMessage::SetNextId:
        table.nextId = uint32_t(second);
        touch(layer);
        return Status::Ok;
    case StoreMessage::EnterView: {
        // Serves when the caller passes no order of its own, and lasts for this call.
        WindowOrder own;
        return placeWindows(layer, first ? *pointerIn<WindowOrder>(first) : own, CDBID(second));
    }
    case StoreMessage::ReserveMembers:
        return reserve(layer, table, uint16_t(first), uint16_t(second));
    default:
        // No value means that the message isn't one of these, which differs from a failure:
        // objectTableMessage then goes on to its own cases.
        return std::nullopt;
    }
}

// The container's answers come first, then the commands, then the messages with a result, and the
// default procedure takes the rest. The table must be the one that its layer names, because what
// follows works through the layer.
Result<ARG> objectTableMessage(OP table, StoreMessage message, ARG first, ARG second)
{
    const OP layer = principalOf(table);
    if (!isLayer(layer) || objectTableOfLayer(layer) != table)
        return Status::Damaged;
    if (const auto answered = answerAsContainer(layer, message, first, second))
        return *answered;
    if (const auto done = command(layer, tableOf(table), message, first, second)) {
        TRY(*done);
        return 0;
    }

    switch (message) {
    case StoreMessage::Free:
        TRY(freeMembers(layer, tableOf(table)));
        // Free goes on to the default procedure below once the members are gone; a failure to give
        // up the array ends it before that.
        break;
    case StoreMessage::CountOfClass:
        return countOfClass(layer, ObjectClass(first));
    case StoreMessage::CountRecordFields:
        return countOfClass(layer, ObjectClass::RecordField);
    case StoreMessage::GetRecordFieldId:
        return recordFieldId(layer, size_t(first));
    case StoreMessage::NewObjectId: {
        TRY_SET(const uint32_t id, takeObjectId(layer));
        return id;
    }
    case StoreMessage::FindMemberId:
        return findMemberId(layer, FindBy(first), second);
    case StoreMessage::SaveDrawingOrder:
        return saveOrder(layer, tableOf(table));
    case StoreMessage::AuthorModeChanged:
        return broadcast(layer, message, first, second, withBehaviour(Behaviour::HearsAuthorMode));
    case StoreMessage::LeaveView:
    case StoreMessage::MappingChanged:
        return broadcast(layer, message, first, second, withBehaviour(Behaviour::PlacesWindow));
    case StoreMessage::ProgramFocusChanged:
        return broadcast(layer, message, first, second, withBehaviour(Behaviour::HearsProgramFocus));
    case StoreMessage::AboutToSave:
        // Any nonzero first argument reaches the objects as 1, and the second as 0.
        return broadcast(layer, message, first != 0, 0, [](OP) { return true; });
    case StoreMessage::AmbientChanged:
        return broadcast(layer, message, first, 0, wantsAmbient);
    case StoreMessage::UsesResource:
        return usesResource(layer, first, second);
    default:
        break;
    }
    return ask(RootDefaultMsgProc, table, message, first, second);
}

}

// The table starts without an array, and the first setCapacity above 0 makes one. The offset goes
// back to the caller; the layer's record isn't changed here.
Result<uint16_t> newObjectTable(OP layer)
{
    TRY_SET(const uint16_t offset,
            ask(ObjNewNear, layer, uint16_t(ObjectClass::ObjectTable), uint32_t(sizeof(OBJTABLE))));
    const OP table = ObjNearToOP(layer, offset);
    tableOf(table) = {.capacity = 0, .count = 0, .nextId = 0, .owner = handleOfRecord(layer), .members = noNearHandle};
    TRY(RootAddClassUse(table));
    return offset;
}

// A table with next id 7 gives out 7 and keeps 8. An id that is given out doesn't come back, even
// if no object is made with it.
Result<uint32_t> takeObjectId(OP layer)
{
    OBJTABLE* const table = objectTableOfLayer(layer);
    if (!table)
        return Status::Damaged;
    const uint32_t id = table->nextId;
    // Tested before the increment, so a table that has run out stays so and doesn't start again
    // from the lowest ids.
    if (id == noObjectId)
        return Status::NoMoreIds;
    ++table->nextId;
    touch(layer);
    return id;
}

// The span lies on the table's own array, so it holds only until the array is resized. A layer
// without a table gives an empty span, the same as one without members.
std::span<Member> membersOfLayer(OP layer)
{
    OBJTABLE* const table = objectTableOfLayer(layer);
    return table ? arrayOf<Member>(table, table->members, table->count) : std::span<Member>();
}

OBJTABLE* objectTableOfLayer(OP layer)
{
    return tableAt<OBJTABLE>(layer, layerOf(layer).objectTable, ObjectClass::ObjectTable);
}

// Replaces the whole list. `members` must not be the span from membersOfLayer, since setCapacity
// may move or shorten that array before the copy. The capacity becomes the larger of the one asked
// for and the number of members, which can also be less than before.
Status setMembersOfLayer(OP layer, std::span<const uint16_t> members, size_t capacity)
{
    OBJTABLE* const table = objectTableOfLayer(layer);
    // A span of another length than the count means that the array can't be had as the table
    // describes it.
    if (!table || membersOfLayer(layer).size() != table->count)
        return Status::Damaged;
    TRY(setCapacity(*table, std::max(capacity, members.size())));
    TRY_SET(const auto array, storedArray<Member>(ObjNearHandleToOP(table, table->members), members.size()));
    std::ranges::copy(members, array.begin());
    table->count = uint16_t(members.size());
    touch(layer);
    damageLayer(layer, DAMAGE_ORDER);
    return Status::Ok;
}

// The size is that of the whole capacity, not just of the members in use; ObjTableToNear must give
// the same one to turn the array back.
Result<void> ObjTableToHandle(OP table)
{
    return arrayToHandle(table, tableOf(table).members, tableOf(table).capacity * sizeof(Member));
}

Result<void> ObjTableToNear(OP table)
{
    return arrayToNear(table, tableOf(table).members, tableOf(table).capacity * sizeof(Member));
}

ARG ObjTableMsgProc(STATUS* status, OP table, StoreMessage message, ARG first, ARG second)
{
    // Walks are answered apart because objectTableMessage first demands a sound link between layer
    // and table, which is among the things that a walk looks at.
    if (message == StoreMessage::WalkReferences)
        return answerWalk(status, table, first, second, walkObjectTable);
    return answer(status, [&] { return objectTableMessage(table, message, first, second); });
}

ARG ObjTableGetProp(STATUS* status, OP table, Property property, ARG first, ARG second)
{
    if (property == Property::Objects)
        return deliver(status, [&] {
            return copyListOfObjects(principalOf(table), pointerIn<ListedObject>(first), size_t(second));
        });
    return RootDefaultGetProp(status, table, property, first, second);
}

// The table has no visibility of its own and hands the value to the layer's direct members. The
// first failure ends the loop, and the members before it keep the new value.
ARG ObjTableSetProp(STATUS* status, OP table, Property property, ARG first, ARG second)
{
    if (property != Property::Visible)
        return RootDefaultSetProp(status, table, property, first, second);
    return answer(status, [&]() -> Result<ARG> {
        TRY_SET(const auto members, objectsOfContainer(principalOf(table)));
        for (const OP member : members)
            TRY(setProperty(member, property, first, second));
        return 0;
    });
}

}
