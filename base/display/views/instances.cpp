// Instances and their threads, from their making to their end. The handle of an
// instance is twice its number, that of a thread twice its number and one.

#include "base/model/instance.h"

#include "base/display/view.h"
#include "base/model/resources.h"
#include "base/objfile/changes.h"
#include "base/store/books.h"
#include "base/store/core.h"
#include "common/guards.h"

namespace base {
namespace {

// Makes, finds and destroys instances, each with a view and one thread of its own, and the further
// threads that clients add. The numbered tables hold the records and find them by handle, while
// the two vectors list the live ones in the order of their making. An instance enters its vector
// only when complete. To end one, its book must be detached and its further threads destroyed
// first; the end of the last instance also releases the shared display objects.
constexpr size_t mostThreads = 256;
// Twice 0x7FFF and one is 0xFFFF, so each handle fits in 16 bits.
constexpr uint16_t highestNumber = 0x7FFF;

// Instances and threads are numbered apart. Number 3 gives handle 6 in this table and handle 7 in
// the next; halving either gives 3 again, and only the lowest bit tells which table is meant.
Numbered<CDBINSTANCE, highestNumber> instanceOfNumber;
Numbered<THREADREC, highestNumber> threadOfNumber;
std::vector<CDBINSTANCE*> instances;
std::vector<THREADREC*> threads;

// Otherwise a lock would stay with a handle that no longer exists.
void releaseLockOf(CDBID handle)
{
    if (lockHolder == handle)
        lockHolder = 0;
}

Result<THREADREC*> makeThread(CDBINSTANCE& owner)
{
    if (threads.size() == mostThreads)
        return Status::TooManyThreads;
    // Room for the most there can be is taken before the record is made, so adding it to the list
    // can't fail afterwards, and the list never moves in memory.
    threads.reserve(mostThreads);
    TRY_SET(const auto made, threadOfNumber.make());
    THREADREC* const thread = threads.emplace_back(made.first);
    thread->handle = CDBTHREAD(2 * made.second + 1);
    thread->owner = &owner;
    return thread;
}

void freeThread(THREADREC& thread)
{
    releaseLockOf(thread.handle);
    forgetThread(thread);
    std::erase(threads, &thread);
    // Last, because the record ends here and the reference with it.
    threadOfNumber.erase(thread.handle / 2);
}

// Also used by makeInstance to undo a half-made instance, which may have no thread and is not in
// the list yet. Further threads are not freed here; CdbDestroyInstance refuses while there are
// any.
void freeInstance(CDBINSTANCE& instance)
{
    releaseLockOf(instance.handle);
    destroyView(instance);
    if (instance.thread)
        freeThread(*instance.thread);
    forgetInstance(instance);
    std::erase(instances, &instance);
    instanceOfNumber.erase(instance.handle / 2);
}

Result<CDBINSTANCE*> makeInstance(CDBCLIENTPROC client, CDBINSTANCE* shareImagesWith, uint8_t imageModel)
{
    if (instances.size() == mostInstances)
        return Status::TooManyInstances;
    instances.reserve(mostInstances);
    TRY_SET(const auto made, instanceOfNumber.make());
    CDBINSTANCE& instance = *made.first;
    instance.handle = CDBID(2 * made.second);
    instance.client = client;
    // From here on, a failure frees everything made so far.
    AtExit undo([&] { freeInstance(instance); });
    TRY_SET(instance.thread, makeThread(instance));
    createView(instance, shareImagesWith, imageModel);
    undo.cancel();
    ensureGreyPen();
    // Listed last, so that walks over all instances don't meet an unfinished one.
    return instances.emplace_back(&instance);
}

Result<THREADREC*> enterWithBook(CDBID instance)
{
    TRY_SET(THREADREC* const thread, enterThread(instance, HandleKind::Instance));
    // The handle was good, but the instance's own thread has no book.
    if (!thread->book)
        return Status::WrongState;
    return thread;
}

Result<THREADREC*> addThread(CDBINSTANCE& owner)
{
    const auto thread = makeThread(owner);
    // Adds one only when the thread was made. CdbDestroyInstance relies on this count, and
    // CdbDestroyThread lowers it.
    owner.extraThreads += bool(thread);
    return thread;
}

}

CDBID CdbCreateInstance(STATUS* status, CDBCLIENTPROC client, int ownImages, uint8_t imageModel)
{
    return answer(status, [&]() -> Result<CDBID> {
        if (!isStarted)
            return Status::NotInitialised;
        // Unless it wants its own images, a new instance shares those of the oldest one.
        CDBINSTANCE* const sharer = ownImages || instances.empty() ? nullptr : instances.front();
        TRY_SET(const CDBINSTANCE* const instance, makeInstance(client, sharer, imageModel));
        return instance->handle;
    });
}

// The clone gets the book, window, viewer and hotword setting of its source, but not its further
// threads. It has its own images, of the model requested for the source.
CDBID CdbCloneInstance(STATUS* status, CDBID instance, CDBCLIENTPROC client)
{
    return answer(status, [&]() -> Result<CDBID> {
        TRY_SET(const THREADREC* const thread, enterWithBook(instance));
        const CDBINSTANCE& source = *thread->owner;
        TRY_SET(CDBINSTANCE* const clone, makeInstance(client, nullptr, requestedImageModel(source)));
        attachBook(*clone->thread, *thread->book, thread->attached);
        clone->window = source.window;
        clone->object = source.object;
        clone->view->hotwordsShown = source.view->hotwordsShown;
        return clone->handle;
    });
}

// Needs no book, and the new thread starts without one; CdbThreadFromInstance demands a book and
// attaches it to the new thread.
CDBTHREAD CdbCreateThread(STATUS* status, CDBID instance)
{
    return answer(status, [&]() -> Result<CDBTHREAD> {
        TRY_SET(const THREADREC* const own, enterThread(instance, HandleKind::Instance));
        TRY_SET(const THREADREC* const thread, addThread(*own->owner));
        return thread->handle;
    });
}

CDBTHREAD CdbThreadFromInstance(STATUS* status, CDBID instance)
{
    return answer(status, [&]() -> Result<CDBTHREAD> {
        TRY_SET(const THREADREC* const own, enterWithBook(instance));
        TRY_SET(THREADREC* const thread, addThread(*own->owner));
        attachBook(*thread, *own->book, own->attached);
        return thread->handle;
    });
}

void CdbDestroyInstance(STATUS* status, CDBID instance)
{
    answer(status, [&]() -> Result<void> {
        TRY_SET(const THREADREC* const thread, enterThread(instance, HandleKind::Instance));
        if (thread->book)
            return Status::WrongState;
        if (thread->owner->extraThreads != 0)
            return Status::StillHasThreads;
        // The thread and its owner are gone after this call; neither may be used below.
        freeInstance(*thread->owner);
        if (instances.empty()) {
            ResMgrShutdownTypes();
            ReleaseDisplayObjects();
        }
        return {};
    });
}

void CdbDestroyThread(STATUS* status, CDBTHREAD handle)
{
    answer(status, [&]() -> Result<void> {
        TRY_SET(THREADREC* const thread, enterThread(handle, HandleKind::Thread));
        // An instance's own thread ends only with its instance.
        if (thread == thread->owner->thread)
            return Status::WrongHandle;
        if (thread->book)
            return Status::WrongState;
        // Must come before freeThread, as the owner is reached through the thread.
        thread->owner->extraThreads--;
        freeThread(*thread);
        return {};
    });
}

uint16_t CdbClientStatus(STATUS* status, CDBID handle)
{
    return answer(status, [&]() -> Result<uint16_t> {
        TRY_SET(const THREADREC* const thread, checkHandle(handle, HandleKind::Either));
        // The low byte has what is shown and the editing flag, the high byte how the book is
        // attached: an attachment of 2 adds 0x0200.
        return uint16_t(uint16_t(thread->shown) | (thread->editing ? CLIENT_EDITS : 0)
                        | uint16_t(thread->attached) << 8);
    });
}

int CdbExclusiveLock(STATUS* status, CDBID handle, int on)
{
    return answerDone(status, [&] {
        TRY(checkHandle(handle, HandleKind::Either));
        // Turning on takes the lock over from whoever had it; turning off frees it whichever
        // handle is given.
        lockHolder = on ? handle : 0;
        countChangeOfStructure();
        return Status::Ok;
    });
}

int CdbRegisterInstWindow(STATUS* status, CDBID handle, HWND window, VALUE viewer)
{
    return answerDone(status, [&] {
        TRY_SET(const THREADREC* const thread, checkHandle(handle, HandleKind::Either));
        // Window and viewer belong to the instance, so a thread's handle sets them for its owner.
        thread->owner->window = window;
        thread->owner->object = viewer;
        return Status::Ok;
    });
}

// A view of the list itself, not a copy. Whoever may create or destroy instances on the way has to
// collect handles first.
std::span<CDBINSTANCE* const> allInstances() { return instances; }

std::span<THREADREC* const> allThreads() { return threads; }

CDBINSTANCE* findInstance(CDBID handle) { return handle % 2 ? nullptr : instanceOfNumber.find(handle / 2); }

THREADREC* findThread(CDBID handle)
{
    const CDBINSTANCE* const instance = findInstance(handle);
    // An instance's handle gives its own thread; an odd handle is looked up among all threads.
    return instance ? instance->thread : handle % 2 ? threadOfNumber.find(handle / 2) : nullptr;
}

int InstExists(CDBID handle) { return findInstance(handle) != nullptr; }

Result<void> InstValidate(CDBID handle) { return checkHandle(handle, HandleKind::Instance).status(); }

}
