// Copies, pictures with a mask and lines of text, each beside what the outside
// library needs for the same.

#include "platform/font.h"
#include "platform/process.h"
#include "platform/window.h"

#include <benchmark/benchmark.h>

#include <QFont>
#include <QGlyphRun>
#include <QImage>
#include <QPainter>
#include <QRawFont>

#include <cstring>

using namespace platform;

namespace {

constexpr int width = 1024, height = 768;
// One picture is 1024 * 768 * 4 = 3,145,728 bytes.
constexpr int64_t bytes = int64_t{width} * height * 4;

// A window that is never shown to anybody but has its pixels.
struct Screen {
    Screen()
    {
        static const WNDCLASS description{
            .lpfnWndProc = DefWindowProc, .hbrBackground = COLOR_WINDOW + 1, .lpszClassName = "Measured"};
        // Each benchmark makes its own Screen, but a class name is registered once in a process,
        // hence the static.
        static const ATOM registered = RegisterClass(&description);
        (void)registered;
        // The window is twice as wide as a picture: the right half is the source of the copies and
        // the left half their target. A popup has no frame, so the whole width can be drawn on.
        window = CreateWindowEx(0, "Measured", "", WS_POPUP | WS_VISIBLE, 0, 0, 2 * width, height, 0, 0, 0, nullptr);
        UpdateWindow(window);
        context = GetDC(window);
    }
    ~Screen()
    {
        // The context belongs to the window, so it is given back before the window goes.
        ReleaseDC(window, context);
        DestroyWindow(window);
    }
    HWND window;
    HDC context;
};

void copyMemory(benchmark::State& state)
{
    std::vector<char> from(bytes, 1), to(bytes, 2);
    for (auto _ : state) {
        std::memcpy(to.data(), from.data(), bytes);
        // Makes the compiler assume that the memory is read, so that it can't drop the copy.
        benchmark::ClobberMemory();
    }
    state.SetBytesProcessed(state.iterations() * bytes);
}
BENCHMARK(copyMemory);

void copy(benchmark::State& state)
{
    const Screen screen;
    for (auto _ : state)
        BitBlt(screen.context, 0, 0, width, height, screen.context, width, 0, SRCCOPY);
    state.SetBytesProcessed(state.iterations() * bytes);
}
BENCHMARK(copy);

void copyByPainter(benchmark::State& state)
{
    QImage from(width, height, QImage::Format_RGB32), to(width, height, QImage::Format_RGB32);
    from.fill(Qt::red);
    for (auto _ : state) {
        QPainter painter(&to);
        // The pixels are replaced without blending, as SRCCOPY does. The painter is made in each
        // round, so its setting up is part of the measured time.
        painter.setCompositionMode(QPainter::CompositionMode_Source);
        painter.drawImage(0, 0, from);
    }
    state.SetBytesProcessed(state.iterations() * bytes);
}
BENCHMARK(copyByPainter);

// The mask lets the ground through, then the picture is added to it.
void maskedCopy(benchmark::State& state)
{
    const Screen screen;
    for (auto _ : state) {
        // Both steps read the same source, so the result is that source: ground 0xF0 and picture
        // 0x3C give 0x30 after the first step and 0x3C after the second. What counts here is the
        // cost of the two passes.
        BitBlt(screen.context, 0, 0, width, height, screen.context, width, 0, SRCAND);
        BitBlt(screen.context, 0, 0, width, height, screen.context, width, 0, SRCPAINT);
    }
    // The picture is counted once although it is passed over twice, so the rate stands beside that
    // of a plain copy as the rate of finished pictures.
    state.SetBytesProcessed(state.iterations() * bytes);
}
BENCHMARK(maskedCopy);

void maskedCopyByPainter(benchmark::State& state)
{
    QImage from(width, height, QImage::Format_RGB32), to(width, height, QImage::Format_RGB32);
    from.fill(Qt::red);
    for (auto _ : state) {
        QPainter painter(&to);
        painter.setCompositionMode(QPainter::RasterOp_SourceAndDestination);
        painter.drawImage(0, 0, from);
        painter.setCompositionMode(QPainter::RasterOp_SourceOrDestination);
        painter.drawImage(0, 0, from);
    }
    state.SetBytesProcessed(state.iterations() * bytes);
}
BENCHMARK(maskedCopyByPainter);

constexpr std::string_view line = "The quick brown fox jumps over the lazy dog, twice a day.";

void textLine(benchmark::State& state)
{
    const Screen screen;
    // A negative height means the height of the letters without the space above them, which
    // setPixelSize(16) means in textLineByPainter too.
    const HFONT font = CreateFont(-16, 0, 0, 0, FW_NORMAL, 0, 0, 0, 0, 0, 0, 0, 0, "Arial");
    SelectObject(screen.context, font);
    // Only the pixels of the letters are drawn, so no time goes into filling a background.
    SetBkMode(screen.context, TRANSPARENT);
    for (auto _ : state)
        TextOut(screen.context, 10, 10, line.data(), int(line.size()));
}
BENCHMARK(textLine);

void textLineByPainter(benchmark::State& state)
{
    QFont font("Liberation Sans");
    font.setPixelSize(16);
    // Converted outside the loop, so that only the drawing is timed.
    const QString text = QString::fromLatin1(line.data(), qsizetype(line.size()));
    QImage to(width, height, QImage::Format_RGB32);
    to.fill(Qt::white);
    for (auto _ : state) {
        QPainter painter(&to);
        painter.setFont(font);
        // The painter takes y as the baseline, whereas TextOut takes it as the top of the line,
        // hence 30 here and 10 there.
        painter.drawText(10, 30, text);
    }
}
BENCHMARK(textLineByPainter);

void textExtent(benchmark::State& state)
{
    const Screen screen;
    SIZE extent;
    for (auto _ : state)
        GetTextExtentPoint32(screen.context, line.data(), int(line.size()), &extent);
}
BENCHMARK(textExtent);

// A page opens with many of them.
void newFont(benchmark::State& state)
{
    const Screen screen;
    // The size is raised before each use, so 200 rounds ask for 2 to 201 pixels and no round can
    // profit from a font of the same size made by an earlier one. The fixed number of rounds keeps
    // the sizes within that range.
    int size = 1;
    TEXTMETRIC metrics;
    for (auto _ : state) {
        const HFONT font = CreateFont(-++size, 0, 0, 0, FW_NORMAL, 0, 0, 0, 0, 0, 0, 0, 0, "Arial");
        const HGDIOBJ before = SelectObject(screen.context, font);
        GetTextMetrics(screen.context, &metrics);
        // A font mustn't be deleted while a context has it selected, so the former one is put back
        // first.
        SelectObject(screen.context, before);
        DeleteObject(font);
    }
}
BENCHMARK(newFont)->Iterations(200);

void fillSmall(benchmark::State& state)
{
    const Screen screen;
    // The right and bottom edges are outside, so this is 16 by 16 pixels.
    const RECT rect{10, 10, 26, 26};
    for (auto _ : state)
        FillRect(screen.context, &rect, HBRUSH(GetStockObject(GRAY_BRUSH)));
}
BENCHMARK(fillSmall);

int measure(HMODULE, const char*, int)
{
    benchmark::RunSpecifiedBenchmarks();
    return 0;
}

}

int main(int argc, char** argv)
{
    benchmark::Initialize(&argc, argv);
    setenv("QT_QPA_PLATFORM", "offscreen", 0);
    return PlatformRun(argc, argv, measure);
}
