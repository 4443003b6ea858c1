// A frame on a real desktop that tells on standard output what happens to it. With an argument it begins maximised.
// Started by a test, which works it from outside.

#include "platform/inner/xserver.h"
#include "platform/input.h"
#include "platform/process.h"

#include <cstdio>
#include <thread>

using namespace platform;

namespace {

// Standard output into a pipe is held back until its buffer fills, so each line is flushed at once
// for the test that waits for it.
void tell(const char* what, intptr_t a, intptr_t b)
{
    std::printf("%s %ld %ld\n", what, long(a), long(b));
    std::fflush(stdout);
}

// As while a script runs: no message is read, and another thread looks at the keys.
void stayBusyUntilBothShiftKeys()
{
    // The join keeps the window's thread here, so no message is handled until the polling thread
    // has seen both keys down in the same pass. GetAsyncKeyState is negative while a key is held.
    std::thread([] {
        while (GetAsyncKeyState(VK_LSHIFT) >= 0 || GetAsyncKeyState(VK_RSHIFT) >= 0)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }).join();
    tell("broken", 0, 0);
}

LRESULT procedure(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    // Both halves are cast to signed 16 bits, so that a position left of or above the screen stays
    // negative: 0xFFFF becomes -1.
    const int low = int16_t(LOWORD(uintptr_t(lParam))), high = int16_t(HIWORD(uintptr_t(lParam)));
    switch (message) {
    case WM_GETMINMAXINFO: {
        // The default handling goes first, so the smallest size set after it is the one that
        // stands.
        const LRESULT result = DefWindowProc(window, message, wParam, lParam);
        reinterpret_cast<MINMAXINFO*>(lParam)->ptMinTrackSize = {250, 180};
        return result;
    }
    case WM_SIZE:
        tell(wParam == SIZE_MINIMIZED ? "minimised" : wParam == SIZE_MAXIMIZED ? "maximised" : "size", low, high);
        break;
    case WM_MOVE:
        tell("move", low, high);
        break;
    case WM_SYSCOMMAND:
        // The second number is the window's state before the command takes effect, since the
        // default procedure runs only afterwards: 0 for normal, 1 for maximised, 2 for minimised.
        tell("command", intptr_t(wParam), IsZoomed(window) + 2 * IsIconic(window));
        break;
    case WM_ACTIVATEAPP:
        tell("app", intptr_t(wParam), 0);
        break;
    case WM_ACTIVATE:
        tell("activate", LOWORD(wParam), 0);
        break;
    case WM_LBUTTONDOWN:
        tell("press", low, high);
        break;
    case WM_RBUTTONDOWN:
        // The popup is of the same class, so its messages come through this procedure too. Its
        // WS_POPUP style is what turns "char" into "list" below.
        CreateWindowEx(WS_EX_TOOLWINDOW, "Desktop", "", WS_POPUP | WS_VISIBLE, 300, 300, 100, 50, window, 0, 0,
                       nullptr);
        break;
    case WM_CHAR:
        tell(GetWindowLong(window, GWL_STYLE) & WS_POPUP ? "list" : "char", intptr_t(wParam), 0);
        if (wParam == 'z')
            stayBusyUntilBothShiftKeys();
        break;
    case WM_DESTROY:
        tell("end", 0, 0);
        PostQuitMessage(0);
        break;
    }
    return DefWindowProc(window, message, wParam, lParam);
}

int run(HMODULE, const char* arguments, int)
{
    const WNDCLASS description{
        .lpfnWndProc = procedure, .hCursor = IDC_ARROW, .hbrBackground = COLOR_WINDOW + 1, .lpszClassName = "Desktop"};
    RegisterClass(&description);
    const HWND frame = CreateWindowEx(0, "Desktop", "Frame on the desktop", WS_OVERLAPPEDWINDOW | WS_VSCROLL, 100, 80,
                                      400, 300, 0, 0, 0, nullptr);
    CreateWindowEx(0, "ScrollBar", "", WS_CHILD | WS_VISIBLE, 20, 30, 200, 17, frame, 0, 0, nullptr);
    ShowWindow(frame, *arguments ? SW_SHOWMAXIMIZED : SW_SHOW);
    RECT r;
    GetWindowRect(frame, &r);
    POINT client;
    ClientToScreen(frame, &client);
    tell("place", r.left, r.top);
    tell("client", client.x, client.y);
    const uint32_t before = desktopNow();
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    // Allows for a coarse clock: 30 of the 50 milliseconds slept are enough. The unsigned
    // difference stays right when the counter wraps.
    tell("time", desktopNow() - before >= 30, 0);
    MSG m;
    while (GetMessage(&m, 0, 0, 0) > 0) {
        TranslateMessage(&m);
        DispatchMessage(&m);
    }
    return 0;
}

}

int main(int argc, char** argv) { return PlatformRun(argc, argv, run); }
