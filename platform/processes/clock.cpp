// Ticks and sleeps.

#include "platform/inner/clock.h"

#include "platform/inner/queue.h"
#include "platform/inner/thread.h"
#include "platform/process.h"
#include "platform/test.h"

#include <sched.h>

#include <atomic>
#include <ctime>

namespace platform {
namespace {

constexpr int64_t nanosecondsPerSecond = 1'000'000'000;

// Where a test's clock stands; negative: the machine's runs.
std::atomic<int64_t> testTime = -1;

}

// The steps add up. The first call stops the clock at the machine's time plus the step, later ones
// move it on from there, and 0 stops it without a step. A negative value lets the machine's clock
// run again.
void TestClock(int64_t milliseconds)
{
    if (milliseconds < 0)
        testTime = -1;
    else
        testTime = int64_t(ClockTime()) + milliseconds;
}

bool IsTestClock() { return testTime >= 0; }

uint64_t ClockTime()
{
    const int64_t time = testTime;
    return uint64_t(time >= 0 ? time : QueryPerformanceCounter() / 1'000'000);
}

// Programs that draw and look at the clock in a loop see their pictures, too.
uint32_t GetTickCount()
{
    constexpr int64_t showEvery = 10'000'000;
    // Each thread counts for itself. The interval is measured with the machine's clock, so
    // pictures are also shown while a test's clock stands still.
    static thread_local int64_t shown = 0;
    if (const int64_t now = QueryPerformanceCounter(); now - shown >= showEvery) {
        shown = now;
        ShowDrawn();
    }
    // The cast makes the ticks start again at 0 after 2^32 milliseconds, about 49.7 days.
    return uint32_t(ClockTime());
}

int64_t QueryPerformanceCounter()
{
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return now.tv_sec * nanosecondsPerSecond + now.tv_nsec;
}

int64_t QueryPerformanceFrequency() { return nanosecondsPerSecond; }

void Sleep(uint32_t milliseconds)
{
    ShowDrawn();
    if (queueHere && queueHere->emptyPeeks > 0)
        letTestAct(*queueHere);
    if (milliseconds == 0) {
        sched_yield();
    } else if (IsTestClock()) {
        // Nobody really waits here: the test's clock just moves on by the time asked for.
        TestClock(milliseconds);
    } else {
        timespec rest = {milliseconds / 1000, milliseconds % 1000 * 1'000'000L};
        // A signal ends nanosleep() early and leaves the remaining time in "rest", so the loop
        // sleeps only for what is left.
        while (nanosleep(&rest, &rest) != 0) {}
    }
}

}
