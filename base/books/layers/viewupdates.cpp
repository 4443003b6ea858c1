// Keeping the views of a layer true when its objects come, go or change places: their
// pictures, their selections, and the order of the objects' windows.
//
// A client that is told of something may destroy instances, so the loops hold handles.

#include "base/books/inner/layers.h"

#include "base/display/damage.h"
#include "base/display/view.h"
#include "base/model/context.h"
#include "base/model/instance.h"
#include "base/model/loaded.h"
#include "base/tables/storemessage.h"
#include "platform/window.h"

namespace base {
namespace {

// Brings the views of a layer up to date after a change to its objects. Functions here first
// gather the handles of the threads or instances concerned, then look each one up again before
// using it. ObjectRedrawInViews damages the picture, puts the object in its new place in the
// selections and restacks the windows, while ViewsInvalidateLayer takes an object out of the
// selections. Windows are stacked from the top down, with a WindowOrder carrying the last one
// placed from object to object.
bool hasWindow(OP object)
{
    const CLASSROW& row = ClassRowOfObject(object);
    return row.has(Behaviour::WindowAbove) || row.has(Behaviour::WindowBelow);
}

// The list is empty, and no failure, when the instance is gone or its view has no levels.
Result<std::vector<OP>> objectsFromTheTop(CDBID instance)
{
    std::vector<OP> objects;
    CDBINSTANCE* const view = findInstance(instance);
    if (view && view->view->hasLevels()) {
        const DrawListVisitor add = [](OP object, void* list) {
            static_cast<std::vector<OP>*>(list)->push_back(object);
        };
        TRY(ViewEnumDrawList(view, add, &objects));
    }
    return objects;
}

// SetWindowPos puts a window directly below the one it is given. For objects A and B, A goes below
// placedLast and then B below A. An object that answers no window leaves the order as it was.
Status placeBelowLast(OP object, WindowOrder& order, CDBID instance)
{
    TRY_SET(const ARG window, sendMessage(object, StoreMessage::GetObjectWindow, instance));
    if (window) {
        SetWindowPos(HWND(window), order.placedLast, 0, 0, 0, 0, SWP_NOMOVE | SWP_NOSIZE | SWP_NOACTIVATE);
        order.placedLast = HWND(window);
    }
    return Status::Ok;
}

}

// A layer without a view has nothing to damage. Its images are marked out of date instead, and
// only when the whole view was meant.
void damageLayer(OP layer, unsigned options)
{
    if (CDBINSTANCE* const view = ViewOfObject(layer))
        DamageLayer(view, ObjectLayerIndex(layer), Plane::Image, options);
    else if (options & DAMAGE_WHOLE_VIEW)
        layerOf(layer).imagesOutOfDate = true;
}

// Threads whose selection has viewers are left out.
std::vector<CDBTHREAD> threadsSelectingIn(OP layer)
{
    std::vector<CDBTHREAD> handles;
    for (THREADREC* thread : allThreads())
        if (ViewLayerOfSelection(thread) == layer && !thread->selection.viewers)
            handles.push_back(thread->handle);
    return handles;
}

// An instance counts whether the layer is its page or the background behind it.
std::vector<CDBID> instancesShowing(OP layer)
{
    std::vector<CDBID> handles;
    for (const CDBINSTANCE* instance : allInstances()) {
        const THREADREC& thread = *instance->thread;
        if (thread.layer() && (thread.layer()->record == layer || thread.background->record == layer))
            handles.push_back(instance->handle);
    }
    return handles;
}

// Flushing the undo steps may end the thread, so its handle is copied first and the notice goes
// out only if the thread is still found.
void selectionDisturbed(THREADREC* thread)
{
    const CDBTHREAD handle = thread->handle;
    UndoFlush(thread);
    if (findThread(handle))
        SelNotifyChanged(thread);
}

// Without allLayers, objects of the other layer in the draw list are passed over. The order goes
// on from where the caller's has got to.
Status placeWindows(OP layer, WindowOrder& order, CDBID instance)
{
    TRY_SET(const auto objects, objectsFromTheTop(instance));
    for (const OP object : objects) {
        const CLASSROW& row = ClassRowOfObject(object);
        if (!order.allLayers && principalOf(object) != layer)
            continue;
        if (row.has(Behaviour::PlacesWindow)) {
            const WithoutUndo unrecorded;
            // Such an object places its own window with the help of the order and answers it, so
            // that the next one goes below.
            TRY_SET(const ARG window, sendMessage(object, StoreMessage::EnterView, &order, instance));
            if (window)
                order.placedLast = HWND(window);
        } else if (row.has(Behaviour::WindowAbove)) {
            TRY(placeBelowLast(object, order, instance));
        }
    }
    return Status::Ok;
}

Result<void> ObjectRedrawInViews(OP table, uint16_t offset)
{
    const OP layer = principalOf(table), object = objectAt(table, offset);
    if (!object)
        return Status::Damaged;
    damageLayer(layer, DAMAGE_ORDER);
    InvalidateObject(object);

    for (const CDBTHREAD handle : threadsSelectingIn(layer)) {
        THREADREC* const thread = findThread(handle);
        // A selection of fewer than two objects has no order that could be wrong.
        if (!thread || thread->selection.objects.size() < 2 || !isSelected(thread, offset))
            continue;
        sortIntoSelection(thread, offset);
        if (thread != storeContext.thread)
            selectionDisturbed(thread);
    }
    return restackWindowsOfViews(layer);
}

// Each instance starts with a fresh order, and its whole draw list is gone through, the objects of
// the other layer included.
Status restackWindowsOfViews(OP layer)
{
    for (const CDBID instance : instancesShowing(layer)) {
        WindowOrder order;
        TRY_SET(const auto objects, objectsFromTheTop(instance));
        for (const OP object : objects)
            if (hasWindow(object))
                TRY(placeBelowLast(object, order, instance));
    }
    return Status::Ok;
}

void ViewsInvalidateLayer(OP layer, uint16_t object, int skipCurrent)
{
    for (const CDBTHREAD handle : threadsSelectingIn(layer)) {
        THREADREC* const thread = findThread(handle);
        const bool isCurrent = thread == storeContext.thread;
        // SelRemove answers whether the object was selected. Where it was not, undo steps and
        // client are left in peace.
        if (!thread || (isCurrent && skipCurrent) || !SelRemove(thread, object))
            continue;
        // The current thread has just recorded this very change, or is about to.
        if (isCurrent)
            SelNotifyChanged(thread);
        else
            selectionDisturbed(thread);
    }
}

}
