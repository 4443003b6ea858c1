// A running store with a new book, whose page is painted into a window.
#pragma once

#include "base/display/paint.h"
#include "base/model/book.h"
#include "base/model/instance.h"
#include "base/store/files.h"
#include "base/tables/notice.h"
#include "bench/must.h"
#include "net/service.h"
#include "platform/draw.h"
#include "platform/process.h"
#include "platform/window.h"

#include <benchmark/benchmark.h>

#include <cstdlib>

// Puts a page of a new book into a real window, for benchmarks to work on. The constructor makes
// the window, starts the store's thread, ties an instance to the window and shows the first page;
// a Paint notice then comes back to receive, which supplies the device context and calls the
// painting. runBenchmarks surrounds this with PlatformRun and stops the thread when the benchmarks
// are through.
constexpr int twips = 15;  // to the pixel

struct ShownPage {
    ShownPage(int width, int height)
    {
        const WNDCLASS description{.lpfnWndProc = DefWindowProc, .lpszClassName = "Page"};
        RegisterClass(&description);
        const HWND window = CreateWindowEx(0, "Page", "", WS_POPUP | WS_VISIBLE, 0, 0, width, height, 0, 0, 0, nullptr);
        StartVlkNet3Thread();
        must(ask(CdbInit));
        instance = must(ask(CdbCreateInstance, receive, 1, 2));
        must(ask(CdbRegisterInstWindow, instance, window, noValue));
        BookDefaults defaults;
        // The book counts in twips: a width of 600 pixels becomes 9000.
        defaults.width = width * twips;
        defaults.height = height * twips;
        must(ask(CdbFileNew, instance, &defaults, 0));
        must(ask(CdbViewPage, instance, PageBy::Index, 0));
    }

    static ARG receive(Notice notice, ARG first, const NoticeBlock* block)
    {
        if (notice == Notice::Paint) {
            PAINTREC& record = *pointerIn<PAINTREC>(first);
            // The context is lent for the length of the callback alone and given back right after
            // it.
            record.hdc = GetDC(block->window);
            record.callback(&record, &record.rect, SRCCOPY);
            ReleaseDC(block->window, record.hdc);
        }
        return 1;
    }

    CDBID instance = 0;
};

inline int runBenchmarks(int argc, char** argv)
{
    benchmark::Initialize(&argc, argv);
    setenv("QT_QPA_PLATFORM", "offscreen", 0);
    return PlatformRun(argc, argv, [](HMODULE, const char*, int) {
        benchmark::RunSpecifiedBenchmarks();
        StopVlkNet3Thread();
        return 0;
    });
}
