// The selection in the field that has the focus, as a part of its text: reading it, and making it.

#include "runtime/shared/needs.h"

#include "base/tables/classkinds.h"
#include "base/text/selection.h"
#include "pcode/property.h"
#include "pcode/routinecalls.h"
#include "platform/input.h"
#include "runtime/language/subject.h"
#include "runtime/shared/references.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"
#include "runtime/viewers/viewerwindows.h"

namespace runtime {
namespace {

// Reads the selection of the focused field as a ChunkRecord and makes one from such a record.
// Selecting runs in a fixed order: the field must be a real object, lie in the layer that the
// viewer shows, and get the focus before caret and anchor can be set. Since giving the focus runs
// scripts, the focus is looked at again after that step. Both directions work on the current
// viewer.
bool liesInShownLayer(const Subject& field, const ObjectFacts& query, const VIEWER& viewer)
{
    if (!isLayer(query.layerClass))
        return true;
    const auto layer = askReference(CdbLayerOfVALUE, field.reference);
    if (!succeeded(layer.status()))
        return false;
    const bool onPage = query.layerClass == ObjectClass::Page;
    // The same layer is not enough: the viewer must also be at the page or at the background, as
    // the field is.
    if (onPage == viewer.onPage && **layer == (onPage ? viewer.pageRef : viewer.bkgndRef))
        return true;
    raiseError(SeverityValue, ScriptError::NotSelectable, field.given);
    return false;
}

FocusLevel FieldFocusMode(const Subject& field)
{
    // A combo box says by itself whether it can be edited; other fields can be while they are not
    // activated. If the property cannot be read, the field counts as not editable.
    const bool editable = field.objectClass() == ObjectClass::ComboBox ? field.get(Property::Editable).value_or(0)
                                                                       : !field.get(Property::Activated).value_or(1);
    return editable && IsClientWindow(GetFocus()) ? FocusLevel::WithCaret : FocusLevel::Shown;
}

// Its scripts hear of it, and may move the focus on or close the viewer.
bool giveFocus(const Subject& field, VIEWER& viewer)
{
    if (ViewerFocusVALUE(viewer) == field.reference)
        return true;
    if (!Subject(viewer.viewerRef).setOfWindow(Property::Focus, field.given) || viewer.closed)
        return false;
    STATUS ignored;
    // A script may have moved the focus on. Then the mode is left alone and the caller finds out
    // by its own look.
    if (ViewerFocusVALUE(viewer) == field.reference)
        ZaCdbSetFocus(&ignored, viewer.instance, FocusMode::Keep, 0, FieldFocusMode(field));
    return !environment.severity;
}

void FieldTextSelect(ChunkRecord chunk)
{
    const Subject field({chunk.source});
    VIEWER& viewer = currentViewer();
    ObjectFacts query;
    STATUS status;
    CdbQueryVALUE(&status, field.reference, &query);
    if (status || isHotword(query.objectClass)) {
        raiseError(SeverityValue, ScriptError::BadObjectReference, field.given);
        return;
    }
    if (!liesInShownLayer(field, query, viewer) || !giveFocus(field, viewer))
        return;

    // Stands if the focus has gone elsewhere, so that the script hears that the text cannot be
    // selected.
    status = STATUS(Status::NoFocus);
    if (ViewerFocusVALUE(viewer) == field.reference)
        CdbSetFocusProp(&status, viewer.instance, Property::CaretAndAnchor,
                        MAKELONG(chunk.start, chunk.start + chunk.length), 0);
    // This status goes to succeeded alone and gets no second error here.
    if (status == Status::Failed) {
        succeeded(status);
    } else if (status) {
        raiseError(SeverityValue, ScriptError::CannotSelectText, field.given);
    } else {
        state.focusWasSet = FocusSet::ByScript;  // commands like Cut mean the text, and no objects selected before
        viewer.leads++;
    }
}

}

// The record begins with noValue as its source and keeps it when no text has the focus or the
// selection cannot be read. A record field counts only while the viewer is at the page. The
// selection comes as start and end, so 4 and 7 become start 4 and length 3.
void SelectionChunkGet(ChunkRecord* chunk)
{
    *chunk = {.source = noValue.word};
    VIEWER& viewer = currentViewer();
    const ObjectClass focus = viewer.focus.objectClass;
    const bool isText = focus == ObjectClass::Field || focus == ObjectClass::ComboBox
        || (focus == ObjectClass::RecordField && viewer.onPage);
    const VALUE field = isText ? ViewerFocusVALUE(viewer) : noValue;
    if (field == noValue) {
        raiseError(SeverityValue, ScriptError::HasNoProperties, emptyValue);
        return;
    }

    TextSelection selection;
    if (succeeded(ask(ZaCdbGetFocusProp, viewer.instance, Property::SelectionRange, toArg(&selection), 0).status()))
        *chunk = {.start = selection.start,
                  .length = uint16_t(selection.end - selection.start),
                  .source = scriptValue(field).word};
}

BUILTIN(FieldChunkSelect, FieldTextSelect)

}
