// Making a group of objects and taking one apart, on a layer or within another group.
//
// Whatever can fail is done before any object changes its owner, so that a failure
// leaves the layer as it was. Only an id may be used up.

#include "base/books/inner/layers.h"

#include "base/display/damage.h"
#include "base/model/group.h"
#include "base/model/handlers.h"
#include "base/model/instance.h"
#include "base/store/screen.h"
#include "base/tables/storemessage.h"
#include "common/guards.h"

#include <algorithm>

namespace base {
namespace {

using Offsets = std::vector<uint16_t>;

bool contains(std::span<const uint16_t> list, uint16_t object) { return std::ranges::count(list, object) != 0; }

// Expects at least one member, all in the same container. With a limit of 5 and 2 groups around, a
// member of depth 2 gives 2 + 1 + 2 = 5 and passes, while depth 3 is refused.
Status checkNesting(OP layer, const Offsets& members)
{
    const int around = groupsAround(objectAt(layer, members.front()));
    if (around + 1 >= deepestGroup)
        return Status::GroupsTooDeep;
    for (const uint16_t offset : members) {
        const OP member = objectAt(layer, offset);
        if (!member)
            return Status::Damaged;
        TRY_SET(const int depth, depthOfGroup(member));
        if (around + 1 + depth > deepestGroup)
            return Status::GroupsTooDeep;
    }
    return Status::Ok;
}

// It lists the members and is in the ID table, but neither they nor its container know of it yet.
Result<OP> makeGroup(OP container, const Offsets& members)
{
    const OP layer = principalOf(container);
    TRY_SET(const uint32_t id, takeObjectId(layer));
    TRY_SET(const OH handle, GraphicNewRecord(container, ObjectClass::Group, uint16_t(sizeof(GroupRecord))));
    const OP group = ObjNearToOP(layer, LOWORD(handle));
    // Frees the record if a later step fails. Entering the id in the table is the last such step,
    // so the guard never has to take it out again.
    AtExit discard([&] { freeGroupAlone(group); });

    const SELECTIONLIST list{members};
    RECT bounds;
    ObjectsBoundingRect(layer, &list, &bounds);
    GroupRecord& record = groupOf(group);
    record.id = id;
    record.frame = record.bounds = clamped(bounds);
    record.autoRadioButtons = true;
    // The group draws directly only if each of its members does.
    record.drawDirect =
        std::ranges::all_of(members, [&](uint16_t member) { return graphicOf(ObjNearToOP(layer, member)).drawDirect; });
    TRY(sendMessage(group, StoreMessage::Initialise, &list));
    TRY(setMembersOfContainer(group, members));
    TRY(ask(IdTableInsert, nearOffsetOf(group), id, layer, nullptr, 1));
    discard.cancel();
    return group;
}

// Where any of the old objects is selected the new ones are instead. For the thread that asked, only they are.
void replaceInSelections(OP layer, THREADREC* asking, const Offsets& old, const Offsets& fresh)
{
    // The asking thread is left out of the loop, since its whole selection is replaced at the end.
    const CDBTHREAD own = asking ? asking->handle : 0;
    for (const CDBTHREAD handle : threadsSelectingIn(layer)) {
        THREADREC* const thread = findThread(handle);
        if (!thread || handle == own)
            continue;
        // A thread that had none of the old objects is left alone. One that selected 10 and 20 has
        // 10, 30 and 40 after 20 is replaced by 30 and 40.
        if (std::erase_if(thread->selection.objects, [&](uint16_t object) { return contains(old, object); }) == 0)
            continue;
        for (const uint16_t object : fresh)
            sortIntoSelection(thread, object);
        selectionDisturbed(thread);
    }
    if (THREADREC* const thread = findThread(own))
        thread->selection = {fresh};
}

// Without a thread there is nothing to record, which gives an empty pointer and not a failure.
Result<std::unique_ptr<UndoData>> saveOrder(THREADREC* thread, OP container)
{
    return thread ? saveOrderForUndo(thread, container) : std::unique_ptr<UndoData>();
}

}

// First the request is checked, then the undo data, the group and the new order are prepared, and
// only then do the objects change owner. The order is saved for undo before it is altered.
Status groupObjects(OP layer, std::span<const uint16_t> objects, THREADREC* thread)
{
    const OP firstObject = objects.size() > 1 ? objectAt(layer, objects.front()) : nullptr;
    if (!firstObject)
        return Status::BadValue;
    // A thread whose selection lies on another layer gets no undo data, and its selection is not
    // set to the new group.
    if (ViewLayerOfSelection(thread) != layer)
        thread = nullptr;
    const OP container = containerOf(firstObject);
    Offsets order = offsetsOfContainer(container), members;
    // The members follow the order of their container, not that in which the caller lists them.
    std::ranges::copy_if(order, std::back_inserter(members),
                         [&](uint16_t member) { return contains(objects, member); });
    // A duplicate or an object from another container makes the counts differ: 5 given twice finds
    // one member, not two. All members of a group cannot be grouped again within it, but all
    // objects of a layer can.
    if (members.size() != objects.size() || (isGroup(container) && members.size() == order.size()))
        return Status::BadGrouping;
    TRY(checkNesting(layer, members));

    TRY_SET(auto undo, saveOrder(thread, container));
    TRY_SET(const OP group, makeGroup(container, members));
    // The group takes the place of its last member. With order 1, 2, 3, 4, members 2 and 4 and
    // group 9, the order becomes 1, 2, 3, 9 and then 1, 3, 9.
    std::ranges::replace(order, members.back(), nearOffsetOf(group));
    std::erase_if(order, [&](uint16_t member) { return contains(members, member); });
    if (const Status listed = setMembersOfContainer(container, order); listed != Status::Ok) {
        // makeGroup has cancelled its own guard by now, so both its table entry and its record are
        // taken back here.
        IdTableRemove(scriptedOf(group).id, layer, nullptr);
        freeGroupAlone(group);
        return listed;
    }

    adoptMembers(group);
    adoptMembers(container);
    InvalidateObject(group);
    replaceInSelections(layer, thread, members, {nearOffsetOf(group)});
    recordOrderForUndo(thread, UndoType::Group, std::move(undo));
    return restackWindowsOfViews(layer);
}

Status ungroup(OP layer, std::span<const uint16_t> objects, THREADREC* thread)
{
    if (objects.size() != 1)
        return Status::BadValue;
    const uint16_t offset = objects.front();
    const OP group = objectAt(layer, offset);
    if (!isGroup(group))
        return Status::NothingSelected;
    if (ViewLayerOfSelection(thread) != layer)
        thread = nullptr;
    // Called for its status alone, so that an unreadable member list ends the work before anything
    // is changed.
    TRY(objectsOfContainer(group));
    const OP container = containerOf(group);
    const Offsets members = offsetsOfContainer(group);
    Offsets order = offsetsOfContainer(container);
    const auto place = std::ranges::find(order, offset);
    if (place == order.end())
        return Status::NotAMember;

    TRY_SET(auto undo, saveOrder(thread, container));
    // The members fill the place of the group in their own order: 1, 9, 4 with 2 and 3 in group 9
    // becomes 1, 2, 3, 4.
    order.insert(order.erase(place), members.begin(), members.end());
    // The last step that can fail; from here on the group is really taken apart.
    TRY(setMembersOfContainer(container, order));

    // The members of a hidden group show from now on.
    InvalidateObject(group);
    adoptMembers(container);
    for (const uint16_t member : members)
        tellShownChanged(objectAt(layer, member));
    IdTableRemove(scriptedOf(group).id, layer, nullptr);
    replaceInSelections(layer, thread, {offset}, members);
    // With undo data the record of the group is not freed here, though its id has left the table.
    // Without it nothing will bring the group back, so the record goes at once.
    if (undo)
        recordOrderForUndo(thread, UndoType::Ungroup, std::move(undo));
    else
        freeGroupAlone(group);
    return Status::Ok;
}

void ObjectsBoundingRect(OP layer, const SELECTIONLIST* objects, RECT* bounds)
{
    std::optional<RECT> all;
    for (const uint16_t offset : objects->objects) {
        const OP object = objectAt(layer, offset);
        if (!object)
            continue;
        // The first object found is joined with itself. After that, 10, 10, 20, 20 and 15, 5, 30,
        // 12 (left, top, right, bottom) give 10, 5, 30, 20.
        const RECT own = widened(graphicOf(object).bounds), before = all.value_or(own);
        all = {std::min(own.left, before.left), std::min(own.top, before.top), std::max(own.right, before.right),
               std::max(own.bottom, before.bottom)};
    }
    // A straight line may have no width or height, so it is given one pixel. If no object was
    // found, both steps are skipped and the result is the zero rectangle.
    if (all && all->right == all->left)
        all->right += storeScreen.onePixelX;
    if (all && all->bottom == all->top)
        all->bottom += storeScreen.onePixelY;
    *bounds = all.value_or(RECT());
}

}
