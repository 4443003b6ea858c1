// How objects that were read become part of their layer.

#include "base/authoring/inner/newcomers.h"

#include "base/authoring/inner/authoring.h"
#include "base/authoring/inner/elements.h"
#include "base/display/damage.h"
#include "base/model/classes.h"
#include "base/model/containers.h"
#include "base/model/context.h"
#include "base/model/group.h"
#include "base/model/handlers.h"
#include "base/model/instance.h"
#include "base/model/loaded.h"
#include "base/model/prepare.h"
#include "base/model/undo.h"
#include "base/tables/storemessage.h"
#include "pcode/property.h"

#include <algorithm>

namespace base {
namespace {

// It has not been anywhere else: neither undo nor its script hears of a move.
Status shift(OP object, int offset)
{
    const RECT16 bounds = graphicOf(object).bounds;
    // Tested before packing, which has 16 bits for each coordinate: 32000 moved by 1000 is refused
    // here and would otherwise come out negative.
    if (!fits16(bounds.left + offset) || !fits16(bounds.top + offset))
        return Status::OutOfRange;
    int unheard = 0;
    // With no instance there is no counter to raise, so a local one stands in and the guard has
    // something to set and restore.
    const Replaced quiet(storeContext.instance ? storeContext.instance->objectEventsHeld : unheard, 1);
    const WithoutUndo unrecorded;
    return setProperty(object, Property::Position, packPoint(bounds.left + offset, bounds.top + offset)).status();
}

}

// Objects that are still listed here are discarded. A caller can thus return at any failed step
// after read, but must call keep once the objects are to stay.
Newcomers::~Newcomers() { std::ranges::for_each(objects_, discardStreamedObject); }

Status Newcomers::read(HGLOBAL block, Arrival arrival)
{
    auto objects = XferReadObjects(layer_.record, block, arrival);
    // What undo keeps takes up room in the same layer. If some of it could be dropped, reading is
    // tried once more; otherwise the first failure stands.
    if (objects.status() == Status::TooLarge && dropWhatUndoKeeps(layer_.record))
        objects = XferReadObjects(layer_.record, block, arrival);
    TRY(objects);
    objects_ = std::move(*objects);
    areFromStream_ = true;
    return Status::Ok;
}

// A failure part of the way leaves the earlier objects in the layer. They are still listed, so the
// destructor takes them out again.
Status Newcomers::place(int offset)
{
    TRY(sendMessage(layer_.record, StoreMessage::ReserveMembers, objects_.size(), objects_.size()));
    for (const OP object : objects_) {
        TRY(prepareIn(layer_, object));
        // Each object goes in front of those before it, so the order of the list becomes the
        // stacking order: of A, B and C, C ends on top.
        TRY(sendMessage(layer_.record, StoreMessage::AddObject, inFrontOfAll, nearOffsetOf(object)));
        if (areFromStream_)
            TRY(inspect(object));
        // An offset of 0 skips the range test too, so an object that stays in place can't fail by
        // it.
        if (offset != 0)
            TRY(shift(object, offset));
        if (ClassRowOfObject(object).has(Behaviour::PlacesWindow))
            TRY(InstCheckLayerViewers(object));
        ObjRedrawByFlags(object, DAMAGE_ORDER | DAMAGE_OVERLAPS);
    }
    return Status::Ok;
}

Status prepareIn(LAYERENTRY& layer, OP object)
{
    // Objects are made ready for display if their layer is. In a layer that is merely loaded this
    // is left out.
    const auto options = uint16_t(PREPARE_FIRST_LOAD | (layer.prepared ? PREPARE_DISPLAY : 0));
    return ObjUpgradeLoaded(&layer, object, options).status();
}

// Two members must remain. Taking 1 needs a group of at least 3, so from a pair nothing can be
// spared. An object outside groups can go at any time.
bool groupCanSpare(OP object, size_t count)
{
    const OP group = findGroupOf(object);
    return !group || membersOfGroup(group).size() >= count + 2;
}

// By its number, as the book finds the page that it deletes: a damaged one may have given it twice.
bool PageInAnyView(const LAYERENTRY* page)
{
    return std::ranges::any_of(allThreads(), [&](const THREADREC* thread) {
        return thread->page && thread->page->book == page->book && thread->page->id == page->id;
    });
}

// Callers see one reason for each kind of copy. CannotCopyObject passes unchanged, as it says more
// than the general reason would.
Result<GlobalBlock> failingAs(Status reason, Result<GlobalBlock> block)
{
    return block || block.status() == Status::CannotCopyObject ? std::move(block) : reason;
}

}
