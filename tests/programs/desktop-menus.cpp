// A frame with a menu, scroll bars, controls and a dialog on a real desktop. It
// tells on standard output what its user did. Started by a test.

#include "platform/control.h"
#include "platform/inner/queue.h"
#include "platform/input.h"
#include "platform/menu.h"
#include "platform/process.h"
#include "util/config.h"

#include <cstdio>

using namespace platform;

namespace {

// Name, Fail and Change are menu commands; Loud and Text are the ids 10 and 11 in the dialog
// template below.
enum : uint32_t { Name = 1, Fail, Change, Loud = 10, Text = 11 };

// The flush matters when output goes to a pipe: it is buffered there, and a reader would wait for
// the line.
void tell(const std::string& what)
{
    std::printf("%s\n", what.c_str());
    std::fflush(stdout);
}

intptr_t nameDialog(HWND dialog, uint32_t message, WPARAM wParam, LPARAM)
{
    if (message == WM_INITDIALOG)
        return 1;
    if (message != WM_COMMAND)
        return 0;
    // The items are read before EndDialog, while the dialog still has them.
    if (LOWORD(wParam) == IDOK)
        tell("name " + GetDlgItemText(dialog, Text) + (IsDlgButtonChecked(dialog, Loud) ? " loud" : ""));
    // OK is 1 and Cancel is 2, and each closes the dialog with its own id as the result. Messages
    // of the items 10 and 11 leave it open.
    if (LOWORD(wParam) <= IDCANCEL)
        EndDialog(dialog, LOWORD(wParam));
    return 1;
}

// With an owner that is not on the desktop itself.
void popUp(HWND window, int x, int y)
{
    // Mouse messages count from the client area, but the menu and its owner are placed in screen
    // coordinates.
    POINT at = {x, y};
    ClientToScreen(window, &at);
    const HMENU menu = CreatePopupMenu();
    AppendMenu(menu, MF_STRING, 21, "First");
    AppendMenu(menu, MF_STRING, 22, "Second");
    const HWND owner = CreateWindowEx(0, "Static", "", WS_POPUP | WS_VISIBLE, at.x, at.y, CW_USEDEFAULT, CW_USEDEFAULT,
                                      window, 0, 0, nullptr);
    // Without TPM_RETURNCMD the choice is posted to the owner as WM_COMMAND, not returned.
    TrackPopupMenu(menu, TPM_RIGHTBUTTON, at.x, at.y, 0, owner, nullptr);
    MSG m;
    // Takes the posted choice out of the queue before the owner is destroyed. Picking "Second"
    // tells "chosen 22"; closing the menu without a choice tells "chosen 0".
    const bool chosen = PeekMessage(&m, owner, WM_COMMAND, WM_COMMAND, PM_REMOVE | PM_NOYIELD);
    tell("chosen " + std::to_string(chosen ? m.wParam : 0));
    DestroyWindow(owner);
    DestroyMenu(menu);
}

LRESULT procedure(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    // The halves are signed: during a capture the mouse can be left of or above the window, and
    // 0xFFFB must read as -5.
    const int x = int16_t(LOWORD(uintptr_t(lParam))), y = int16_t(HIWORD(uintptr_t(lParam)));
    switch (message) {
    case WM_LBUTTONDOWN:
        // With the capture, the release arrives here even if the button comes up outside the
        // window, so a drag still ends in "dropped".
        SetCapture(window);
        return 0;
    case WM_LBUTTONUP:
        ReleaseCapture();
        tell("dropped " + std::to_string(x) + ' ' + std::to_string(y));
        return 0;
    case WM_RBUTTONUP:
        popUp(window, x, y);
        return 0;
    case WM_VSCROLL:
        // The low word is the kind of scrolling; one line down tells "scroll 1".
        tell("scroll " + std::to_string(LOWORD(wParam)));
        return 0;
    case WM_COMMAND:
        // Compares the whole wParam: a menu command has 0 in its high word. The edit and the
        // button in the frame have id 0, so their notifications match none of the commands.
        // Confirming the dialog tells "name ..." first and then "dialog 1".
        if (wParam == Name)
            tell("dialog "
                 + std::to_string(
                     DialogBoxIndirectParam(0,
                                            "dialog 0 0 150 60 \"Name\" style=0x80C800C0 font=8,\"MS Shell Dlg\"\n"
                                            "static -1 8 9 30 8 \"&Name:\"\n"
                                            "edit 11 40 7 100 12 \"\" style=0x10080\n"
                                            "button 10 40 24 60 10 \"&Loud\" style=0x10003\n"
                                            "button 1 40 40 48 14 \"OK\" style=0x10001\n"
                                            "button 2 92 40 48 14 \"Cancel\" style=0x10000\n",
                                            window, nameDialog, 0)));
        if (wParam == Change)
            tell("change");
        if (wParam == Fail)
            VellumiaFatal("desktop", 5, 1);
        return 0;
    }
    return DefWindowProc(window, message, wParam, lParam);
}

int run(HMODULE, const char*, int)
{
    const WNDCLASS description{
        .lpfnWndProc = procedure, .hCursor = IDC_ARROW, .hbrBackground = COLOR_WINDOW + 1, .lpszClassName = "Desktop"};
    RegisterClass(&description);
    const HMENU bar = CreateMenu(), file = CreatePopupMenu(), more = CreatePopupMenu();
    AppendMenu(more, MF_STRING | MF_GRAYED, 4, "&Nothing");
    AppendMenu(more, MF_STRING | MF_CHECKED, 5, "&Something");
    AppendMenu(file, MF_STRING, Name, "&Name...\tCtrl+N");
    AppendMenu(file, MF_POPUP, more, "&More");
    AppendMenu(file, MF_SEPARATOR, 0, nullptr);
    AppendMenu(file, MF_STRING, Fail, "&Fail");
    AppendMenu(bar, MF_POPUP, file, "&File");
    // The same popup hangs in File and in the bar, so its items can be reached by two ways.
    AppendMenu(bar, MF_POPUP, more, "&View");
    // The byte C4 is a capital A with umlaut in Windows-1252. The item has no popup, so choosing
    // it in the bar sends Change at once.
    AppendMenu(bar, MF_STRING, Change, "&\xC4ndern");
    const HWND frame =
        CreateWindowEx(0, "Desktop", "Menus on the desktop", WS_OVERLAPPEDWINDOW | WS_VSCROLL | WS_HSCROLL, 100, 80,
                       400, 300, 0, bar, 0, nullptr);
    CreateWindowEx(WS_EX_CLIENTEDGE, "Edit", "Text", WS_CHILD | WS_VISIBLE, 200, 20, 120, 21, frame, 0, 0, nullptr);
    CreateWindowEx(0, "Button", "Button", WS_CHILD | WS_VISIBLE, 200, 60, 75, 23, frame, 0, 0, nullptr);
    ShowWindow(frame, SW_SHOW);
    // Told only after the frame is shown, so a test can wait for this line before it sends input.
    tell("ready");
    // The procedure posts no quit message; the condition turns true when closing has destroyed the
    // frame.
    Pump([&] { return !IsWindow(frame); });
    return 0;
}

}

int main(int argc, char** argv) { return PlatformRun(argc, argv, run); }
