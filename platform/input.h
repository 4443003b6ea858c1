// What the user does: focus, keyboard, mouse, and what he sees of it: caret,
// cursor, drag picture. Hooks and timers too.
#pragma once

#include "platform/window.h"

namespace platform {

using TIMERPROC = void (*)(HWND window, uint32_t message, uintptr_t id, uint32_t time);
using HOOKPROC = LRESULT (*)(int code, WPARAM wParam, LPARAM lParam);

// lParam of a journal hook.
struct EVENTMSG {
    uint32_t message, paramL, paramH, time;
    HWND hwnd;
};

constexpr int WH_JOURNALPLAYBACK = 1, WH_KEYBOARD = 2;
constexpr int HC_ACTION = 0, HC_GETNEXT = 1, HC_SKIP = 2, HC_NOREMOVE = 3, HC_SYSMODALON = 4, HC_SYSMODALOFF = 5;

// Key word of mouse messages
constexpr uint32_t MK_LBUTTON = 1, MK_RBUTTON = 2, MK_SHIFT = 4, MK_CONTROL = 8, MK_MBUTTON = 16;

// Virtual keys; letters and digits are their characters
constexpr int VK_LBUTTON = 1, VK_RBUTTON = 2, VK_CANCEL = 3, VK_MBUTTON = 4, VK_BACK = 8, VK_TAB = 9, VK_CLEAR = 12,
              VK_RETURN = 13, VK_SHIFT = 16, VK_CONTROL = 17, VK_MENU = 18, VK_PAUSE = 19, VK_CAPITAL = 20,
              VK_ESCAPE = 27, VK_SPACE = 32, VK_PRIOR = 33, VK_NEXT = 34, VK_END = 35, VK_HOME = 36, VK_LEFT = 37,
              VK_UP = 38, VK_RIGHT = 39, VK_DOWN = 40, VK_SELECT = 41, VK_PRINT = 42, VK_EXECUTE = 43, VK_SNAPSHOT = 44,
              VK_INSERT = 45, VK_DELETE = 46, VK_HELP = 47, VK_APPS = 93, VK_NUMPAD0 = 96, VK_MULTIPLY = 106,
              VK_ADD = 107, VK_SEPARATOR = 108, VK_SUBTRACT = 109, VK_DECIMAL = 110, VK_DIVIDE = 111, VK_F1 = 112,
              VK_F10 = 121, VK_F24 = 135, VK_NUMLOCK = 144, VK_SCROLL = 145, VK_LSHIFT = 160, VK_RSHIFT = 161,
              VK_LCONTROL = 162, VK_RCONTROL = 163, VK_LMENU = 164, VK_RMENU = 165;

// Flags of an entry in an accelerator table
constexpr uint8_t FVIRTKEY = 1, FNOINVERT = 2, FSHIFT = 4, FCONTROL = 8, FALT = 16;

// System shapes of LoadCursor
constexpr uint32_t IDC_ARROW = 32512, IDC_IBEAM = 32513, IDC_WAIT = 32514, IDC_CROSS = 32515, IDC_UPARROW = 32516,
                   IDC_SIZENWSE = 32642, IDC_SIZENESW = 32643, IDC_SIZEWE = 32644, IDC_SIZENS = 32645,
                   IDC_SIZEALL = 32646, IDC_NO = 32648, IDC_HAND = 32649, IDC_APPSTARTING = 32650, IDC_HELP = 32651;

#pragma GCC visibility push(default)

// Those that set a window answer the one before; 0 may also mean "refused".
HWND SetFocus(HWND window);
HWND GetFocus();
// The same, or the window into which the user has clicked since, while the program was busy: its keys wait for that
// one. 0 once he is in another program.
HWND GetFocusOfUser();
// Of the keys and clicks that wait nobody hears. Answers how many they were.
int ForgetInput();
// Nor of the letters that TranslateMessage has made of keys and that wait. The user's wish to close a window waits on.
int ForgetLetters();
HWND SetActiveWindow(HWND window);
HWND GetActiveWindow();
HWND SetCapture(HWND window);
bool ReleaseCapture();
HWND GetCapture();

// Bit 15: down; bit 0: toggled. The first at the message in hand, the second now.
int16_t GetKeyState(int key);
int16_t GetAsyncKeyState(int key);
// Key in the low byte, bit 8 Shift, 9 Ctrl, 10 Alt; -1 without a key.
int16_t VkKeyScan(char character);
uint32_t MapVirtualKey(uint32_t key, uint32_t kind);

bool GetCursorPos(POINT* screen);
bool SetCursorPos(int x, int y);
// Holds until the next WM_SETCURSOR; 0 hides. Answers the one before.
HCURSOR SetCursor(HCURSOR cursor);
// A system shape by its number (no module), else a module's resource.
HCURSOR LoadCursor(HMODULE module, uint32_t id);

// One caret for each thread, drawn by inverting.
bool CreateCaret(HWND window, HBITMAP unused, int width, int height);
bool SetCaretPos(int x, int y);
bool ShowCaret(HWND window);
bool HideCaret(HWND window);
bool DestroyCaret();

// Without a window the number is made and answered.
uintptr_t SetTimer(HWND window, uintptr_t id, uint32_t milliseconds, TIMERPROC call);
bool KillTimer(HWND window, uintptr_t id);

HHOOK SetWindowsHookEx(int kind, HOOKPROC call, HMODULE module, uint32_t thread);
bool UnhookWindowsHookEx(HHOOK hook);
LRESULT CallNextHookEx(HHOOK hook, int code, WPARAM wParam, LPARAM lParam);

// Whether the message was a key of the table; then its command has been sent.
int TranslateAccelerator(HWND window, HACCEL table, const MSG* message);
HACCEL LoadAccelerators(HMODULE module, uint32_t id);
// Looks up only.
bool IsAccelerator(HACCEL table, const MSG* message, uint16_t* command);

// A small picture that follows the pointer and lets clicks through. The region
// (0: all of it) tells which pixels are seen.
bool ShowDragPicture(HBITMAP picture, HRGN shape, POINT screen);
bool MoveDragPicture(POINT screen);
bool HideDragPicture();

bool MessageBeep(uint32_t kind);

#pragma GCC visibility pop

}
