// Commands for the objects of a page: selecting, grouping, how they are drawn, and taking all that back.

#include "base/model/graphic.h"
#include "base/model/scripthandlers.h"
#include "base/tables/classkinds.h"
#include "base/tables/storemessage.h"
#include "base/value/convert.h"
#include "generated/scriptmessage.h"
#include "pcode/property.h"
#include "runtime/dialogs/controldialogs.h"
#include "runtime/language/inner/editing.h"
#include "runtime/machine/bridge.h"
#include "runtime/machine/routines.h"
#include "runtime/shared/state.h"
#include "runtime/viewers/viewerwindows.h"

namespace runtime {
namespace {

// The log keeps how to take back an undo, so that both commands do the same.
uint32_t UndoCommand(const CommandCall&)
{
    const VIEWER& viewer = currentViewer();
    return viewer.selection.undoState && succeeded(ask(ZaCdbSendUndo, viewer.instance, ::UndoCommand::Undo).status());
}

uint32_t SelectAllCommand(const CommandCall&)
{
    constexpr uint32_t fromStartToEnd = 0xFFFF0000;
    if (IsScriptCommandContext())
        return succeededOr(setOfFocus(Property::CaretAndAnchor, fromStartToEnd).status(), ScriptError::CannotSelect);
    VIEWER& viewer = currentViewer();
    if (isLayerSelected(viewer.selection) && !UnselectAll(viewer))
        return 0;
    return RunSelectCommand(SelectCommand::SelectAll);
}

uint32_t SelectPageCommand(const CommandCall&)
{
    VIEWER& viewer = currentViewer();
    if (!viewer.onPage)
        return 0;
    if (viewer.focus.objectClass != ObjectClass::MemoryBlock) {
        STATUS status = 0;
        ZaCdbSetFocus(&status, viewer.instance, FocusMode::None, 0, viewer.focus.level);
        if (!succeeded(status)) {
            reportFailedCommand();
            return 0;
        }
    }
    return RunSelectCommand(SelectCommand::SelectLayer);
}

// Of the selection for a script that has one, else of the objects that are made from now on.
template<Property property, bool OBJATTRS::*ofSelection, bool State::*ofNewObjects> uint32_t toggle(const CommandCall&)
{
    VIEWER& viewer = currentViewer();
    if (!scriptRuns() || !hasSelectedObjects()) {
        state.*ofNewObjects = !(state.*ofNewObjects);
        return 1;
    }
    const bool wanted = !(viewer.selectionDetail.*ofSelection);
    if (!succeededOr(ask(ZaCdbSetSelectProp, viewer.instance, property, wanted, 0).status(),
                     ScriptError::CannotSetProperty))
        return 0;
    viewer.selectionDetail.*ofSelection = wanted;
    return 1;
}
constexpr auto ToggleDrawDirectCommand = toggle<Property::DrawDirect, &OBJATTRS::drawDirect, &State::drawDirect>;
constexpr auto ToggleTransparentCommand = toggle<Property::Transparent, &OBJATTRS::transparent, &State::transparent>;
constexpr auto ToggleWindowsColorsCommand =
    toggle<Property::UseWindowsColors, &OBJATTRS::useWindowsColors, &State::useWindowsColors>;

// None unless that is all that is selected.
Reference selected(ObjectClass objectClass)
{
    VIEWER& viewer = currentViewer();
    std::vector<Reference> objects;
    if (viewer.selection.kind == int(objectClass))
        objects = SelectionList(viewer);
    return objects.size() == 1 ? objects[0] : Reference();
}

bool hasScript(VALUE object)
{
    const OP record = CdbObjectOfVALUE(object);
    STATUS ignored;
    return record && CdbObjHasScript(&ignored, record);
}

uint32_t UngroupCommand(const CommandCall& call)
{
    const Reference group = selectArgument(call) ? selected(ObjectClass::Group) : Reference();
    if (!group || (hasScript(*group) && !isConfirmed(RuntimeText::UngroupLosesScript, MB_OKCANCEL)))
        return 0;
    return announceEndOfSelection() && RunSelectCommand(SelectCommand::Ungroup);
}

uint32_t GroupCommand(const CommandCall& call)
{
    const SelectionInfo& selection = currentViewer().selection;
    if (selection.count < 2 || isLayerSelected(selection))
        return UngroupCommand(call);
    return RunSelectCommand(SelectCommand::Group) && SendToSelection(ScriptMessage::Make);
}

uint32_t ConvertPictureCommand(const CommandCall&)
{
    const Reference picture = selected(ObjectClass::Picture);
    return picture ? storeSend(*picture, StoreMessage::ConvertToBitmap).has_value()
                   : refuse(ScriptError::SelectionNotAPicture);
}

// Controls come to life by it. Texts have had the click already, through the focus.
uint32_t DoubleClickCommand(const CommandCall& call)
{
    const VALUE target = storeReference(environment.target);
    const ObjectClass objectClass = classOfReference(target);
    if (kindOf(target) != KindCdbGraphic || !isForeign(objectClass))
        return 1;
    CDatum click;
    const ErrorsOff off;
    const ARG point =
        VALUEasC(&environment, KindPoint, &click, call.argument(0)) ? packPoint(click.point.x, click.point.y) : 0;
    return bool(sendMessage(environment.instance, target, StoreMessage::DoubleClick, point));
}

uint32_t InsertOleObjectCommand(const CommandCall&) { return runInsertObjectDialog(currentViewer()); }

// Objects are never linked to their sources, so there is nothing to list.
uint32_t OleLinksCommand(const CommandCall&) { return 1; }

}

COMMAND(ButtonDoubleClick, DoubleClickCommand)
COMMAND(DrawDirect, *ToggleDrawDirectCommand)
COMMAND(Transparent, *ToggleTransparentCommand)
COMMAND(Redo, UndoCommand)
COMMAND(SelectAll, SelectAllCommand)
COMMAND(Undo, UndoCommand)
COMMAND(Group, GroupCommand)
COMMAND(Ungroup, UngroupCommand)
COMMAND(SelectPage, SelectPageCommand)
COMMAND(InsertOleObject, InsertOleObjectCommand)
COMMAND(OleLinks, OleLinksCommand)
COMMAND(UseWindowsColors, *ToggleWindowsColorsCommand)
COMMAND(ConvertPicture, ConvertPictureCommand)

}
