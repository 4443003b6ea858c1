// The class of groups. A group draws nothing itself: it passes on to its members what
// is done to it. What it answers as a container, like a layer: base/model/containers.h.

#include "base/model/group.h"

#include "base/display/damage.h"
#include "base/model/answer.h"
#include "base/model/builtins.h"
#include "base/model/containers.h"
#include "base/model/context.h"
#include "base/model/handlercache.h"
#include "base/model/handlers.h"
#include "base/model/instance.h"
#include "base/model/transform.h"
#include "base/model/walk.h"
#include "base/tables/storemessage.h"
#include "common/guards.h"
#include "pcode/property.h"
#include "platform/memory.h"

#include <algorithm>

namespace base {
namespace {

// As scripts know the two.
constexpr ARG radioButtonStyle = 11, radioButton3DStyle = 14;

// While members are scaled or moved one after the other, their union says nothing.
bool arranging = false;

// The list is complete before the first message goes out. The first failure ends the round, and
// members already reached keep what was done to them.
Status toMembers(OP group, StoreMessage message, ARG first, ARG second)
{
    TRY_SET(const auto members, objectsOfContainer(group));
    for (const OP member : members)
        TRY(sendMessage(member, message, first, second));
    return Status::Ok;
}

// A member needn't have the property.
Status setOnMembers(OP group, Property property, ARG first, ARG second)
{
    TRY_SET(const auto members, objectsOfContainer(group));
    // NotSupported is passed over and any other failure ends the loop. The answer is Ok even if no
    // member has the property.
    for (const OP member : members)
        if (const auto set = setProperty(member, property, first, second); set.status() != Status::NotSupported)
            TRY(set);
    return Status::Ok;
}

// From where they stood in the frame, which stays as it is. False: the group isn't as large as its members.
Result<bool> scaleMembers(OP group, RECT16 bounds)
{
    bool isFilled = true;
    // Setting bounds can make members report MemberBoundsChanged. Without the flag, the group
    // would fit itself to a half-scaled set and note new places in the middle of the loop.
    const Replaced busy(arranging, true);
    const ChangeRecorded ofTheGroup;
    const auto table = membersOfGroup(group);
    // A copy, because the span points into the stored table, which may be resized or rewritten
    // while members are being handled.
    for (const GroupMember& member : std::vector(table.begin(), table.end())) {
        const OP object = objectAt(group, member.object);
        if (!object)
            return Status::Damaged;
        // Mapped from the noted place and not from where the member stands now, so that rounding
        // doesn't add up over the many steps of a drag.
        const RECT16 place = placeOfMember(group, member, bounds);
        // The class of the member gets the first say, and may settle on other bounds than these.
        // The comparison below looks at what came of it.
        TRY(setProperty(object, Property::PlainBounds, packPoint(place.left, place.top),
                        packPoint(place.right, place.bottom)));
        if (graphicOf(object).bounds == place)
            continue;
        // The line of a combo box stays as high as its letters, also in a group within this one.
        if (classOf(object) == ObjectClass::ComboBox || isGroup(object)) {
            // Such a member keeps the size it chose, so the group's bounds may no longer match the
            // union, and the caller has to work them out.
            isFilled = false;
            continue;
        }
        // Others are as large as the group wants them, also where their class would rather have another size.
        InvalidateObject(object);
        graphicOf(object).bounds = place;
        InvalidateObject(object);
    }
    return isFilled;
}

// Added in 64 bits, since the distances may be any int. A right side of 32760 moved by 10 would be
// 32770, beyond the 32767 that 16 bits hold, so the answer is false.
bool canMove(OP object, int dx, int dy)
{
    const RECT16 bounds = graphicOf(object).bounds;
    return fits16(int64_t{bounds.left} + dx) && fits16(int64_t{bounds.right} + dx) && fits16(int64_t{bounds.top} + dy)
        && fits16(int64_t{bounds.bottom} + dy);
}

// All of them or none.
Status moveMembers(OP group, int dx, int dy)
{
    // The search asks for a member that can't move, and it runs before anything has moved. The
    // group's own bounds are tested as well.
    TRY_SET(const bool isHeldUp,
            forEachObject(group, {.skipHotwords = true}, [&](OP member) { return !canMove(member, dx, dy); }));
    if (isHeldUp || !canMove(group, dx, dy))
        return Status::OutOfRange;
    const Replaced busy(arranging, true);
    // This moves members alone. The group's own bounds are left to the caller: moveBy shifts them,
    // while setPosition leaves that to GraphicSetProp.
    return toMembers(group, StoreMessage::MoveBy, dx, dy);
}

// The frame and the noted places needn't move along, because placeOfMember maps them onto whatever
// bounds the group has at the time.
Status moveBy(OP group, int dx, int dy)
{
    TRY(moveMembers(group, dx, dy));
    RECT16 bounds = graphicOf(group).bounds;
    OffsetRect16(&bounds, int16_t(dx), int16_t(dy));
    graphicOf(group).bounds = bounds;
    touch(group);
    return Status::Ok;
}

// The bounds are worked out once, when all members have come to rest.
Status endDrag(OP group, StoreMessage message, ARG first, ARG second)
{
    {
        // The braces end the flag's time before the bounds are worked out below. Until then,
        // reports from members go unheeded.
        const Replaced busy(arranging, true);
        TRY(toMembers(group, message, first, second));
    }
    recomputeGroupBounds(group);
    return Status::Ok;
}

Status freeGroup(OP group)
{
    // Taken from the list first: in a damaged book it may be among them itself.
    const auto members = offsetsOfContainer(group);
    (void)setMembersOfGroup(group, {});
    // The offsets were copied before the table went. A member is freed only if it names this group
    // as its owner, so that one listed here but owned elsewhere survives.
    for (const uint16_t offset : members)
        if (const OP member = objectAt(group, offset);
            member && member != group && scriptedOf(member).owner == nearOffsetOf(group)) {
            // Cleared first, so that nothing done while freeing looks for the member in a group
            // that no longer lists it. A failure to free one doesn't keep the others from being
            // freed.
            scriptedOf(member).owner = 0;
            (void)ask(ObjFreeNear, group, offset);
        }
    // Comes last, since members are found by offsets relative to the group.
    GraphicFreeParts(group);
    return Status::Ok;
}

// Answers 0 for an object that isn't owned by this group, and otherwise whether it was listed.
// Bounds are taken care of by ObjectUnlinkFromParent, through removeAt.
Result<ARG> unlinkMember(OP group, uint16_t offset)
{
    const OP member = objectAt(group, offset);
    if (!member || scriptedOf(member).owner != nearOffsetOf(group))
        return 0;
    TRY_SET(const int wasListed, ObjectUnlinkFromParent(member));
    return wasListed;
}

Status addMember(OP group, uint16_t offset, bool atTheBack)
{
    const OP object = objectAt(group, offset);
    if (!object)
        return Status::BadValue;
    TRY(ObjectMoveToContainer(object, group));
    // The move has put the object in front of all others, so the back needs a second step. The
    // offset travels in the high word.
    return atTheBack ? sendMessage(group, StoreMessage::ReorderMember, MAKELONG(0, offset), Reorder::ToBack).status()
                     : Status::Ok;
}

// A count of 16 bits, then the table.
Result<ARG> saveMembers(OP group)
{
    const auto members = membersOfGroup(group);
    // The caller gets the handle and with it the block. The table holds offsets and noted places,
    // but the frame to which those places refer isn't saved.
    const HGLOBAL block = CdbGlobalAlloc(GMEM_MOVEABLE, uint32_t(sizeof(uint16_t) + members.size_bytes()));
    if (!block)
        return Status::NoMemory;
    auto* const count = static_cast<Stored<uint16_t>*>(GlobalLock(block));
    *count = uint16_t(members.size());
    std::ranges::copy(members, reinterpret_cast<GroupMember*>(count + 1));
    GlobalUnlock(block);
    return block;
}

// An offset at which there is no object is passed over.
void setOwners(OP group, std::span<const uint16_t> members, uint16_t owner)
{
    for (const uint16_t offset : members)
        if (const OP member = objectAt(group, offset))
            scriptedOf(member).owner = owner;
}

Status restoreMembers(OP group, HGLOBAL block)
{
    const auto* const count = static_cast<const Stored<uint16_t>*>(GlobalLock(block));
    if (!count)
        return Status::BadValue;
    // Unlocks on the failing path too. The block itself isn't freed here and can be restored from
    // again.
    const AtExit unlock([&] { GlobalUnlock(block); });
    // Must be read before the table is replaced, or members that drop out would keep this group as
    // their owner.
    const auto before = offsetsOfContainer(group);
    InvalidateObject(group);
    TRY(setMembersOfGroup(group, {reinterpret_cast<const GroupMember*>(count + 1), count->get()}));
    // First all former members are let go, then all present ones taken. Going from A, B to B, C,
    // the other order would leave B without an owner.
    setOwners(group, before, 0);
    setOwners(group, offsetsOfContainer(group), nearOffsetOf(group));
    // The saved places may belong to another frame. This fits the bounds to the members and notes
    // their places afresh if they don't hold.
    recomputeGroupBounds(group);
    InvalidateObject(group);
    return Status::Ok;
}

Result<ARG> checkRadioButton(OP group, OP clicked)
{
    // With the setting off, the answer 0 tells the caller that no button was changed.
    if (!groupOf(group).autoRadioButtons)
        return 0;
    TRY(setProperty(clicked, Property::CheckedAlone, 1));
    TRY_SET(const auto members, objectsOfContainer(group));
    for (const OP member : members) {
        // Looks at direct members only: a group within this one isn't a Button, so radio buttons
        // inside it keep their state.
        if (member == clicked || classOf(member) != ObjectClass::Button)
            continue;
        // Push buttons and check boxes share the class with radio buttons, and only the style
        // tells them apart.
        TRY_SET(const ARG style, getProperty(member, Property::BorderStyle));
        if (style == radioButtonStyle || style == radioButton3DStyle)
            TRY(setProperty(member, Property::CheckedAlone, 0));
    }
    return 1;
}

Status toMembersWithWindows(OP group, StoreMessage message, ARG first, CDBID instance)
{
    TRY_SET(const auto members, objectsOfContainer(group));
    for (const OP member : members) {
        if (!ClassRowOfObject(member).has(Behaviour::PlacesWindow))
            continue;
        // On leaving, the caller's argument is passed on unchanged. On entering it is not used:
        // each member gets a window order of its own, and if the instance isn't found, nothing is
        // sent.
        if (message == StoreMessage::LeaveView) {
            TRY(sendMessage(member, message, first, instance));
        } else if (CDBINSTANCE* const view = findInstance(instance)) {
            const SavedContext saved;
            // Worked out anew for every member, because the next object with a window depends on
            // which member is being placed.
            WindowOrder order{.placedLast = FindNextWindowedObject(member, view)};
            TRY(sendMessage(member, message, &order, instance));
        }
    }
    return Status::Ok;
}

Status walkGroup(const Walk& plain)
{
    TRY_SET(const GroupRecord* const group, plain.record<GroupRecord>());
    TRY(GraphicWalkRefs(plain));
    // A plain walk ends once the references are visited. All that follows tests the record and
    // changes nothing.
    if (!plain.checks())
        return Status::Ok;
    const Walk walk = plain.about(group->id);
    // A count without a table is damage, and the table must fit in a block whose size 16 bits can
    // express.
    if (group->memberCount != 0) {
        const size_t size = group->memberCount * sizeof(GroupMember);
        TRY(group->members ? walk.require(size <= UINT16_MAX) : walk.fail(WalkFinding::Unreadable));
        TRY(walk.block(ObjNearToOP(walk.op(), group->members), size));
    }
    for (const GroupMember& member : membersOfGroup(walk.op())) {
        const OP object = objectAt(group, member.object);
        // Looking the member up by its id must lead back to the same object, so two objects with
        // one id are found here. Its owner must be this group.
        if (!object || findObjectOfLayer(principalOf(group), scriptedOf(object).id) != object
            || graphicOf(object).owner != nearOffsetOf(walk.op()))
            return walk.fail(WalkFinding::Unreadable);
    }
    auto members = offsetsOfContainer(walk.op());
    // Sorting brings equal offsets side by side, which is how a member listed twice shows up
    // below.
    std::ranges::sort(members);
    TRY(walk.require(std::ranges::adjacent_find(members) == members.end() && groupsAround(walk.op()) <= deepestGroup));
    // The frame is what noted places are mapped from, so its sides mustn't be crossed. A width or
    // height of 0 passes.
    return walk.require(group->frame->left <= group->frame->right && group->frame->top <= group->frame->bottom);
}

// Messages whose answer is 0.
std::optional<Status> command(OP group, StoreMessage message, ARG first, ARG second)
{
    // No value means that the message isn't one of these, and groupMessage goes on looking. A
    // failure is a value, and ends the search.
    switch (message) {
    case StoreMessage::Free:
        return freeGroup(group);
    case StoreMessage::Draw:
        return Status::Ok;
    case StoreMessage::MoveBy:
        return moveBy(group, int(first), int(second));
    case StoreMessage::EndResize:
    case StoreMessage::EndMove:
        // Members finish first and the bounds are fitted to them, so that GraphicMsgProc sees the
        // group in its final place.
        TRY(endDrag(group, message, first, second));
        return ask(GraphicMsgProc, group, message, first, second).status();
    case StoreMessage::MemberBoundsChanged:
        // Whoever set the flag sees to the bounds when all members are done.
        if (!arranging)
            recomputeGroupBounds(group);
        return Status::Ok;
    case StoreMessage::AddMember:
        return addMember(group, uint16_t(second), first != 0);
    case StoreMessage::RemoveObject:
        return sendMessage(principalOf(group), message, first).status();
    case StoreMessage::RestoreMembers:
        return restoreMembers(group, HGLOBAL(first));
    case StoreMessage::EnterView:
    case StoreMessage::LeaveView:
        return toMembersWithWindows(group, message, first, CDBID(second));
    default:
        return std::nullopt;
    }
}

Result<ARG> groupMessage(OP group, StoreMessage message, ARG first, ARG second)
{
    // A member can be a group, and sending it a message leads back here. The status has to be
    // looked at before any member is reached.
    const GroupNesting nesting;
    TRY(nesting.status());
    if (const auto answered = answerAsContainer(group, message, first, second))
        return *answered;
    if (const auto done = command(group, message, first, second)) {
        TRY(*done);
        return 0;
    }

    switch (message) {
    case StoreMessage::DragNew:
    case StoreMessage::DragNewCentred:
    case StoreMessage::ResizeByHandle: {
        // GraphicMsgProc changes the group's own bounds first, and the members are then scaled
        // into them. Whether they fill them doesn't matter during the drag, since EndResize fits
        // the bounds.
        TRY_SET(const ARG held, ask(GraphicMsgProc, group, message, first, second));
        TRY(scaleMembers(group, graphicOf(group).bounds));
        touch(group);
        return held;
    }
    case StoreMessage::Transform: {
        const Replaced busy(arranging, true);
        const auto turned = TransformGroupMembers(group, TransformKind(first));
        // Done even if turning failed, because some members may have been turned by then and the
        // bounds must follow them. The failure is reported afterwards.
        recomputeGroupBounds(group);
        TRY(turned);
        touch(group);
        return *turned;
    }
    case StoreMessage::UnlinkMember:
        return unlinkMember(group, uint16_t(first));
    case StoreMessage::SaveMembers:
        return saveMembers(group);
    case StoreMessage::CheckRadioButton:
        return checkRadioButton(group, pointerIn<void>(first));
    case StoreMessage::UpdatePalette:
    case StoreMessage::GetPalette:
        return sendMessage(principalOf(group), message, first, second);
    default:
        return ask(GraphicMsgProc, group, message, first, second);
    }
}

Result<ARG> setBounds(OP group, Property property, ARG first, ARG second)
{
    const RECT16 old = graphicOf(group).bounds;
    const POINT16 topLeft = unpackPoint(first), bottomRight = unpackPoint(second);
    // A size keeps the top left corner: with left at 100, a width of 50 gives a right side of 150.
    // Computed as int, so that a sum beyond 16 bits is noticed below instead of wrapping.
    const RECT wanted = property == Property::Size
        ? RECT{old.left, old.top, old.left + LOWORD(first), old.top + LOWORD(second)}
        : RECT{topLeft.x, topLeft.y, bottomRight.x, bottomRight.y};
    if (!fits16(wanted.right) || !fits16(wanted.bottom))
        return Status::OutOfRange;
    // PlainBounds is what scaleMembers sets on members, so a group within a group saves no state
    // of its own here.
    if (property != Property::PlainBounds)
        TRY(UndoSaveObjectState(group, property, 0));
    RECT16 bounds = clamped(wanted);
    TRY_SET(const bool isFilled, scaleMembers(group, *OrientRect16(&bounds)));
    const ChangeRecorded recorded;
    TRY_SET(const ARG result, ask(GraphicSetProp, group, property, first, second));
    // After GraphicSetProp, which has just set the wanted bounds and would otherwise overwrite the
    // fitted ones.
    if (!isFilled)
        recomputeGroupBounds(group);
    return result;
}

Result<ARG> setPosition(OP group, ARG position)
{
    const RECT16 old = graphicOf(group).bounds;
    TRY(ObjPrepareChange(group, Property::Position));
    // The members move by the distance between the old and the new corner. If one can't, the
    // group's own position hasn't been set yet.
    TRY(moveMembers(group, unpackPoint(position).x - old.left, unpackPoint(position).y - old.top));
    const ChangeRecorded recorded;
    TRY_SET(const ARG result, ask(GraphicSetProp, group, Property::Position, position, 0));
    const RECT bounds = widened(graphicOf(group).bounds);
    // Members may report changed bounds as they end their move, and the group already stands where
    // it should.
    const Replaced busy(arranging, true);
    TRY(toMembers(group, StoreMessage::EndMove, toArg(&bounds), 0));
    return result;
}

Result<ARG> setOfGroup(OP group, Property property, ARG first, ARG second)
{
    const GroupNesting nesting;
    TRY(nesting.status());
    switch (property) {
    case Property::Bounds:
    case Property::Size:
    case Property::PlainBounds:
        return setBounds(group, property, first, second);
    case Property::Position:
        return setPosition(group, first);
    // From here to UserProperty the value belongs to the group itself, and members don't hear of
    // it.
    case Property::Visible:
    case Property::Name:
    case Property::Script:
    case Property::SharedScript:
    case Property::Layer:
    case Property::DragImage:
    case Property::NoDropImage:
    case Property::UserProperty:
        return ask(GraphicSetProp, group, property, first, second);
    case Property::AutoRadioButtons:
        TRY(UndoSaveObjectState(group, property, 0));
        // Only the lowest bit counts, so 2 turns the setting off.
        groupOf(group).autoRadioButtons = first & 1;
        touch(group);
        return 1;
    case Property::FillColor:
    case Property::StrokeColor:
    case Property::RgbFill:
    case Property::RgbStroke:
    case Property::DrawDirect:
    case Property::Transparent: {
        // Joins the entries of the group and of its members, so that one undo takes them all back.
        const UndoGroup oneStep(nullptr);
        // The group keeps the value too, and GroupGetProp can answer from it without asking
        // members.
        TRY(ask(GraphicSetProp, group, property, first, second));
        // For undo each member has an entry of its own, with the value that it had.
        if (!storeContext.undoThread)
            TRY(setOnMembers(group, property, first, second));
        return 1;
    }
    default: {
        // Whatever isn't named above is handed to the members, and the group keeps nothing of it.
        // The answer is 1 even if none of them has the property.
        const UndoGroup oneStep(nullptr);
        TRY(setOnMembers(group, property, first, second));
        return 1;
    }
    }
}

}

ARG GroupMsgProc(STATUS* status, OP group, StoreMessage message, ARG first, ARG second)
{
    // Goes round groupMessage, so a walk doesn't count as nesting. walkGroup tests the depth
    // itself.
    if (message == StoreMessage::WalkReferences)
        return answerWalk(status, group, first, second, walkGroup);
    // These answer a count together with their status.
    if (message == StoreMessage::GetResizeHandles || message == StoreMessage::GetVertexHandles)
        return GraphicMsgProc(status, group, message, first, second);
    return answer(status, [&] { return groupMessage(group, message, first, second); });
}

ARG GroupGetProp(STATUS* status, OP group, Property property, ARG first, ARG second)
{
    // Fonts can be set, as that reaches the members, but not read: the group has no value of its
    // own, and its members may differ.
    switch (property) {
    case Property::FontFace:
    case Property::FontSize:
    case Property::FontStyle:
    case Property::FontDescriptor:
    case Property::DefaultAllowDrag:
    case Property::DefaultAllowDrop:
        *status = STATUS(Status::NotSupported);
        return 0;
    case Property::Objects:
        return deliver(status,
                       [&] { return copyListOfObjects(group, pointerIn<ListedObject>(first), size_t(second)); });
    case Property::AutoRadioButtons:
        return groupOf(group).autoRadioButtons;
    case Property::MemberCount:
        return ARG(membersOfGroup(group).size());
    case Property::ReaderVisible:
        // Only its members keep that.
        return answer(status, [&] {
            // True as soon as one member that isn't a group is shown to readers, so a group
            // without members answers false.
            return forEachObject(group, {.skipHotwords = true},
                                 [](OP member) { return !isGroup(member) && !scriptedOf(member).hiddenFromReaders; });
        });
    default:
        return GraphicGetProp(status, group, property, first, second);
    }
}

ARG GroupSetProp(STATUS* status, OP group, Property property, ARG first, ARG second)
{
    return answer(status, [&] { return setOfGroup(group, property, first, second); });
}

}
