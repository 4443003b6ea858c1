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
#include "common/globalblock.h"
#include "common/guards.h"

#include <algorithm>

using namespace authoring;

namespace {

struct Member {
    uint16_t offset;
    uint32_t id;
    friend auto operator<=>(const Member&, const Member&) = default;
};

// Sorted: a change of their order alone doesn't make an entry useless.
using Members = std::vector<Member>;

Result<Members> membersOf(OP container)
{
    TRY_SET(const auto objects, ContainerObjects(container));
    Members members;
    for (const OP object : objects)
        members.push_back({nearOffsetOf(object), scriptedOf(object).id});
    std::ranges::sort(members);
    return members;
}

Members without(const Members& all, const Members& others)
{
    Members rest;
    std::ranges::set_difference(all, others, std::back_inserter(rest));
    return rest;
}

// NotFound when one isn't there any more.
Result<std::vector<OP>> objectsOf(OP container, const Members& members)
{
    std::vector<OP> objects;
    for (const Member& member : members) {
        objects.push_back(ObjectAt(container, member.offset));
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
            GroupFreeAlone(object);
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
        ObjectRemoveContents(object);
}

Status bringBack(OP object, Contents contents)
{
    TRY(ask(IdTableInsert, nearOffsetOf(object), scriptedOf(object).id, principalOf(object), nullptr, 0));
    return contents == Contents::Follow ? ObjectEnterContents(object) : Status::Ok;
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
            (void)ask(InstCheckLayerViewers, object);
}

Status addInFront(OP layer, std::span<const OP> objects)
{
    std::vector<uint16_t> members = ContainerOffsets(layer);
    std::ranges::transform(objects, std::back_inserter(members), nearOffsetOf);
    return LayerSetMembers(layer, members, members.size());
}

void adoptMembers(OP container)
{
    for (const uint16_t member : ContainerOffsets(container))
        if (const OP object = ObjectAt(container, member))
            scriptedOf(object).owner = nearOffsetOf(container);
    if (isGroup(container))
        GroupRecomputeBounds(container);
}

struct SavedOrder final : UndoStep {
    OP container = nullptr;  // only until it is recorded
    GlobalBlock order;
    Members before, after;
    SELECTIONLIST selection;

    // Nobody else has added to the container or taken from it since, nor from the group that the step made.
    Status checkUntouched(OP now, UndoType type, std::span<const OP> added) const
    {
        TRY_SET(const Members members, membersOf(now));
        if (members != after || (isGroup(now) && LayerFindObject(principalOf(now), scriptedOf(now).id) != now))
            return Status::NotFound;
        if (type != UndoType::Group)
            return Status::Ok;
        TRY_SET(const Members grouped, membersOf(added.front()));
        return grouped == without(before, after) ? Status::Ok : Status::NotFound;
    }

    Status play(THREADREC& thread, OP now, const UNDOENTRY& entry) override
    {
        TRY_SET(const auto taken, objectsOf(now, without(before, after)));
        TRY_SET(const auto added, objectsOf(now, without(after, before)));
        const bool regroups = entry.type == UndoType::Group || entry.type == UndoType::Ungroup;
        const Contents contents = regroups ? Contents::Stay : Contents::Follow;
        // What was taken from a layer that others have changed since comes back in front of all.
        const Status untouched = checkUntouched(now, entry.type, added);
        const bool inFront = untouched != Status::Ok && !regroups && added.empty() && isLayer(now);
        TRY(inFront ? Status::Ok : untouched);
        TRY_SET(auto wayBack, ask(UndoSaveOrder, &thread, now));

        const std::span<const OP> coming = entry.type == UndoType::Group ? std::span<const OP>() : taken,
                                  going = entry.type == UndoType::Ungroup ? std::span<const OP>() : added;
        AtExit giveUp([&] {
            for (const OP object : coming)
                takeOut(object, contents);
        });
        for (const OP object : coming)
            TRY(bringBack(object, contents));
        for (const OP object : added)
            InvalidateObject(object);
        if (inFront)
            TRY(addInFront(now, taken));
        else
            TRY(sendMessage(now, isGroup(now) ? StoreMessage::RestoreMembers : StoreMessage::RestoreDrawingOrder,
                            order.handle(), thread.owner->handle));
        giveUp.cancel();

        if (entry.type == UndoType::Ungroup)
            adoptMembers(taken.front());
        adoptMembers(now);
        if (contents == Contents::Follow) {
            withdrawWindows(going);
            placeWindows(coming);
        }
        for (const OP object : going)
            takeOut(object, contents);
        for (const OP object : taken) {
            InvalidateObject(object);
            TellShownChanged(object);
        }
        if (regroups)
            TRY(ViewsRestackWindows(principalOf(now)));
        if (isAlive(&thread))
            thread.selection = inFront ? SELECTIONLIST() : selection;

        if (wayBack)
            UndoRecordOrder(&thread, opposite(entry.type), std::move(wayBack));
        else
            freeTaken(going, opposite(entry.type));
        return Status::Ok;
    }

    void discard(OP now, const UNDOENTRY& entry) override
    {
        if (const auto taken = objectsOf(now, without(before, after)))
            freeTaken(*taken, entry.type);
    }
};

Result<OP> containerOfSelection(THREADREC& thread)
{
    const auto objects = SelObjects(&thread);
    const auto ownerOffset = [](OP object) { return scriptedOf(object).owner.get(); };
    if (!std::ranges::all_of(objects, [&](OP object) { return ownerOffset(object) == ownerOffset(objects.front()); }))
        return Status::DifferentGroups;
    const OP group =
        objects.empty() ? SelEnteredGroup(&thread) : ObjectAt(objects.front(), ownerOffset(objects.front()));
    return isGroup(group) ? group : ViewLayerOfSelection(&thread);
}

Result<std::unique_ptr<UndoData>> saveOrder(THREADREC& thread, OP container)
{
    auto saved = std::make_unique<SavedOrder>();
    saved->container = container;
    saved->selection = thread.selection;
    TRY_SET(saved->before, membersOf(container));
    TRY_SET(const ARG order,
            sendMessage(container, isGroup(container) ? StoreMessage::SaveMembers : StoreMessage::SaveDrawingOrder));
    saved->order = GlobalBlock(HGLOBAL(order));
    // Afterwards it is too late to refuse the step.
    thread.undo.entries.reserve(thread.undo.entries.size() + 1);
    return std::unique_ptr<UndoData>(std::move(saved));
}

}

std::unique_ptr<UndoData> UndoSaveOrder(STATUS* status, THREADREC* given, OP container)
{
    THREADREC* const thread = recorderOf(given, container);
    auto saved = answer(status, [&]() -> Result<std::unique_ptr<UndoData>> {
        if (!thread)
            return std::unique_ptr<UndoData>();
        if (!container) {
            TRY_SET(container, containerOfSelection(*thread));
        }
        return saveOrder(*thread, container);
    });
    if (Status(*status) == Status::NoMemory)
        *status = STATUS(undoOutOfMemory(*thread));
    return saved;
}

void UndoRecordOrder(THREADREC* given, UndoType type, std::unique_ptr<UndoData> order)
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
