// Undo for objects that come, go, or are grouped. An entry knows the members of one
// container before and after the step; what is only in one of the two lists has gone or come.
//
// A record that has gone stays in its segment, in no list and not in the ID table, and
// belongs to the entry until that is played back or thrown away.

#include "base/authoring/inner/authoring.h"

#include "base/display/damage.h"
#include "base/model/group.h"
#include "base/model/handlers.h"
#include "base/tables/storemessage.h"
#include "common/guards.h"

#include <algorithm>

namespace base {
namespace {

struct Member {
    uint16_t offset;
    uint32_t id;  // another one may lie there by now
    friend bool operator==(const Member&, const Member&) = default;
};

// From the back to the front.
using Members = std::vector<Member>;

Result<Members> membersOf(OP container)
{
    TRY_SET(const auto objects, objectsOfContainer(container));
    Members members;
    for (const OP object : objects)
        members.push_back({nearOffsetOf(object), scriptedOf(object).id});
    return members;
}

bool contains(const Members& members, const Member& member) { return std::ranges::count(members, member) != 0; }

Members without(Members members, const Members& others)
{
    std::erase_if(members, [&](const Member& member) { return contains(others, member); });
    return members;
}

std::vector<uint16_t> offsetsOf(const Members& members)
{
    std::vector<uint16_t> offsets;
    std::ranges::transform(members, std::back_inserter(offsets), &Member::offset);
    return offsets;
}

// NotFound when one isn't there any more.
Result<std::vector<OP>> objectsOf(OP container, const Members& members)
{
    std::vector<OP> objects;
    for (const Member& member : members) {
        objects.push_back(objectAt(container, member.offset));
        if (!objects.back() || scriptedOf(objects.back()).id != member.id)
            return Status::NotFound;
    }
    return objects;
}

UndoType opposite(UndoType type)
{
    using enum UndoType;
    constexpr std::pair<UndoType, UndoType> pairs[] = {
        {Group, Ungroup}, {Cut, CutUndone}, {Paste, PasteUndone}, {Clear, ClearUndone}};
    for (const auto& [one, other] : pairs)
        if (type == one || type == other)
            return type == one ? other : one;
    return type;
}

// Those that the step has taken from the container, and that nobody else holds.
void freeTaken(std::span<const OP> taken, UndoType type)
{
    for (const OP object : taken) {
        if (type == UndoType::Ungroup)
            freeGroupAlone(object);
        else if (type != UndoType::Group)
            (void)ask(ObjFreeNear, object, nearOffsetOf(object));
    }
}

// Of a group that is made or taken apart, only the group itself comes and goes.
enum class Contents : bool { Stay, Follow };

void takeOut(OP object, Contents contents)
{
    const OP layer = principalOf(object);
    IdTableRemove(scriptedOf(object).id, layer, nullptr);
    ViewsInvalidateLayer(layer, nearOffsetOf(object), 1);
    if (contents == Contents::Follow)
        removeContentsOfObject(object);
}

Status bringBack(OP object, Contents contents)
{
    TRY(ask(IdTableInsert, nearOffsetOf(object), scriptedOf(object).id, principalOf(object), nullptr, 0));
    return contents == Contents::Follow ? enterContentsOfObject(object) : Status::Ok;
}

// A control's window is no part of the page's image: it goes and comes with its object only when told.
void withdrawWindows(std::span<const OP> objects)
{
    const auto leave = [](STATUS*, OH, CDBINSTANCE* instance, void* object) {
        (void)sendMessage(object, StoreMessage::LeaveView, 0, instance->handle);
        return 1;
    };
    const WithoutUndo unrecorded;
    for (const OP object : objects)
        if (ClassRowOfObject(object).has(Behaviour::PlacesWindow))
            (void)ask(InstEnumLayerViewers, handleOfRecord(object), leave, object);
}

void placeWindows(std::span<const OP> objects)
{
    const WithoutUndo unrecorded;
    for (const OP object : objects)
        if (ClassRowOfObject(object).has(Behaviour::PlacesWindow))
            (void)InstCheckLayerViewers(object);
}

// Who comes back goes in front of the one that lay behind him; where nobody did, behind the others that took part.
Members merged(Members order, const Members& before, const Members& taken, const Members& added)
{
    const auto tookPart = [&](const Member& member) { return contains(before, member) || contains(added, member); };
    auto place = std::ranges::find_if(order, tookPart);
    for (const Member& member : before)
        if (const auto found = std::ranges::find(order, member); found != order.end())
            place = found + 1;
        else if (contains(taken, member))
            place = order.insert(place, member) + 1;
    // What has joined a group since stays in front of the member behind it.
    for (size_t i = 0; i < taken.size(); i++)
        if (!contains(order, taken[i]))
            order.insert(std::ranges::find(order, i == 0 ? added.back() : taken[i - 1]) + 1, taken[i]);
    return without(std::move(order), added);
}

// A group that comes back without those that were removed meanwhile.
Status keepMembers(OP group, const Members& kept)
{
    const auto table = membersOfGroup(group);
    std::vector<GroupMember> members(table.begin(), table.end());
    const std::vector<uint16_t> offsets = offsetsOf(kept);
    const auto isGone = [&](const GroupMember& member) {
        return std::ranges::count(offsets, member.object.get()) == 0;
    };
    return std::erase_if(members, isGone) ? setMembersOfGroup(group, members) : Status::Ok;
}

// Scripts and other viewers may have changed the container since. What they have put there stays, and what they have
// removed doesn't come back.
struct SavedOrder final : UndoStep {
    OP container = nullptr;  // only until it is recorded
    Members before, after;
    std::vector<std::pair<uint32_t, uint16_t>> selected;  // ids, and the owners

