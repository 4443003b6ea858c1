// The handlers of whatever can have a script: the script itself, the shared
// script, and what dragging and dropping needs to know.

#include "base/model/handlers.h"

#include "base/books/widgetlists.h"
#include "base/display/damage.h"
#include "base/display/view.h"
#include "base/graphics/parts.h"
#include "base/model/context.h"
#include "base/model/instance.h"
#include "base/model/requests.h"
#include "base/model/resources.h"
#include "base/model/root.h"
#include "base/model/scripts.h"
#include "base/model/undo.h"
#include "base/tables/notice.h"
#include "base/tables/objectclass.h"
#include "base/tables/storemessage.h"
#include "common/guards.h"
#include "generated/scriptmessage.h"
#include "platform/input.h"

namespace base {

// While this is true, ObjPrepareChange saves no undo state and lets the change go ahead.
bool changeRecorded = false;

namespace {

// A resource among an object's rare data.
struct RareResource {
    // References into the rare data block itself. They hold only as long as the block stays where
    // it is, so fetch them again after any call that may move it.
    Stored<uint16_t>& type;
    Stored<uint16_t>& storedId;
};

// Whatever is neither of the two images counts as the shared script, so callers must pass only
// these three properties.
RareResource resourceIn(RareData& rare, Property property)
{
    if (property == Property::DragImage)
        return {rare.dragImageType, rare.dragImageId};
    if (property == Property::NoDropImage)
        return {rare.noDropImageType, rare.noDropImageId};
    return {rare.sharedScriptType, rare.sharedScriptId};
}

// Returns 0 and leaves an empty reference if there is no rare data or no stored id. Rare data
// older than the current version end before the shared script's fields, so these are not read
// there.
ARG getResource(OP object, Property property, RESREF* out)
{
    *out = {};
    RareData* const rare = rareDataOf(object);
    if (!rare || (property == Property::SharedScript && rare->version < RareData::currentVersion))
        return 0;
    const RareResource resource = resourceIn(*rare, property);
    if (!resource.storedId)
        return 0;
    return ResMgrMakeRef(fileOfRecord(object), ResourceType(resource.type.get()), resource.storedId, out);
}

// Works on a copy of the type and id, and writes them back only after the assignment has
// succeeded. A failure leaves the stored pair as it was.
Status setResource(OP object, Property property, int mode, const RESREF* source)
{
    TRY_SET(RareData * rare, GraphicRareEnsure(object));
    const RareResource old = resourceIn(*rare, property);
    StoredResourceRef held{ResourceType(old.type.get()), old.storedId, {}};
    TRY(ObjAssignResourceSlot(object, &held, mode, source));

    // An import tells the clients, who may have changed the segment meanwhile.
    TRY_SET(rare, GraphicRareEnsure(object));
    const RareResource now = resourceIn(*rare, property);
    now.type = uint16_t(held.type.get());
    now.storedId = held.storedId;
    return Status::Ok;
}

Status setScript(OP object, const SCRIPTDATA* script)
{
    ScriptedRecord& record = scriptedOf(object);
    TRY_SET(const ScriptPlace place,
            CdbSetObjScript(object, ScriptPlace::of(record.script, record.scriptForm), script));
    // The form belongs to the handle: together they make the ScriptPlace with which the script is
    // found again, so both must be replaced at once.
    record.script = place.handle;
    record.scriptForm = uint8_t(place.storage);
    return Status::Ok;
}

// The layer's lists of who wants to hear of what go by the scripts, changed or not. Where they have no room for
// what the new one wants to hear of, the old one stays.
Status outsideWidgetLists(OP object, auto changeScript, auto takeBack)
{
    // Must happen while the old script is still in place, because the entries to be removed are
    // found by what that script wants to hear of.
    TRY(CdbRemoveFromWidgetLists(object));
    const Status changed = changeScript();
    if (changed == Status::Ok)
        touch(object);
    // Done even if the change failed: the object was taken off the lists above and has to get back
    // on them with the script it still has.
    const Status entered = CdbAddToWidgetLists(object).status();
    if (changed == Status::Ok && entered != Status::Ok) {
        (void)takeBack();
        (void)CdbAddToWidgetLists(object);
    }
    // A failed change is reported before a failed entry. If only the entry failed, the old script
    // is back by now, and the caller still learns that the change did not last.
    return changed != Status::Ok ? changed : entered;
}

Status setOwnProperty(OP object, Property property, ARG first, ARG second)
{
    // Has to come before the first change, since it saves the state that undo will bring back.
    TRY(ObjPrepareChange(object, property));
    const auto assign = [&] { return setResource(object, property, int(first), pointerIn<const RESREF>(second)); };
    if (property == Property::Script) {
        const ScriptedRecord& record = scriptedOf(object);
        SCRIPTDATA old;
        // This copy is what takeBack puts in place again if the new script finds no room in the
        // lists. The guard frees it only after outsideWidgetLists has returned.
        TRY(CdbGetObjScript(object, ScriptPlace::of(record.script, record.scriptForm), &old));
        const AtExit freeOld([&] { freeScriptData(&old); });
        return outsideWidgetLists(
            object, [&] { return setScript(object, pointerIn<const SCRIPTDATA>(first)); },
            [&] { return setScript(object, &old); });
    }
    if (property == Property::SharedScript) {
        RESREF old;
        // Remembers whether there was a shared script at all, so that taking back can pass a null
        // source and leave the object without one again.
        const bool hadOne = getResource(object, property, &old);
        return outsideWidgetLists(object, assign,
                                  [&] { return setResource(object, property, 0, hadOne ? &old : nullptr); });
    }

    // The two flags live in the rare data as well, so an object without such a block gets one even
    // for a single flag.
    TRY_SET(RareData* const rare, GraphicRareEnsure(object));
    // Only the lowest bit counts: 1 and 3 both allow dragging, 2 does not.
    if (property == Property::DefaultAllowDrag)
        rare->allowDrag = first & 1;
    else if (property == Property::DefaultAllowDrop)
        rare->allowDrop = first & 1;
    else
        TRY(assign());
    touch(object);
    return Status::Ok;
}

// The object and its copy both have their parts brought to handles before the class is rebound. If
// either fails, nothing is rebound.
Status rebind(OP object, const RebindRequest* request)
{
    for (OP each : {object, request->copy})
        TRY(ScriptedObjUpgrade(each));
    return RootRebindClass(object, request).status();
}

}

ARG ScriptedObjMsgProc(STATUS* status, OP object, StoreMessage message, ARG first, ARG second)
{
    const ScriptedRecord& record = scriptedOf(object);
    switch (message) {
    case StoreMessage::Free:
        answer(status, [&] { return RootReleaseClass(object); });
        return 0;
    case StoreMessage::Loaded:
        // An earlier failure in status is left standing, and the upgrade is not tried.
        return *status == 0 && succeeded(status, ScriptedObjUpgrade(object));
    case StoreMessage::Prepare:
        return succeeded(status, ScriptedObjUpgrade(object));
    case StoreMessage::Release:
        // Also while a failure is taken back: a lack of memory must not leave here as an exception.
        answer(status, [&] { return ScriptedObjDowngrade(object); });
        return *status == 0;
    case StoreMessage::MouseDown:
        // No runtime is told of the press; the click is reported when the button comes up.
        return 1;
    case StoreMessage::MouseUp:
        ScriptedObjNotifyRuntime(object, ScriptMessage::ButtonClick, first, LOWORD(second));
        return 0;
    case StoreMessage::DropScriptSource:
        // The outcome goes into status alone, as the answer is 0 either way.
        succeeded(status, CdbDropObjScriptSource(object, ScriptPlace::of(record.script, record.scriptForm)));
        return 0;
    case StoreMessage::RebindToBook:
        return succeeded(status, rebind(object, pointerIn<const RebindRequest>(first)));
    default:
        return RootMsgProc(status, object, message, first, second);
    }
}

ARG ScriptedObjGetProp(STATUS* status, OP object, Property property, ARG first, ARG second)
{
    const ScriptedRecord& record = scriptedOf(object);
    switch (property) {
    case Property::Script:
        return succeeded(
            status,
            CdbGetObjScript(object, ScriptPlace::of(record.script, record.scriptForm), pointerIn<SCRIPTDATA>(first)));
    case Property::DefaultAllowDrag:
    case Property::DefaultAllowDrop: {
        const RareData* const rare = rareDataOf(object);
        // An object without rare data has never been given either flag, so both read as 0.
        return rare && (property == Property::DefaultAllowDrag ? rare->allowDrag : rare->allowDrop);
    }
    case Property::DragImage:
    case Property::NoDropImage:
    case Property::SharedScript:
        return getResource(object, property, pointerIn<RESREF>(first));
    default:
        return RootGetProp(status, object, property, first, second);
    }
}

ARG ScriptedObjSetProp(STATUS* status, OP object, Property property, ARG first, ARG second)
{
    // The one place that decides which properties setOwnProperty sees; its last branch treats
    // whatever it doesn't know by name as a resource.
    if (!isScriptedProperty(property))
        return RootSetProp(status, object, property, first, second);
    return succeeded(status, setOwnProperty(object, property, first, second));
}

// Only the instance whose viewer has the focus is told, and only if it is found for this file and
// object. Otherwise the event is dropped.
void ScriptedObjNotifyRuntime(OP object, ScriptMessage message, ARG first, ARG second)
{
    ObjectEvent event{.message = uint16_t(message), .object = {}, .first = first, .second = second};
    if (CDBINSTANCE* const instance = InstFindByViewer(GetFocus(), storeContext.file, object))
        InstNotifyClient(instance, Notice::ObjectEvent, object, &event);
}

// Mode 1 does not know the resource's type and tries several; any other mode takes the type from
// the source, or from what is held when there is no source.
Result<void> ObjAssignResourceSlot(OP object, StoredResourceRef* held, int mode, const RESREF* source)
{
    using enum ResourceType;
    const ObjFile file = fileOfRecord(object);
    if (mode == 1) {
        auto assigned = ResMgrAssignRef(file, held, Icon, 1, source);
        // Tried in the order icon, cursor, bitmap, and the first success ends it. If all three
        // fail, the caller gets the bitmap's failure.
        for (const ResourceType type : {Cursor, Bitmap})
            if (!assigned)
                assigned = ResMgrAssignRef(file, held, type, 1, source);
        return assigned;
    }
    // Types beyond Icon are refused, with the shared script as the one exception.
    if (source && source->type > Icon && source->type != SharedScript)
        return Status::WrongResourceType;
    // Nothing held and nothing to put there: clearing an empty slot succeeds without asking the
    // resource manager.
    if (!source && !held->storedId)
        return {};
    return ResMgrAssignRef(file, held, source ? source->type : held->type.get(), 0, source);
}

Result<void> ObjPrepareChange(OP object, Property property)
{
    // Fields of a record are marked by the last argument, as the undo code is told about them
    // separately.
    return changeRecorded ? Status::Ok
                          : UndoSaveObjectState(object, property, classOf(object) == ObjectClass::RecordField);
}

// With REDRAW_OBJECT the object is handed to DamageObject along with the other flags. Without it,
// the object is damaged in one plane, and the layer only if some flag concerns it.
void ObjRedrawByFlags(OP object, unsigned flags)
{
    CDBINSTANCE* const view = ViewOfObject(object);
    // The bit only chooses this path and is taken out before the rest is passed on: REDRAW_OBJECT
    // | DAMAGE_OVERLAPS arrives as DAMAGE_OVERLAPS.
    if (flags & REDRAW_OBJECT)
        return DamageObject(view, ViewLayer::OfObject, Plane::OfObject, flags & ~REDRAW_OBJECT, object);

    const Plane plane = flags & DAMAGE_IN_IMAGE ? Plane::Image : ObjectOnUpperLevel(object);
    DamageObjectIn(view, ViewLayer::OfObject, plane, object);
    // Damage in the image brings DAMAGE_LEVELS with it even if the caller didn't ask.
    // DAMAGE_IN_IMAGE alone thus damages the layer's levels in the image plane, while flags of 0
    // leave the layer alone.
    const unsigned ofLayer =
        (flags & (DAMAGE_ORDER | DAMAGE_LEVELS | DAMAGE_OVERLAPS)) | (flags & DAMAGE_IN_IMAGE ? DAMAGE_LEVELS : 0u);
    if (ofLayer)
        DamageLayer(view, ObjectLayerIndex(object), plane, ofLayer);
}

}
