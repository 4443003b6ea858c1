// Messages within and between threads.

#include <doctest/doctest.h>

#include "platform/endrequest.h"
#include "platform/inner/queue.h"
#include "platform/inner/window.h"
#include "platform/input.h"
#include "platform/process.h"
#include "platform/test.h"

#include <QCloseEvent>
#include <QCoreApplication>
#include <QEventLoop>
#include <QTimer>
#include <QWindow>

#include <atomic>
#include <chrono>
#include <future>
#include <thread>

using namespace platform;

namespace {

// Numbers from WM_USER up are free for a window class's own use, so none of these can be mistaken
// for WM_TIMER, which the same procedure handles.
constexpr uint32_t WM_DOUBLE = WM_USER, WM_FORWARD = WM_USER + 1, WM_NOTED = WM_USER + 2, WM_FAIL = WM_USER + 3,
                   WM_DIE = WM_USER + 4, WM_SLOW = WM_USER + 5, WM_WORK = WM_USER + 6;

// A hidden window on the thread that makes it; it answers twice the number, or
// asks the window named in lParam first.
struct Answerer {
    // Each thread has its own pair of counters, so a test sees only what its own thread
    // dispatched, not what a Worker did. They outlive a test, which is why a test sets them to 0
    // before it counts.
    static inline thread_local int posted = 0, timers = 0;

    static LRESULT procedure(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
    {
        switch (message) {
        case WM_DOUBLE:
            return LRESULT(wParam * 2);
        case WM_FORWARD:
            // The added 1 tells a forwarded answer from a direct one: for 3 the other window
            // answers 6 and this one 7.
            return SendMessage(HWND(lParam), WM_DOUBLE, wParam, 0) + 1;
        case WM_NOTED:
            posted++;
            return 0;
        case WM_FAIL:
            throw 1;
        case WM_DIE:
            return DestroyWindow(window);
        case WM_SLOW:
            std::this_thread::sleep_for(std::chrono::milliseconds(wParam));
            return 1;
        case WM_WORK:
            // At most 500 naps of 20 ms, about 10 seconds. The answer tells how it ended: 1 if it
            // was broken off, 0 if it ran to its end.
            for (int i = 0; i < 500; i++) {
                if (UserWantsBreak())
                    return 1;
                std::this_thread::sleep_for(std::chrono::milliseconds(20));
            }
            return 0;
        case WM_TIMER:
            timers++;
            return 0;
        }
        return DefWindowProc(window, message, wParam, lParam);
    }

    static HWND make()
    {
        // Both statics are set up by the first call only, whichever thread makes it, so the class
        // is registered once while each call makes a new window.
        static const WNDCLASS description{.lpfnWndProc = procedure, .lpszClassName = "QueueAnswerer"};
        static const ATOM registered = RegisterClass(&description);
        REQUIRE(registered != 0);
        return CreateWindowEx(0, "queueanswerer", "", 0, 0, 0, 0, 0, 0, 0, 0, nullptr);
    }
};

// A thread with such a window, which runs until it is told to quit.
struct Worker {
    Worker()
    {
        // The promise brings the window and the thread's id back. The constructor waits for them,
        // so a test can send as soon as it has a Worker. The future has to be taken before the
        // promise moves into the thread.
        std::promise<std::pair<HWND, uint32_t>> made;
        auto known = made.get_future();
        thread = std::thread([promise = std::move(made)]() mutable {
            const HWND own = Answerer::make();
            promise.set_value({own, GetWindowThreadProcessId(own, nullptr)});
            MSG m;
            while (GetMessage(&m, 0, 0, 0) > 0)
                DispatchMessage(&m);
        });
        std::tie(window, id) = known.get();
    }
    ~Worker()
    {
        // The end is posted to the thread, not to the window, because a test may have destroyed
        // the window by now. The join must follow, as a std::thread that is still joinable ends
        // the program when it is destroyed.
        PostThreadMessage(id, WM_QUIT, 0, 0);
        thread.join();
    }

