// What a client asks of its selection. The commands that only change the list are
// carried out here; those that change the objects in base/authoring/selectcommands.h.
//
// Choosing other objects ends the step that undo could take back.

#include "base/authoring/inner/authoring.h"

#include "base/authoring/selectcommands.h"
#include "base/display/damage.h"
#include "base/model/picture.h"
#include "base/tables/classkinds.h"
#include "base/tables/storemessage.h"
#include "pcode/property.h"

#include <algorithm>

namespace base {
namespace {

enum class Tell { Nothing, Selection, SelectionAndFocus };

Tell toldAfter(SelectCommand command)
{
    using enum SelectCommand;
    constexpr SelectCommand quiet[] = {
        Copy, HitHandle,    ClassAt,   ChangeOrder,   ShowHandles, ShowVertexHandles, HitVertex,
        IdAt, CountOfClass, AddViewer, RemoveQuietly, CanDelete,   CanEnterEditMode};
    // In the middle of a drag, or where only shapes change.
    constexpr SelectCommand withoutFocus[] = {BeginResize,     Resize,       BeginMove,   Move,
                                              BeginDragVertex, DragVertex,   Align,       ShowPictures,
                                              Transform,       DeleteVertex, InsertVertex};
    if (std::ranges::count(quiet, command))
        return Tell::Nothing;
    return std::ranges::count(withoutFocus, command) ? Tell::Selection : Tell::SelectionAndFocus;
}

// The client may have destroyed the thread, or closed its book, at any notice.
Status tellClient(CDBID handle, Tell what)
{
    if (what == Tell::Nothing)
        return Status::Ok;
    TRY(enterContext(handle));
    SelNotifyChanged(storeContext.thread);
    if (what == Tell::SelectionAndFocus && storeContext.instance)
        FocusNotifyClient(storeContext.instance);
    return Status::Ok;
}

Status endStep(THREADREC& thread)
{
    UndoFlush(&thread);
    return Status::Ok;
}

Result<ARG> selectWhere(THREADREC& thread, auto wanted)
{
    const OP entered = enteredGroup(&thread);
    TRY_SET(const auto candidates, objectsOfContainer(entered ? entered : ViewLayerOfSelection(&thread)));
    std::vector<uint16_t> taken;
    for (const OP object : candidates)
        if (graphicOf(object).visible && wanted(object))
            taken.push_back(nearOffsetOf(object));
    SelClear(&thread);
    if (isAlive(&thread)) {
        thread.selection.objects = taken;
        UndoFlush(&thread);
    }
    return ARG(taken.size());
}

bool liesInside(RECT16 bounds, POINT16 topLeft, POINT16 bottomRight)
{
    return bounds.left >= topLeft.x && bounds.top >= topLeft.y && bounds.right <= bottomRight.x
        && bounds.bottom <= bottomRight.y;
}

// A near offset means nothing in another layer.
Result<uint16_t> offsetOfReference(THREADREC& thread, VALUE reference)
{
    const OP object = CdbObjectOfVALUE(reference);
    if (!object)
        return Status::NotFound;
    if (principalOf(object) != ViewLayerOfSelection(&thread))
        return Status::BadValue;
    return nearOffsetOf(object);
}

Result<ARG> classAt(THREADREC& thread, size_t index)
{
    const SELECTIONLIST& selection = thread.selection;
    if (selection.layerItself || selection.viewers)
        return toArg(selection.viewers ? ObjectClass::Viewer : ObjectClass::Page);
    if (selection.objects.empty())
        return Status::NothingSelected;
    // Only this one is looked at: clients ask for one after the other.
    const OP object =
        index < selection.objects.size() ? objectAt(ViewLayerOfSelection(&thread), selection.objects[index]) : nullptr;
    return object ? Result(toArg(classOf(object))) : Status::NotFound;
}

Result<ARG> idAt(THREADREC& thread, size_t index)
{
    const SELECTIONLIST& selection = thread.selection;
    if (index >= selection.objects.size())
        return Status::NotFound;
    return getProperty(selection.viewers ? thread.book->viewers : ViewLayerOfSelection(&thread),
                       selection.objects[index], Property::IdNumber);
}

Result<ARG> countOfClass(THREADREC& thread, ObjectClass wanted)
{
    ARG count = 0;
    const auto add = [&](OP object) {
        count += classOf(object) == wanted;
        return false;
    };
    for (const OP object : selectedObjects(&thread)) {
        add(object);
        if (isGroup(object))
            TRY(forEachObject(object, {.skipHotwords = true}, add));
    }
    return count;
}

Result<ARG> toTheOneObject(THREADREC& thread, StoreMessage message, ARG first, ARG second)
{
    const auto objects = selectedObjects(&thread);
    return objects.size() == 1 ? sendMessage(objects.front(), message, first, second) : 0;
}

void showPictures(THREADREC& thread, bool shown)
{
    for (const OP object : selectedObjects(&thread)) {
        if (isPicture(classOf(object))) {
            pictureOf(object).showsContents = shown;
            touchQuietly(object);
            InvalidateObject(object);
        }
    }
}

Status transformAll(THREADREC& thread, ARG kind)
{
    const UndoGroup oneStep(&thread);
    for (const OP object : selectedObjects(&thread))
        TRY(sendMessage(object, StoreMessage::Transform, kind));
    return syncScreensOfSelection(&thread);
}

void enterGroup(THREADREC& thread, uint16_t offset)
{
    const OP layer = ViewLayerOfSelection(&thread);
    if (!isGroup(objectAt(layer, offset)) || thread.owner->enteredGroup == offset)
        return;
    thread.owner->enteredGroup = offset;
    for (const OP object : selectedObjects(&thread))
        if (scriptedOf(object).owner != offset)
            SelRemove(&thread, nearOffsetOf(object));
}

void leaveGroup(THREADREC& thread)
{
    thread.owner->enteredGroup = 0;
    const auto objects = selectedObjects(&thread);
    const int depth = objects.empty() ? 0 : groupsAround(objects.front());
    if (depth == 0)
        return;
    OP outermost = objects.front();
    for (int level = 0; level < depth; level++)
        outermost = ownerOf(outermost);
    thread.selection = {};
    if (graphicOf(outermost).visible)
        thread.selection.objects = {nearOffsetOf(outermost)};
}

// Commands whose answer is 0.
Status carryOut(THREADREC& thread, SelectCommand command, ARG first, ARG second)
{
    using enum SelectCommand;
    switch (command) {
    case SelectNone:
    case SelectLayer:
        thread.selection = {.objects = {}, .layerItself = command == SelectLayer};
        return endStep(thread);
    case Add:
        TRY(addToSelection(thread, uint16_t(first), GroupRule::Apply));
        return endStep(thread);
    case AddReference: {
        TRY_SET(const uint16_t object, offsetOfReference(thread, valueIn(first)));
        TRY(addToSelection(thread, object, second ? GroupRule::Ignore : GroupRule::Apply));
        return endStep(thread);
    }
    case AddViewer:
        if (!thread.selection.viewers)
            thread.selection = {.objects = {}, .viewers = true};
        if (!isSelected(&thread, uint16_t(first)))
            thread.selection.objects.push_back(uint16_t(first));
        return Status::Ok;
    case Remove:
    case RemoveQuietly:
        SelRemove(&thread, uint16_t(first));
        thread.selection.viewers &= !thread.selection.objects.empty();
        return command == Remove ? endStep(thread) : Status::Ok;
    case RemoveReference:
        if (const auto object = offsetOfReference(thread, valueIn(first)); object && !thread.selection.viewers)
            SelRemove(&thread, *object);
        return endStep(thread);
    case EnterGroup:
        first ? enterGroup(thread, uint16_t(first)) : leaveGroup(thread);
        return Status::Ok;
    case PlacePicture:
        return placePicture(thread, *pointerIn<const GRAPHICIMPORT>(first), *pointerIn<const OBJATTRS>(second));
    case ShowPictures:
        showPictures(thread, first & 1);
        return Status::Ok;
    case Transform:
        return transformAll(thread, LOWORD(first));

    case Cut:
        return SelCmdCut(&thread, uint32_t(second)).status();
    case Copy:
        return SelCmdCopy(&thread, uint32_t(second)).status();
    case Clear:
        return SelCmdClear(&thread, uint32_t(first)).status();
    case Paste:
    case PasteDescriptor:
        return SelCmdPaste(&thread, command, first, second).status();
    case Duplicate:
        return thread.selection.layerItself ? SelCmdDuplicatePage(&thread, uint32_t(second)).status()
                                            : SelCmdDuplicate(&thread, first).status();
    case Group:
        return SelCmdGroup(&thread).status();
    case Ungroup:
        return SelCmdUngroup(&thread).status();
    case ChangeOrder:
        return SelCmdChangeOrder(&thread, Reorder(first)).status();
    case Align:
        return SelCmdAlign(&thread, Alignment(first)).status();
    case BeginMove:
    case Move:
    case EndMove:
        return SelCmdMove(&thread, command, int(first), int(second)).status();
    case ShowHandles:
        return SelCmdShowHandles(&thread, uint16_t(first)).status();
    case ShowVertexHandles:
        return SelCmdShowVertexHandles(&thread).status();
    default:
        return Status::Ok;
    }
}

Result<ARG> run(THREADREC& thread, SelectCommand command, ARG first, ARG second)
{
    using enum SelectCommand;
    switch (command) {
    case SelectAll:
        return selectWhere(thread, [](OP) { return true; });
    case SelectClass:
        return selectWhere(
            thread, [&](OP object) { return int16_t(first) == everyClass || classOf(object) == ObjectClass(first); });
    case SelectInside:
        return selectWhere(thread, [&](OP object) {
            return liesInside(graphicOf(object).bounds, unpackPoint(first), unpackPoint(second));
        });
    case ClassAt:
        return classAt(thread, size_t(first));
    case IdAt:
        return idAt(thread, size_t(first));
    case CountOfClass:
        return countOfClass(thread, ObjectClass(first));
    case CanDelete: {
        TRY_SET(const int allowed, SelCanDelete(&thread));
        return allowed;
    }

    case MouseDown:
        return toTheOneObject(thread, StoreMessage::MouseDown, first, second);
    case CanEnterEditMode:
        return toTheOneObject(thread, StoreMessage::CanEnterEditMode, first, second);
    case EnterEditMode:
        return toTheOneObject(thread, StoreMessage::EnterEditMode, first, second);
    case LeaveEditMode: {
        const SavedContext saved;
        return thread.selection.objects.empty() ? 1
                                                : toTheOneObject(thread, StoreMessage::LeaveEditMode, first, second);
    }
    case ObjectCommand:
        return toTheOneObject(thread, StoreMessage::SelectedObjectCommand, first, second);

    case HitHandle:
        return SelCmdHitHandle(&thread, first, pointerIn<HITINFO>(second));
    case HitVertex:
        return SelCmdHitVertex(&thread, first, pointerIn<HITINFO>(second));
    case BeginResize:
    case Resize:
    case EndResize:
        return SelCmdResize(&thread, command, first, second);
    case BeginDragVertex:
    case DragVertex:
    case EndDragVertex:
    case DeleteVertex:
    case InsertVertex:
        return SelCmdEditVertex(&thread, command, first, second);
    default:
        TRY(carryOut(thread, command, first, second));
        return 0;
    }
}

// The book stays open while the work goes on.
ARG withSelection(STATUS* status, CDBID handle, auto work)
{
    return answer(status, [&]() -> Result<ARG> {
        TRY_SET(THREADREC* const thread, enterShown(handle));
        if (!thread)
            return 0;
        const BookLock open(thread->book);
        const HeldLayer loaded = holdLayer(thread->page);
        return work(*thread);
    });
}

// From the front to the back.
Status setOnAll(THREADREC& thread, Property property, ARG first, ARG second)
{
    const UndoGroup oneStep(&thread);
    auto objects = selectedObjects(&thread);
    std::ranges::reverse(objects);
    for (const OP object : objects)
        if (const auto set = setProperty(object, property, first, second); set.status() != Status::NotSupported)
            TRY(set);
    return Status::Ok;
}

}

ARG CdbSendSelect(STATUS* status, uint16_t handle, SelectCommand command, ARG first, ARG second)
{
    return withSelection(status, handle, [&](THREADREC& thread) -> Result<ARG> {
        TRY_SET(const ARG result, run(thread, command, first, second));
        TRY(tellClient(handle, toldAfter(command)));
        return result;
    });
}

ARG CdbGetSelectProp(STATUS* status, uint16_t handle, Property property, ARG first, ARG second)
{
    // Some properties answer a size together with their status.
    STATUS ofObject = 0;
    const ARG value = withSelection(status, handle, [&](THREADREC& thread) -> Result<ARG> {
        const auto objects = selectedObjects(&thread);
        if (objects.size() != 1)
            return objects.empty() ? Status::EmptySelection : Status::SeveralSelected;
        return ObjSendMsgOP(&ofObject, Slot::Get, objects.front(), uint16_t(property), first, second);
    });
    if (ofObject != 0)
        *status = ofObject;
    return value;
}

ARG CdbSetSelectProp(STATUS* status, uint16_t handle, Property property, ARG first, ARG second)
{
    return withSelection(status, handle, [&](THREADREC& thread) -> Result<ARG> {
        if (selectedObjects(&thread).empty())
            return Status::EmptySelection;
        TRY(setOnAll(thread, property, first, second));
        TRY(syncScreensOfSelection(&thread));
        TRY(tellClient(handle, Tell::SelectionAndFocus));
        return 1;
    });
}

}
