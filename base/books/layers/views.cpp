// What a thread shows: a page over its background, that background alone, or nothing.
//
// Whatever tells the client comes before the change or after it, never in the middle:
// during a notice the thread's entries and its view's draw lists agree. The page that
// is left may have been deleted.

#include "base/store/books.h"

#include "base/books/inner/saving.h"
#include "base/display/view.h"
#include "base/model/classes.h"
#include "base/model/handlercache.h"
#include "base/model/requests.h"
#include "base/store/core.h"
#include "base/tables/notice.h"
#include "base/tables/objectclass.h"
#include "base/tables/storemessage.h"

namespace base {
namespace {

// Threads other than an instance's own have no window.
CDBINSTANCE* instanceOf(const THREADREC& thread) { return thread.owner->thread == &thread ? thread.owner : nullptr; }

// An instance's own thread goes by the instance's handle, another by its own, and findThread takes
// either.
CDBID handleOf(const THREADREC& thread) { return instanceOf(thread) ? thread.owner->handle : thread.handle; }

// Lets go of the focus, then the selection, then the recorded undo steps of a thread. A thread
// that shows nothing, or whose page is dead, is left as it is.
void dropObjects(CDBID handle)
{
    // The thread is looked up anew for every step, because the step before may have reached the
    // client, who may have done away with it.
    const auto step = [&](auto drop) {
        THREADREC* const thread = findThread(handle);
        if (thread && thread->shown != Shown::Nothing && !thread->page->isDead() && enterContext(handle))
            drop(*thread);
    };
    step([](THREADREC& thread) {
        if (instanceOf(thread))
            FocusReset(thread.owner);
    });
    step([](THREADREC& thread) { SelClear(&thread); });
    step([](THREADREC& thread) {
        if (!thread.undo.entries.empty())
            UndoFlush(&thread);
    });
}

// Sends with undo switched off and puts the caller's context back afterwards. The layer's answer
// is dropped, so a handler that fails does not stop the change of page.
void tellLayer(LAYERENTRY& layer, StoreMessage message, Argument first, CDBID instance)
{
    // A layer without a record in memory has nobody to receive the message.
    if (!layer.record)
        return;
    const SavedContext saved;
    const WithoutUndo quiet;
    (void)sendMessage(layer.book->file, layer.handle, message, first, instance);
}

// The page hears of the leaving before its background, and the background hears of it only when
// the next page lies on another one.
void tellLeaving(const THREADREC& thread, bool backgroundChanges)
{
    const CDBINSTANCE* const instance = instanceOf(thread);
    if (!instance || thread.shown == Shown::Nothing)
        return;
    const CDBID handle = instance->handle;
    // The draw lists are shared between the views of the same layers. With three owners the count
    // is 3 and the message carries 2, the views that remain.
    const long otherViews = instance->view->lists.use_count() - 1;
    // Handle, count and background are taken before the first message: its handler may end the
    // thread, which is not read after that.
    const HeldLayer background = holdLayer(thread.background);
    if (thread.shown == Shown::Page)
        tellLayer(*thread.page, StoreMessage::LeaveView, otherViews, handle);
    if (backgroundChanges)
        tellLayer(*background, StoreMessage::LeaveView, otherViews, handle);
}

// The thread again, unless its client has done away with it or its book meanwhile.
Result<THREADREC*> leave(CDBID handle, const BookEntry& book, const LAYERENTRY* nextBackground)
{
    // Objects are dropped while the thread still has its old layers, and the layers are told after
    // that.
    dropObjects(handle);
    if (const THREADREC* const thread = findThread(handle))
        tellLeaving(*thread, thread->background != nextBackground);
    TRY_SET(THREADREC* const thread, enterThread(handle));
    // The client may also have turned the thread to another book, and the caller's page would not
    // belong there.
    if (thread->book != &book)
        return Status::WrongState;
    setContextBook(book);
    return thread;
}

// Changes the thread's entries without telling anybody. Without a page the background becomes null
// too.
void setLayers(THREADREC& thread, HeldLayer page, Shown shown)
{
    if (thread.page && thread.page != page.get())
        HCachePurge();
    // This has to be read before the next line moves the page's reference into the thread.
    thread.background = page ? page->background : nullptr;
    // Takes over the reference that the thread had to its old page and gives it up on return, when
    // the thread already names the new one.
    const HeldLayer before(std::exchange(thread.page, page.release()));
    thread.shown = shown;
    thread.selection = {};
    if (CDBINSTANCE* const instance = instanceOf(thread)) {
        // The level of the focus outlasts the change, while its other fields go back to their
        // defaults.
        instance->focus = {.level = instance->focus.level};
        instance->enteredGroup = 0;
    }
}

Result<void> repaint(CDBID handle, ViewSetup setup)
{
    // The messages sent before may have ended the instance. That is no failure, as nothing is left
    // to paint.
    if (!InstExists(handle))
        return {};
    TRY(enterContext(handle));
    // At a new size everything is invalidated and the function ends here, without the refresh and
    // without the ViewChanged notice.
    if (setup == ViewSetup::NewSize)
        return ViewInvalidateAll(storeContext.instance).status();
    TRY(ViewRefresh(storeContext.instance));
    InstNotifyClient(findInstance(handle), Notice::ViewChanged);
    return {};
}

// Leaves the old layers, prepares the new ones, switches the thread over, and then tells the page
// and repaints. A failure up to the setup of the levels keeps the thread's old layers, though its
// objects are already dropped.
Result<void> show(CDBID handle, HeldLayer page, Shown shown, Repaint how)
{
    BookEntry& book = *page->book;
    // Keeps hold of the book while clients and handlers run.
    const BookLock lock(&book);
    TRY_SET(THREADREC* const thread, leave(handle, book, page->background));
    TRY(LayerEnsureLoaded(page.get(), ForDisplay::Yes));
    // The layer in front: the page, or its background when that is shown alone.
    const HeldLayer layer = holdLayer(shown == Shown::Page ? page.get() : page->background);
    CDBINSTANCE* const instance = instanceOf(*thread);
    // Compared before setLayers overwrites the thread's background. Windows of both layers need
    // placing only when the background is a new one.
    WindowOrder order{.allLayers = thread->background != page->background};
    ViewSetup setup = ViewSetup::SameSize;
    if (instance) {
        setContextLayer(*layer);
        TRY_SET(setup, ViewSetupLevels(instance, book.file, layer->handle, page->background->handle));
    }
    setLayers(*thread, std::move(page), shown);
    // The context was entered with the old layers, so it is entered again for what follows.
    TRY(enterContext(handle));
    LayerSyncRecordFields();
    if (how == Repaint::WithBackground)
        TRY(sendMessage(storeContext.background, StoreMessage::DamageViews, handle));
    if (!instance)
        return {};
    if (shown == Shown::Page)
        tellLayer(*layer, StoreMessage::EnterView, &order, handle);
    return how == Repaint::No ? Result<void>() : repaint(handle, setup);
}

}

// Without a layer this concerns all threads that have a page of the book. With one, it concerns
// those that have it as page or background.
void leaveObjects(const BookEntry& book, const LAYERENTRY* layer)
{
    // The handles are gathered first, since dropping objects may reach clients and change the list
    // of threads being walked.
    std::vector<CDBID> handles;
    for (const THREADREC* thread : allThreads())
        if (thread->book == &book && thread->page && (!layer || thread->page == layer || thread->background == layer))
            handles.push_back(handleOf(*thread));
    if (handles.empty())
        return;
    const SavedContext saved;
    for (const CDBID handle : handles)
        dropObjects(handle);
}

void CdbViewPage(STATUS* status, CDBID handle, PageBy by, ARG key)
{
    answer(status, [&]() -> Result<void> {
        TRY_SET(BookEntry* const book, enterBook(handle));
        const BookLock lock(book);
        TRY_SET(HeldLayer page, findPage(*book, by, key, storeContext.thread->page, ForDisplay::Yes));
        return show(handle, std::move(page), Shown::Page, Repaint::Yes);
    });
}

void CdbViewPageVALUE(STATUS* status, CDBID handle, VALUE page, Repaint repaint)
{
    answer(status, [&]() -> Result<void> {
        TRY_SET(const BookEntry* const book, enterBook(handle));
        HeldLayer layer = holdLayer(classOfReference(page) == ObjectClass::Page ? layerEntryOf(page) : nullptr);
        // The reference must name a page, and one of the book that the handle is in.
        if (!layer || layer->book != book)
            return Status::BadArgument;
        TRY(LayerEnsureLoaded(layer.get(), ForDisplay::Yes));
        return show(handle, std::move(layer), Shown::Page, repaint);
    });
}

void CdbViewBkgnd(STATUS* status, CDBID handle)
{
    answer(status, [&]() -> Result<void> {
        TRY(enterContext(handle));
        // A background that is already shown alone is refused as well.
        if (storeContext.thread->shown != Shown::Page)
            return Status::WrongState;
        return show(handle, holdLayer(storeContext.thread->page), Shown::Background, Repaint::Yes);
    });
}

void CdbViewNone(STATUS* status, CDBID handle)
{
    answer(status, [&]() -> Result<void> {
        TRY_SET(THREADREC * thread, enterThread(handle));
        if (thread->shown == Shown::Nothing || thread->editing)
            return Status::WrongState;
        const BookLock lock(thread->book);
        // With null as the next background, a background that is shown is told of the leaving too.
        // The thread is the one found again afterwards.
        TRY_SET(thread, leave(handle, *thread->book, nullptr));
        if (instanceOf(*thread))
            ViewReleaseLevels(thread->owner);
        setLayers(*thread, nullptr, Shown::Nothing);
        return {};
    });
}

}
