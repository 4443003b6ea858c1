// Threads, and waiting for what other threads and processes do.

#include "platform/inner/ending.h"
#include "platform/inner/handle.h"
#include "platform/inner/made.h"
#include "platform/inner/queue.h"
#include "platform/inner/wait.h"
#include "platform/process.h"

#include <pthread.h>
#include <unistd.h>

#include <mutex>
#include <optional>
#include <utility>

namespace platform {
namespace {

struct Thread {
    uint32_t (*function)(void* argument);
    void* argument;
    Ending started, ended;  // the first with the thread's number
    std::mutex joining;
    std::optional<pthread_t> unjoined;

    ~Thread()
    {
        if (unjoined)
            pthread_detach(*unjoined);
    }

    uint32_t wait(uint32_t milliseconds)
    {
        const uint32_t answer = ended.wait(milliseconds);
        if (answer != WAIT_OBJECT_0)
            return answer;
        // Libraries tidy up after a thread later still, and must be done before the process ends.
        const std::lock_guard hold(joining);
        if (unjoined)
            pthread_join(*std::exchange(unjoined, std::nullopt), nullptr);
        return answer;
    }
};

Table<Thread, Kind::Thread>& threads()
{
    static Table<Thread, Kind::Thread> table;
    return table;
}

// Made first and so destroyed last. Who waits for the thread may end the process, and by then
// its message queue and all else that it has for itself must be gone.
struct LastOfThread {
    std::unique_ptr<std::shared_ptr<Thread>> thread;
    uint32_t code = 0;

    ~LastOfThread() { (*thread)->ended.tell(code); }
};

void* run(void* argument)
{
    thread_local LastOfThread last;
    last.thread.reset(static_cast<std::shared_ptr<Thread>*>(argument));
    Thread& thread = **last.thread;
    thread.started.tell(GetCurrentThreadId());
    ThreadNotice(true);
    last.code = thread.function(thread.argument);
    ThreadNotice(false);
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
    size_t usual = 0;
    pthread_attr_getstacksize(&attributes, &usual);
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
    given.release();
    thread->unjoined = started;
    if (threadId) {
        thread->started.wait(INFINITE);
        *threadId = *thread->started.code();
    }
    return threads().add(thread);
}

uint32_t GetCurrentThreadId()
{
    static thread_local const auto id = uint32_t(gettid());
    return id;
}

uint32_t WaitForSingleObject(HANDLE handle, uint32_t milliseconds)
{
    ShowDrawn();
    if (const auto thread = threads().get(handle))
        return thread->wait(milliseconds);
    if (const auto answer = waitForProcess(handle, milliseconds))
        return *answer;
    if (const auto answer = waitForMutex(handle, milliseconds))
        return *answer;
    SetLastError(ERROR_INVALID_HANDLE);
    return WAIT_FAILED;
}

}
