// Shows a window with a text in it, says so, and ends. Started by a benchmark.

#include "platform/font.h"
#include "platform/process.h"
#include "platform/window.h"

#include <unistd.h>

using namespace platform;

namespace {

LRESULT procedure(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    if (message != WM_PAINT)
        return DefWindowProc(window, message, wParam, lParam);
    PAINTSTRUCT paint;
    TextOut(BeginPaint(window, &paint), 20, 20, "First window", 12);
    EndPaint(window, &paint);
    PostQuitMessage(0);
    return 0;
}

int run(HMODULE, const char*, int show)
{
    const WNDCLASS description{.lpfnWndProc = procedure, .hbrBackground = COLOR_WINDOW + 1, .lpszClassName = "First"};
    RegisterClass(&description);
    const HWND window = CreateWindowEx(0, "First", "First", WS_OVERLAPPEDWINDOW, 100, 100, 600, 400, 0, 0, 0, nullptr);
    ShowWindow(window, show);
    MSG m;
    while (GetMessage(&m, 0, 0, 0) > 0)
        DispatchMessage(&m);
    PeekMessage(&m, 0, 0, 0, PM_NOREMOVE);  // brings it to the screen
    return write(1, "!", 1) == 1 ? 0 : 1;
}

}

int main(int argc, char** argv) { return PlatformRun(argc, argv, run); }
