// Tasks come and go with their threads.

#include "inet/inner/task.h"

#include "platform/module.h"
#include "platform/process.h"

#include <mutex>

namespace inet {
namespace {

std::mutex tasksLock;
std::map<uint32_t, std::unique_ptr<CINetTask>> tasks;

void addTask()
{
    std::lock_guard hold(tasksLock);
    if (std::unique_ptr<CINetTask>& task = tasks[GetCurrentThreadId()]; !task)
        task = std::make_unique<CINetTask>();
}

// It is destroyed after the lock is given up: closing its objects may run scripts.
void removeTask()
{
    std::unique_lock hold(tasksLock);
    const auto removed = tasks.extract(GetCurrentThreadId());
    hold.unlock();
}

}

CINetTask* findTask()
{
    std::lock_guard hold(tasksLock);
    const auto found = tasks.find(GetCurrentThreadId());
    return found == tasks.end() ? nullptr : found->second.get();
}

}

int InternetEntry(HMODULE module, uint32_t reason)
{
    if (reason == DLL_PROCESS_ATTACH)
        inet::ownModule = module;
    if (reason == DLL_PROCESS_ATTACH || reason == DLL_THREAD_ATTACH)
        inet::addTask();
    else if (reason == DLL_PROCESS_DETACH || reason == DLL_THREAD_DETACH)
        inet::removeTask();
    return 1;
}
