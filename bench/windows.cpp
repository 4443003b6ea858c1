// What a message costs. Scripts send thousands for one page, and idle loops peek
// all the time.

#include "platform/input.h"
#include "platform/process.h"

#include <benchmark/benchmark.h>

#include <thread>

using namespace platform;

namespace {

// Measures sending messages within a thread and to another, peeking at an empty queue, making and
// ending windows, and painting many children. All windows share one class, registered by a static
// at the first call, so that repeated calls, also from another thread, don't register it again.
// paintChildren names the class itself and relies on having made the parent here first. The
// benchmarks run from measure, which main hands to PlatformRun.
HWND makeWindow(uint32_t style, HWND parent)
{
    static const WNDCLASS description{
        .lpfnWndProc = DefWindowProc, .hbrBackground = COLOR_WINDOW + 1, .lpszClassName = "Measured"};
    static const ATOM registered = RegisterClass(&description);
    (void)registered;
    return CreateWindowEx(0, "Measured", "", style, 0, 0, 300, 200, parent, 0, 0, nullptr);
}

void sendWithinThread(benchmark::State& state)
{
    const HWND window = makeWindow(WS_POPUP, 0);
    for (auto _ : state)
        benchmark::DoNotOptimize(SendMessage(window, WM_USER, 0, 0));
    DestroyWindow(window);
}
BENCHMARK(sendWithinThread);

void sendToThread(benchmark::State& state)
{
    std::atomic<HWND> window = 0;
    std::thread other([&] {
        window = makeWindow(WS_POPUP, 0);
        // GetMessage itself passes sent messages to the window while it waits, so the loop needs
        // no body.
        MSG m;
        while (GetMessage(&m, 0, 0, 0) > 0) {}
    });
    // The window must be made by the other thread, since a window's messages go to the thread that
    // made it.
    while (!window) {}
    for (auto _ : state)
        benchmark::DoNotOptimize(SendMessage(window, WM_USER, 0, 0));
    // Posted, since GetMessage returns 0 only for a WM_QUIT from the queue; without it join would
    // wait for ever.
    PostMessage(window, WM_QUIT, 0, 0);
    other.join();
}
BENCHMARK(sendToThread);

// More than 200 in a row would rest a while each, hence the posted one.
void peekEmptyQueue(benchmark::State& state)
{
    const HWND window = makeWindow(WS_POPUP | WS_VISIBLE, 0);
    MSG m;
    int peeks = 0;
    for (auto _ : state) {
        // Every 100th round, well below 200, and with the clock stopped. The queue is emptied
        // again, so the timed peek finds nothing.
        if (++peeks % 100 == 0) {
            state.PauseTiming();
            PostMessage(window, WM_USER, 0, 0);
            while (PeekMessage(&m, 0, 0, 0, PM_REMOVE))
                DispatchMessage(&m);
            state.ResumeTiming();
        }
        PeekMessage(&m, 0, 0, 0, PM_REMOVE);
    }
    DestroyWindow(window);
}
BENCHMARK(peekEmptyQueue);

void makeAndEndWindow(benchmark::State& state)
{
    const HWND parent = makeWindow(WS_POPUP | WS_VISIBLE, 0);
    for (auto _ : state)
        DestroyWindow(state.range(0) ? makeWindow(WS_CHILD | WS_VISIBLE, parent) : makeWindow(WS_POPUP, 0));
    DestroyWindow(parent);
}
BENCHMARK(makeAndEndWindow)->ArgName("child")->Arg(0)->Arg(1);

// A page with many fields: made, shown and painted.
void paintChildren(benchmark::State& state)
{
    for (auto _ : state) {
        const HWND parent = makeWindow(WS_POPUP | WS_VISIBLE | WS_CLIPCHILDREN, 0);
        // Rows of 50, without overlap: 2000 fields fill 40 rows and end at 299, 199, just inside
        // the parent of 300 by 200.
        for (int i = 0; i < state.range(0); i++)
            CreateWindowEx(0, "Measured", "", WS_CHILD | WS_VISIBLE | WS_CLIPSIBLINGS, i % 50 * 6, i / 50 * 5, 5, 4,
                           parent, 0, 0, nullptr);
        // Paints at once; otherwise the window would be gone before its turn to paint came.
        UpdateWindow(parent);
        DestroyWindow(parent);
    }
}
BENCHMARK(paintChildren)->Arg(50)->Arg(2000)->Unit(benchmark::kMillisecond);

int measure(HMODULE, const char*, int)
{
    benchmark::RunSpecifiedBenchmarks();
    return 0;
}

}

int main(int argc, char** argv)
{
    // Takes the benchmark options out of argv before PlatformRun gets the rest.
    benchmark::Initialize(&argc, argv);
    setenv("QT_QPA_PLATFORM", "offscreen", 0);
    return PlatformRun(argc, argv, measure);
}
