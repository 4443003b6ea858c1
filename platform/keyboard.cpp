// Keys and the mouse.

#include "platform/inner/tree.h"

namespace platform {

// Answers calls for keys, mouse, caret, hooks and accelerators mostly with fixed values, leaving
// their arguments alone. Input given to PostInput is dropped, and takeInput reports that there is
// none. Key states alone are read from live data, the table of keys in queueHere, which nothing
// here writes.
bool takeInput(Queue&, MSG*, const Filter&, bool) { return false; }
void PostInput(Input) {}
bool TranslateMessage(const MSG*) { return false; }
// The cast turns a negative key into a huge number, so one comparison guards both ends of the
// table. -32768 is the top bit alone: a caller sees "down", never whether a key is toggled.
int16_t GetKeyState(int key) { return queueHere && uint32_t(key) < 256 && queueHere->keys[key] & 0x80 ? -32768 : 0; }
int16_t GetAsyncKeyState(int key) { return GetKeyState(key); }
int16_t VkKeyScan(char) { return -1; }
uint32_t MapVirtualKey(uint32_t, uint32_t) { return 0; }
bool GetCursorPos(POINT* screen) { *screen = {}; return true; }
bool SetCursorPos(int, int) { return false; }
HCURSOR SetCursor(HCURSOR) { return 0; }
// Without a module the number itself serves as the handle.
HCURSOR LoadCursor(HMODULE module, uint32_t id) { return module ? 0 : id; }
HCURSOR LoadCursor(HMODULE, const char*) { return 0; }
int ShowCursor(bool) { return 0; }
bool CreateCaret(HWND, HBITMAP, int, int) { return false; }
bool SetCaretPos(int, int) { return false; }
bool ShowCaret(HWND) { return false; }
bool HideCaret(HWND) { return false; }
bool DestroyCaret() { return false; }
HHOOK SetWindowsHookEx(int, HOOKPROC, HMODULE, uint32_t) { return 0; }
bool UnhookWindowsHookEx(HHOOK) { return false; }
LRESULT CallNextHookEx(HHOOK, int, WPARAM, LPARAM) { return 0; }
int TranslateAccelerator(HWND, HACCEL, const MSG*) { return 0; }
HACCEL LoadAccelerators(HMODULE, uint32_t) { return 0; }
HACCEL LoadAccelerators(HMODULE, const char*) { return 0; }
bool IsAccelerator(HACCEL, const MSG*, uint16_t*) { return false; }
bool ShowDragPicture(HBITMAP, HRGN, POINT) { return false; }
bool MoveDragPicture(POINT) { return false; }
bool HideDragPicture() { return false; }
bool MessageBeep(uint32_t) { return false; }

}
