// The thread that looks at the Shift keys, and whether the program is to end.

#include "util/break.h"

#include "platform/endrequest.h"
#include "platform/file.h"
#include "platform/input.h"
#include "platform/process.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <optional>
#include <utility>

namespace {

constexpr uint8_t bothKeys = 3;

std::mutex lock;
// Not destroyed by exit(): that would wait for the thread, which goes on until the process has ended.
auto& ended = *new std::condition_variable;
bool ends;
BreakRequest watched;
HANDLE thread;
std::atomic<bool> rests;
std::optional<std::chrono::steady_clock::time_point> busySince;  // once work is limited

bool isHeld(int key) { return GetAsyncKeyState(key) & 0x8000; }

// Whether something has been so for a while, look after look.
class Lasting {
public:
    bool is(bool isSo, std::chrono::milliseconds least)
    {
        const auto now = std::chrono::steady_clock::now();
        if (!std::exchange(wasSo_, isSo))
            since_ = now;
        return isSo && now - since_ >= least;
    }

private:
    std::chrono::steady_clock::time_point since_;
    bool wasSo_ = false;
};

std::chrono::milliseconds untilNextLook()
{
    constexpr uint32_t atRest = 1000;
    const bool isAtRest = rests && IsUiThreadIdle();  // what others send to it runs while it waits
    return std::chrono::milliseconds(isAtRest ? std::max(atRest, watched.interval) : watched.interval);
}

// Whoever waits for the user may take his time.
bool worksTooLong()
{
    constexpr std::chrono::seconds longest{5};
    const auto now = std::chrono::steady_clock::now();
    if (busySince && IsUiThreadIdle())
        busySince = now;
    return busySince && now - *busySince > longest;
}

uint32_t watch(void*)
{
    // Who types capitals, here or in another program, holds both for a moment now and then: most of all where he is to
    // answer.
    constexpr std::chrono::milliseconds whileBusy(100), whileAnswering(500);
    // A script that is saving what it has to may come to its end.
    constexpr std::chrono::seconds timeToEnd(2);
    Lasting keysHeld, endAsked;
    std::unique_lock hold(lock);
    while (!ended.wait_for(hold, untilNextLook(), [] { return ends; })) {
        const bool mustStop =
            keysHeld.is(isHeld(VK_LSHIFT) && isHeld(VK_RSHIFT), isUntrustedWaiting ? whileAnswering : whileBusy)
            || endAsked.is(IsEndAsked(), timeToEnd) || worksTooLong();
        watched.flag->store(mustStop ? bothKeys : IsUiThreadIdle() ? 0 : BreakMayBeAsked, std::memory_order_relaxed);
    }
    return 0;
}

}

std::atomic<bool> isUntrustedWaiting = false;

int StartupVlkBreakThread(const BreakRequest* request)
{
    ShutdownVlkBreakThread();
    if (request->interval == 0)
        return 0;
    watched = *request;
    ends = false;
    thread = CreateThread(0, watch, nullptr);
    SetBreakFlag(thread ? watched.flag : nullptr);
    return thread != 0;
}

void letBreakThreadRest(bool mayRest) { rests = mayRest; }

void forgetBreak()
{
    const std::lock_guard hold(lock);
    if (thread)
        watched.flag->store(0, std::memory_order_relaxed);
}

void limitWork()
{
    const std::lock_guard hold(lock);
    busySince = std::chrono::steady_clock::now();
}

int ShutdownVlkBreakThread()
{
    if (!thread)
        return 1;
    {
        const std::lock_guard hold(lock);
        ends = true;
    }
    ended.notify_all();
    WaitForSingleObject(thread, INFINITE);
    CloseHandle(thread);
    thread = 0;
    SetBreakFlag(nullptr);
    return 1;
}
