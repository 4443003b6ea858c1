// How objects get into and out of layers and groups, and the bounds of a group, which
// follow those of its members.
//
// Between calls:
// - An object is listed by its owner and by no other container.
// - A group without members has no table.
// - No group lies in itself, or deeper than deepestGroup.

#include "base/model/group.h"

#include "base/display/geometry.h"
#include "base/display/view.h"
#include "base/model/blocks.h"
#include "base/model/containers.h"
#include "base/model/handlers.h"
#include "base/model/selection.h"
#include "util/config.h"

#include <algorithm>

namespace base {
namespace {

// Reported when an object is to be inserted into something that is neither a layer nor a group.
constexpr int insertIntoOther = 528;

// Changes are made to a copy, since setMembersOfGroup resizes or frees the very block that the
// span points into.
std::vector<GroupMember> copyOfMembers(OP group)
{
    const auto members = membersOfGroup(group);
    return {members.begin(), members.end()};
}

// False: they were right already.
bool fitBounds(OP group)
{
    const SELECTIONLIST members{offsetsOfContainer(group)};
    // A group without members keeps the bounds it had, as there is nothing to fit them to.
    if (members.objects.empty())
        return false;
    RECT all;
    ObjectsBoundingRect(principalOf(group), &members, &all);
    // The bounds are written in any case; the old value that comes back tells whether they
    // changed.
    return std::exchange(graphicOf(group).bounds, clamped(all)) != clamped(all);
}

// True if mapping the notes onto the present bounds gives exactly where the members are. A member
// that can't be found makes it false.
bool standAsNoted(OP group)
{
    return std::ranges::all_of(membersOfGroup(group), [&](const GroupMember& member) {
        const OP object = objectAt(group, member.object);
        return object && graphicOf(object).bounds == placeOfMember(group, member, graphicOf(group).bounds);
    });
}

// Notes from when the group was larger are kept while they hold: they know the members' shape better.
Status noteWhereMembersStand(OP group)
{
    const GroupNesting nesting;
    TRY(nesting.status());
    // Decided before the frame is overwritten, since the test depends on it. With a frame of 0 to
    // 100 shrunk to 0 to 10, a member noted at 12 to 20 stands at 1 to 2. Growing back from the
    // note restores 12 to 20, while a fresh note would give 10 to 20.
    const bool areKept = standAsNoted(group);
    if (!areKept)
        groupOf(group).frame = graphicOf(group).bounds;
    for (GroupMember& member : membersOfGroup(group)) {
        const OP object = objectAt(group, member.object);
        if (object && !areKept)
            member.bounds = graphicOf(object).bounds;
        // Groups further in are noted even if the notes here hold, as their own members may have
        // moved.
        if (isGroup(object))
            TRY(noteWhereMembersStand(object));
    }
    return Status::Ok;
}

// The index must be that of a listed member. The object's owner is left to the caller.
Status removeAt(OP container, size_t index)
{
    if (isGroup(container)) {
        auto members = copyOfMembers(container);
        members.erase(members.begin() + ptrdiff_t(index));
        TRY(setMembersOfGroup(container, members));
        recomputeGroupBounds(container);
        return Status::Ok;
    }
    auto members = offsetsOfContainer(container);
    members.erase(members.begin() + ptrdiff_t(index));
    const size_t capacity = objectTableOfLayer(container)->capacity;
    // Gives back one step, and only when more than a step is unused, so that adding and removing
    // in turn doesn't resize the table every time. Were the step 8, a capacity of 24 with 15 left
    // would become 16.
    return setMembersOfLayer(container, members,
                             capacity > members.size() + tableGrowthStep ? capacity - tableGrowthStep : capacity);
}

Status insertAt(OP container, size_t index, OP object)
{
    if (isGroup(container)) {
        auto members = copyOfMembers(container);
        // An index past the end appends. The place noted here is provisional until the bounds are
        // worked out, which is left to the caller, unlike in removeAt.
        members.insert(members.begin() + ptrdiff_t(std::min(index, members.size())),
                       {nearOffsetOf(object), graphicOf(object).bounds});
        return setMembersOfGroup(container, members);
    }
    const OBJTABLE* const table = objectTableOfLayer(container);
    if (!table)
        return Status::Damaged;
    auto members = offsetsOfContainer(container);
    members.insert(members.begin() + ptrdiff_t(std::min(index, members.size())), nearOffsetOf(object));
    return setMembersOfLayer(container, members,
                             table->capacity + (members.size() > table->capacity ? tableGrowthStep : 0));
}

Status checkMayHold(OP container, OP object)
{
    if (principalOf(container) != principalOf(object))
        return Status::OutsideGroup;
    int around = 0;
    // Climbs from the container outwards and counts the groups. Meeting the object itself means it
    // would come to lie in itself. The limit ends the climb even if a damaged book has a circle of
    // groups.
    for (OP group = container; isGroup(group) && around <= deepestGroup; group = containerOf(group), around++)
        if (group == object)
            return Status::BadGrouping;
    TRY_SET(const int depth, depthOfGroup(object));
    // The groups around the new place and those within the object add up: 2 around and a depth of
    // 3 need a deepestGroup of at least 5.
    return around + depth > deepestGroup ? Status::GroupsTooDeep : Status::Ok;
}

}

// An unreadable record or table gives an empty span, the same as a group without members. The span
// points into the stored table and doesn't outlast a change of its size.
std::span<GroupMember> membersOfGroup(OP group)
{
    const auto record = storedAt<GroupRecord>(group);
    const auto members = record
        ? storedArray<GroupMember>(ObjNearToOP(group, (*record)->members), (*record)->memberCount)
        : record.status();
    return members ? *members : std::span<GroupMember>();
}

// Replaces the whole table. The owners of the members aren't touched, so callers must keep them in
// step, and the members passed in mustn't lie in the table itself.
Status setMembersOfGroup(OP group, std::span<const GroupMember> members)
{
    TRY_SET(GroupRecord* const record, storedAt<GroupRecord>(group));
    const auto size = uint32_t(members.size_bytes());
    if (record->members != 0) {
        // What is resized or freed must be a table, and not another record.
        TRY_SET(const RecordLock table, lockNear(group, record->members));
        if (scriptedObjectAt(group, record->members) || isLayer(table.op()))
            return Status::Damaged;
        ObjSetNearTag(table.op(), uint16_t(ObjectClass::MemoryBlock));
    }
    // Nothing to something allocates, something to something resizes, and something to nothing
    // frees and clears the offset. With neither, no block is made.
    if (record->members == 0 && size != 0) {
        TRY_SET(record->members, newNearBlock(group, size));
    } else if (size != 0) {
        TRY_SET(record->members, resizeNearBlock(group, record->members, size));
    } else if (record->members != 0) {
        TRY(freeNearBlock(group, record->members));
        record->members = 0;
    }
    // Must come before the copying, because membersOfGroup takes the length of its span from this
    // count.
    record->memberCount = uint16_t(members.size());
    std::ranges::copy(members, membersOfGroup(group).begin());
    touch(group);
    ViewsMarkListsStale(fileOfRecord(group), handleOfRecord(principalOf(group)));
    return Status::Ok;
}

RECT16 placeOfMember(OP group, const GroupMember& member, RECT16 bounds)
{
    const POINT16 corners[] = {{member.bounds->left, member.bounds->top},
                               {member.bounds->right, member.bounds->bottom}};
    // With a frame of 0 to 200 and bounds of 1000 to 1100, a member noted at 50 to 100 comes to
    // stand at 1025 to 1050.
    const auto mapped = MapPointsBetweenRects(corners, groupOf(group).frame, bounds);
    RECT16 place = clamped(RECT{mapped[0].x, mapped[0].y, mapped[1].x, mapped[1].y});
    return *OrientRect16(&place);
}

// The members live on, and their owner still names this group, so the caller has to have dealt
// with them. If the table can't be emptied, the group is kept.
void freeGroupAlone(OP group)
{
    if (setMembersOfGroup(group, {}) == Status::Ok)
        (void)ask(ObjFreeNear, group, nearOffsetOf(group));
}

void recomputeGroupBounds(OP group)
{
    // Upwards, as far as bounds change.
    for (int level = 1; fitBounds(group); level++) {
        const OP container = containerOf(group);
        if (!isGroup(container) || level == deepestGroup)
            break;
        group = container;
    }
    (void)noteWhereMembersStand(group);
    touchQuietly(group);
}

int ObjectIndexInParent(OP object)
{
    const auto members = offsetsOfContainer(containerOf(object));
    const auto found = std::ranges::find(members, nearOffsetOf(object));
    return found == members.end() ? -1 : int(found - members.begin());
}

Result<int> ObjectUnlinkFromParent(OP object)
{
    // An owner that leads to no container is damage, unlike having no owner, which ends below with
    // the answer 0.
    if (scriptedOf(object).owner != 0 && !containerOf(object))
        return Status::Damaged;
    const int index = ObjectIndexInParent(object);
    if (index < 0)
        return 0;
    TRY(removeAt(containerOf(object), size_t(index)));
    // Cleared only after the removal, which finds the container through it. If removing fails,
    // list and owner still agree.
    scriptedOf(object).owner = 0;
    return 1;
}

Result<void> ObjectInsertInContainer(OP object, OP container, uint16_t index)
{
    if (!isLayer(container) && !isGroup(container)) {
        internalError(insertIntoOther);
        return Status::BadValue;
    }
    // Listed first, so that a failure leaves no owner that doesn't list the object.
    TRY(insertAt(container, index, object));
    scriptedOf(object).owner = nearOffsetOf(container);
    return {};
}

Result<void> ObjectMoveToContainer(OP object, OP container)
{
    // Both are needed to put the object back, and can't be found any more once it is unlinked.
    const OP old = containerOf(object);
    const int oldIndex = ObjectIndexInParent(object);
    // An object that names this container but isn't listed in it goes on, and gets listed.
    if (old == container && oldIndex >= 0)
        return {};
    // Refused before anything is changed, while the object is still in its old place.
    TRY(checkMayHold(container, object));
    TRY(ObjectUnlinkFromParent(object));
    if (const auto inserted = ObjectInsertInContainer(object, container, inFrontOfAll); !inserted) {
        // Back to its old index. The old group had shrunk when the object left, so its bounds are
        // worked out again. The caller is told of the first failure even if this succeeds.
        if (oldIndex >= 0 && ObjectInsertInContainer(object, old, uint16_t(oldIndex)) && isGroup(old))
            recomputeGroupBounds(old);
        return inserted;
    }
    if (isGroup(container))
        recomputeGroupBounds(container);
    TRY(ObjectRedrawInViews(container, nearOffsetOf(object)));
    tellShownChanged(object);
    return {};
}

}