    std::thread thread;
    HWND window = 0;
    uint32_t id = 0;
};

}

TEST_CASE("threads that send to each other at the same time all get their answers")
{
    const HWND here = Answerer::make();
    Answerer::posted = 0;
    PostMessage(here, WM_NOTED, 0, 0);
    Worker one, two;
    std::atomic<bool> done = false;
    std::atomic<int> wrong = 0;
    // Its answers come from a window of this thread, while this thread waits for them.
    std::thread third([&] {
        for (WPARAM i = 0; i < 500; i++)
            wrong += SendMessage(one.window, WM_FORWARD, i, LPARAM(here)) != LRESULT(2 * i + 1);
        done = true;
    });
    // This thread goes on after its own 500 rounds until the third is done. If it stopped earlier,
    // nobody would answer for the window here, and the join below would wait forever.
    for (WPARAM i = 0; i < 500 || !done; i++) {
        wrong += SendMessage(two.window, WM_FORWARD, i, LPARAM(one.window)) != LRESULT(2 * i + 1);
        wrong += SendMessage(two.window, WM_FORWARD, i, LPARAM(here)) != LRESULT(2 * i + 1);
    }
    third.join();
    CHECK(wrong == 0);
    CHECK(Answerer::posted == 0);  // what was posted waits for its own turn
    CHECK(DestroyWindow(here));
}

TEST_CASE("a sender is not left waiting by a window that throws, dies or takes too long")
{
    Worker worker;
    CHECK(SendMessage(worker.window, WM_FAIL, 0, 0) == 0);
    uintptr_t answer = 7;
    // The window sleeps 200 ms, but the sender gives up after 20. The next message has to wait out
    // the rest of that sleep, well within its 5000 ms.
    CHECK(SendMessageTimeout(worker.window, WM_SLOW, 200, 0, SMTO_BLOCK, 20, &answer) == 0);
    CHECK(SendMessageTimeout(worker.window, WM_DOUBLE, 4, 0, 0, 5000, &answer) == 1);
    CHECK(answer == 8);
    CHECK(SendMessage(worker.window, WM_DIE, 0, 0) == 1);
    CHECK(SendMessage(worker.window, WM_DOUBLE, 4, 0) == 0);
    CHECK_FALSE(PostMessage(worker.window, WM_DOUBLE, 4, 0));
    CHECK_FALSE(IsWindow(worker.window));
}

TEST_CASE("a user who closes a window doesn't wait for the work of another thread")
{
    Worker worker;
    const HWND window = Answerer::make();
    MoveWindow(window, 0, 0, 100, 100, false);
    ShowWindow(window, SW_SHOW);
    // The wish to close is there before the work starts, so the worker's loop can find it through
    // UserWantsBreak and answer 1.
    QCloseEvent wish;
    QCoreApplication::sendEvent(NativeOf(window), &wish);
    CHECK(SendMessage(worker.window, WM_WORK, 0, 0) == 1);
    DestroyWindow(window);
}

TEST_CASE("messages come by kind, then in order, and filters leave the others")
{
    const HWND a = Answerer::make(), b = Answerer::make();
    // The timer is due before anything is posted, and the quit is asked for before the messages.
    // Yet the posted messages must come first, then the quit, then the timer.
    SetTimer(a, 5, 10, nullptr);
    std::this_thread::sleep_for(std::chrono::milliseconds(15));
    PostQuitMessage(3);
    for (const uint32_t message : {WM_NOTED, WM_DOUBLE, WM_NOTED})
        PostMessage(a, message, 1, 0);
    PostMessage(b, WM_DOUBLE, 2, 0);

    MSG m;
    // This only looks, so the message stays and is the one that the unfiltered GetMessage takes
    // below.
    CHECK(PeekMessage(&m, a, WM_DOUBLE, WM_DOUBLE, PM_NOREMOVE));
    CHECK(PeekMessage(&m, b, 0, 0, PM_REMOVE));
    CHECK((m.hwnd == b && m.wParam == 2));
    int removed = 0;
    while (PeekMessage(&m, 0, WM_NOTED, WM_NOTED, PM_REMOVE))
        removed++;
    CHECK(removed == 2);
    // Whoever takes only some is told of the end, too, but leaves it to the loop further out.
    CHECK(GetMessage(&m, 0, WM_NOTED, WM_NOTED) == 0);
    CHECK(GetMessage(&m, 0, 0, 0) == 1);
    CHECK(m.message == WM_DOUBLE);
    CHECK(GetMessage(&m, 0, 0, 0) == 0);
    CHECK(m.wParam == 3);
    CHECK(GetMessage(&m, 0, 0, 0) == 1);
    CHECK((m.message == WM_TIMER && m.wParam == 5));
    CHECK(DestroyWindow(a));
    std::this_thread::sleep_for(std::chrono::milliseconds(15));
    CHECK_FALSE(PeekMessage(&m, 0, 0, 0, PM_REMOVE));  // its timer went with it
    CHECK(DestroyWindow(b));
}

TEST_CASE("a loop that only looks for messages takes no processor time")
{
    const HWND window = Answerer::make();
    const auto begin = std::chrono::steady_clock::now();
    const clock_t used = clock();
    MSG m;
    while (std::chrono::steady_clock::now() - begin < std::chrono::milliseconds(400))
        PeekMessage(&m, window, WM_MOUSEFIRST, WM_MOUSELAST, PM_REMOVE);
    // clock() counts processor time, so less than 0.2 of the 0.4 seconds shows that a look that
    // finds nothing gives the processor away.
    CHECK(double(clock() - used) / CLOCKS_PER_SEC < 0.2);
    CHECK(DestroyWindow(window));
}

TEST_CASE("a message ends the sleep that waits for one")
{
    const HWND window = Answerer::make();
    MSG message;
    // Anything still waiting could end the first sleep before its 20 ms are over.
    while (PeekMessage(&message, 0, 0, 0, PM_REMOVE)) {}
    const uint32_t start = GetTickCount();
    SleepUntilMessage(20);
    CHECK(GetTickCount() - start >= 20);
    const std::jthread sender([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        PostMessage(window, WM_NOTED, 0, 0);
    });
    SleepUntilMessage(60'000);
    CHECK(GetTickCount() - start < 30'000);
    CHECK(PeekMessage(&message, window, WM_NOTED, WM_NOTED, PM_REMOVE));
    DestroyWindow(window);
}

TEST_CASE("timers come when their time is over, once however late, and never before")
{
    const HWND window = Answerer::make();
    Answerer::timers = 0;
    TestClock(0);
    SetTimer(window, 1, 1000, nullptr);
    // Each pair is the milliseconds that pass and the total of timer messages after them. 5000 ms
    // cover five periods but bring one message, and the next is due a full 1000 later: not after
    // 999, but after 1 more.
    for (const auto& [passes, count] : {std::pair{999, 0}, {1, 1}, {5000, 2}, {999, 2}, {1, 3}}) {
        TestClock(passes);
        TestPump(100);
        CHECK(Answerer::timers == count);
    }
    // Another thread may move the clock while this one waits.
    MSG m;
    // Nothing may be left over, or GetMessage below would return without waiting for the mover.
    CHECK_FALSE(PeekMessage(&m, 0, 0, 0, PM_REMOVE));
    std::thread mover([] {
        std::this_thread::sleep_for(std::chrono::milliseconds(30));
        TestClock(1000);
    });
    CHECK(GetMessage(&m, 0, 0, 0) == 1);
    CHECK(m.message == WM_TIMER);
    mover.join();
    KillTimer(window, 1);
    TestClock(-1);
    CHECK(DestroyWindow(window));
}
