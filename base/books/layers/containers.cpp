// The lists of layers and groups, asked and reordered by one set of functions.
//
// Members may be added, removed or freed by whatever they are sent, so every loop
// runs over a copy of the list.

#include "base/model/containers.h"

#include "base/books/inner/layers.h"
#include "base/model/answer.h"
#include "base/model/context.h"
#include "base/model/group.h"
#include "base/model/handlers.h"
#include "base/model/instance.h"
#include "base/model/loaded.h"
#include "base/model/textrecords.h"
#include "base/tables/classkinds.h"
#include "base/tables/storemessage.h"
#include "base/value/pathnames.h"
#include "pcode/property.h"

#include <algorithm>

namespace base {
namespace {

// All GroupNesting objects share these counters, so a recursion is counted even when it passes
// through messages and other functions.
int groupsEntered = 0, groupsSeen = 0;  // seen: since the outermost was entered

// The least that code for all classes reads of such a record; 0: it doesn't belong on a layer.
size_t leastSize(ObjectClass objectClass)
{
    return isDrawn(objectClass) ? sizeof(GraphicRecord) : isHotword(objectClass) ? sizeof(ScriptedRecord) : 0;
}

std::optional<size_t> indexOf(std::span<const uint16_t> members, uint16_t object)
{
    // The empty answer matters to callers that compare positions: an empty optional is less than
    // every index, 0 included.
    const auto found = std::ranges::find(members, object);
    return found == members.end() ? std::nullopt : std::optional(size_t(found - members.begin()));
}

std::string_view nameOf(OP object)
{
    const auto name = storedText(ObjNearHandleToOP(object, scriptedOf(object).name));
    return name ? *name : "";
}

template<class E> void moveElement(std::span<E> list, size_t from, size_t to)
{
    // Only the part between the two places is rotated. In A B C D, moving 0 to 2 gives B C A D,
    // and moving 2 to 0 gives C A B D.
    const auto at = [&](size_t index) { return list.begin() + ptrdiff_t(index); };
    if (from < to)
        std::rotate(at(from), at(from + 1), at(to + 1));
    else
        std::rotate(at(to), at(from), at(from + 1));
}

Result<ARG> moveMember(OP container, uint16_t object, size_t place)
{
    // This copy serves only to find the member; the move itself is done in the stored list.
    const auto members = offsetsOfContainer(container);
    const auto from = indexOf(members, object);
    if (!from)
        return Status::NotAMember;
    // A place behind the end means the last one. The subtraction can't wrap, since the list holds
    // at least the member just found.
    const size_t to = std::min(place, members.size() - 1);
    if (isGroup(container))
        moveElement(membersOfGroup(container), *from, to);
    else
        moveElement(membersOfLayer(container), *from, to);
    touch(container);
    TRY(ObjectRedrawInViews(container, object));
    return 0;
}

// A member never passes the stop member. Without a direction, the stop is the place itself.
Result<ARG> reorderMember(OP container, uint16_t object, uint16_t stop, Reorder direction)
{
    // An object that isn't in the list is no failure here, unlike in moveMember: nothing moves and
    // the answer is 0.
    const auto members = offsetsOfContainer(container);
    const auto from = indexOf(members, object);
    if (!from)
        return 0;
    const auto stopAt = indexOf(members, stop);
    // The stop limits only the side on which it lies. With 8 members, from 2 and a stop at 5,
    // nearest is 4 and farthest 0; from 4 with a stop at 1, they are 7 and 2. A missing stop
    // compares as less than from, so nearest is then the end.
    const size_t nearest = stopAt > from ? *stopAt - 1 : members.size() - 1;
    // The extra test for a stop is needed because an empty optional would pass the comparison and
    // then be dereferenced.
    const size_t farthest = stopAt && stopAt < from ? *stopAt + 1 : 0;
    switch (direction) {
    case Reorder::ToFront:
        return moveMember(container, object, nearest);
    case Reorder::ToBack:
        return moveMember(container, object, farthest);
    case Reorder::Closer:
        return moveMember(container, object, std::min(*from + 1, nearest));
    case Reorder::Farther:
        // Taking the maximum before subtracting keeps the index from wrapping: from 0 with
        // farthest 0 gives max(0, 1) - 1 = 0, so the rearmost member stays.
        return moveMember(container, object, std::max(*from, farthest + 1) - 1);
    }
    // Here the stop is an index into the list and no longer a near offset.
    return moveMember(container, object, stop);
}

// Only a group looks at the class.
Result<ARG> reorderById(OP container, ObjectClass objectClass, uint32_t id, Reorder direction)
{
    TRY_SET(const auto members, objectsOfContainer(container));
    const auto found = std::ranges::find_if(members, [&](OP member) {
        return scriptedOf(member).id == id && (isLayer(container) || classOf(member) == objectClass);
    });
    if (found == members.end())
        return Status::NotFound;
    // This must precede the move, as it records the position that the member still has.
    TRY(UndoRecordChange(nullptr, *found, UndoType::Property, found - members.begin(), ARG(Property::Layer)));
    TRY(reorderMember(container, nearOffsetOf(*found), 0, direction));
    if (storeContext.instance)
        TRY(syncScreensOfSelection(storeContext.instance->thread));
    return 0;
}

// The first of the two that turns up decides, so it is enough that one is a member: with only b in
// the list the answer is 0. BadValue means that neither is.
Result<ARG> comesBefore(OP container, uint16_t a, uint16_t b)
{
    for (const uint16_t member : offsetsOfContainer(container))
        if (member == a || member == b)
            return member == a;
    return Status::BadValue;
}

Result<ARG> findMember(OP container, FindBy by, ARG key)
{
    // A handle has the segment in its high word and the near offset in its low word. All members
    // share the container's segment, so its high word fits them too.
    const auto handleOf = [&](uint16_t offset) { return MAKELONG(offset, HIWORD(handleOfRecord(container))); };
    if (by == FindBy::Position) {
        const auto members = offsetsOfContainer(container);
        // The key counts as 16 bits, and a position behind the end finds the last member. An empty
        // container gives low word 0, as does a search without a match below; neither is a
        // failure.
        return handleOf(members.empty() ? 0 : members[std::min<size_t>(uint16_t(key), members.size() - 1)]);
    }
    if (by != FindBy::Id && by != FindBy::Name)
        return 0;
    TRY_SET(const auto members, objectsOfContainer(container));
    const auto found = std::ranges::find_if(members, [&](OP member) {
        if (by == FindBy::Id)
            return scriptedOf(member).id == uint32_t(key);
        const std::string_view name = nameOf(member);
        // Comparing one character more than the name has takes in its closing zero. Otherwise the
        // name "ab" would match a key "abc".
        return key && !name.empty() && ANSIlstrncmpi(name.data(), pointerIn<const char>(key), name.size() + 1) == 0;
    });
    return handleOf(found == members.end() ? 0 : nearOffsetOf(*found));
}

// 1: stopped.
Result<ARG> enumerate(OP container, const ObjectEnumeration& how, void* context)
{
    using Descent = ObjectEnumeration::Descent;
    auto members = offsetsOfContainer(container);
    if (how.backwards)
        std::ranges::reverse(members);

    // Takes the offset and looks the member up anew, because the visit before may have freed it or
    // changed its contents.
    const auto descend = [&](uint16_t offset) -> Result<ARG> {
        const OP member = objectAt(container, offset);
        const bool hasContents =
            isGroup(member) || (member && classOf(member) == ObjectClass::Field && !how.skipHotwords);
        // Going by message lets a field answer for its hotwords in its own way, while a group
        // comes back to this function.
        return hasContents ? sendMessage(member, StoreMessage::EnumObjects, &how, context) : 0;
    };
    for (const uint16_t offset : members) {
        const OP member = objectAt(container, offset);
        if (!member)
            return Status::Damaged;
        if (how.visit(member, context))
            return 1;
        // A failure and a stop both end the whole enumeration, at every level above as well.
        if (how.descent == Descent::AtOnce)
            if (const auto stopped = descend(offset); !stopped || *stopped)
                return stopped;
    }
    // For a group G holding x, followed by y, AtOnce visits G, x, y and AfterLevel visits G, y, x.
    // With neither, the contents are left out.
    if (how.descent == Descent::AfterLevel)
        for (const uint16_t offset : members)
            if (const auto stopped = descend(offset); !stopped || *stopped)
                return stopped;
    return 0;
}

// Record fields are listed whatever is asked for.
Result<ARG> listClass(OP container, uint16_t wanted, std::span<ListedObject> room)
{
    size_t count = 0;
    TRY(forEachObject(container, {.skipHotwords = true}, [&](OP object) {
        const ObjectClass objectClass = classOf(object);
        const bool taken = objectClass == ObjectClass(wanted) || objectClass == ObjectClass::RecordField
            || (objectClass == ObjectClass::Field && wanted == fieldsAndRecordFields);
        if (taken && count < room.size())
            room[count++] = {objectClass, scriptedOf(object).id};
        // The walk ends as soon as the room is full, so the count tells how many were written and
        // not how many there are. Without room the answer is 0.
        return count == room.size();
    }));
    return ARG(count);
}

// Lists direct members only, refilling the same listing for each call. The answer is the reverse
// of enumerate's: 1 means that the end was reached, 0 that the callback stopped.
Result<ARG> listMembers(OP container, MemberCallback callback, MemberListing& listing)
{
    for (const uint16_t offset : offsetsOfContainer(container)) {
        const OP member = objectAt(container, offset);
        if (!member)
            return Status::Damaged;
        listing.id = scriptedOf(member).id;
        listing.objectClass = classOf(member);
        listing.shown = GraphicIsShown(member);
        listing.hasMembers = isField(classOf(member)) ? fieldOf(member).hotwordCount != 0 : isGroup(member);
        listing.name = listing.wantsName ? nameOf(member) : "";
        // Cleared first, so that without a packet no reference of the member before remains.
        listing.reference = noValue;
        if (listing.packet && !CdbObjectToVALUE(listing.packet, &listing.reference, member))
            return Status::Failed;
        if (!callback(&listing))
            return 0;
    }
    return 1;
}

// A record field's text, and so its hotwords, belong to the pages.
OP ownTextOf(OP object)
{
    return classOf(object) == ObjectClass::Field ? ObjNearToOP(object, fieldOf(object).text) : nullptr;
}

}

// For code that expects a member of a layer or group: a hotword is scripted but belongs to a text,
// so it counts as nothing here.
OP objectAt(const void* anyOfSegment, uint16_t nearOffset)
{
    const OP object = scriptedObjectAt(anyOfSegment, nearOffset);
    return object && !isHotword(classOf(object)) ? object : nullptr;
}

// Every offset read from a book passes through these checks before its record is used: the class
// must belong on a layer, and the block must be large enough for that class. Null stands for all
// that fails.
OP scriptedObjectAt(const void* anyOfSegment, uint16_t nearOffset)
{
    const auto lock = lockNear(anyOfSegment, nearOffset);
    const size_t least = lock ? leastSize(classOf(lock->op())) : 0;
    if (least == 0)
        return nullptr;
    // The records of an extension may be older than its code, and smaller.
    const CLASSROW& row = ClassRowOfObject(lock->op());
    // A linked class needs only the common part. For others the larger size counts: if the common
    // part took 80 bytes and the class declared 120, a block of 100 would be refused.
    const size_t needed = row.linked ? least : std::max<size_t>(least, row.constants.instanceSize);
    return storedBytesFrom(lock->op()) >= needed ? lock->op() : nullptr;
}

// Follows the owner that adoptMembers writes. Null means that the owner is neither the layer nor a
// readable group.
OP containerOf(OP object)
{
    const OP layer = principalOf(object);
    if (scriptedOf(object).owner == nearOffsetOf(layer))
        return isLayer(layer) ? layer : nullptr;
    const OP owner = objectAt(object, scriptedOf(object).owner);
    return isGroup(owner) ? owner : nullptr;
}

std::vector<uint16_t> offsetsOfContainer(OP container)
{
    std::vector<uint16_t> offsets;
    if (isGroup(container)) {
        for (const GroupMember& member : membersOfGroup(container))
            offsets.push_back(member.object);
    } else if (isLayer(container)) {
        const auto members = membersOfLayer(container);
        offsets.assign(members.begin(), members.end());
    }
    return offsets;
}

// One unreadable member makes the whole list Damaged, so callers may use the pointers without
// testing them, but only until something frees a member.
Result<std::vector<OP>> objectsOfContainer(OP container)
{
    std::vector<OP> objects;
    for (const uint16_t offset : offsetsOfContainer(container)) {
        objects.push_back(objectAt(container, offset));
        if (!objects.back())
            return Status::Damaged;
    }
    return objects;
}

// A group stores the bounds beside each offset, so they are read from the members as they are now.
// All entries are gathered first; a damaged member leaves the old list in place. Owners are not
// set here, that is for adoptMembers.
Status setMembersOfContainer(OP container, std::span<const uint16_t> members)
{
    if (isLayer(container))
        return setMembersOfLayer(container, members, members.size());
    std::vector<GroupMember> entries;
    for (const uint16_t offset : members) {
        const OP member = objectAt(container, offset);
        if (!member)
            return Status::Damaged;
        entries.push_back({offset, graphicOf(member).bounds});
    }
    return setMembersOfGroup(container, entries);
}

void adoptMembers(OP container)
{
    for (const uint16_t member : offsetsOfContainer(container))
        if (const OP object = objectAt(container, member))
            scriptedOf(object).owner = nearOffsetOf(container);
    if (isGroup(container))
        recomputeGroupBounds(container);
}

// Goes by the layer's table of ids and not by the member lists, so objects inside groups are found
// without descending.
std::vector<OP> scriptedObjectsOf(OP layer)
{
    std::vector<OP> objects;
    for (const IdEntry& entry : idTableEntries(idTableOfLayer(layer)))
        if (const OP object = findObjectOfLayer(layer, entry.id))
            objects.push_back(object);
    return objects;
}

// Unpacks the arguments of the messages that layers and groups answer alike. No value means that
// the message isn't one of these and is still the caller's to answer.
std::optional<Result<ARG>> answerAsContainer(OP container, StoreMessage message, ARG first, ARG second)
{
    switch (message) {
    case StoreMessage::CountMembers:
        return ARG(isGroup(container) ? membersOfGroup(container).size() : membersOfLayer(container).size());
    case StoreMessage::FindMember:
        return findMember(container, FindBy(first), second);
    case StoreMessage::ComesBefore:
        return comesBefore(container, uint16_t(first), uint16_t(second));
    case StoreMessage::ReorderMember:
        // The object is in the high word, the stop member in the low one.
        return reorderMember(container, HIWORD(first), LOWORD(first), Reorder(second));
    case StoreMessage::ReorderById:
        return reorderById(container, ObjectClass(HIWORD(first)), uint32_t(second), Reorder(LOWORD(first)));
    case StoreMessage::GetMemberPosition:
        if (const auto index = indexOf(offsetsOfContainer(container), uint16_t(first)))
            return ARG(*index);
        return Result<ARG>(Status::NotAMember);
    case StoreMessage::SetMemberPosition:
        return moveMember(container, uint16_t(first), uint32_t(second));
    case StoreMessage::EnumObjects:
        return enumerate(container, *pointerIn<const ObjectEnumeration>(first), pointerIn<void>(second));
    case StoreMessage::LayerListClass:
        return listClass(container, HIWORD(first), {pointerIn<ListedObject>(second), second ? LOWORD(first) : 0u});
    case StoreMessage::ListMembers:
        return listMembers(container, reinterpret_cast<MemberCallback>(first), *pointerIn<MemberListing>(second));
    default:
        return std::nullopt;
    }
}

Answer copyListOfObjects(OP container, ListedObject* objects, size_t room)
{
    TRY_SET(const auto members, objectsOfContainer(container));
    // Too little room writes nothing and answers the number needed, so a call with null asks for
    // the size. An empty container succeeds even then.
    if (members.size() > (objects ? room : 0))
        return {members.size(), Status::BufferTooSmall};
    std::ranges::transform(members, objects, [](OP member) {
        return ListedObject{classOf(member), scriptedOf(member).id};
    });
    return members.size();
}

int groupsAround(OP object)
{
    int count = 0;
    // The limit ends the climb when groups own each other in a circle. A result above deepestGroup
    // therefore tells of nesting that is too deep, whatever its cause.
    while (count <= deepestGroup && isGroup(object = containerOf(object)))
        count++;
    return count;
}

// A plain object has depth 0, a group of plain objects 1, and a group that holds such a group 2.
Result<int> depthOfGroup(OP object)
{
    if (!isGroup(object))
        return 0;
    const GroupNesting nesting;
    TRY(nesting.status());
    TRY_SET(const auto members, objectsOfContainer(object));
    int deepest = 0;
    for (const OP member : members) {
        TRY_SET(const int depth, depthOfGroup(member));
        deepest = std::max(deepest, depth);
    }
    return deepest + 1;
}

// Enters what the object contains, but not the object itself. A failure leaves those already
// entered in the table. An object without text or members, such as a record field, has nothing to
// enter.
Status enterContentsOfObject(OP object)
{
    if (const OP text = ownTextOf(object))
        return wwRegisterHotwords(text, 1).status();
    const GroupNesting nesting;
    TRY(nesting.status());
    TRY_SET(const auto members, objectsOfContainer(object));
    for (const OP member : members) {
        TRY(ask(IdTableInsert, nearOffsetOf(member), scriptedOf(member).id, principalOf(object), nullptr, 0));
        TRY(enterContentsOfObject(member));
    }
    return Status::Ok;
}

void removeContentsOfObject(OP object)
{
    if (const OP text = ownTextOf(object))
        (void)wwRegisterHotwords(text, 0);
    const GroupNesting nesting;
    const OP layer = principalOf(object);
    // Walks offsets and not checked pointers, so that one unreadable member is passed over and the
    // others are still removed.
    for (const uint16_t offset : offsetsOfContainer(object)) {
        // What has left the table has been seen to, also in a group that contains itself.
        const OP member = objectAt(object, offset);
        if (!member || nesting.status() != Status::Ok || findObjectOfLayer(layer, scriptedOf(member).id) != member)
            continue;
        // The id must go before the descent: the test above then ends a circle of groups, since a
        // member met again is no longer found.
        IdTableRemove(scriptedOf(member).id, layer, nullptr);
        ViewsInvalidateLayer(layer, offset, 0);
        removeContentsOfObject(member);
    }
}

// The outermost one starts the count of seen groups afresh. A group with two subgroups visited in
// turn ends with 3 seen, though never more than 2 were entered at once.
GroupNesting::GroupNesting() { groupsSeen = groupsEntered++ == 0 ? 1 : groupsSeen + 1; }

GroupNesting::~GroupNesting() { groupsEntered--; }

Status GroupNesting::status() const
{
    // Work on a member asks the groups round it, and a group may ask itself: sound nesting counts several times.
    const bool isDeep = groupsEntered > 4 * (deepestGroup + 1);
    // Groups that list each other many times over could be walked for years. A page has room for a thousand.
    constexpr int mostSeen = 1'000'000;
    return isDeep || groupsSeen > mostSeen ? Status::Damaged : Status::Ok;
}

// Sends the message instead of calling enumerate, so the container may be of whatever class
// answers it. True means that a visit stopped the walk.
Result<bool> enumerateObjects(OP container, const ObjectEnumeration& how, void* context)
{
    TRY_SET(const ARG stopped, sendMessage(container, StoreMessage::EnumObjects, &how, context));
    return stopped != 0;
}

}
