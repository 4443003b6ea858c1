// Commands that align, reorder, flip and turn: the objects that come with the message, or else the selection.

#include "base/classes/requests.h"
#include "base/graphics/transform.h"
#include "base/value/convert.h"
#include "generated/scriptmessage.h"
#include "runtime/interp/bridge.h"
#include "runtime/interp/inner/arguments.h"
#include "runtime/interp/inner/editing.h"

namespace interp {

namespace {

// The request goes to the current viewer and acts on what is selected there. Only its status comes
// back.
Status sendSelect(SelectCommand command, Argument how)
{
    return ask(ZaCdbSendSelect, currentViewer().instance, command, how.word, 0).status();
}

// A script that fails has been reported, and ends the command only.
bool tellSelection(ScriptMessage message)
{
    const bool told = SendToSelection(message);
    if (!told)
        ResetScriptError();
    return told;
}

// In reader mode align and transformOne send no Moved or Sized: the change alone counts as
// success.
bool isReading() { return currentViewer().editMode == ViewerMode::Reader; }

// The action gets references.
bool forEachGraphic(const CommandCall& call, const std::function<bool(VALUE)>& action)
{
    // The first object that fails ends the walk. Those before it stay changed, for nothing is
    // undone.
    return forEachArgument(call, [&](VALUE value) {
        if (!VALUEas(&environment, KindGraphic, &value, value))
            return false;
        // A viewer is refused here even when the conversion to a graphic has let it through.
        if (classOfReference(storeReference(value)) == ObjectClass::Viewer)
            return raiseError(SeverityValue, ScriptError::NotAGraphic, value), false;
        return action(storeReference(value));
    });
}

// Takes no notice of the message's arguments: only the selection is aligned. Moved follows only
// when the viewer answered Ok, and a script that fails on it makes the command answer 0.
template<Alignment alignment> uint32_t align(const CommandCall&)
{
    return sendSelect(SelectCommand::Align, alignment) == Status::Ok
        && (isReading() || tellSelection(ScriptMessage::Moved));
}

// The container does the reordering, so the object is named to it by class and id, which the query
// puts into facts. If the query fails, its status takes the container's place and is the one
// reported.
bool reorderOne(VALUE object, Reorder direction)
{
    CDBQUERY facts;
    const Result<void> isThere = ask(CdbQueryVALUE, object, &facts);
    const Result<Reference> container = isThere ? askReference(ZaCdbParentVALUE, object) : isThere.status();
    if (!container)
        return raiseError(SeverityValue, container.status(), object), false;
    return ZaCdbSendVALUEex(nullptr, **container, StoreMessage::ReorderById,
                            MAKELONG(uint16_t(direction), uint16_t(facts.objectClass)), facts.objectId);
}

template<Reorder direction> uint32_t reorder(const CommandCall& call)
{
    if (!call.arguments.empty())
        return forEachGraphic(call, [](VALUE object) { return reorderOne(object, direction); });
    // Without a selection this answers 0 and records nothing, while a viewer that declines ends in
    // CannotSetProperty.
    return hasSelectedObjects()
        && (sendSelect(SelectCommand::ChangeOrder, direction) == Status::Ok || refuse(ScriptError::CannotSetProperty));
}

// Sized is told only when Moved went well. Unlike tellSelection, this leaves a script's error
// standing, which also ends the walk in forEachArgument.
bool transformOne(VALUE object, TransformKind kind)
{
    return ZaCdbSendVALUEex(nullptr, object, StoreMessage::Transform, kind)
        && (isReading() || (TellScripts(object, ScriptMessage::Moved) && TellScripts(object, ScriptMessage::Sized)));
}

template<TransformKind kind> uint32_t transform(const CommandCall& call)
{
    if (!call.arguments.empty())
        return forEachGraphic(call, [](VALUE object) { return transformOne(object, kind); });
    // Nothing selected counts as done here, whereas reorder answers 0.
    if (!hasSelectedObjects())
        return 1;
    const Status status = sendSelect(SelectCommand::Transform, kind);
    if (status == Status::Failed)
        ResetScriptError();
    // Scripts hear of the change only after Ok. Every other status answers 1 without telling them,
    // and Failed has its script error cleared as well.
    return status != Status::Ok || (tellSelection(ScriptMessage::Moved) && tellSelection(ScriptMessage::Sized));
}

}

// Each instance of a template is a function of its own, so the direction or kind is fixed by the
// number. An instance with two template arguments wouldn't pass through the macro, which splits at
// the comma.
COMMAND(50, reorder<Reorder::Closer>)
COMMAND(51, reorder<Reorder::ToFront>)
COMMAND(57, reorder<Reorder::Farther>)
COMMAND(58, reorder<Reorder::ToBack>)
COMMAND(60, transform<TransformKind::FlipHorizontal>)
COMMAND(61, transform<TransformKind::FlipVertical>)
COMMAND(62, transform<TransformKind::TurnLeft>)
COMMAND(63, transform<TransformKind::TurnRight>)
COMMAND(120, align<Alignment::Left>)
COMMAND(121, align<Alignment::Right>)
COMMAND(122, align<Alignment::Top>)
COMMAND(123, align<Alignment::Bottom>)
// "Horizontal" makes a row of them, "vertical" a column.
COMMAND(124, align<Alignment::VerticalCentres>)
COMMAND(125, align<Alignment::HorizontalCentres>)

}
