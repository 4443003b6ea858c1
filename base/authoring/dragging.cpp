// Commands by which the mouse moves, resizes and reshapes the selected objects, and
// their handles. The first step of a drag notes for undo how things were; the later
// ones note nothing.

#include "base/authoring/selectcommands.h"

#include "base/authoring/creation.h"
#include "base/model/classes.h"
#include "base/model/containers.h"
#include "base/model/graphic.h"
#include "base/model/instance.h"
#include "base/tables/notice.h"
#include "base/tables/storemessage.h"
#include "pcode/property.h"

#include <algorithm>

namespace base {
namespace {

// Room for the answer to GetResizeHandles. An object may have fewer handles; drawHandles then
// draws just those.
constexpr size_t resizeHandleCount = 8;

// The sums are made in 64 bits, so they can't overflow before they are tested, and fits16 comes
// first so that the cast to 32 bits loses nothing. With right at 30000 and dx at 40000 the sum is
// 70000, and the answer is false.
bool staysInRange(OP object, int dx, int dy)
{
    const RECT16 bounds = graphicOf(object).bounds;
    const auto fits = [](int64_t edge, int axis) { return fits16(edge) && CdbCheckBoundDtl(int32_t(edge), axis); };
    return fits(int64_t{bounds.left} + dx, 'X') && fits(int64_t{bounds.right} + dx, 'X')
        && fits(int64_t{bounds.top} + dy, 'Y') && fits(int64_t{bounds.bottom} + dy, 'Y');
}

RECT boundsOfSelection(THREADREC* thread)
{
    RECT bounds;
    ObjectsBoundingRect(ViewLayerOfSelection(thread), &thread->selection, &bounds);
    return bounds;
}

// For commands that make sense for a single object. None and several selected give different
// errors, so the caller can tell them apart.
Result<OP> theOneObject(THREADREC* thread)
{
    const auto objects = selectedObjects(thread);
    if (objects.size() != 1)
        return objects.empty() ? Status::NothingSelected : Status::SeveralSelected;
    return objects.front();
}

// The message behind `result` has been sent by the time this runs, so the screens show the changed
// object. A failed message goes back as it is, without any painting.
Result<ARG> painted(THREADREC* thread, Result<ARG> result)
{
    TRY(result);
    TRY(syncScreensOfSelection(thread));
    return result;
}

// A line's bounds don't tell which way it runs.
Status noteSize(THREADREC* thread, OP object)
{
    if (classOf(object) != ObjectClass::Line)
        return UndoSaveObjectState(object, Property::Bounds, 0).status();
    // A line from (0,0) to (10,10) and one from (0,10) to (10,0) have the same bounds, so undo
    // gets both end points instead.
    TRY_SET(const ARG start, getProperty(object, Property::Vertex, 0, 0));
    TRY_SET(const ARG end, getProperty(object, Property::Vertex, 0, 1));
    return UndoRecordChange(thread, object, UndoType::LineEndPoints, start, end).status();
}

Status drawHandles(CDBID client, OP object, StoreMessage question, size_t count, Notice notice)
{
    std::vector<RECT> handles(count);
    TRY_SET(const ARG filled, sendMessage(object, question, handles.data(), handles.size()));
    // Only ever shrinks the list: of 8 places with 2 filled, 2 are drawn. An answer above `count`
    // must not add empty rectangles.
    handles.resize(std::min(size_t(filled), count));
    // Vertex handles are sent with false here, whatever the object says.
    const bool direct = notice == Notice::DrawResizeHandle && graphicOf(object).drawDirect;
    for (const RECT& handle : handles)
        InstNotifyClient(findInstance(client), notice, &handle, direct);
    return Status::Ok;
}

}

Result<void> SelCmdMove(THREADREC* thread, SelectCommand step, int dx, int dy)
{
    const auto objects = selectedObjects(thread);
    if (objects.empty())
        return Status::Ok;
    if (step == SelectCommand::BeginMove) {
        // The positions of all selected objects go into one group, since the drag moves them
        // together.
        const UndoGroup oneStep(thread);
        for (const OP object : objects)
            TRY(UndoSaveObjectState(object, Property::Position, 0));
        return Status::Ok;
    }
    if (step == SelectCommand::EndMove) {
        // Taken once before the loop, so each object gets the same rectangle around the whole
        // selection, even if one changes while it handles EndMove.
        const RECT bounds = boundsOfSelection(thread);
        for (const OP object : objects)
            TRY(sendMessage(object, StoreMessage::EndMove, &bounds));
    } else if (dx != 0 || dy != 0) {
        // All objects are tested before the first one moves. Otherwise some would move and others
        // stay, and their distances would change. A step that goes too far is dropped without an
        // error, so the drag can go on with the next one.
        if (!std::ranges::all_of(objects, [&](OP object) { return staysInRange(object, dx, dy); }))
            return Status::Ok;
        for (const OP object : objects)
            TRY(sendMessage(object, StoreMessage::MoveBy, dx, dy));
    }
    return syncScreensOfSelection(thread);
}

// The high word of `held` is the object's number on the layer of the selection. The whole value
// goes on to the object, whose answer to ResizeByHandle is the handle held from then on.
Result<ARG> SelCmdResize(THREADREC* thread, SelectCommand step, ARG distance, ARG held)
{
    // With nothing selected a Resize step hands back the same handle, so the caller doesn't lose
    // it; the other steps answer 0.
    if (selectedObjects(thread).empty())
        return step == SelectCommand::Resize ? held : 0;
    const OP object = objectAt(ViewLayerOfSelection(thread), HIWORD(held));
    if (!object)
        return Status::BadValue;
    if (step == SelectCommand::BeginResize) {
        TRY(noteSize(thread, object));
        return 0;
    }
    if (step == SelectCommand::EndResize) {
        const RECT bounds = boundsOfSelection(thread);
        return painted(thread, sendMessage(object, StoreMessage::EndResize, &bounds));
    }
    const POINT16 by = unpackPoint(distance);
    // The test shifts all four edges by the distance, whichever handle is held. A step of zero or
    // one out of range sends nothing and keeps the handle.
    const bool goes = by != POINT16() && staysInRange(object, by.x, by.y);
    return painted(thread, goes ? sendMessage(object, StoreMessage::ResizeByHandle, distance, held) : held);
}

Result<ARG> SelCmdEditVertex(THREADREC* thread, SelectCommand step, ARG point, ARG held)
{
    if (selectedObjects(thread).empty())
        return 0;
    TRY_SET(const OP object, theOneObject(thread));
    if (step == SelectCommand::BeginDragVertex) {
        // The low word of `held` is the number of the vertex. A drag changes just this one, so its
        // old value is enough for undo.
        TRY(UndoRecordBeforeSet(object, Property::Vertex, LOWORD(held), 0));
        return painted(thread, 0);
    }
    if (step == SelectCommand::DragVertex || step == SelectCommand::EndDragVertex)
        return painted(
            thread,
            sendMessage(object,
                        step == SelectCommand::DragVertex ? StoreMessage::DragVertex : StoreMessage::EndDragVertex,
                        point, held));
    // Steps that get this far add or remove a vertex, which shifts the numbers of those behind it,
    // so the shape is noted rather than one point. It has to happen before the message, and if it
    // fails the object stays as it is.
    TRY(UndoRecordShape(thread, object));
    return painted(
        thread,
        sendMessage(object,
                    step == SelectCommand::DeleteVertex ? StoreMessage::DeleteVertex : StoreMessage::InsertVertex,
                    point, held));
}

// 0 in `only` means the whole selection, another value the number of one object on its layer. If
// no object has that number the answer is BadValue; with nothing selected nothing is drawn.
Result<void> SelCmdShowHandles(THREADREC* thread, uint16_t only)
{
    auto objects = selectedObjects(thread);
    if (only != 0 && !objects.empty())
        objects = {objectAt(ViewLayerOfSelection(thread), only)};
    const CDBID client = thread->owner->handle;
    for (const OP object : objects)
        TRY(object ? drawHandles(client, object, StoreMessage::GetResizeHandles, resizeHandleCount,
                                 Notice::DrawResizeHandle)
                   : Status::BadValue);
    return {};
}

Result<void> SelCmdShowVertexHandles(THREADREC* thread)
{
    TRY_SET(const OP object, theOneObject(thread));
    STATUS counted = 0;
    // Asked without a buffer just to learn the count, so BufferTooSmall is the expected answer and
    // not a failure. drawHandles then asks again with room for that many.
    const ARG count = ObjSendMsgOP(&counted, Slot::Message, object, uint16_t(StoreMessage::GetVertexHandles), 0, 0);
    if (Status(counted) != Status::BufferTooSmall)
        TRY(counted);
    return drawHandles(thread->owner->handle, object, StoreMessage::GetVertexHandles, size_t(count),
                       Notice::DrawVertexHandle);
}

Result<ARG> SelCmdHitHandle(THREADREC* thread, ARG point, HITINFO* hit)
{
    auto objects = selectedObjects(thread);
    // SelCmdShowHandles draws in the order of the selection, so where handles overlap the last one
    // lies on top and must be hit first. The search ends at the first hit or error.
    std::ranges::reverse(objects);
    for (const OP object : objects)
        if (const auto held = sendMessage(object, StoreMessage::HitResizeHandle, point, hit); !held || *held)
            return held;
    return 0;
}

Result<ARG> SelCmdHitVertex(THREADREC* thread, ARG point, HITINFO* hit)
{
    TRY_SET(const OP object, theOneObject(thread));
    return sendMessage(object, StoreMessage::HitVertexHandle, point, hit);
}

}
