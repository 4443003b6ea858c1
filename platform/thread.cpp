// Threads, and waiting for what other threads and processes do.

#include "platform/inner/handle.h"
#include "platform/inner/made.h"
#include "platform/process.h"

#include <pthread.h>
#include <unistd.h>

#include <chrono>
#include <condition_variable>

namespace platform {

namespace {

// Runs functions on detached threads and lets others wait for their end by handle. CreateThread
// shares a Thread between the table and run, which publishes the id, calls the function between
// two notices and then sets ended. The lock guards id and ended, and one condition variable
// announces both, so each waiter tests its own condition.
struct Thread {
    uint32_t (*function)(void* argument);
    void* argument;
    std::mutex lock;
    std::condition_variable changed;
    uint32_t id = 0;                // known once it runs
    bool ended = false;

    uint32_t wait(uint32_t milliseconds)
    {
        std::unique_lock hold(lock);
        // Tested before sleeping too, so a thread that has already ended is noticed at once, and 0
        // milliseconds merely asks.
        const auto isOver = [this] { return ended; };
        if (milliseconds == INFINITE)
            changed.wait(hold, isOver);
        else if (!changed.wait_for(hold, std::chrono::milliseconds(milliseconds), isOver))
            return WAIT_TIMEOUT;
        return WAIT_OBJECT_0;
    }
};

Table<Thread, Kind::Thread>& threads()
{
    static Table<Thread, Kind::Thread> table;
    return table;
}

void* run(void* argument)
{
    // Keeps the Thread alive while it runs, whatever happens to its handle. Declared first, it is
    // destroyed last, after the lock at the end is released.
    const std::unique_ptr<std::shared_ptr<Thread>> given(static_cast<std::shared_ptr<Thread>*>(argument));
    Thread& thread = **given;
    {
        std::lock_guard hold(thread.lock);
        thread.id = GetCurrentThreadId();
        thread.changed.notify_all();
    }
    ThreadNotice(true);
    thread.function(thread.argument);
    ThreadNotice(false);
    std::lock_guard hold(thread.lock);
    thread.ended = true;
    thread.changed.notify_all();
    return nullptr;
}

}

HANDLE CreateThread(uint32_t stackBytes, uint32_t (*function)(void*), void* argument, uint32_t* threadId)
{
    const auto thread = std::make_shared<Thread>();
    thread->function = function;
    thread->argument = argument;

    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    pthread_attr_setdetachstate(&attributes, PTHREAD_CREATE_DETACHED);
    size_t usual = 0;
    pthread_attr_getstacksize(&attributes, &usual);
    // The size can only grow beyond the default, and is rounded up to 64 KB: 0x1000001 becomes
    // 0x1010000.
    if (stackBytes > usual)
        pthread_attr_setstacksize(&attributes, (size_t{stackBytes} + 0xFFFF) & ~size_t{0xFFFF});

    auto given = std::make_unique<std::shared_ptr<Thread>>(thread);
    pthread_t started;
    const int failed = pthread_create(&started, &attributes, run, given.get());
    pthread_attr_destroy(&attributes);
    if (failed != 0) {
        SetLastError(ERROR_NOT_ENOUGH_MEMORY);
        return 0;
    }
    // From here on run owns the pointer; after a failure it is still freed here.
    given.release();
    if (threadId) {
        std::unique_lock hold(thread->lock);
        // The new thread sets its id itself, so the caller has to wait for it.
        thread->changed.wait(hold, [&] { return thread->id != 0; });
        *threadId = thread->id;
    }
    return threads().add(thread);
}

uint32_t GetCurrentThreadId()
{
    static thread_local const auto id = uint32_t(gettid());
    return id;
}

uint32_t GetCurrentProcessId()
{
    return uint32_t(getpid());
}

uint32_t WaitForSingleObject(HANDLE handle, uint32_t milliseconds)
{
    if (const auto thread = threads().get(handle))
        return thread->wait(milliseconds);
    SetLastError(ERROR_INVALID_HANDLE);
    return WAIT_FAILED;
}

}
