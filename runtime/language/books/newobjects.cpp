// New objects and viewers, and what scripts do to viewers and to the selection as a whole.

#include "base/model/graphic.h"
#include "base/store/objectvalues.h"
#include "base/tables/objectclass.h"
#include "generated/scriptmessage.h"
#include "pcode/property.h"
#include "pcode/routinecalls.h"
#include "runtime/exchange/importgraphic.h"
#include "runtime/machine/bridge.h"
#include "runtime/machine/routines.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/references.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/selection.h"
#include "runtime/viewers/viewerprops.h"

namespace runtime {
namespace {

// A button is an enabled push button, a field wraps its words: whatever the last one was.
OBJATTRS NewObjectDefaults(ObjectClass objectClass)
{
    // This copy already holds the remembered defaults with the transparency, drawing and colour
    // settings of the state. What isn't assigned below, such as the fill colour, goes into the new
    // object unchanged.
    OBJATTRS attributes = newObjectAttributes();
    const OBJATTRS fresh;
    attributes.face = fresh.face;
    attributes.fieldType = fresh.fieldType;
    attributes.captionPosition = fresh.captionPosition;
    attributes.borderValue = fresh.borderValue;
    attributes.creationKind = fresh.creationKind;
    attributes.highlight = attributes.enabled = true;
    attributes.activated = state.activateEditFields;
    // Only a button gets a caption text. For other classes the caption is emptied, so that one
    // left in the remembered defaults doesn't get into the new object.
    attributes.caption = objectClass == ObjectClass::Button ? runtimeText(RuntimeText::NewButtonCaption) : "";
    return attributes;
}

// Creates the object from its points and then has Make sent to it: through the selection, or for a
// record field by looking it up on the background under its new id. If the store makes no object,
// no message goes out.
void CreateObjectAndMake(ObjectClass objectClass, std::span<const POINT> points)
{
    uint32_t id = 0;
    if (!ZaCdbNewObject(&id, objectClass, points, NewObjectDefaults(objectClass), true))
        return;
    if (objectClass != ObjectClass::RecordField) {
        // Set before Make is sent, so that handlers of the message already find it.
        state.focusWasSet = FocusSet::ByBuiltin;
        SendToSelection(ScriptMessage::Make);
    } else if (const Reference field = findGraphic(currentViewer().bkgndRef, objectClass, ObjectBy::Id, id)) {
        // It lies on the background, and so isn't selected while a page shows.
        sendScriptMessage(*field, ScriptMessage::Make);
    }
}

// The first point comes by value and the others as packed words on the script's stack. The count
// includes the first: with a count of 3, two words are read from others.
void draw(uint16_t objectClass, uint16_t /*keys*/, uint16_t count, POINT first, const uint32_t* others)
{
    // The count comes from the script's code, so it is checked before anything is read. For 0,
    // count - 1 would be negative. Otherwise the packed points must end at or below the top of the
    // stack: a count of 4 needs three words, which is 12 bytes from others on.
    if (count == 0 || AddrOf(others) + (count - 1) * sizeof *others > environment.stackTop) {
        raiseError(SeverityNumber, ScriptError::Internal);
        return;
    }
    std::vector points{first};
    for (const uint32_t packed : std::span(others, count - 1u))
        points.push_back({unpackPoint(packed).x, unpackPoint(packed).y});
    CreateObjectAndMake(ObjectClass(objectClass), points);
}

void alignSelection(uint16_t alignment)
{
    const VIEWER& viewer = currentViewer();
    // An empty selection is an error of its own. Moved follows only if the command succeeded and
    // the viewer isn't in reader mode.
    if (viewer.selection.count == 0)
        raiseError(SeverityNumber, ScriptError::NoSelection);
    else if (RunSelectCommand(SelectCommand::Align, alignment) && viewer.editMode != ViewerMode::Reader)
        SendToSelection(ScriptMessage::Moved);
}

// A null file is passed on as an empty text.
void importGraphic(const char* file) { ImportGraphicCommand(file ? file : ""); }

// Viewers are the one class that can be made here; others are refused before any viewer is asked.
VALUE newObject(uint16_t objectClass)
{
    if (ObjectClass(objectClass) != ObjectClass::Viewer) {
        raiseError(SeverityNumber, ScriptError::NotSupported);
        return emptyValue;
    }
    ARG made = 0;
    // The new viewer comes back through made as a raw argument, which is turned into a value only
    // after a success.
    return ViewerSend(&made, environment.currentBook, ViewerOperation::NewObject) ? valueIn(made) : emptyValue;
}

bool isViewer(VALUE reference)
{
    // Graphics have several classes, so the kind alone doesn't tell a viewer. The class is asked
    // for only when the kind fits.
    return kindOf(reference) == KindCdbGraphic && classOfReference(reference) == ObjectClass::Viewer;
}

void refuseObject(VALUE object) { raiseError(SeverityValue, ScriptError::ObjectNotValidHere, object); }

// What is no viewer is passed over.
template<ViewerOperation operation> void sendToViewers(VALUE objects)
{
    // Answers true for what is no viewer, so that false below means that sending to a viewer
    // failed.
    const auto send = [](VALUE object) {
        return !isViewer(storeReference(object)) || ViewerSend(nullptr, storeReference(object), operation);
    };
    if (objects == emptyValue)
        refuseObject(objects);
    else if (kindOf(objects) != KindStack)
        send(objects);
    else
        ForEachListItem(objects, [&](VALUE object) {
            // So that a script can close all windows.
            if (!send(object) && operation == ViewerOperation::Close
                && environment.code == ScriptError::NotOnMainWindow)
                ResetScriptError();
            // An error ends the walk at this item. One that was reset just above doesn't, so Close
            // goes on to the windows after the main one.
            return !environment.severity;
        });
}

// Unlike sendToViewers, this refuses what is no viewer with a script error.
void activate(VALUE object)
{
    if (isViewer(storeReference(object)))
        ViewerSend(nullptr, storeReference(object), ViewerOperation::Activate);
    else
        refuseObject(object);
}

void magnify(uint16_t power)
{
    // The power takes up the low 16 bits, so this bit above them can't collide with it: a power of
    // 2 is sent as 0x10002. magnifyAt leaves the bit out and sends a point instead.
    constexpr uint32_t aroundTheMiddle = 0x10000;
    ViewerSetProp(nullptr, currentViewer().viewerRef, Property::Magnification, power | aroundTheMiddle);
}

void magnifyAt(POINT point, uint16_t power)
{
    ViewerSetProp(nullptr, currentViewer().viewerRef, Property::Magnification, power, packPoint(point.x, point.y));
}

}

OBJATTRS newObjectAttributes()
{
    // This is a copy, so the three settings that the state keeps separately are written over it
    // without changing the remembered defaults.
    OBJATTRS attributes = state.newObjectDefaults;
    attributes.transparent = state.transparent;
    attributes.drawDirect = state.drawDirect;
    attributes.useWindowsColors = state.useWindowsColors;
    return attributes;
}

BUILTIN(Draw, draw)
BUILTIN(AlignSelection, alignSelection)
BUILTIN(ImportGraphic, importGraphic)
BUILTIN(NewObject, newObject)
BUILTIN(Open, sendToViewers<ViewerOperation::Open>)
BUILTIN(Close, sendToViewers<ViewerOperation::Close>)
BUILTIN(Activate, activate)
BUILTIN(Magnify, magnify)
BUILTIN(MagnifyAt, magnifyAt)

}
