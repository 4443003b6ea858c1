// What all objects on a page answer alike. A class answers its own numbers and
// calls its base for the rest:
//
//     a shape, button or field -> Graphic... -> ScriptedObj... -> Root...
//     a hotword ------------------------------> ScriptedObj...
//
// Every change goes the same way: note it for undo, damage the old place, change
// the record, damage the new place, touch.
//
// Arguments that are pointers:
//     Bounds, PlainBounds (get)    RECT*
//     Name                         get: buffer, its size; set: text
//     Objects                      ListedObject*, room
//     Vertices                     get: ENVPACKET*; set: POINT*, count
//     Polysides (set)              count, POINT16*
//     Script                       SCRIPTDATA*
//     DragImage, NoDropImage, SharedScript    get: RESREF*; set: the last two of ObjAssignResourceSlot
//     GetResizeHandles, GetVertexHandles      RECT*, room
//     HitResizeHandle, HitVertexHandle        packed point, HITINFO*
// The bodies lie in base/graphics/objects/.
#pragma once

#include "base/model/graphic.h"
#include "common/guards.h"
#include "common/result.h"

namespace base {

class Walk;
struct RESREF;
struct StoredResourceRef;

// Among the flags of ObjRedrawByFlags: the object looks different but covers no less than before.
constexpr unsigned REDRAW_OBJECT = 0x80;

#pragma GCC visibility push(default)

// Undo knows of the change that is under way: see ChangeRecorded.
extern bool changeRecorded;

ARG ScriptedObjMsgProc(STATUS* status, OP object, StoreMessage message, ARG first, ARG second);
ARG ScriptedObjGetProp(STATUS* status, OP object, Property property, ARG first, ARG second);
ARG ScriptedObjSetProp(STATUS* status, OP object, Property property, ARG first, ARG second);

ARG GraphicMsgProc(STATUS* status, OP object, StoreMessage message, ARG first, ARG second);
ARG GraphicGetProp(STATUS* status, OP object, Property property, ARG first, ARG second);
ARG GraphicSetProp(STATUS* status, OP object, Property property, ARG first, ARG second);

// Has the client that shows the object, above all one with the focus, send its scripts that message.
void ScriptedObjNotifyRuntime(OP object, ScriptMessage message, ARG first, ARG second);

// A visible object without name, id or size, in the segment of its owner, which doesn't list it yet.
Result<OH> GraphicNewRecord(OP owner, ObjectClass objectClass, uint16_t size);
// Name, script, user properties and rare data.
void freeScriptedParts(OP object);
// Those, pen, pattern and vertices, and the use of its class.
void GraphicFreeParts(OP object);

// Between the form that parts have in layers up to version 512 and the present one; in a later
// layer both do nothing. A failed upgrade has changed nothing.
Result<void> ScriptedObjUpgrade(OP object);
Result<void> ScriptedObjDowngrade(OP object);
// The upgrade, after which the object counts as never drawn.
Result<void> GraphicUpgradeParts(OP object);

// Null when it has none or the block is damaged. Of version 1 only the first part is there.
RareData* rareDataOf(OP object);
// Made or brought to the present version where need be.
Result<RareData*> GraphicRareEnsure(OP object);
// 0 for an unknown version.
uint16_t GraphicRareSize(uint8_t version);
// Exchanges a picture or shared script that the object holds; a null source is none. With mode 1 the
// source describes a file, which is imported as an icon, else as a cursor, else as a bitmap.
Result<void> ObjAssignResourceSlot(OP object, StoredResourceRef* held, int mode, const RESREF* source);

// Before a property is set: notes the object's state for undo, unless a class derived from it has
// done so (ChangeRecorded). A failure refuses the change.
Result<void> ObjPrepareChange(OP object, Property property);
// After it, where a view shows the object. The flags are DamageOptions and REDRAW_OBJECT.
void ObjRedrawByFlags(OP object, unsigned flags);
// After its bounds have changed, so that those of its group follow.
void NotifyParentGroupBounds(OP object);
// Null for an object that lies in its layer, or nowhere.
OP findGroupOf(OP object);
// It and all groups round it are visible.
bool GraphicIsShown(OP object);
// After that may have changed for it and all that lies in it, by other ways than its own property: what is hidden
// loses the focus, and objects with windows of their own show or hide them.
void tellShownChanged(OP object);

// Steps of the book's walk, for all its modes: through what any scripted object has, and through
// that and the bounds of a drawn one.
Status walkScriptedReferences(const Walk& walk);
Status GraphicWalkRefs(const Walk& walk);

// Called for each pixel of a dotted or dashed curve, with what its class keeps of the dashes.
void DrawDDSCurveSeg(int x, int y, LPARAM state);

#pragma GCC visibility pop

// For a class that has noted a change for undo itself: while this lives, the sets that it causes note nothing.
class [[nodiscard]] ChangeRecorded {
    Replaced<bool> flag_{changeRecorded, true};
};

}