    Status play(THREADREC& thread, OP now, const UNDOENTRY& entry) override
    {
        // Another log may keep the group by now.
        if (isGroup(now) && findObjectOfLayer(principalOf(now), scriptedOf(now).id) != now)
            return Status::NotFound;
        TRY_SET(const Members present, membersOf(now));
        Members taken = without(before, after);
        const Members added = without(present, without(present, without(after, before)));
        if (entry.type == UndoType::Group ? added.empty() : taken.empty() && added.empty())
            return Status::NotFound;
        if (entry.type == UndoType::Group) {
            TRY_SET(taken, membersOf(objectAt(now, added.front().offset)));
        }
        const Members order = merged(present, before, taken, added);
        // No group has fewer than two members.
        if ((isGroup(now) && order.size() < 2) || (entry.type == UndoType::Ungroup && added.size() < 2))
            return Status::NotFound;
        TRY_SET(const auto coming, objectsOf(now, taken));
        TRY_SET(const auto going, objectsOf(now, added));
        TRY_SET(auto wayBack, saveOrderForUndo(&thread, now));

        // When a group comes or goes, its members stay in the book.
        const bool regroups = entry.type == UndoType::Group || entry.type == UndoType::Ungroup;
        const Contents contents = regroups ? Contents::Stay : Contents::Follow;
        const std::span<const OP> entering = entry.type == UndoType::Group ? std::span<const OP>() : coming,
                                  leaving = entry.type == UndoType::Ungroup ? std::span<const OP>() : going;
        AtExit giveUp([&] {
            for (const OP object : entering)
                takeOut(object, contents);
        });
        for (const OP object : entering)
            TRY(bringBack(object, contents));
        for (const OP object : going)
            InvalidateObject(object);
        if (entry.type == UndoType::Ungroup)
            TRY(keepMembers(coming.front(), added));
        TRY(setMembersOfContainer(now, offsetsOf(order)));
        giveUp.cancel();

        if (entry.type == UndoType::Ungroup)
            adoptMembers(coming.front());
        adoptMembers(now);
        if (contents == Contents::Follow) {
            withdrawWindows(going);
            placeWindows(coming);
        }
        for (const OP object : leaving)
            takeOut(object, contents);
        for (const OP object : coming) {
            InvalidateObject(object);
            tellShownChanged(object);
        }
        // The step is done, wherever the windows are: its entry must not free what has come back.
        if (regroups)
            (void)restackWindowsOfViews(principalOf(now));
        if (isAlive(&thread) && ViewLayerOfSelection(&thread) == principalOf(now))
            selectAgain(thread);

        if (wayBack)
            recordOrderForUndo(&thread, opposite(entry.type), std::move(wayBack));
        else
            freeTaken(leaving, opposite(entry.type));
        return Status::Ok;
    }

    void discard(OP layer, const UNDOENTRY& entry) override
    {
        if (const auto taken = objectsOf(layer, without(before, after)))
            freeTaken(*taken, entry.type);
    }

private:
    void selectAgain(THREADREC& thread) const
    {
        thread.selection = {};
        for (const auto& [id, owner] : selected) {
            const OP object = findObjectOfLayer(ViewLayerOfSelection(&thread), id);
            if (object && scriptedOf(object).owner == owner)
                (void)addToSelection(thread, nearOffsetOf(object), GroupRule::Ignore);  // unless it has been hidden
        }
    }
};

Result<OP> containerOfSelection(THREADREC& thread)
{
    const auto objects = selectedObjects(&thread);
    const auto ownerOffset = [](OP object) { return scriptedOf(object).owner.get(); };
    if (!std::ranges::all_of(objects, [&](OP object) { return ownerOffset(object) == ownerOffset(objects.front()); }))
        return Status::DifferentGroups;
    const OP group = objects.empty() ? enteredGroup(&thread) : objectAt(objects.front(), ownerOffset(objects.front()));
    return isGroup(group) ? group : ViewLayerOfSelection(&thread);
}

Result<std::unique_ptr<UndoData>> saveOrder(THREADREC& thread, OP container)
{
    auto saved = std::make_unique<SavedOrder>();
    saved->container = container;
    for (const OP object : selectedObjects(&thread))
        saved->selected.emplace_back(scriptedOf(object).id, scriptedOf(object).owner);
    TRY_SET(saved->before, membersOf(container));
    // Afterwards it is too late to refuse the step.
    thread.undo.entries.reserve(thread.undo.entries.size() + 1);
    return std::unique_ptr<UndoData>(std::move(saved));
}

}

Result<std::unique_ptr<UndoData>> saveOrderForUndo(THREADREC* given, OP container)
{
    THREADREC* const thread = recorderOf(given, container);
    if (!thread)
        return std::unique_ptr<UndoData>();
    if (!container) {
        TRY_SET(container, containerOfSelection(*thread));
    }
    try {
        return saveOrder(*thread, container);
    } catch (const std::bad_alloc&) {
        TRY(undoOutOfMemory(*thread));
        return std::unique_ptr<UndoData>();
    }
}

void recordOrderForUndo(THREADREC* given, UndoType type, std::unique_ptr<UndoData> order)
{
    if (!order)
        return;
    auto& saved = static_cast<SavedOrder&>(*order);
    const OP container = std::exchange(saved.container, nullptr);
    const auto members = membersOf(container);
    if (!members)
        return;
    saved.after = *members;
    UNDOENTRY entry;
    entry.type = type;
    entry.data = std::move(order);
    if (THREADREC* const thread = recorderOf(given, container))
        (void)addUndoEntry(*thread, container, std::move(entry));
    else
        saved.discard(container, entry);
}

}
