// Notices to the clients of instances, and the walks that choose who gets one. A
// client may destroy any instance while it is told: the walks go by handles.

#include "base/model/instance.h"

#include "base/display/paint.h"
#include "base/display/view.h"
#include "base/model/classes.h"
#include "base/model/prepare.h"
#include "base/model/requests.h"
#include "base/model/resources.h"
#include "base/model/transform.h"
#include "base/objfile/changes.h"
#include "base/store/core.h"
#include "base/store/inplace.h"
#include "base/store/references.h"
#include "base/tables/notice.h"
#include "base/tables/storemessage.h"
#include "common/guards.h"
#include "platform/input.h"
#include "platform/window.h"

namespace base {
namespace {

// Until the visitor answers false. True when it never did.
bool forEachInstance(auto visit)
{
    // Instances made during the walk have no handle in here and are not visited.
    std::vector<CDBID> handles;
    for (const CDBINSTANCE* instance : allInstances())
        handles.push_back(instance->handle);
    return std::ranges::all_of(handles, [&](CDBID handle) {
        CDBINSTANCE* const instance = findInstance(handle);
        // One that was destroyed meanwhile is passed over and does not stop the walk.
        return !instance || visit(*instance);
    });
}

void notifyAll(Notice notice, Argument first, Argument second, auto isMeant)
{
    forEachInstance([&](CDBINSTANCE& instance) {
        if (isMeant(instance))
            InstNotifyClient(&instance, notice, first, second);
        // Whatever a client answers, the others are told as well.
        return true;
    });
}

// The last answer, which is `decisive` when anybody has given that.
ARG askUntil(ARG decisive, Notice notice, auto isMeant)
{
    ARG last = 0;
    forEachInstance([&](CDBINSTANCE& instance) {
        if (isMeant(instance))
            last = InstNotifyClient(&instance, notice);
        // Stops at the first decisive answer, so later instances are not asked. An instance that
        // isn't meant leaves the last answer as it was; if none is meant, the result is 0.
        return last != decisive;
    });
    return last;
}

bool anybody(const CDBINSTANCE&) { return true; }

auto showsFile(ObjFile file)
{
    // Looks at the instance's own thread only, not at books attached to its further threads.
    return [file](const CDBINSTANCE& instance) { return instance.thread->book && instance.thread->book->file == file; };
}

// The one place where a client is called. Without an instance or a client the answer is 0. The
// second argument travels in the block, together with the instance's window.
ARG callClient(const CDBINSTANCE* instance, Notice notice, ARG first, ARG second)
{
    if (!instance || !instance->client)
        return 0;
    const NoticeBlock block{second, instance->window};
    // The client may do anything, and may read what is half changed.
    const Replaced anything(bookChanges.onlyValues, false);
    // Counted before the call and again on leaving, so that nothing remembered under an earlier
    // count passes for current, either in the client or after it.
    countChangeOfStructure();
    const AtExit afterwards(countChangeOfStructure);
    return instance->client(notice, first, &block);
}

// A page that draws with a resource is prepared again when that has changed.
void showChangedResource(CDBID instance, ResourceType type, ARG id)
{
    // Types beyond Icon need no refresh. Entering the context also makes the background and page
    // read below those of this instance.
    if (type > ResourceType::Icon || !enterContext(instance, HandleKind::Instance)
        || storeContext.thread->shown == Shown::Nothing)
        return;
    const auto usesIt = [&](OP layer) {
        const auto uses = sendMessage(layer, StoreMessage::UsesResource, type, id + 1);
        // A layer that fails to answer counts as not using the resource.
        return uses && *uses;
    };
    // The page is asked only when it is what the instance shows. One layer that uses the resource
    // is enough to refresh all views of the book.
    if (usesIt(storeContext.background) || (storeContext.thread->shown == Shown::Page && usesIt(storeContext.page)))
        ViewRefreshAll(storeContext.thread->book);
    STATUS ignored;
    CdbSyncScreens(&ignored, instance);
}

ARG tellObjectEvent(const CDBINSTANCE& instance, OP object, ObjectEvent& event)
{
    // No event goes out while events are held, or when no reference to the object can be had. The
    // reference is written into the event itself, where the client finds it.
    if (instance.objectEventsHeld || !CdbRefOfObject(object, &event.object))
        return 0;
    const Reference counted(event.object);
    return callClient(&instance, Notice::ObjectEvent, event.message, toArg(&event));
}

bool isLayerOf(const LAYERENTRY* entry, OH record)
{
    // Only the high words are compared, so the handle of any object in the record will do:
    // 0x00120004 and 0x00120010 count as the same layer.
    return entry && !entry->isDead() && HIWORD(entry->handle) == HIWORD(record);
}

}

// Puts the caller's context back afterwards. InstNotifyClientRaw does not, and some notices enter
// another context.
ARG InstNotifyClient(CDBINSTANCE* instance, Notice notice, Argument first, Argument second)
{
    const SavedContext saved;
    return InstNotifyClientRaw(instance, notice, first, second);
}

ARG InstNotifyClientRaw(CDBINSTANCE* instance, Notice notice, Argument first, Argument second)
{
    if (!instance)
        return 0;
    // Kept because the instance may be destroyed while the notice is dealt with.
    const CDBID handle = instance->handle;
    STATUS ignored;
    // Several notices are answered right here and don't reach the client.
    switch (notice) {
    case Notice::ResourceChanged:
        showChangedResource(handle, ResourceType(first.word), second.word);
        // The refresh may have ended the instance, so it is looked up again; if it is gone, the
        // answer is 0.
        return callClient(findInstance(handle), notice, first.word, second.word);
    case Notice::ReturnFocus:
        // Paints what is outstanding before the focus moves, unless painting is held.
        if (second.word && !instance->view->paintingHeld)
            UpdateWindow(instance->window);
        SetFocus(HWND(first.word));
        return 0;
    case Notice::ObjectEvent:
        return tellObjectEvent(*instance, pointerIn<void>(first.word), *pointerIn<ObjectEvent>(second.word));
    case Notice::GetInstanceWindow:
        return instance->window;
    case Notice::GetInstanceValue:
        return 0;  // nothing sets it
    case Notice::DeactivateOleSite:
        return CdbDeactivateOLESite(&ignored, handle, first.word);
    case Notice::GetOleInPlaceRecord:
        return toArg(instance->oleWindow);
    case Notice::DeactivateOleServer:
        return CdbDeactivateOLEServer(&ignored, handle);
    default:
        return callClient(instance, notice, first.word, second.word);
    }
}

ARG InstCallThreadClient(THREADREC* thread, Notice notice, Argument first, Argument second)
{
    const SavedContext saved;
    // A thread has no client of its own; its owner's is called. No thread gives 0.
    return callClient(thread ? thread->owner : nullptr, notice, first.word, second.word);
}

void InstNotifyObjectViewers(OP viewer, Notice notice, Argument first, Argument second)
{
    // Goes by the viewer that CdbRegisterInstWindow stored with the instance.
    notifyAll(notice, first, second, [&](const CDBINSTANCE& instance) { return namesRecord(instance.object, viewer); });
}

void InstNotifyCurBookViewers(Notice notice, Argument first, Argument second)
{
    if (storeContext.file)
        notifyAll(notice, first, second, showsFile(storeContext.file));
}

ARG CdbSendEditLeaveToAllFileViewers(STATUS* status, CDBID instance)
{
    return answer(status, [&]() -> Result<ARG> {
        TRY(enterContext(instance, HandleKind::Instance));
        // One refusal is enough and ends the asking. With no file in the context nobody is asked,
        // and the answer is 0.
        return storeContext.file ? askUntil(refusesToLeave, Notice::LeaveEditing, showsFile(storeContext.file)) : 0;
    });
}

ARG CdbSendEditLeaveToAllViewers() { return askUntil(refusesToLeave, Notice::LeaveEditing, anybody); }

ARG CdbIsViewerInGenericEditMode() { return askUntil(1, Notice::IsInGenericEditMode, anybody); }

// Answers 1 when the walk came to its end, and 0 when the callback answered 0 or set a status.
// Instances that don't show the record are skipped without ending it.
int InstEnumLayerViewers(STATUS* status, OH record, ViewerCallback callback, void* data)
{
    *status = 0;
    // The file is fixed here, so a callback that changes the context doesn't change who is meant.
    const auto showsBook = showsFile(storeContext.file);
    return forEachInstance([&](CDBINSTANCE& instance) {
        const THREADREC& thread = *instance.thread;
        // The book is compared first, because a record's handle identifies it only within its
        // file.
        const bool isMeant =
            showsBook(instance) && (isLayerOf(thread.page, record) || isLayerOf(thread.background, record));
        return !isMeant || (callback(status, record, &instance, data) && *status == 0);
    });
}

// Visits instances with a page in any file. A status set by the callback ends the walk, but the
// caller learns only that it was cut short.
bool InstEnumPageViewers(ViewerCallback callback, void* data)
{
    STATUS status = 0;
    return forEachInstance([&](CDBINSTANCE& instance) {
        const LAYERENTRY* const page = instance.thread->page;
        return !page || (callback(&status, page->handle, &instance, data) && status == 0);
    });
}

// Sends EnterView to the object once for each instance that shows its layer. The context must be
// in the object's file, as InstEnumLayerViewers looks for viewers there.
Result<void> InstCheckLayerViewers(OP object)
{
    const auto place = [](STATUS* status, OH, CDBINSTANCE* instance, void* object) {
        // Worked out anew for each view, since the neighbouring windows are that view's own.
        WindowOrder order{.placedLast = FindNextWindowedObject(object, instance)};
        *status = STATUS(sendMessage(object, StoreMessage::EnterView, &order, instance->handle).status());
        // Answers 1 regardless, so a failed message ends the walk through its status.
        return 1;
    };
    return ask(InstEnumLayerViewers, handleOfRecord(object), place, object).status();
}

CDBINSTANCE* InstFindByViewer(HWND window, ObjFile file, OP record)
{
    const OH layer = handleOfRecord(principalOf(record));
    // A page counts only while it is the context's current page; a background counts in any case.
    const bool isCurrentPage = !storeContext.onBackground && storeContext.page == principalOf(record);
    CDBINSTANCE* found = nullptr;
    for (CDBINSTANCE* const instance : allInstances()) {
        const DRAWLISTS* const lists = instance->view->lists.get();
        if (!lists || lists->file != file || (lists->background != layer && !(lists->page == layer && isCurrentPage)))
            continue;
        // Remembered as second best: if no instance has the window asked for, the last one that
        // shows the layer is returned.
        found = instance;
        if (instance->window == window)
            break;
    }
    return found;
}

ARG ResMgrClientProc(Notice notice, ARG, const NoticeBlock*) { return notice == Notice::MayChangeClassTable; }

ViewMapping mappingOf(CDBID instance)
{
    POINT scroll;
    // Remains 1 when there is no client or the client leaves it alone.
    uint16_t magnification = 1;
    InstNotifyClient(findInstance(instance), Notice::GetMapping, &scroll, &magnification);
    return {magnification, scroll.x, scroll.y};
}

}
