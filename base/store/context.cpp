// The current context, and those that wait to be current again.
//
// Between calls:
// - No context, saved or current, names an instance, thread, book or record that is gone.
// - A saved context holds a count of its layer; the current one holds none.

#include "base/model/context.h"

#include "base/model/instance.h"
#include "base/model/layer.h"
#include "base/model/loaded.h"
#include "base/model/stored.h"
#include "base/store/core.h"

namespace base {

// Keeps one global context and a chain of saved ones. Entering checks a handle, then fills the
// context from the outside in: instance and thread, then book, then layer and records. Saving
// copies the values and counts the layer; restoring unlinks the saved record, copies them back and
// gets the layer ready again if another was current meanwhile. The forget functions go over
// current and saved contexts alike when an object goes away, so that a later restore brings back
// no dangling pointer.
StoreContext storeContext;
bool storeIsSaving;
CDBID lockHolder;

namespace {

// The records belong to the callers and are linked in place, so one must not move or go before
// CtxRestore has unlinked it.
ContextRecord* newestSaved;

void forAllContexts(auto change)
{
    change(storeContext);
    for (ContextRecord* saved = newestSaved; saved; saved = saved->older)
        change(saved->values);
}

void clearLayer(StoreContext& context)
{
    context.layer = nullptr;
    context.onBackground = false;
    context.page = context.background = nullptr;
}

void clearBook(StoreContext& context)
{
    context.file = 0;
    context.book = nullptr;
    context.classes = nullptr;
    clearLayer(context);
}

bool hasSameLayers(const StoreContext& a, const StoreContext& b)
{
    return a.layer == b.layer && a.file == b.file && a.onBackground == b.onBackground && a.page == b.page
        && a.background == b.background && a.book == b.book;
}

// Others have been at work meanwhile: the layer may have been unloaded, and its background may show
// the texts of another page.
Result<void> resumeLayer(LAYERENTRY& layer)
{
    TRY(LayerEnsureLoaded(&layer, ForDisplay::No));
    // forgetRecord nulls page and background in saved contexts but leaves the layer there. A null
    // here thus means that the record was let go meanwhile, and the pointers must be taken from
    // the entry again.
    if (!storeContext.background || (layer.isPage() && !storeContext.page))
        setContextLayer(layer);
    LayerSyncRecordFields();
    return {};
}

Result<void> enter(CDBID handle, HandleKind kind)
{
    TRY_SET(const THREADREC* const thread, enterThread(handle, kind));
    if (!thread->book)
        return {};
    TRY(BookEnsureOpen(thread->book));
    setContextBook(*thread->book);
    if (thread->shown == Shown::Nothing)
        return {};
    TRY(LayerEnsureLoaded(thread->page, ForDisplay::No));
    setContextLayer(*thread->layer());
    // When the thread shows the background, setContextLayer leaves the page null, so the page that
    // the thread is on is set here for both cases.
    storeContext.page = thread->page->record;
    return {};
}

}

Result<THREADREC*> checkHandle(CDBID handle, HandleKind kind)
{
    if (!isStarted)
        return Status::NotInitialised;
    if (handle == 0)
        return Status::NoInstance;
    if (lockHolder && lockHolder != handle)
        return Status::Failed;
    THREADREC* const thread = findThread(handle);
    // Odd handles are those of threads, even ones those of instances. Handle 7 is refused for
    // HandleKind::Instance and handle 8 for HandleKind::Thread; Either takes both.
    const bool isThread = handle % 2;
    if (!thread || kind == (isThread ? HandleKind::Instance : HandleKind::Thread))
        return Status::WrongHandle;
    return thread;
}

Result<THREADREC*> enterThread(CDBID handle, HandleKind kind)
{
    TRY_SET(THREADREC* const thread, checkHandle(handle, kind));
    storeContext.instance = thread->owner;
    storeContext.thread = thread;
    // False for a thread's handle. forgetInstance goes by this when it decides which saved
    // contexts come back empty.
    storeContext.throughInstance = handle == thread->owner->handle;
    clearBook(storeContext);
    return thread;
}

int CtxEnter(STATUS* status, CDBID handle, HandleKind kind)
{
    return answerDone(status, [&] { return enter(handle, kind); });
}

void CtxClear() { storeContext = {}; }

int CtxSave(ContextRecord* record)
{
    // A dead layer is dropped before the copy is made, so that no saved context counts it or
    // brings it back.
    if (storeContext.layer && storeContext.layer->isDead())
        storeContext.layer = nullptr;
    LayerAddRef(storeContext.layer);
    *record = {.values = storeContext, .older = newestSaved};
    newestSaved = record;
    return 1;
}

int CtxRestore(ContextRecord* record)
{
    // Walks over the links, so that taking out the newest changes newestSaved itself. Records may
    // be restored in any order, but this one must still be in the chain, for the loop ends only
    // there.
    ContextRecord** link = &newestSaved;
    while (*link != record)
        link = &(*link)->older;
    *link = record->older;

    // Takes over the count that CtxSave added and gives it back on each way out, the early return
    // included.
    const HeldLayer layer(record->values.layer);
    if (record->instanceIsGone) {
        CtxClear();
        return 1;
    }
    // Must be found out before the next line overwrites the current context.
    const bool wasDisturbed = !hasSameLayers(storeContext, record->values);
    storeContext = record->values;
    STATUS failed;  // not even a lack of memory may leave the destructors that end up here
    // One of the references is the one held here. If it is the only one, nobody else keeps the
    // layer, and it is not loaded again. A failed resume leaves the book current, but no layer.
    if (layer && wasDisturbed && layer->references > 1 && !answerDone(&failed, [&] { return resumeLayer(*layer); }))
        clearLayer(storeContext);
    return 1;
}

void setContextBook(const BookEntry& book)
{
    // A layer belongs to one book, so it can't stay when the file changes.
    if (storeContext.file != book.file)
        clearLayer(storeContext);
    storeContext.file = book.file;
    storeContext.book = book.record;
    storeContext.classes = book.classes;
}

void setContextLayer(LAYERENTRY& layer)
{
    // Comes first, since a change of file clears the layer fields that are set below.
    setContextBook(*layer.book);
    storeContext.layer = &layer;
    storeContext.onBackground = !layer.isPage();
    storeContext.page = layer.isPage() ? layer.record : nullptr;
    storeContext.background = layer.isPage() ? layer.background->record : layer.record;
}

void LayerSyncRecordFields()
{
    if (!storeContext.background)
        return;
    // On the background, storeContext.page may still name a page, as enter() sets it there too;
    // its texts are not the ones to show then.
    const OP page = storeContext.onBackground ? nullptr : storeContext.page;
    const uint16_t segment = page ? HIWORD(handleOfRecord(page)) : BackgroundRecord::noPage;
    // After a failure the fields show no text.
    (void)BackgroundSyncRecordFields(storeContext.background, page, segment, page == nullptr);
}

void forgetInstance(const CDBINSTANCE& instance)
{
    // Must run before the pass below, which nulls the pointers compared here. A context that was
    // entered through a thread's handle is not marked: it loses its instance but is otherwise
    // restored.
    for (ContextRecord* saved = newestSaved; saved; saved = saved->older)
        if (saved->values.instance == &instance && saved->values.throughInstance)
            saved->instanceIsGone = true;
    forAllContexts([&](StoreContext& context) {
        if (context.instance == &instance) {
            context.instance = nullptr;
            context.throughInstance = false;
        }
    });
}

void forgetThread(const THREADREC& thread)
{
    forAllContexts([&](StoreContext& context) {
        if (context.thread == &thread)
            context.thread = nullptr;
        if (context.undoThread == &thread)
            context.undoThread = nullptr;
    });
}

void forgetBook(const BookEntry& book)
{
    forAllContexts([&](StoreContext& context) {
        if (context.file != book.file)
            return;
        // A saved context gives its count back here, for CtxRestore will find no layer to release
        // once clearBook has nulled it. The current context has no count to give.
        const HeldLayer counted(&context == &storeContext ? nullptr : context.layer);
        clearBook(context);
    });
}

void forgetRecord(const LAYERENTRY& layer)
{
    if (storeContext.layer == &layer || (storeContext.layer && storeContext.layer->background == &layer))
        storeContext.layer = nullptr;
    forAllContexts([&](StoreContext& context) {
        if (context.page == layer.record)
            context.page = nullptr;
        if (context.background == layer.record)
            context.background = nullptr;
    });
}

bool isInContext(const LAYERENTRY& layer)
{
    bool found = false;
    forAllContexts([&](const StoreContext& context) {
        found = found || context.layer == &layer || context.page == layer.record || context.background == layer.record;
    });
    return found;
}

void replaceInContexts(const CLASSTABLE* old, CLASSTABLE* table)
{
    forAllContexts([&](StoreContext& context) {
        if (context.classes == old)
            context.classes = table;
    });
}

}
