// What commands ask of the selection of a viewer.

#include "runtime/viewers/selection.h"

#include "base/tables/classkinds.h"
#include "generated/scriptmessage.h"
#include "runtime/machine/bridge.h"
#include "runtime/machine/plainvalues.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/references.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"
#include "runtime/viewers/statusbar.h"

namespace runtime {

// Reads, clears and restores the selection of a viewer, and sends messages or commands to what is
// selected. The store holds the selection and is asked for its objects one by one; a selected
// layer stands for the page as a whole. SelectionList turns the answers into references, on which
// sending and the restoring after a Destroy message are built. Errors of scripts show in the
// shared environment, so a send is judged by the severity it leaves there.
bool UnselectAll(VIEWER& viewer)
{
    constexpr uint32_t layerPane = 2;
    if (isLayerSelected(viewer.selection))
        StatusBarRefresh(viewer, layerPane);
    return succeeded(ask(ZaCdbSendSelect, viewer.instance, SelectCommand::SelectNone, 0, 0).status());
}

std::vector<Reference> SelectionList(VIEWER& viewer)
{
    if (isLayerSelected(viewer.selection))
        return {Reference(CdbRefVALUE(viewer.pageRef))};
    std::vector<Reference> objects;
    for (int index = 0; index < viewer.selection.count; index++) {
        const Result<ARG> kind = ask(ZaCdbSendSelect, viewer.instance, SelectCommand::ClassAt, index, 0);
        // A failed first question is carried over as the second result, so one test covers both.
        // Any failure gives an empty list, never half of one.
        const Result<ARG> id = kind ? ask(ZaCdbSendSelect, viewer.instance, SelectCommand::IdAt, index, 0) : kind;
        if (!succeeded(id.status()))
            return {};
        const auto objectClass = ObjectClass(*kind);
        // Viewers belong to the book, other objects to the page or background that is being
        // edited.
        const VALUE layer = viewer.onPage ? viewer.pageRef : viewer.bkgndRef;
        VALUE object;
        if (!MakeGraphicRefVALUE(&object, objectClass == ObjectClass::Viewer ? viewer.bookRef : layer, objectClass,
                                 ObjectBy::Id, *id))
            return {};
        objects.emplace_back(object);
    }
    return objects;
}

bool isLayerSelected(const SelectionInfo& selection) { return selection.kind == int(ObjectClass::Page); }

bool SendToSelection(ScriptMessage message)
{
    // Reports success although nothing is sent.
    if (state.busy)
        return true;
    // The list is made before the first message, so handlers that change the selection don't alter
    // who is told.
    for (const Reference& object : SelectionList(currentViewer()))
        if (sendScriptMessage(*object, message); environment.severity)
            break;
    return !environment.severity;
}

bool announceEndOfSelection()
{
    VIEWER& viewer = currentViewer();
    // Kept from before the message, to compare with and to restore from, as handlers of Destroy
    // may select other objects.
    const std::vector<Reference> objects = SelectionList(viewer);
    if (!SendToSelection(ScriptMessage::Destroy))
        return false;
    if (std::ranges::equal(SelectionList(viewer), objects, {}, &Reference::operator*, &Reference::operator*))
        return true;
    if (!UnselectAll(viewer))
        return false;
    // Objects that no longer answer the query are skipped. The rest are added one by one, which is
    // why the selection was emptied first.
    for (const Reference& object : objects)
        if (ObjectFacts facts;
            ask(CdbQueryVALUE, *object, &facts) && !SelectObjects(viewer, scriptValue(*object), ClearFirst::No))
            return false;
    // False when none of the objects is left to select.
    return viewer.selection.count > 0;
}

bool RunSelectCommand(SelectCommand command, Argument first, Argument second)
{
    const Status status = ask(CdbSendSelect, currentViewer().instance, command, first.word, second.word).status();
    const bool deletes =
        command == SelectCommand::Cut || command == SelectCommand::Clear || command == SelectCommand::CanDelete;
    // Failed is a quiet no: the caller gets false, but no error is raised.
    if (status == Status::Ok || status == Status::Failed)
        return status == Status::Ok;
    if (status == Status::BadGrouping && deletes) {
        raiseError(SeverityNumber, ScriptError::ClipboardFailed);
    } else if (status == Status::InEditMode && command == SelectCommand::CanDelete) {
        raiseError(SeverityNumber, status);
    } else {
        const bool isMemory = status == Status::NoPenOrPattern && command == SelectCommand::Paste;
        raiseError(SeverityNumber, isMemory ? Status::NoMemory : status);
        reportFailedCommand();
    }
    return false;
}

void reportFailedCommand()
{
    // During a script the error stays pending for it, unless the script is suspended.
    if (!scriptRuns() || environment.suspend)
        ReportPendingScriptError();
}

bool IsScriptCommandContext()
{
    // A script that has just selected objects means those.
    return isTextClass(currentViewer().focus.objectClass)
        && (!scriptRuns() || state.focusWasSet != FocusSet::ByBuiltin);
}

}
