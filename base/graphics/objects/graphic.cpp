// The life of a drawn object, and the messages that all of them answer alike.

#include "base/model/handlers.h"

#include "base/display/damage.h"
#include "base/display/geometry.h"
#include "base/display/pens.h"
#include "base/graphics/parts.h"
#include "base/model/blocks.h"
#include "base/model/containers.h"
#include "base/model/focus.h"
#include "base/model/group.h"
#include "base/model/layer.h"
#include "base/model/requests.h"
#include "base/model/root.h"
#include "base/model/scripthandlers.h"
#include "base/model/transform.h"
#include "base/model/vertices.h"
#include "base/model/walk.h"
#include "base/tables/classkinds.h"
#include "base/tables/storemessage.h"
#include "generated/scriptmessage.h"
#include "util/config.h"

namespace base {
namespace {

// Answers the messages that drawn objects have in common, and makes, upgrades and frees the parts
// of their records. GraphicMsgProc is the centre: it unpacks the arguments, hands the work to a
// helper and turns the result into a status and an answer; what it has no case for goes on to
// ScriptedObjMsgProc. GraphicNewRecord fills in the fields and vertex block that GraphicFreeParts
// later lets go. Bounds and visibility tie an object to its groups: NotifyParentGroupBounds tells
// the group, GraphicIsShown climbs from group to group, and tellShownChanged goes down to the
// members.
bool isShape(ObjectClass one) { return kindOfClass(one) == ClassKind::Shape || kindOfClass(one) == ClassKind::Line; }

// Gives back the locks on the pen and the pattern and clears both entries. An index of 0 means
// that there is nothing to unlock, so a second call does no harm.
void releasePenAndPattern(OP object)
{
    if (ShapePen* const pen = penOf(object)) {
        if (pen->index)
            UnlockPen(PEN_THIN, pen->index);
        *pen = {};
    }
    if (ShapePattern* const brush = patternOf(object)) {
        if (brush->index && brush->pattern != PATTERN_NONE)
            UnlockPattern(PATTERN_SOLID_FILL, brush->index);
        *brush = {};
    }
}

// A step of the drag that makes a new object.
ARG dragNew(STATUS* status, OP object, StoreMessage message, POINT16 by, ARG heldHandle)
{
    using enum StoreMessage;
    const bool starts = message == DragNewStart || message == DragNewStartCentred;
    const bool centred = message == DragNewStartCentred || message == DragNewCentred;
    // After the start, an object with a vertex list follows the drag with its last vertex alone,
    // and the held handle is answered unchanged, or 0 if the move fails. Its first step still goes
    // on to dragHandle, like every step of an object without such a list.
    if (vertexListOf(object)) {
        if (!starts)
            return succeeded(status, moveLastVertex(object, by)) ? heldHandle : 0;
        if (classOf(object) != ObjectClass::Polygon)
            beginVertexDrag(object, by);
    }
    return dragHandle(object, by, heldHandle, centred ? FixedPoint::Centre : FixedPoint::OppositeSide);
}

ARG editVertex(STATUS* status, OP object, StoreMessage message, ARG point, uint16_t index)
{
    switch (message) {
    case StoreMessage::AppendVertex:
        return succeeded(status, appendVertex(object));
    case StoreMessage::DeleteVertex:
        return succeeded(status, deleteVertex(object, index));
    case StoreMessage::InsertVertex:
        // Answers the index plus one, so that an insertion at 0 gives 1 and differs from the 0 of
        // a failure.
        return succeeded(status, insertVertex(object, index)) ? index + 1 : 0;
    default:
        // DragVertex and EndDragVertex both end up here. The point is the vertex's new place and
        // not a distance, so repeating a step changes nothing more.
        if (!succeeded(status, GraphicReshapeVertices(object, index, unpackPoint(point).x, unpackPoint(point).y)))
            return 0;
        touch(object);
        return 1;
    }
}

Result<ARG> moveToContainer(OP object, OH handle)
{
    TRY_SET(const RecordLock container, lockRecord(fileOfRecord(object), handle));
    // Containers list their members by near offsets.
    if (principalOf(container.op()) != principalOf(object))
        return Status::OutsideGroup;
    // A group takes the member in by its own AddMember, and its answer is passed on. Apart from
    // groups only the object's own principal is accepted, and that move answers 1.
    if (classOf(container.op()) == ObjectClass::Group)
        return sendMessage(container.op(), StoreMessage::AddMember, 0, nearOffsetOf(object));
    if (container.op() != principalOf(object))
        return Status::OutsideGroup;
    TRY(ObjectMoveToContainer(object, container.op()));
    return 1;
}

}

ARG GraphicMsgProc(STATUS* status, OP object, StoreMessage message, ARG first, ARG second)
{
    // This has to come before graphicOf, which needs a record to refer to.
    if (!object) {
        internalError(683);
        return 0;
    }
    const GraphicRecord& record = graphicOf(object);

    using enum StoreMessage;
    switch (message) {
    case Free:
        GraphicFreeParts(object);
        return 0;
    case Prepare:
        return succeeded(status, GraphicUpgradeParts(object));
    case WalkReferences:
        return answerWalk(status, object, first, second, isShape(classOf(object)) ? walkShape : GraphicWalkRefs);
    case EnumHandlers:
        return answer(status, [&] { return CdbEnumObjHandlers(object, pointerIn<const HandlerVisitor>(first)); });
    case ScanHandlers:
        return answer(status, [&] { return CdbScanObjHandlers(object, pointerIn<const HandlerVisitor>(first)); });
    case MoveToContainer:
        return answer(status, [&] { return moveToContainer(object, OH(first)); });

    case MoveBy:
        return succeeded(status, moveBy(object, int(first), int(second)));
    case StoreMessage::ResizeByHandle:
        return dragHandle(object, unpackPoint(first), second, FixedPoint::OppositeSide);
    case DragNewStart:
    case DragNew:
    case DragNewStartCentred:
    case DragNewCentred:
        return dragNew(status, object, message, unpackPoint(first), second);
    // The group hears of the new bounds once the drag is over.
    case EndResize:
    case EndMove:
        NotifyParentGroupBounds(object);
        return 0;
    case SetBoundsFromList:
        return succeeded(status, setBoundsFromList(object, pointerIn<ENVPACKET>(first), valueIn(second)));
    case Transform:
        return answer(status, [&] { return TransformBounds(object, TransformKind(first)); });

    // Without a buffer, or with too little room, listHandles sets BufferTooSmall but still answers
    // the number of handles, here 8. A caller can learn from that how much room to bring.
    case GetResizeHandles:
        return listHandles(status, resizeHandlePoints(record.bounds), first, second);
    case HitResizeHandle:
        return answerResizeHit(object, findHandle(resizeHandlePoints(record.bounds), unpackPoint(first)), second);
    case GetVertexHandles:
        return listHandles(status, GraphicMapVertices(object), first, second);
    // A miss is -1 from findHandle and becomes 0. A hit has the vertex in the low word and the
    // object's near offset in the high word, which keeps vertex 0 apart from a miss.
    case HitVertexHandle:
        return answerVertexHit(object, findHandle(GraphicMapVertices(object), unpackPoint(first)), second);
    case DragVertex:
    case EndDragVertex:
        // A line is let through without the test for a vertex list that the other classes have to
        // pass below. Without a list those answer 0 and leave the status alone.
        if (classOf(object) == ObjectClass::Line)
            return editVertex(status, object, message, first, LOWORD(second));
        [[fallthrough]];
    case AppendVertex:
    case InsertVertex:
    case DeleteVertex:
        return vertexListOf(object) ? editVertex(status, object, message, first, LOWORD(second)) : 0;

    case Mnemonic:
        ScriptedObjNotifyRuntime(object, ScriptMessage::KeyMnemonic, -1, 0);
        return 0;
    case AuthorModeChanged:
        if (record.visible)
            InvalidateObject(object);
        return 1;
    case HitTestObject:
        internalError(939);
        return 1;

    // These two groups of fixed answers end here and don't reach ScriptedObjMsgProc.
    case Character:
    case KeyDown:
    case WriteExtraData:
    case LeaveEditMode:
    case CanDelete:
    case InitialisePasted:
        return 1;
    case CanEnterEditMode:
    case EnterEditMode:
    case GetPalette:
        return 0;
    default:
        return ScriptedObjMsgProc(status, object, message, first, second);
    }
}

Result<OH> GraphicNewRecord(OP owner, ObjectClass objectClass, uint16_t size)
{
    // The size is that of the whole record of the class, and the common fields written below must
    // fit into it.
    assert(size >= sizeof(GraphicRecord));
    TRY_SET(const uint16_t offset, ask(ObjNewNear, owner, uint16_t(objectClass), size));
    const OP object = ObjNearToOP(owner, offset);
    GraphicRecord& record = graphicOf(object);
    record.owner = nearOffsetOf(owner);
    record.visible = true;
    record.name = record.userProperties = record.rareData = noNearHandle;

    VertexList* const vertices = vertexListOf(object);
    // Lines and their like start with room for two points, whose coordinates are not set here. A
    // polygon gets no block at this stage. The count is stored only once the block exists, so it
    // can't promise points that have no memory.
    if (vertices && objectClass != ObjectClass::Polygon) {
        const auto block = newNearBlock(owner, 2 * sizeof(POINT16));
        if (!block) {
            // Its class doesn't count it yet, and must not be told.
            ObjSetNearTag(object, uint16_t(ObjectClass::MemoryBlock));
            (void)ask(ObjFreeNear, owner, offset);
            return block.status();
        }
        vertices->block = *block;
        vertices->count = 2;
    }
    return handleOfRecord(object);
}

// Lets go of what the record refers to, but not of the record itself. The class is released last,
// after the parts have been freed.
void GraphicFreeParts(OP object)
{
    freeScriptedParts(object);
    releasePenAndPattern(object);
    if (VertexList* const vertices = vertexListOf(object)) {
        // The count goes to 0 first, and exchange clears the handle before freeNearBlock runs.
        // Nothing can then reach the block through the record, and a second call finds no block to
        // free.
        vertices->count = 0;
        if (vertices->block)
            (void)freeNearBlock(object, std::exchange(vertices->block, 0));
    }
    (void)RootReleaseClass(object);
}

Result<void> GraphicUpgradeParts(OP object)
{
    // If the scripted part can't be upgraded, the error goes back at once and the flag below keeps
    // its value.
    TRY(ScriptedObjUpgrade(object));
    scriptedOf(object).drawnOnce = false;
    return {};
}

// Sends the bounds as two packed corners to the group directly around the object. Without a group
// nothing happens, and the group's answer is ignored.
void NotifyParentGroupBounds(OP object)
{
    const OP group = findGroupOf(object);
    const RECT16 bounds = graphicOf(object).bounds;
    if (group)
        (void)sendMessage(group, StoreMessage::MemberBoundsChanged, packPoint(bounds.left, bounds.top),
                          packPoint(bounds.right, bounds.bottom));
}

// An object is shown if it and all groups around it are visible. The climb ends at the first owner
// that isn't a group. Depth is 0 for the object itself, so up to deepestGroup groups may lie
// around it; a longer chain, such as one that runs in a circle, counts as hidden. A property that
// can't be read counts as hidden too.
bool GraphicIsShown(OP object)
{
    for (int depth = 0; object && ClassRowOfObject(object).has(Behaviour::Graphic); ++depth) {
        const Result<ARG> visible = getProperty(object, Property::Visible);
        if (!visible || !*visible || depth > deepestGroup)
            return false;
        object = findGroupOf(object);
    }
    return true;
}

// The owner may be something other than a group, so its class decides. An owner that can't be
// resolved gives null, just like one of another class.
OP findGroupOf(OP object)
{
    const Result<GroupRecord*> owner = storedNear<GroupRecord>(object, scriptedOf(object).owner);
    return owner && classOf(*owner) == ObjectClass::Group ? *owner : nullptr;
}

void tellShownChanged(OP object)
{
    const auto tell = [](OP one) {
        FocusRefreshForObject(one, Property::Visible);
        // Setting the visibility that it has makes it look at that of its groups.
        const ChangeRecorded noUndo;
        // The value set is the one already stored, so setVisible in graphicproperties.cpp returns
        // at once and doesn't call back into this function. Groups are left out because they are
        // only passed through on the way to their members.
        if (!isGroup(one) && ClassRowOfObject(one).has(Behaviour::PlacesWindow))
            (void)setProperty(one, Property::Visible, graphicOf(one).visible);
        return false;
    };
    tell(object);
    if (isGroup(object))
        (void)forEachObject(object, {.skipHotwords = true}, tell);
}

}
