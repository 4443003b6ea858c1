// The four pictures of a button. The record names them, and counts as a use of each;
// what they are drawn with is held outside of the book, from when the button is
// prepared or first drawn until it is released.

#include "base/text/inner/button.h"

#include "base/display/bitmaps.h"
#include "base/display/draw.h"
#include "base/model/blocks.h"
#include "base/model/handlers.h"
#include "base/model/stored.h"
#include "base/model/walk.h"
#include "util/units.h"

#include <map>
#include <tuple>

namespace base {
namespace {

using State = ButtonPictures::State;
// Walked by the functions that treat a button's pictures as a set, so a state left out here would
// be neither copied, locked nor unlocked by them.
constexpr State allStates[] = {State::Normal, State::Invert, State::Disabled, State::Checked};

// By book, segment and id: a save may move the record within its segment.
using PictureName = std::tuple<ObjFile, uint16_t, uint32_t, State>;
// Each entry is a copy of the record's slot, and the copy is what gets locked. A std::map doesn't
// move its entries when others come or go, so the pointer that lockPicture returns holds until
// unlockPicture erases that entry.
std::map<PictureName, RESSLOT> lockedPictures;

PictureName nameOf(OP button, State state)
{
    return {fileOfRecord(button), HIWORD(handleOfRecord(button)), buttonOf(button).id, state};
}

// Relies on the order of ResourceType: whatever is declared up to and including Icon counts as a
// picture.
bool isPicture(ResourceType type) { return type <= ResourceType::Icon; }

// Locks at the first call for a state and returns the same entry from then on. The button must
// have its block of pictures, as the result of findPictures is used unchecked.
Result<const RESSLOT*> lockPicture(OP button, State state)
{
    RESSLOT& stored = findPictures(button)->slots[state];
    // The stored slot is copied only when the name is new, so an entry that is already locked
    // keeps what it had.
    const auto [place, isNew] = lockedPictures.try_emplace(nameOf(button, state), stored);
    RESSLOT& locked = place->second;
    if (isNew) {
        const ResourceHolder holder{.owner = principalOf(button)};
        const Result<void> taken = ResMgrLockObjectGDI(fileOfRecord(button), &locked, &holder, 1);
        if (!taken) {
            // An entry that stayed here would pass for locked: the next call would return it
            // without trying again, and unlockPicture would give back a lock that was never had.
            lockedPictures.erase(place);
            return taken.status();
        }
        // The resource may have been replaced by one of another size.
        stored.width = locked.width;
        stored.height = locked.height;
    }
    return &locked;
}

// Does nothing for a state that isn't locked, so callers may run it over all states and repeat it.
// The entry is found by the file, segment and id of the record, which must still be those it was
// locked under.
void unlockPicture(OP button, State state)
{
    const auto found = lockedPictures.find(nameOf(button, state));
    if (found == lockedPictures.end())
        return;
    (void)ResMgrUnlockObjectGDI(fileOfRecord(button), &found->second);
    lockedPictures.erase(found);
}

// Makes the block at the first need. A reference that is there but leads to no block gives Damaged
// and isn't replaced by a new block.
Result<ButtonPictures*> ensurePictures(OP object)
{
    ButtonRecord& button = buttonOf(object);
    if (!button.pictures) {
        TRY_SET(button.pictures, newNearBlock(object, sizeof(ButtonPictures)));
        // Stamped before findPictures looks at it, which converts the sizes in a block that is
        // marked pixelVersion.
        static_cast<ButtonPictures*>(ObjNearToOP(object, button.pictures))->version = ButtonPictures::currentVersion;
    }
    if (ButtonPictures* const pictures = findPictures(object))
        return pictures;
    return Status::Damaged;
}

// Fills in the change count and the size, converted from pixels and limited to 16 bits. If either
// question to the resource fails, width and height stay as the caller left them.
Status measure(RESSLOT& slot, ObjFile file)
{
    RESREF resource;
    ResMgrMakeRef(file, slot.type, slot.storedId, &resource);
    TRY_SET(const SIZE pixels, sizeOfPictureResource(&resource));
    TRY_SET(slot.changeCount, changeCountOfResource(&resource));
    slot.width = clamp16(CXTtoPXT(pixels.cx));
    slot.height = clamp16(CYTtoPYT(pixels.cy));
    return Status::Ok;
}

}

// Returns null when the record has no usable block. This lookup can also write: a block whose
// sizes are still in pixels is converted in place.
ButtonPictures* findPictures(OP button)
{
    const Result<ButtonPictures*> found = storedNear<ButtonPictures>(button, buttonOf(button).pictures);
    if (!found)
        return nullptr;
    ButtonPictures& pictures = **found;
    if (pictures.version == ButtonPictures::pixelVersion) {
        for (RESSLOT& slot : pictures.slots) {
            slot.width = clamp16(CXTtoPXT(slot.width));
            slot.height = clamp16(CYTtoPYT(slot.height));
        }
        // Without the new mark each further lookup would convert the same sizes once more.
        pictures.version = ButtonPictures::currentVersion;
    }
    return &pictures;
}

// Returns the address of the slot within the record, not of a copy: setPicture compares it and
// drawPicture computes the state from it. For a disabled button that is also pressed and has
// pictures only for Invert and Normal, Disabled applies but is empty, so Invert is shown.
const RESSLOT* findShownPicture(OP object)
{
    const ButtonRecord& button = buttonOf(object);
    const ButtonPictures* const pictures = findPictures(object);
    if (!pictures)
        return nullptr;
    // A state without a picture of its own shows that of the next.
    const std::pair<State, bool> choices[] = {{State::Disabled, !button.enabled},
                                              {State::Invert, button.pressed != 0},
                                              {State::Checked, button.checked && hasMark(button.face())},
                                              {State::Normal, true}};
    for (const auto& [state, applies] : choices)
        if (const RESSLOT& slot = pictures->slots[state]; applies && slot.storedId && isPicture(slot.type))
            return &slot;
    return nullptr;
}

void drawPicture(DRAWPASS& pass, OP button, const ButtonLayout& layout)
{
    // The distance from the first slot is the state: a pointer to slots + 2 gives State(2). So
    // layout.shownPicture must point into the present block of this same button. If the lock then
    // fails, no picture is drawn.
    const State state = State(layout.shownPicture - findPictures(button)->slots);
    if (const Result<const RESSLOT*> picture = lockPicture(button, state))
        DrawResource(pass.ctx->hdc, *picture, &layout.picture, layout.stretches ? Stretch::Yes : Stretch::No, nullptr);
}

ARG getPicture(OP button, State state, RESREF* out)
{
    *out = {};
    const ButtonPictures* const pictures = findPictures(button);
    if (!pictures || !pictures->slots[state].storedId)
        return 0;
    const RESSLOT& slot = pictures->slots[state];
    return ResMgrMakeRef(fileOfRecord(button), slot.type, slot.storedId, out);
}

// Hands out a copy and tells whether any state has a picture. A button without a block gives empty
// slots under emptyVersion.
ARG getAllPictures(OP button, ButtonPictures* out)
{
    *out = {};
    out->version = ButtonPictures::emptyVersion;
    if (const ButtonPictures* const pictures = findPictures(button))
        *out = *pictures;
    bool hasAny = false;
    for (RESSLOT& slot : out->slots) {
        slot.held = 0;
        if (slot.storedId) {
            // Ids go out one lower than they are stored, as 0 in the record means no picture: a
            // stored 8 goes out as 7, and setAllPictures adds the 1 again.
            --slot.storedId;
            hasAny = true;
        }
    }
    return hasAny;
}

// The result tells whether the button looks different, not whether the record changed: a new
// Normal picture gives false while Invert is showing its own. Unless mode is 1, a source with id 0
// means no picture and another type of resource is refused.
Result<bool> setPicture(OP button, State state, int mode, const RESREF* source)
{
    if (mode != 1 && source && source->id == 0)
        source = nullptr;
    if (mode != 1 && source && !isPicture(source->type))
        return Status::WrongResourceType;
    TRY_SET(ButtonPictures* const pictures, ensurePictures(button));
    RESSLOT& slot = pictures->slots[state];
    // Asked before the slot changes. Afterwards an emptied slot is no longer the shown one, though
    // the button has to be drawn again.
    const bool wasShown = findShownPicture(button) == &slot;

    // The assignment works on this copy, so the old type and id are still in the slot to compare
    // with.
    StoredResourceRef held{slot.type, slot.storedId, {}};
    TRY(ObjAssignResourceSlot(button, &held, mode, source));
    if (held.storedId == slot.storedId && held.type.get() == slot.type.get())
        return false;

    // The locked entry is a copy of the old slot, and lockPicture would go on returning it after
    // the record names another picture.
    unlockPicture(button, state);
    slot.type = held.type;
    slot.storedId = held.storedId;
    // An emptied slot has no size, and one that measure fails on must not keep the size of the
    // picture before.
    slot.width = slot.height = 0;
    // Comes before measure, whose failure leaves the function early although the slot has already
    // changed.
    touch(button);
    if (slot.storedId)
        TRY(measure(slot, fileOfRecord(button)));
    return wasShown || findShownPicture(button) == &slot;
}

Result<bool> setStretch(OP button, bool stretches)
{
    TRY_SET(ButtonPictures* const pictures, ensurePictures(button));
    const bool changes = pictures->stretches != stretches;
    pictures->stretches = stretches;
    return changes;
}

// Stops at the first state that fails; the stretching and the states before it stay changed.
Result<bool> setAllPictures(OP button, const ButtonPictures& from)
{
    TRY_SET(bool looksDifferent, setStretch(button, from.stretches));
    for (const State state : allStates) {
        const RESSLOT& slot = from.slots[state];
        RESREF resource;
        if (slot.storedId)
            ResMgrMakeRef(fileOfRecord(button), slot.type, slot.storedId + 1, &resource);
        TRY_SET(const bool shows, setPicture(button, state, 0, &resource));
        looksDifferent |= shows;
    }
    return looksDifferent;
}

// Locks all the pictures or none. Earlier locks are given up first, so that the entries are copied
// afresh from the record.
Status lockPictures(OP button)
{
    unlockPictures(button);
    const ButtonPictures* const pictures = findPictures(button);
    if (!pictures)
        return Status::Ok;
    AtExit takeBack([&] { unlockPictures(button); });
    for (const State state : allStates)
        if (pictures->slots[state].storedId)
            TRY(lockPicture(button, state));
    // Reached only when each picture is locked; any earlier way out runs takeBack.
    takeBack.cancel();
    return Status::Ok;
}

void unlockPictures(OP button)
{
    if (buttonOf(button).pictures)
        for (const State state : allStates)
            unlockPicture(button, state);
}

// The order matters: unlockPictures does nothing once the reference is 0, and the slots have to be
// read for their uses before the block goes. Failures along the way are passed over, and the
// reference is cleared in any case.
void freePictures(OP button)
{
    unlockPictures(button);
    if (const ButtonPictures* const pictures = findPictures(button)) {
        for (const RESSLOT& slot : pictures->slots)
            if (slot.storedId)
                (void)ask(ResMgrReleaseRef, fileOfRecord(button), slot.type, slot.storedId, 0);
        (void)freeNearBlock(button, buttonOf(button).pictures);
    }
    buttonOf(button).pictures = 0;
}

bool usesResource(OP button, ResourceType type, uint16_t storedId)
{
    const ButtonPictures* const pictures = findPictures(button);
    // An id of 0 is ruled out first, since it would match the empty slots.
    return pictures && storedId && std::ranges::any_of(pictures->slots, [&](const RESSLOT& slot) {
               return slot.storedId == storedId && slot.type == type;
           });
}

Status walkPictures(const Walk& walk, uint16_t block)
{
    TRY_SET(ButtonPictures* const pictures, walk.near<ButtonPictures>(block));
    // Both versions are accepted because the block is read here without findPictures, so it may
    // not have been converted yet.
    if (walk.checks())
        TRY(walk.require(pictures->version == ButtonPictures::currentVersion
                         || pictures->version == ButtonPictures::pixelVersion));
    for (RESSLOT& slot : pictures->slots)
        TRY(walk.in("DIBDESC").dispensableResource(slot.type, slot.storedId));
    return Status::Ok;
}

}
