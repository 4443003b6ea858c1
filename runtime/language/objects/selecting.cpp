// "select", "unselect", and "clear" of an object, which goes by way of the selection.
//
// Objects go to the store by their references: an id means another object on every page.

#include "runtime/viewers/selection.h"

#include "base/model/requests.h"
#include "base/model/stored.h"
#include "base/tables/objectclass.h"
#include "base/tables/storemessage.h"
#include "base/value/convert.h"
#include "generated/scriptmessage.h"
#include "pcode/routinecalls.h"
#include "runtime/language/inner/editing.h"
#include "runtime/language/subject.h"
#include "runtime/machine/objects.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/state.h"
#include "runtime/viewers/statusbar.h"
#include "runtime/viewers/viewerprops.h"
#include "runtime/viewers/viewerwindows.h"

#include <algorithm>

namespace runtime {
namespace {

// Carries the selecting commands of scripts to the store and turns its statuses into script
// errors. SelectObjects splits a list from a single object, selectOne checks an object against
// what the viewer shows, and sendSelect passes it on and notes in the shared state that the focus
// is now with objects. A viewer that is to be cleared is selected in the main viewer instead.
// Clearing rests on all this: the object must be the whole selection before the clear command
// runs, as that command is given no object.
constexpr uint32_t layerPane = 2;

// After a success, commands like Cut mean the objects, and no longer the text that has the focus.
Status sendSelect(const VIEWER& viewer, SelectCommand command, Argument first = {}, Argument second = {})
{
    // Only Ok sets the focus here, so a command that was turned down leaves it as it was.
    const Status status = ask(ZaCdbSendSelect, viewer.instance, command, first.word, second.word).status();
    if (status == Status::Ok)
        state.focusWasSet = FocusSet::ByBuiltin;
    return status;
}

bool refuseToSelect(VALUE objects)
{
    raiseError(SeverityValue, ScriptError::NotSelectable, objects);
    return false;
}

// Nothing: it has been deleted, as the script error says.
std::optional<ObjectFacts> query(const Subject& object)
{
    // Serves as a test that the object still exists, even where the facts aren't used.
    ObjectFacts facts;
    if (ask(CdbQueryVALUE, object.reference, &facts))
        return facts;
    refuse(ScriptError::BadObjectReference);
    return {};
}

bool selectPage(VIEWER& viewer, const Subject& page)
{
    // The store selects whichever page is on show.
    if (page.reference != viewer.pageRef)
        return refuse(ScriptError::CannotSelect);
    if (!succeeded(sendSelect(viewer, SelectCommand::SelectLayer)))
        return false;
    if (&viewer == &currentViewer())
        StatusBarRefresh(viewer, layerPane);
    return true;
}

// A record field lies on the background, on whichever page it was named.
bool liesOnWorkingLayer(const VIEWER& viewer, const Subject& object)
{
    const OP record = kindOf(object.reference) == KindCdbGraphic ? CdbObjectOfVALUE(object.reference) : nullptr;
    const OH layer = record ? handleOfRecord(principalOf(record)) : 0;
    // The page or the background, whichever the viewer is working on; the object's layer must be
    // that very one. The layers are compared by handle, and the book is tested besides.
    const OP working = CdbObjectOfVALUE(viewer.onPage ? viewer.pageRef : viewer.bkgndRef);
    return working && handleOfRecord(working) == layer && CdbSameVALUEP(object.reference, viewer.bookRef, Same::Book);
}

bool selectOne(VIEWER& viewer, const Subject& object)
{
    // The order sorts the cases: a deleted object is reported first, viewers are refused, the page
    // is selected as a layer, and what is left must lie on the working layer.
    if (!query(object))
        return false;
    if (object.isViewer())
        return refuseToSelect(object.given);
    if (object.objectClass() == ObjectClass::Page)
        return selectPage(viewer, object);
    if (!liesOnWorkingLayer(viewer, object))
        return refuse(ScriptError::CannotSelect);
    const Status status = sendSelect(viewer, SelectCommand::AddReference, object.reference);
    // These two are told as CannotSelect, any other failure as TooManySelected.
    const bool isOutOfReach = status == Status::OutsideGroup || status == Status::ObjectHidden;
    return status == Status::Ok || refuse(isOutOfReach ? ScriptError::CannotSelect : ScriptError::TooManySelected);
}

// An item of a list, like that of "selection", is a text.
VALUE objectNamed(VALUE value)
{
    // A text that names no object comes back unchanged, for the caller to refuse.
    const ErrorsOff quietly;
    VALUE object;
    return isString(value) && VALUEas(&environment, TypeCode::Object, &object, value) ? object : value;
}

bool selectEach(VIEWER& viewer, VALUE list)
{
    auto objects = elementsOf(list);
    if (!objects)
        return false;
    std::ranges::transform(*objects, objects->begin(), objectNamed);
    // An item may join the first one if it is the same object, or shares its layer or its parent.
    // On an empty list the lambda isn't called, so front is not asked of it.
    const auto goesWithFirst = [&](VALUE value) {
        const Subject object(value), first(objects->front());
        const auto hasSame = [&](Same what) { return CdbSameVALUEP(object.reference, first.reference, what) != 0; };
        return object.isInStore()
            && (object.reference == first.reference || hasSame(Same::Layer) || hasSame(Same::Parent));
    };
    // The whole list is tested before anything is selected, so a mixed list adds nothing. Later
    // refusals by selectOne stop at that item, with those before it already selected.
    if (!std::ranges::all_of(*objects, goesWithFirst))
        return refuseToSelect(list);
    return std::ranges::all_of(*objects, [&](VALUE object) { return selectOne(viewer, Subject(object)); });
}

void selectAll() { sendSelect(currentViewer(), SelectCommand::SelectAll); }

void selectAllOfKind(uint32_t objectClass)
{
    if (ObjectClass(objectClass) == ObjectClass::Hotword)
        refuse(ScriptError::CannotSelect);
    else
        sendSelect(currentViewer(), SelectCommand::SelectClass, objectClass);
}

void selectAllInside(POINT a, POINT b)
{
    VIEWER& viewer = currentViewer();
    // The corners may come in any order: 90,10 and 20,40 make 20,10 and 90,40.
    const POINT topLeft{std::min(a.x, b.x), std::min(a.y, b.y)}, bottomRight{std::max(a.x, b.x), std::max(a.y, b.y)};
    if (!UnselectAll(viewer)
        || sendSelect(viewer, SelectCommand::SelectInside, packed(topLeft), packed(bottomRight)) != Status::Ok)
        refuse(ScriptError::CannotSelect);
}

void select(VALUE objects) { SelectObjects(currentViewer(), objects, ClearFirst::No); }
void unselectAll() { UnselectAll(currentViewer()); }

void unselect(VALUE value)
{
    const Subject object(value);
    VIEWER& viewer = currentViewer();
    if (!object.isInStore())
        raiseError(SeverityValue, ScriptError::NotAnObject, value);
    if (!object.isInStore() || !query(object))
        return;
    if (object.isBook() || object.objectClass() == ObjectClass::Background) {
        raiseError(SeverityValue, ScriptError::ObjectNotValidHere, value);
        return;
    }
    // The page on show counts as selected when its layer is, and then the whole selection goes.
    if (object.reference == viewer.pageRef && isLayerSelected(viewer.selection))
        UnselectAll(viewer);
    else if (const Status status = sendSelect(viewer, SelectCommand::RemoveReference, object.reference);
             status != Status::Ok)
        raiseError(SeverityValue, status, value);
    // Set from what is left, since sendSelect may just have claimed the focus for objects: once
    // the last one is gone, it must be No again.
    state.focusWasSet = viewer.selection.count > 0 ? FocusSet::ByBuiltin : FocusSet::No;
}

bool closeIfOpen(const Subject& viewer)
{
    // A window that was not open is as good as closed, so that one error is dropped; any other is
    // kept and gives false.
    if (!ViewerSend(nullptr, viewer.reference, ViewerOperation::Close)
        && environment.code == ScriptError::WindowNotOpen)
        ResetScriptError();
    return !environment.severity;
}

bool selectViewer(const Subject& viewer)
{
    VIEWER& main = mainViewer();
    const auto facts = query(viewer);
    // AddViewer takes the member found by id in the main book, not a reference as AddReference
    // does.
    const auto found = facts ? storeSend(main.bookRef, StoreMessage::FindMember, FindBy::Id, facts->objectId) : 0;
    return (found > 0 && UnselectAll(main) && sendSelect(main, SelectCommand::AddViewer, *found) == Status::Ok)
        || refuse(ScriptError::CannotSelect);
}

bool clearViewer(const Subject& viewer)
{
    VIEWER& main = mainViewer();
    if (!query(viewer))
        return false;
    if (viewer.reference == main.viewerRef)
        return refuse(ScriptError::CannotClearMainWindow);
    if (!CdbSameVALUEP(viewer.reference, main.bookRef, Same::Book))
        return refuse(ScriptError::CannotSelect);
    // The window is closed and the viewer proven selectable before its script hears Destroy, so a
    // refusal comes before the script acts.
    if (!closeIfOpen(viewer) || !selectViewer(viewer))
        return false;
    tellObject(main, viewer.reference, ScriptMessage::Destroy);
    // What its script has selected meanwhile is not what was to go.
    return selectViewer(viewer) && succeeded(sendSelect(main, SelectCommand::Clear));
}

void clear(VALUE value)
{
    const Subject object(value);
    // Without an object the command would take what happens to be selected.
    if (!object.isInStore() || object.objectClass() == ObjectClass::Page)
        refuseToSelect(value);
    else if (object.isViewer())
        clearViewer(object);
    else if (SelectObjects(currentViewer(), value, ClearFirst::Yes))
        commands::Clear({});
}

}

BUILTIN(SelectAll, selectAll)
BUILTIN(SelectAllOfKind, selectAllOfKind)
BUILTIN(SelectAllInside, selectAllInside)
BUILTIN(SelectObjects, select)
BUILTIN(UnselectAll, unselectAll)
BUILTIN(Unselect, unselect)
BUILTIN(Clear, clear)

bool SelectObjects(VIEWER& viewer, VALUE objects, ClearFirst clear)
{
    if (clear == ClearFirst::Yes && !UnselectAll(viewer))
        return false;
    // With an empty value and ClearFirst::Yes the work is done by now: the old selection is gone
    // and nothing is added.
    if (objects == emptyValue)
        return true;
    if (kindOf(objects) == KindStack)
        return selectEach(viewer, objects);
    const Subject object(objectNamed(objects));
    return object.isInStore() ? selectOne(viewer, object) : refuseToSelect(objects);
}

VALUE SelectionAsStack(VIEWER& viewer)
{
    std::vector<VALUE> objects;
    for (const Reference& object : SelectionList(viewer))
        objects.push_back(scriptValue(*object));
    return objects.empty() ? emptyValue : listValue(objects);
}

}
