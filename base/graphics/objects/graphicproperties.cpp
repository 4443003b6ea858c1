// The properties that all drawn objects have.

#include "base/model/handlers.h"

#include "base/books/widgetlists.h"
#include "base/display/damage.h"
#include "base/display/geometry.h"
#include "base/display/pens.h"
#include "base/display/view.h"
#include "base/graphics/parts.h"
#include "base/model/answer.h"
#include "base/model/containers.h"
#include "base/model/context.h"
#include "base/model/instance.h"
#include "base/model/scripthandlers.h"
#include "base/model/transform.h"
#include "base/model/userproperties.h"
#include "base/model/vertices.h"
#include "base/tables/notice.h"
#include "base/tables/storemessage.h"
#include "platform/window.h"

#include <optional>

namespace base {
namespace {

// Reads and changes the properties that drawn objects share. GraphicGetProp answers from the
// record, from the owner or through helpers, and leaves what it doesn't know to
// ScriptedObjGetProp. GraphicSetProp sends scripted properties away and gives the rest to
// setGraphicProperty, which prepares the change, has it applied by change or, for looks, by
// setLooks, and then redraws and touches the object. Both of these answer with the redraw that is
// still due, so that it is done once and in one place. Changes of level or visibility also reach
// windows and other objects.
constexpr unsigned redrawMoved = REDRAW_OBJECT | DAMAGE_OVERLAPS;

// Flags of ObjRedrawByFlags; none where there is nothing to draw, or that has been seen to.
using Redraw = std::optional<unsigned>;
// Not the same as flags of 0: with those ObjRedrawByFlags is still called, with this it is not.
constexpr Redraw noRedraw = std::nullopt;

ARG getName(STATUS* status, OP object, char* buffer, uint32_t size)
{
    const Result<std::string_view> name = storedText(ObjNearHandleToOP(object, scriptedOf(object).name));
    return name ? StrCopyToBuffer(status, buffer, name->data(), size) : succeeded(status, name.status());
}

Result<ARG> getVertex(OP object, int index)
{
    // The index comes from a low word and so is never negative; only the upper end needs a test.
    if (index >= GraphicGetVertexCount(object))
        return Status::OutOfRange;
    const POINT vertex = GraphicMapVertex(object, index);
    return packPoint(vertex.x, vertex.y);
}

Result<ARG> askOwner(OP object, StoreMessage message, ARG second = 0)
{
    // The place among the members is known to the owner, so an object without one has no answer to
    // give. The owner is told by near offset which member is meant.
    if (!scriptedOf(object).owner)
        return Status::NotAMember;
    return sendMessage(object, scriptedOf(object).owner, message, nearOffsetOf(object), second);
}

// The window of an object that has changed its level goes under that of the next one above it.
void restackWindow(OP object)
{
    const CLASSROW& row = ClassRowOfObject(object);
    CDBINSTANCE* const view = ViewOfObject(object);
    if (!view || !(row.has(Behaviour::WindowAbove) || row.has(Behaviour::WindowBelow)))
        return;
    const Result<ARG> window = sendMessage(object, StoreMessage::GetObjectWindow, view->handle);
    // SetWindowPos puts a window directly beneath the one it is given. If no window lies above,
    // FindNextWindowedObject gives 0, which is HWND_TOP, and the window goes to the top. The flags
    // keep its place, its size and the active window as they are.
    if (window && *window)
        SetWindowPos(HWND(*window), FindNextWindowedObject(object, view), 0, 0, 0, 0,
                     SWP_NOMOVE | SWP_NOSIZE | SWP_NOACTIVATE);
}

void setVisible(OP object, bool visible)
{
    // Besides saving work, this ends the round trip from tellShownChanged, which sets the
    // visibility to the value it already has.
    if (graphicOf(object).visible == visible)
        return;
    graphicOf(object).visible = visible;
    if (!visible)
        ViewsInvalidateLayer(principalOf(object), nearOffsetOf(object), 0);
    // The new visibility is already stored at this point. An object that vanishes asks only for
    // its levels and overlaps, one that appears also for itself.
    ObjRedrawByFlags(object, DAMAGE_LEVELS | DAMAGE_OVERLAPS | (visible ? REDRAW_OBJECT : 0));
    tellShownChanged(object);
}

RECT boundsFor(const RECT16& old, Property property, ARG first, ARG second)
{
    const POINT16 corner = unpackPoint(first), opposite = unpackPoint(second);
    switch (property) {
    case Property::Position:
        // The far corner moves along, so the size stays. Bounds of 10, 20, 110, 70 moved to 30, 40
        // become 30, 40, 130, 90.
        return {corner.x, corner.y, old.right + corner.x - old.left, old.bottom + corner.y - old.top};
    case Property::Size:
        // Width and height come in separate arguments, not packed into one as the other corners
        // are. Each is cut to 16 bits with its sign. Bounds of 10, 20, 110, 70 with a size of 50
        // by 30 become 10, 20, 60, 50.
        return {old.left, old.top, old.left + int16_t(first), old.top + int16_t(second)};
    default:
        return {corner.x, corner.y, opposite.x, opposite.y};
    }
}

Result<Redraw> setLooks(OP object, Property property, ARG value)
{
    GraphicRecord& record = graphicOf(object);
    const bool on = value != 0;
    switch (property) {
    case Property::FillColor:
    case Property::RgbFill:
        TRY(GraphicSetColor(object, COLORREF(value), ColorRole::Fill));
        return Redraw(REDRAW_OBJECT);
    case Property::StrokeColor:
    case Property::RgbStroke:
        TRY(GraphicSetColor(object, COLORREF(value), ColorRole::Stroke));
        return Redraw(REDRAW_OBJECT);
    case Property::LineStyle:
        if (!penOf(object))
            return Status::NotSupported;
        // The area has to be marked while the old pen is still in the record, since the new one
        // may cover less. Once the pen is changed only the overlaps are left to do.
        if (record.visible)
            InvalidateObject(object);
        TRY(GraphicUpdatePenBrush(object, LOWORD(value), 0));
        return Redraw(DAMAGE_OVERLAPS);
    case Property::Pattern:
        if (!patternOf(object))
            return Status::NotSupported;
        TRY(GraphicUpdatePenBrush(object, 0, LOWORD(value)));
        // With PATTERN_NONE only the overlaps are asked for; every other pattern asks for the
        // object as well.
        return Redraw(LOWORD(value) == PATTERN_NONE ? unsigned(DAMAGE_OVERLAPS) : redrawMoved);
    case Property::Transparent:
        record.transparent = on;
        return Redraw(on ? 0 : REDRAW_OBJECT);
    case Property::UseWindowsColors: {
        // The old value must be compared before it is overwritten. Setting the same value again
        // then asks for no drawing.
        const bool changes = record.useWindowsColors != on;
        record.useWindowsColors = on;
        return Redraw(changes ? REDRAW_OBJECT : 0);
    }
    case Property::ReaderVisible: {
        // The record keeps the opposite, hiddenFromReaders. Only the step from hidden to shown
        // needs the object drawn, and it can be seen only before the field is stored.
        const bool appears = on && record.hiddenFromReaders;
        record.hiddenFromReaders = !on;
        return Redraw(appears ? REDRAW_OBJECT : 0);
    }
    case Property::DrawDirect:
        record.drawDirect = on;
        // The flag is stored before the viewers are told and the window is moved, because
        // restackWindow looks up the object's place in the draw lists.
        InstNotifyCurBookViewers(Notice::ObjectLayoutChanged);
        restackWindow(object);
        return Redraw(DAMAGE_IN_IMAGE | DAMAGE_OVERLAPS);
    case Property::Visible:
        // The redraw happens inside setVisible. setGraphicProperty draws only objects that are
        // visible after the change, so for one just hidden it would do nothing.
        setVisible(object, on);
        return noRedraw;
    default:
        return Status::NotSupported;
    }
}

Result<Redraw> change(OP object, Property property, ARG first, ARG second)
{
    GraphicRecord& record = graphicOf(object);
    switch (property) {
    case Property::Bounds:
    case Property::PlainBounds:
    case Property::Position:
    case Property::Size:
        // The old bounds are still in the record here, and Position and Size are worked out from
        // them.
        TRY(setBounds(object, boundsFor(record.bounds, property, first, second)));
        // PlainBounds sets the same rectangle as Bounds but leaves the group untold.
        if (property != Property::PlainBounds)
            NotifyParentGroupBounds(object);
        return Redraw(redrawMoved);
    case Property::Vertices:
        if (!vertexListOf(object))
            return Status::NotSupported;
        // The list is replaced point for point, so this property can't change the number of
        // vertices. A list of three points for an object with four is refused before anything is
        // stored.
        if (LOWORD(second) != vertexListOf(object)->count)
            return Status::OutOfRange;
        TRY(storeVertices(object, {pointerIn<const POINT>(first), LOWORD(second)}));
        return noRedraw;
    case Property::Vertex:
        if (!vertexListOf(object))
            return Status::NotSupported;
        TRY(GraphicReshapeVertices(object, LOWORD(second), unpackPoint(first).x, unpackPoint(first).y));
        return noRedraw;
    case Property::Layer:
        // The new position travels as the second argument, after the near offset that askOwner
        // puts first. If the owner refuses, no redraw is asked for.
        TRY(askOwner(object, StoreMessage::SetMemberPosition, first));
        return Redraw(DAMAGE_ORDER | DAMAGE_OVERLAPS);
    case Property::Name: {
        // The old handle goes in and the resulting one is stored back, as the text may end up
        // under a different handle.
        TRY_SET(record.name, ObjSetIndexedString(object, record.name, pointerIn<const char>(first)));
        return noRedraw;
    }
    case Property::UserProperty:
        TRY(changeUserProperty(object, record.userProperties, *pointerIn<const USERPROPREQ>(first)));
        return noRedraw;
    default:
        return setLooks(object, property, first);
    }
}

Status setGraphicProperty(OP object, Property property, ARG first, ARG second)
{
    // This comes before the first write to the record. If it fails, the object has not been
    // changed, redrawn or touched.
    TRY(ObjPrepareChange(object, property));
    TRY_SET(const Redraw redraw, change(object, property, first, second));
    // Visibility is tested after the change, and a hidden object is not drawn. It is touched all
    // the same.
    if (redraw && graphicOf(object).visible)
        ObjRedrawByFlags(object, *redraw);
    touch(object);
    return Status::Ok;
}

}

// Many good answers are 0, such as Visible for a hidden object, so only the status tells a failure
// from an answer.
ARG GraphicGetProp(STATUS* status, OP object, Property property, ARG first, ARG second)
{
    // Hotwords ask too, for what lies within their shorter record.
    const GraphicRecord& record = graphicOf(object);
    const auto notSupported = [&] { return succeeded(status, Status::NotSupported); };

    switch (property) {
    case Property::IdNumber:
        return record.id;
    case Property::ClassNumber:
        return toArg(classOf(object));
    case Property::Name:
        return getName(status, object, pointerIn<char>(first), uint32_t(second));
    case Property::OwnerOffset:
        return record.owner;
    case Property::IsInGroup:
        return findGroupOf(object) != nullptr;
    case Property::Layer:
        return answer(status, [&] { return askOwner(object, StoreMessage::GetMemberPosition); });
    case Property::Objects:
        return deliver(status, [&]() -> Answer {
            // Without a buffer the room counts as 0, whatever the second argument says. An object
            // that isn't a group has no members and answers 0.
            return isGroup(object)
                ? copyListOfObjects(object, pointerIn<ListedObject>(first), first ? LOWORD(second) : 0)
                : 0;
        });
    case Property::LayerObjects:
        return answer(status, [&] {
            return CdbEnumLayerObjects(object, pointerIn<ENVPACKET>(first), pointerIn<ObjectFilter>(second));
        });

    case Property::Bounds:
    case Property::PlainBounds:
        *pointerIn<RECT>(first) = widened(record.bounds);
        return 1;
    case Property::Position:
        return packPoint(record.bounds->left, record.bounds->top);
    case Property::Size:
        // Width and height are packed into one answer: bounds of 10, 20, 110, 70 give 100 and 50.
        // Setting the size takes them as two arguments instead, so this answer can't be handed
        // back as it is.
        return packPoint(record.bounds->right - record.bounds->left, record.bounds->bottom - record.bounds->top);
    case Property::Vertices:
        return toArg(
            answer(status, [&] { return listOfPoints(pointerIn<ENVPACKET>(first), GraphicMapVertices(object)); }));
    case Property::Vertex:
        return vertexListOf(object) ? answer(status, [&] { return getVertex(object, LOWORD(second)); })
                                    : notSupported();
    case Property::Npoints:
        // Asked without a test for a vertex list, whereas Polysides reads the stored count and is
        // not supported where there is no list.
        return GraphicGetVertexCount(object);
    case Property::Polysides:
        return vertexListOf(object) ? vertexListOf(object)->count.get() : notSupported();

    case Property::FillColor:
    case Property::RgbFill:
        return record.fill();
    case Property::StrokeColor:
    case Property::RgbStroke:
        return record.stroke();
    case Property::LineStyle:
        return penOf(object) ? penOf(object)->style : notSupported();
    case Property::Pattern:
        return patternOf(object) ? patternOf(object)->pattern : notSupported();
    case Property::Visible:
        return record.visible;
    case Property::ReaderVisible:
        return !record.hiddenFromReaders;
    case Property::Transparent:
        return record.transparent;
    case Property::DrawDirect:
        return record.drawDirect;
    case Property::UseWindowsColors:
        return record.useWindowsColors;
    case Property::RenderedBitmap:
        return answer(
            status, [&] { return renderObject(object, COLORREF(first), pointerIn<const std::vector<VALUE>>(second)); });

    // All four share one helper, which gets the property to tell them apart.
    case Property::UserProperties:
    case Property::UserProperty:
    case Property::UserPropertyTwin:
    case Property::UserPropertySize:
        return deliver(status, [&] { return answerUserPropertyGet(object, record.userProperties, property, first); });
    case Property::NotifyBeforeMessages:
        return toArg(answer(
            status, [&] { return CdbWidgetListToStack(object, pointerIn<ENVPACKET>(first), MessageNotifyBefore); }));
    case Property::NotifyAfterMessages:
        return toArg(answer(
            status, [&] { return CdbWidgetListToStack(object, pointerIn<ENVPACKET>(first), MessageNotifyAfter); }));
    case Property::HandlerNames:
        return toArg(answer(status, [&] {
            return CdbGetObjHandlerList(object, pointerIn<ENVPACKET>(first), pointerIn<const HandlerSelection>(second));
        }));

    default:
        break;
    }
    // Only the classes of extensions have anything to say to these.
    if (property == Property::CustomPropertyInfo || property == Property::ReservedGraphicQuestion)
        return 0;
    // A question for a list is answered with a VALUE, so having nothing to say is emptyValue here
    // and not the plain 0 used above.
    if (property == Property::CustomListProperty || property == Property::ReservedGraphicList)
        return toArg(emptyValue);
    return ScriptedObjGetProp(status, object, property, first, second);
}

ARG GraphicSetProp(STATUS* status, OP object, Property property, ARG first, ARG second)
{
    // Scripted properties bypass setGraphicProperty, and with it the preparation, redraw and touch
    // done there.
    if (isScriptedProperty(property))
        return ScriptedObjSetProp(status, object, property, first, second);
    return succeeded(status, setGraphicProperty(object, property, first, second));
}

}
