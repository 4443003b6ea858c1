// Working for a thread: making it current, and painting what was changed for it.

#include "base/authoring/inner/authoring.h"

#include "base/display/paint.h"
#include "base/model/store.h"

#include <algorithm>

namespace base {

Result<THREADREC*> enterShown(CDBID handle)
{
    TRY(enterContext(handle));
    // A thread that shows no layer is not a failure: the result is then Ok with a null pointer.
    // Callers test both, and the context has been entered all the same.
    if (!storeContext.thread->layer())
        return nullptr;
    LayerSyncRecordFields();
    return storeContext.thread;
}

// Compares addresses only and never looks into the thread, so a pointer to one that has already
// gone may be passed.
bool isAlive(const THREADREC* thread) { return std::ranges::count(allThreads(), thread) != 0; }

InThread::InThread(THREADREC& thread)
{
    storeContext.instance = thread.owner;
    storeContext.thread = &thread;
    storeContext.throughInstance = thread.owner->thread == &thread;
    if (ViewLayerOfSelection(&thread)) {
        setContextLayer(*thread.layer());
        storeContext.page = thread.page->record;
        LayerSyncRecordFields();
    }
}

Status syncScreensOfSelection(THREADREC* thread)
{
    if (!isAlive(thread))
        return Status::Ok;
    const SavedContext saved;
    return ask(CdbSyncScreens, thread->owner->handle).status();
}

}
