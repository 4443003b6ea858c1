// Commands that arrange the selected objects among each other: their order, their
// alignment, their groups. Each is one step for undo.

#include "base/authoring/selectcommands.h"

#include "base/model/classes.h"
#include "base/model/containers.h"
#include "base/model/graphic.h"
#include "base/model/instance.h"
#include "base/tables/storemessage.h"
#include "pcode/property.h"
#include "util/config.h"

#include <algorithm>

namespace base {
namespace {

constexpr int unknownAlignment = 195;

POINT alignedPosition(const RECT& own, const RECT& all, Alignment alignment)
{
    const int width = own.right - own.left, height = own.bottom - own.top;
    switch (alignment) {
    case Alignment::Left:
        return {all.left, own.top};
    case Alignment::Right:
        return {all.right - width, own.top};
    case Alignment::Top:
        return {own.left, all.top};
    case Alignment::Bottom:
        return {own.left, all.bottom - height};
    case Alignment::VerticalCentres:
        return {own.left, (all.top + all.bottom - height) / 2};
    case Alignment::HorizontalCentres:
        break;
    }
    return {(all.left + all.right - width) / 2, own.top};
}

// Only what lies directly in the entered group, or else on the layer.
Status regroup(THREADREC* thread, StoreMessage message)
{
    const OP layer = ViewLayerOfSelection(thread), entered = enteredGroup(thread);
    for (const OP object : selectedObjects(thread))
        if (ownerOf(object) != (entered ? entered : layer))
            return Status::BadGrouping;
    const SELECTIONLIST selection = thread->selection;
    TRY(sendMessage(layer, message, &selection, thread->handle));
    return syncScreensOfSelection(thread);
}

}

// Each moves no farther than the one before it, so that they keep their order among themselves.
Result<void> SelCmdChangeOrder(THREADREC* thread, Reorder direction)
{
    auto objects = selectedObjects(thread);
    if (objects.empty())
        return Status::Ok;
    const UndoGroup oneStep(thread);
    if (direction > Reorder::Farther)
        return Status::Ok;
    if (direction == Reorder::ToFront || direction == Reorder::Closer)
        std::ranges::reverse(objects);
    uint16_t stop = 0;
    for (const OP object : objects) {
        TRY(UndoSaveObjectState(object, Property::Layer, 0));
        TRY(sendMessage(object, scriptedOf(object).owner.get(), StoreMessage::ReorderMember,
                        MAKELONG(stop, nearOffsetOf(object)), direction));
        stop = nearOffsetOf(object);
    }
    return syncScreensOfSelection(thread);
}

Result<void> SelCmdAlign(THREADREC* thread, Alignment alignment)
{
    const auto objects = selectedObjects(thread);
    if (objects.empty())
        return Status::Ok;
    if (alignment > Alignment::HorizontalCentres) {
        internalError(unknownAlignment);
        return Status::BadValue;
    }
    const auto boundsOf = [](OP object) { return widened(graphicOf(object).bounds); };
    RECT all = boundsOf(objects.front());
    for (const OP object : objects) {
        const RECT own = boundsOf(object);
        all = {std::min(all.left, own.left), std::min(all.top, own.top), std::max(all.right, own.right),
               std::max(all.bottom, own.bottom)};
    }

    const UndoGroup oneStep(thread);
    for (const OP object : objects) {
        const POINT position = alignedPosition(boundsOf(object), all, alignment);
        TRY(setProperty(object, Property::Position, packPoint(position.x, position.y)));
    }
    return syncScreensOfSelection(thread);
}

Result<void> SelCmdGroup(THREADREC* thread)
{
    return selectedObjects(thread).size() < 2 ? Status::NothingSelected : regroup(thread, StoreMessage::GroupObjects);
}

Result<void> SelCmdUngroup(THREADREC* thread)
{
    const auto objects = selectedObjects(thread);
    return objects.size() != 1 || !isGroup(objects.front()) ? Status::NothingSelected
                                                            : regroup(thread, StoreMessage::Ungroup);
}

}
