// Commands that align, reorder, flip and turn: the objects that come with the message, or else the selection.

#include "base/model/requests.h"
#include "base/model/transform.h"
#include "base/tables/objectclass.h"
#include "base/tables/storemessage.h"
#include "base/value/convert.h"
#include "generated/scriptmessage.h"
#include "runtime/language/inner/arguments.h"
#include "runtime/language/inner/editing.h"
#include "runtime/machine/bridge.h"
#include "runtime/machine/errors.h"
#include "runtime/shared/needs.h"

namespace runtime {
namespace {

Status sendSelect(SelectCommand command, Argument how)
{
    return ask(ZaCdbSendSelect, currentViewer().instance, command, how.word, 0).status();
}

// A script that fails has been reported, and ends the command only.
bool tellSelection(ScriptMessage message)
{
    const bool told = SendToSelection(message);
    if (!told)
        settleError();
    return told;
}

bool isReading() { return currentViewer().editMode == ViewerMode::Reader; }

// The action gets references.
bool forEachGraphic(const CommandCall& call, const std::function<bool(VALUE)>& action)
{
    return forEachArgument(call, [&](VALUE value) {
        if (!VALUEas(&environment, KindGraphic, &value, value))
            return false;
        if (classOfReference(storeReference(value)) == ObjectClass::Viewer)
            return raiseError(SeverityValue, ScriptError::NotAGraphic, value), false;
        return action(storeReference(value));
    });
}

template<Alignment alignment> uint32_t align(const CommandCall&)
{
    return sendSelect(SelectCommand::Align, alignment) == Status::Ok
        && (isReading() || tellSelection(ScriptMessage::Moved));
}

bool reorderOne(VALUE object, Reorder direction)
{
    ObjectFacts facts;
    const Result<void> isThere = ask(CdbQueryVALUE, object, &facts);
    const Result<Reference> container = isThere ? askReference(CdbParentVALUE, object) : isThere.status();
    if (!container)
        return raiseError(SeverityValue, container.status(), object), false;
    const uint32_t how = MAKELONG(uint16_t(direction), uint16_t(facts.objectClass));
    return storeSend(**container, StoreMessage::ReorderById, how, facts.objectId).has_value();
}

template<Reorder direction> uint32_t reorder(const CommandCall& call)
{
    if (!call.arguments.empty())
        return forEachGraphic(call, [](VALUE object) { return reorderOne(object, direction); });
    return hasSelectedObjects()
        && (sendSelect(SelectCommand::ChangeOrder, direction) == Status::Ok || refuse(ScriptError::CannotSetProperty));
}

bool transformOne(VALUE object, TransformKind kind)
{
    return storeSend(object, StoreMessage::Transform, kind)
        && (isReading() || (tellScripts(object, ScriptMessage::Moved) && tellScripts(object, ScriptMessage::Sized)));
}

template<TransformKind kind> uint32_t transform(const CommandCall& call)
{
    if (!call.arguments.empty())
        return forEachGraphic(call, [](VALUE object) { return transformOne(object, kind); });
    if (!hasSelectedObjects())
        return 1;
    const Status status = sendSelect(SelectCommand::Transform, kind);
    if (status == Status::Failed)
        ResetScriptError();
    return status != Status::Ok || (tellSelection(ScriptMessage::Moved) && tellSelection(ScriptMessage::Sized));
}

}

COMMAND(BringCloser, reorder<Reorder::Closer>)
COMMAND(BringToFront, reorder<Reorder::ToFront>)
COMMAND(SendFarther, reorder<Reorder::Farther>)
COMMAND(SendToBack, reorder<Reorder::ToBack>)
COMMAND(FlipHorizontal, transform<TransformKind::FlipHorizontal>)
COMMAND(FlipVertical, transform<TransformKind::FlipVertical>)
COMMAND(RotateLeft, transform<TransformKind::TurnLeft>)
COMMAND(RotateRight, transform<TransformKind::TurnRight>)
COMMAND(Left, align<Alignment::Left>)
COMMAND(Right, align<Alignment::Right>)
COMMAND(Top, align<Alignment::Top>)
COMMAND(AlignBottom, align<Alignment::Bottom>)
// "Horizontal" makes a row of them, "vertical" a column.
COMMAND(AlignHorizontal, align<Alignment::VerticalCentres>)
COMMAND(VerticalCenters, align<Alignment::HorizontalCentres>)

}
