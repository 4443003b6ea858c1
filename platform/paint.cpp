// Update regions and drawing on windows.

#include "platform/inner/tree.h"

namespace platform {

HDC GetDC(HWND) { return 0; }
HDC GetWindowDC(HWND) { return 0; }
int ReleaseDC(HWND, HDC) { return 0; }
HDC BeginPaint(HWND, PAINTSTRUCT* paint) { *paint = {}; return 0; }
bool EndPaint(HWND, const PAINTSTRUCT*) { return true; }
bool InvalidateRect(HWND window, const RECT*, bool) { return IsWindow(window); }
bool InvalidateRgn(HWND window, HRGN, bool) { return IsWindow(window); }
bool ValidateRect(HWND window, const RECT*) { return IsWindow(window); }
bool ValidateRgn(HWND window, HRGN) { return IsWindow(window); }
bool GetUpdateRect(HWND, RECT* rect, bool) { if (rect) *rect = {}; return false; }
int GetUpdateRgn(HWND, HRGN, bool) { return 1; }
bool UpdateWindow(HWND window) { return IsWindow(window); }
bool LockWindowUpdate(HWND) { return true; }
bool ScrollWindow(HWND window, int, int, const RECT*, const RECT*) { return IsWindow(window); }
bool takePaint(Queue&, MSG*, const Filter&) { return false; }

bool SetScrollRange(HWND, int, int, int, bool) { return false; }
int SetScrollPos(HWND, int, int, bool) { return 0; }
bool GetScrollRange(HWND, int, int*, int*) { return false; }
int GetScrollPos(HWND, int) { return 0; }
bool ShowScrollBar(HWND, int, bool) { return false; }
HWND WindowFromPoint(POINT) { return 0; }

}
