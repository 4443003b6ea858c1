#include "platform/process.h"

#include "platform/inner/shared.h"
#include "platform/test.h"

#include <doctest/doctest.h>

#include <atomic>

using namespace platform;

TEST_CASE("a thread is waited for until it ends, and no longer than asked")
{
    struct Gate {
        std::atomic<bool> open = false;
        uint32_t seen = 0;
    } gate;
    uint32_t id = 0;
    const HANDLE thread = CreateThread(0, [](void* argument) {
        auto& gate = *static_cast<Gate*>(argument);
        gate.seen = GetCurrentThreadId();
        while (!gate.open)
            Sleep(1);
        return 0u;
    }, &gate, &id);
    CHECK(WaitForSingleObject(thread, 20) == WAIT_TIMEOUT);
    gate.open = true;
    CHECK(WaitForSingleObject(thread, INFINITE) == WAIT_OBJECT_0);
    CHECK(gate.seen == id);
    CHECK(id != GetCurrentThreadId());
}

TEST_CASE("only a test's clock moves ticks and sleeps while it is set")
{
    TestClock(0);
    const uint32_t start = GetTickCount();
    TestClock(60'000);
    Sleep(5'000);
    CHECK(GetTickCount() - start == 65'000);
    TestClock(-1);
    CHECK(GetTickCount() - start < 60'000);
}

TEST_CASE("a name has one number in its space, whatever its letters")
{
    const uint16_t number = SharedNumber("message", "RM_Test");
    CHECK(number >= 0xC000);
    CHECK(SharedNumber("message", "rm_test") == number);
    CHECK(SharedNumber("message", "RM_Other") != number);
    CHECK(WindowNumbers() != WindowNumbers());
}
