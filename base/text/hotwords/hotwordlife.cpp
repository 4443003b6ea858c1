// A hotword's record from its making to its end, and the two places that list it: the ID
// table of its layer, and the list of its field.

#include "base/text/inner/hotwords.h"

#include "base/model/blocks.h"
#include "base/model/classes.h"
#include "base/model/containers.h"
#include "base/model/context.h"
#include "base/model/handlers.h"
#include "base/model/layer.h"
#include "base/tables/storemessage.h"
#include "base/text/inner/inlinegraphics.h"
#include "common/guards.h"
#include "generated/scriptmessage.h"

#include <algorithm>

namespace base {
namespace {

// The fields whose scripts are hearing of a hotword's end, one within the other.
std::vector<OP> losingFields;

// Compares the record itself, not just the ID. If the ID has meanwhile gone to another record,
// this one counts as unregistered, and wwUnregisterHotword leaves the other's entry in place.
bool isRegistered(const HotwordRecord& hotword)
{
    return findObjectOfLayer(principalOf(&hotword), hotword.id) == &hotword;
}

void wwUnregisterHotword(const HotwordRecord& hotword)
{
    if (isRegistered(hotword))
        IdTableRemove(hotword.id, principalOf(&hotword), nullptr);
}

}

// Makes the record and enters it in the ID table only. The caller adds it to the field's list and
// lets the runs name it, as makeHotword does.
Result<uint16_t> HotwordCreate(OP layer, ObjectClass hotwordClass, OP owner)
{
    TRY_SET(const ARG id, sendMessage(layer, StoreMessage::NewObjectId));
    TRY_SET(const uint16_t offset, ask(ObjNewNear, layer, uint16_t(hotwordClass), sizeof(HotwordRecord)));
    HotwordRecord& hotword = hotwordOf(ObjNearToOP(layer, offset));
    // Filled in before Initialise is sent, since the record's handler may already look at these.
    hotword.id = uint32_t(id);
    hotword.owner = nearOffsetOf(owner);
    hotword.name = hotword.userProperties = hotword.rareData = noNearHandle;

    // A failure from here on frees the record. The ID table comes last, so there is never an entry
    // to take back.
    AtExit giveUp([&] { (void)ask(ObjFreeNear, layer, offset); });
    TRY(sendMessage(&hotword, StoreMessage::Initialise));
    TRY(ask(IdTableInsert, offset, hotword.id, layer, nullptr, 0));
    giveUp.cancel();
    return offset;
}

OP findHotwordOwner(OP hotword)
{
    // An offset means something only within a layer. A record hotword is on the page while its
    // field is on the background, so the offset is looked up there; other hotwords share the layer
    // of their owner.
    const uint16_t offset = scriptedOf(hotword).owner;
    if (classOf(hotword) == ObjectClass::RecordHotword) {
        // Only the current page has its background at hand. For a record hotword of another page
        // there is no owner.
        const OP owner =
            storeContext.page == principalOf(hotword) ? objectAt(storeContext.background, offset) : nullptr;
        return owner && classOf(owner) == ObjectClass::RecordField ? owner : nullptr;
    }
    const OP owner = objectAt(hotword, offset);
    return owner && (classOf(owner) == ObjectClass::Field || classOf(owner) == ObjectClass::ComboBox) ? owner : nullptr;
}

void announceHotwordEnd(OP hotword)
{
    // Record hotwords, and those that aren't in the ID table, end without a word to scripts.
    if (classOf(hotword) != ObjectClass::Hotword || !isRegistered(hotwordOf(hotword)))
        return;
    const OP owner = findHotwordOwner(hotword);
    // Whoever looks at the text meanwhile must not go by its old lines.
    if (owner)
        fieldOf(owner).layoutStale = true;
    // A null owner is pushed as well, so that each push has its pop; isTextInMidChange passes over
    // it. The entry stays while the scripts run, as they may end further hotwords.
    losingFields.push_back(owner);
    const AtExit over([] { losingFields.pop_back(); });
    ScriptedObjNotifyRuntime(hotword, ScriptMessage::Destroy, 0, 0);
}

void freeHotword(OP hotword)
{
    // The record is freed last, because the table and the list are both searched by what is in it.
    // The runs aren't looked at: the caller sees to it that none names the hotword.
    wwUnregisterHotword(hotwordOf(hotword));
    (void)wwUpdateHotwordList(hotword, false);
    (void)ask(ObjFreeNear, principalOf(hotword), nearOffsetOf(hotword));
}

// For hotwords that have already lost their runs. removeHotword calls the two halves itself,
// because its runs change in between.
void destroyHotword(OP hotword)
{
    announceHotwordEnd(hotword);
    freeHotword(hotword);
}

std::span<HotwordListEntry> hotwordListOf(OP field)
{
    // A block that can't be read as that many entries gives an empty list, so an empty list alone
    // doesn't prove that the field has no hotwords.
    const auto list =
        storedArray<HotwordListEntry>(ObjNearToOP(field, fieldOf(field).hotwordList), fieldOf(field).hotwordCount);
    return list ? *list : std::span<HotwordListEntry>();
}

Status wwUpdateHotwordList(OP hotword, bool add)
{
    const OP owner = classOf(hotword) == ObjectClass::Hotword ? findHotwordOwner(hotword) : nullptr;
    if (!owner)
        return Status::Ok;
    FieldRecord& field = fieldOf(owner);
    std::span<HotwordListEntry> list = hotwordListOf(owner);
    // Tells a damaged list, which arrives here as empty, from one that really has no entries.
    if (list.size() != field.hotwordCount)
        return Status::Damaged;
    const auto listed =
        std::ranges::find(list, nearOffsetOf(hotword), [](const auto& entry) { return entry.hotword.get(); });
    // Adding what is listed, or removing what isn't, does nothing and succeeds.
    if (add == (listed != list.end()))
        return Status::Ok;

    if (add) {
        // Room for one more entry. The count goes up only once the block is there, so a failure
        // leaves the old list valid.
        const auto size = uint32_t(list.size_bytes() + sizeof(HotwordListEntry));
        TRY_SET(field.hotwordList,
                list.empty() ? newNearBlock(owner, size) : resizeNearBlock(owner, field.hotwordList, size));
        ++field.hotwordCount;
        // Fetched again: the block may have moved, and the earlier span ends before the new entry.
        hotwordListOf(owner).back() = {scriptedOf(hotword).id, nearOffsetOf(hotword)};
    } else {
        // Later entries move up and keep their order. The block keeps its size until the last
        // entry goes; then it is freed and its handle cleared, so that the next hotword starts a
        // new one.
        std::shift_left(listed, list.end(), 1);
        if (--field.hotwordCount == 0)
            (void)freeNearBlock(owner, std::exchange(field.hotwordList, 0));
    }
    touchQuietly(owner);
    return Status::Ok;
}

bool isTextInMidChange(OP object)
{
    // The object may be the field itself or a group at any depth around it, hence the climb from
    // each field through its groups.
    return std::ranges::any_of(losingFields, [&](OP around) {
        while (around && around != object)
            around = findGroupOf(around);
        return around == object;
    });
}

Result<void> wwRegisterHotwords(OP block, int add)
{
    std::vector<HotwordRecord*> hotwords;
    // A hotword whose characters are in several runs is taken once.
    for (const TextRun& run : runsOfBlock(block))
        if (HotwordRecord* const hotword = hotwordAt(block, run.hotword);
            hotword && !std::ranges::count(hotwords, hotword))
            hotwords.push_back(hotword);

    // Does two jobs. With add at 0 it is what unregisters the hotwords; when an insertion fails,
    // it takes out those that went in before. The ones not yet inserted are passed over by
    // isRegistered.
    AtExit takeOut([&] {
        for (const HotwordRecord* const hotword : hotwords)
            wwUnregisterHotword(*hotword);
    });
    if (!add)
        return {};
    for (const HotwordRecord* const hotword : hotwords)
        TRY(ask(IdTableInsert, nearOffsetOf(hotword), hotword->id, principalOf(block), nullptr, 0));
    takeOut.cancel();
    return {};
}

}
