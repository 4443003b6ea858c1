// Windows and messages. A window is a number from 1 to 65,535; 0 is none.
// What happens to it reaches its procedure as messages, on the thread that made
// it. input.h has focus, keyboard, mouse and timers.
//
// Every thread may have windows and a message queue. Only those of the
// user-interface thread are ever shown; the others are addresses for messages.
#pragma once

#include "platform/types.h"

namespace platform {

using WNDPROC = LRESULT (*)(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam);
using WNDENUMPROC = bool (*)(HWND window, LPARAM parameter);  // false ends the enumeration

// GetMessage and PeekMessage fill it in; TranslateMessage and DispatchMessage read it. A message
// from PostThreadMessage has no window, so hwnd is 0.
struct MSG {
    HWND hwnd = 0;
    uint32_t message = 0;
    WPARAM wParam = 0;
    LPARAM lParam = 0;
    uint32_t time = 0;
    POINT pt;
};

// Everything starts at 0, so a caller sets only what the class needs before RegisterClass.
struct WNDCLASS {
    uint32_t style = 0;
    WNDPROC lpfnWndProc = nullptr;
    int cbClsExtra = 0;
    int cbWndExtra = 0;  // 4 bytes stand for one slot of GetWindowLong, which holds a pointer
    HMODULE hInstance = 0;
    HICON hIcon = 0;
    HCURSOR hCursor = 0;
    // The 1 is added because COLOR_SCROLLBAR is 0 and would read as no brush: COLOR_WINDOW, 5, is
    // given as 6.
    HBRUSH hbrBackground = 0;  // or a system colour + 1; 0: nothing is erased
    const char* lpszMenuName = nullptr;
    const char* lpszClassName = nullptr;
};

// lParam of WM_CREATE and WM_NCCREATE.
struct CREATESTRUCT {
    // The last argument of CreateWindowEx, by which a procedure gets at its own data while the
    // window is being made.
    void* lpCreateParams;
    HMODULE hInstance;
    HMENU hMenu;
    HWND hwndParent;
    // In the reverse order of the arguments of CreateWindowEx; a list of initial values must
    // follow this one.
    int cy, cx, y, x;
    uint32_t style;
    const char* lpszName;
    const char* lpszClass;
    uint32_t dwExStyle;
};

// lParam of WM_GETMINMAXINFO. The procedure changes in place the limits it wants to set.
struct MINMAXINFO {
    POINT ptReserved, ptMaxSize, ptMaxPosition, ptMinTrackSize, ptMaxTrackSize;
};

// lParam of WM_WINDOWPOSCHANGED. The flags are those of SetWindowPos: with SWP_NOMOVE or
// SWP_NOSIZE set, the position or the size hasn't changed.
struct WINDOWPOS {
    HWND hwnd, hwndInsertAfter;
    int x, y, cx, cy;
    uint32_t flags;
};

// lParam of WM_NCCALCSIZE when wParam is 1; a RECT when it is 0.
struct NCCALCSIZE_PARAMS {
    // On entry the new window rectangle, the old one and the old client area. The procedure
    // replaces the first with the new client area.
    RECT rgrc[3];
    WINDOWPOS* lppos;
};

// BeginPaint fills it in, and EndPaint needs the same one back. Drawing outside rcPaint is wasted.
struct PAINTSTRUCT {
    HDC hdc = 0;
    bool fErase = false;  // the procedure must erase by itself
    RECT rcPaint;
};

// lParam of WM_COPYDATA. The bytes are valid during the call.
struct COPYDATASTRUCT {
    uintptr_t dwData;
    uint32_t cbData;
    const void* lpData;
};

// Messages
constexpr uint32_t WM_NULL = 0, WM_CREATE = 1, WM_DESTROY = 2, WM_MOVE = 3, WM_SIZE = 5, WM_ACTIVATE = 6,
                   WM_SETFOCUS = 7, WM_KILLFOCUS = 8, WM_ENABLE = 10, WM_SETREDRAW = 11, WM_SETTEXT = 12,
                   WM_GETTEXT = 13, WM_GETTEXTLENGTH = 14, WM_PAINT = 15, WM_CLOSE = 16, WM_QUERYENDSESSION = 17,
                   WM_QUIT = 18, WM_QUERYOPEN = 19, WM_ERASEBKGND = 20, WM_SYSCOLORCHANGE = 21, WM_ENDSESSION = 22,
                   WM_SHOWWINDOW = 24, WM_WININICHANGE = 26, WM_DEVMODECHANGE = 27, WM_ACTIVATEAPP = 28,
                   WM_FONTCHANGE = 29, WM_TIMECHANGE = 30, WM_CANCELMODE = 31, WM_SETCURSOR = 32, WM_MOUSEACTIVATE = 33,
                   WM_CHILDACTIVATE = 34, WM_GETMINMAXINFO = 36, WM_ICONERASEBKGND = 39, WM_NEXTDLGCTL = 40,
                   WM_DRAWITEM = 43, WM_MEASUREITEM = 44, WM_DELETEITEM = 45, WM_VKEYTOITEM = 46, WM_CHARTOITEM = 47,
                   WM_SETFONT = 48, WM_GETFONT = 49, WM_QUERYDRAGICON = 55, WM_COMPAREITEM = 57, WM_COMPACTING = 65,
                   WM_WINDOWPOSCHANGED = 71, WM_COPYDATA = 74, WM_NOTIFY = 78, WM_HELP = 83, WM_GETICON = 127,
                   WM_SETICON = 128, WM_NCCREATE = 129, WM_NCDESTROY = 130, WM_NCCALCSIZE = 131, WM_NCHITTEST = 132,
                   WM_NCPAINT = 133, WM_NCACTIVATE = 134, WM_GETDLGCODE = 135, WM_NCMOUSEMOVE = 160,
                   WM_NCLBUTTONDOWN = 161, WM_NCLBUTTONUP = 162, WM_NCLBUTTONDBLCLK = 163, WM_NCRBUTTONDOWN = 164,
                   WM_NCRBUTTONUP = 165, WM_NCRBUTTONDBLCLK = 166, WM_NCMBUTTONDOWN = 167, WM_NCMBUTTONUP = 168,
                   WM_NCMBUTTONDBLCLK = 169, WM_KEYFIRST = 256, WM_KEYDOWN = 256, WM_KEYUP = 257, WM_CHAR = 258,
                   WM_DEADCHAR = 259, WM_SYSKEYDOWN = 260, WM_SYSKEYUP = 261, WM_SYSCHAR = 262, WM_SYSDEADCHAR = 263,
                   WM_KEYLAST = 264, WM_INITDIALOG = 272, WM_COMMAND = 273, WM_SYSCOMMAND = 274, WM_TIMER = 275,
                   WM_HSCROLL = 276, WM_VSCROLL = 277, WM_INITMENU = 278, WM_INITMENUPOPUP = 279, WM_MENUSELECT = 287,
                   WM_MENUCHAR = 288, WM_ENTERIDLE = 289, WM_CTLCOLORMSGBOX = 306, WM_CTLCOLOREDIT = 307,
                   WM_CTLCOLORLISTBOX = 308, WM_CTLCOLORBTN = 309, WM_CTLCOLORDLG = 310, WM_CTLCOLORSCROLLBAR = 311,
                   WM_CTLCOLORSTATIC = 312, WM_MOUSEFIRST = 512, WM_MOUSEMOVE = 512, WM_LBUTTONDOWN = 513,
                   WM_LBUTTONUP = 514, WM_LBUTTONDBLCLK = 515, WM_RBUTTONDOWN = 516, WM_RBUTTONUP = 517,
                   WM_RBUTTONDBLCLK = 518, WM_MBUTTONDOWN = 519, WM_MBUTTONUP = 520, WM_MBUTTONDBLCLK = 521,
                   WM_MOUSEWHEEL = 522, WM_MOUSELAST = 522, WM_PARENTNOTIFY = 528, WM_ENTERMENULOOP = 529,
                   WM_EXITMENULOOP = 530, WM_ENTERSIZEMOVE = 561, WM_EXITSIZEMOVE = 562, WM_CUT = 768, WM_COPY = 769,
                   WM_PASTE = 770, WM_CLEAR = 771, WM_UNDO = 772, WM_RENDERFORMAT = 773, WM_RENDERALLFORMATS = 774,
                   WM_DESTROYCLIPBOARD = 775, WM_QUERYNEWPALETTE = 783, WM_PALETTEISCHANGING = 784,
                   WM_PALETTECHANGED = 785, WM_DDE_INITIATE = 992, WM_DDE_TERMINATE = 993, WM_DDE_ADVISE = 994,
                   WM_DDE_UNADVISE = 995, WM_DDE_ACK = 996, WM_DDE_DATA = 997, WM_DDE_REQUEST = 998, WM_DDE_POKE = 999,
                   WM_DDE_EXECUTE = 1000, WM_USER = 1024;

// Styles
constexpr uint32_t WS_OVERLAPPED = 0, WS_POPUP = 0x80000000, WS_CHILD = 0x40000000, WS_MINIMIZE = 0x20000000,
                   WS_VISIBLE = 0x10000000, WS_DISABLED = 0x08000000, WS_CLIPSIBLINGS = 0x04000000,
                   WS_CLIPCHILDREN = 0x02000000, WS_MAXIMIZE = 0x01000000, WS_CAPTION = 0x00C00000,
                   WS_BORDER = 0x00800000, WS_DLGFRAME = 0x00400000, WS_VSCROLL = 0x00200000, WS_HSCROLL = 0x00100000,
                   WS_SYSMENU = 0x00080000, WS_THICKFRAME = 0x00040000, WS_GROUP = 0x00020000, WS_TABSTOP = 0x00010000,
                   WS_MINIMIZEBOX = 0x00020000, WS_MAXIMIZEBOX = 0x00010000, WS_OVERLAPPEDWINDOW = 0x00CF0000,
                   WS_POPUPWINDOW = 0x80880000, WS_EX_DLGMODALFRAME = 1, WS_EX_NOPARENTNOTIFY = 4, WS_EX_TOPMOST = 8,
                   WS_EX_TRANSPARENT = 0x20, WS_EX_TOOLWINDOW = 0x80, WS_EX_WINDOWEDGE = 0x100,
                   WS_EX_CLIENTEDGE = 0x200, WS_EX_STATICEDGE = 0x20000, CS_VREDRAW = 1, CS_HREDRAW = 2, CS_DBLCLKS = 8,
                   CS_OWNDC = 0x20, CS_CLASSDC = 0x40, CS_PARENTDC = 0x80, CS_NOCLOSE = 0x200, CS_SAVEBITS = 0x800,
                   CS_BYTEALIGNCLIENT = 0x1000, CS_BYTEALIGNWINDOW = 0x2000, CS_GLOBALCLASS = 0x4000;

// The lowest int, -2,147,483,648, which no real coordinate takes. The literal alone is unsigned,
// hence the cast.
constexpr int CW_USEDEFAULT = int(0x80000000);

// SetWindowPos: where in the order, and flags
constexpr HWND HWND_TOP = 0, HWND_BOTTOM = 1, HWND_TOPMOST = 0xFFFFFFFF, HWND_NOTOPMOST = 0xFFFFFFFE;
// As the destination of a message it stands for all top-level windows.
constexpr HWND HWND_BROADCAST = 0xFFFF;
// The SWP_NO flags switch off what happens otherwise, so 0 moves, sizes, reorders and activates.
// To do nothing but show a window without activating it takes 1 + 2 + 4 + 0x10 + 0x40 = 0x57.
constexpr uint32_t SWP_NOSIZE = 1, SWP_NOMOVE = 2, SWP_NOZORDER = 4, SWP_NOREDRAW = 8, SWP_NOACTIVATE = 0x10,
                   SWP_FRAMECHANGED = 0x20, SWP_SHOWWINDOW = 0x40, SWP_HIDEWINDOW = 0x80, SWP_NOCOPYBITS = 0x100,
                   SWP_NOOWNERZORDER = 0x200, SWP_NOSENDCHANGING = 0x400;

// Values for ShowWindow, not bits to combine. SW_SHOWMAXIMIZED and SW_MAXIMIZE are both 3, so one
// switch can't have a case for each.
constexpr int SW_HIDE = 0, SW_SHOWNORMAL = 1, SW_SHOWMINIMIZED = 2, SW_SHOWMAXIMIZED = 3, SW_MAXIMIZE = 3,
              SW_SHOWNOACTIVATE = 4, SW_SHOW = 5, SW_MINIMIZE = 6, SW_SHOWMINNOACTIVE = 7, SW_SHOWNA = 8,
              SW_RESTORE = 9, SW_SHOWDEFAULT = 10;
// lParam of WM_SHOWWINDOW that comes from the parent or owner
constexpr int SW_PARENTCLOSING = 1, SW_PARENTOPENING = 3;
// wParam of WM_SIZE
constexpr int SIZE_RESTORED = 0, SIZE_MINIMIZED = 1, SIZE_MAXIMIZED = 2;

// GetWindowLong; from 0 on the extra bytes
constexpr int GWL_WNDPROC = -4, GWL_HINSTANCE = -6, GWL_HWNDPARENT = -8, GWL_ID = -12, GWL_STYLE = -16,
              GWL_EXSTYLE = -20, GWL_USERDATA = -21;
// For GetWindow. The first four walk among siblings in their order from top to bottom, the last
// two leave it.
constexpr uint32_t GW_HWNDFIRST = 0, GW_HWNDLAST = 1, GW_HWNDNEXT = 2, GW_HWNDPREV = 3, GW_OWNER = 4, GW_CHILD = 5;

// PM_NOREMOVE is 0 and can't be tested as a bit; without PM_REMOVE the message stays in the queue
// and is found again.
constexpr uint32_t PM_NOREMOVE = 0, PM_REMOVE = 1, PM_NOYIELD = 2;
// SMTO_BLOCK keeps the waiting thread from running what others send to it; SMTO_NORMAL, being 0,
// is merely the lack of the other bits.
constexpr uint32_t SMTO_NORMAL = 0, SMTO_BLOCK = 1, SMTO_ABORTIFHUNG = 2;

// Answers of WM_NCHITTEST, WM_MOUSEACTIVATE
constexpr int HTERROR = -2, HTTRANSPARENT = -1, HTNOWHERE = 0, HTCLIENT = 1, HTCAPTION = 2, HTSYSMENU = 3, HTSIZE = 4,
              HTMENU = 5, HTHSCROLL = 6, HTVSCROLL = 7, HTMINBUTTON = 8, HTMAXBUTTON = 9, HTLEFT = 10, HTRIGHT = 11,
              HTTOP = 12, HTTOPLEFT = 13, HTTOPRIGHT = 14, HTBOTTOM = 15, HTBOTTOMLEFT = 16, HTBOTTOMRIGHT = 17,
              HTBORDER = 18, HTCLOSE = 20;
// The two that end in EAT also swallow the click, so the window never hears of it.
constexpr int MA_ACTIVATE = 1, MA_ACTIVATEANDEAT = 2, MA_NOACTIVATE = 3, MA_NOACTIVATEANDEAT = 4;
// In the low word of wParam of WM_ACTIVATE; compare with WA_INACTIVE, since two values mean
// active.
constexpr int WA_INACTIVE = 0, WA_ACTIVE = 1, WA_CLICKACTIVE = 2;

// WM_SYSCOMMAND; the low four bits tell where it came from
constexpr uint32_t SC_SIZE = 0xF000, SC_MOVE = 0xF010, SC_MINIMIZE = 0xF020, SC_MAXIMIZE = 0xF030,
                   SC_NEXTWINDOW = 0xF040, SC_PREVWINDOW = 0xF050, SC_CLOSE = 0xF060, SC_VSCROLL = 0xF070,
                   SC_HSCROLL = 0xF080, SC_MOUSEMENU = 0xF090, SC_KEYMENU = 0xF100, SC_RESTORE = 0xF120;

// Scroll bars: which one, and what the user did
constexpr int SB_HORZ = 0, SB_VERT = 1, SB_CTL = 2, SB_BOTH = 3;
// Both directions share the numbers: 0 is a line up or to the left. Only the message, WM_VSCROLL
// or WM_HSCROLL, tells them apart.
constexpr int SB_LINEUP = 0, SB_LINELEFT = 0, SB_LINEDOWN = 1, SB_LINERIGHT = 1, SB_PAGEUP = 2, SB_PAGELEFT = 2,
              SB_PAGEDOWN = 3, SB_PAGERIGHT = 3, SB_THUMBPOSITION = 4, SB_THUMBTRACK = 5, SB_TOP = 6, SB_LEFT = 6,
              SB_BOTTOM = 7, SB_RIGHT = 7, SB_ENDSCROLL = 8;
// Styles of a scroll bar that is a window of its own. Test SBS_VERT, as SBS_HORZ has no bit.
constexpr uint32_t SBS_HORZ = 0, SBS_VERT = 1;

// For GetSystemMetrics. The numbers have gaps, such as 18 and 22, so a table indexed by them needs
// empty places.
constexpr int SM_CXSCREEN = 0, SM_CYSCREEN = 1, SM_CXVSCROLL = 2, SM_CYHSCROLL = 3, SM_CYCAPTION = 4, SM_CXBORDER = 5,
              SM_CYBORDER = 6, SM_CXDLGFRAME = 7, SM_CYDLGFRAME = 8, SM_CYVTHUMB = 9, SM_CXHTHUMB = 10, SM_CXICON = 11,
              SM_CYICON = 12, SM_CXCURSOR = 13, SM_CYCURSOR = 14, SM_CYMENU = 15, SM_CXFULLSCREEN = 16,
              SM_CYFULLSCREEN = 17, SM_MOUSEPRESENT = 19, SM_CYVSCROLL = 20, SM_CXHSCROLL = 21, SM_SWAPBUTTON = 23,
              SM_CXMIN = 28, SM_CYMIN = 29, SM_CXSIZE = 30, SM_CYSIZE = 31, SM_CXFRAME = 32, SM_CYFRAME = 33,
              SM_CXMINTRACK = 34, SM_CYMINTRACK = 35, SM_CXDOUBLECLK = 36, SM_CYDOUBLECLK = 37, SM_CXICONSPACING = 38,
              SM_CYICONSPACING = 39, SM_CMOUSEBUTTONS = 43, SM_CXEDGE = 45, SM_CYEDGE = 46, SM_CXSMICON = 49,
              SM_CYSMICON = 50, SM_CYSMCAPTION = 51, SM_CXMAXTRACK = 59, SM_CYMAXTRACK = 60, SM_CXMAXIMIZED = 61,
              SM_CYMAXIMIZED = 62, SM_CXDRAG = 68, SM_CYDRAG = 69;

// For GetSysColor and GetSysColorBrush, from 0 to 24 without a gap.
constexpr int COLOR_SCROLLBAR = 0, COLOR_BACKGROUND = 1, COLOR_ACTIVECAPTION = 2, COLOR_INACTIVECAPTION = 3,
              COLOR_MENU = 4, COLOR_WINDOW = 5, COLOR_WINDOWFRAME = 6, COLOR_MENUTEXT = 7, COLOR_WINDOWTEXT = 8,
              COLOR_CAPTIONTEXT = 9, COLOR_ACTIVEBORDER = 10, COLOR_INACTIVEBORDER = 11, COLOR_APPWORKSPACE = 12,
              COLOR_HIGHLIGHT = 13, COLOR_HIGHLIGHTTEXT = 14, COLOR_BTNFACE = 15, COLOR_BTNSHADOW = 16,
              COLOR_GRAYTEXT = 17, COLOR_BTNTEXT = 18, COLOR_INACTIVECAPTIONTEXT = 19, COLOR_BTNHIGHLIGHT = 20,
              COLOR_3DDKSHADOW = 21, COLOR_3DLIGHT = 22, COLOR_INFOTEXT = 23, COLOR_INFOBK = 24;

#pragma GCC visibility push(default)

// Classes. Names are compared without regard to case.
ATOM RegisterClass(const WNDCLASS* description);
bool UnregisterClass(const char* name, HMODULE module);
// A description got here can be changed, renamed and given to RegisterClass, which makes a class
// that builds on another.
bool GetClassInfo(HMODULE module, const char* name, WNDCLASS* description);
// The size includes room for the NUL, and a longer name is cut. The form that returns a string has
// no such limit.
int GetClassName(HWND window, char* buffer, int size);
std::string GetClassName(HWND window);

// For a child, menuOrNumber is its number. 0 when the procedure refuses.
HWND CreateWindowEx(uint32_t exStyle, const char* className, const char* title, uint32_t style, int x, int y, int width,
                    int height, HWND parent, HMENU menuOrNumber, HMODULE module, void* parameter);
// Children go with it. WM_DESTROY comes while they still exist, WM_NCDESTROY last, which is the
// place to free what the procedure keeps for the window.
bool DestroyWindow(HWND window);
// For every message that a procedure doesn't handle itself; its result has to be handed on. Left
// to it, WM_CLOSE destroys the window.
LRESULT DefWindowProc(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam);
// For a procedure that SetWindowLong has replaced through GWL_WNDPROC: the new one passes on to
// the old one what it doesn't want.
LRESULT CallWindowProc(WNDPROC procedure, HWND window, uint32_t message, WPARAM wParam, LPARAM lParam);

// Wide enough for a pointer in spite of the name. An index below 0 is one of GWL_; with cbWndExtra
// = 8 there are two slots, at 0 and 4.
intptr_t GetWindowLong(HWND window, int index);
// Gives back the value before, which the caller must keep when it replaces a procedure. 0 may be
// that value as well as a failure.
intptr_t SetWindowLong(HWND window, int index, intptr_t value);
// By text or by the atom of that text.
intptr_t GetProp(HWND window, const char* name);
// 0 means that there is no such property, so a stored 0 can't be told from none.
intptr_t GetProp(HWND window, ATOM name);
// Stores just the number. If it is a pointer, what it points to remains the caller's to free.
bool SetProp(HWND window, const char* name, intptr_t value);
bool SetProp(HWND window, ATOM name, intptr_t value);
// Gives back what was stored, so that the caller can free it. Do this before the window is gone.
intptr_t RemoveProp(HWND window, const char* name);
intptr_t RemoveProp(HWND window, ATOM name);

// Numbers are few and may be given out again, so a kept one may by now belong to another window.
bool IsWindow(HWND window);
// At any depth, but a window is not its own child.
bool IsChild(HWND parent, HWND window);
// Needs its parents to be visible too, while WS_VISIBLE tells only of the window itself.
bool IsWindowVisible(HWND window);
bool IsGoneWithOwner(HWND window);  // hidden until the window that owns it is restored
bool IsWindowEnabled(HWND window);
// Minimized.
bool IsIconic(HWND window);
// Maximized.
bool IsZoomed(HWND window);
// The owner for a top-level window.
HWND GetParent(HWND window);
// The window itself, or the top-level one in which it lies.
HWND GetTopLevelWindow(HWND window);
// Gives back the parent before. WS_CHILD and WS_POPUP aren't adapted; the caller changes them.
HWND SetParent(HWND window, HWND parent);
HWND GetWindow(HWND window, uint32_t which);
HWND GetTopWindow(HWND parent);
// Looks among top-level windows only; a null name or title matches any.
HWND FindWindow(const char* className, const char* title);
// The callback is a plain function pointer, so a lambda with captures won't do; what it needs
// travels through the parameter.
bool EnumWindows(WNDENUMPROC call, LPARAM parameter);
bool EnumThreadWindows(uint32_t thread, WNDENUMPROC call, LPARAM parameter);
// Grandchildren are included.
bool EnumChildWindows(HWND parent, WNDENUMPROC call, LPARAM parameter);
// The thread is the result, the process goes to the pointer.
uint32_t GetWindowThreadProcessId(HWND window, uint32_t* process);
HWND WindowFromPoint(POINT screen);

// HWND_TOP is 0, so passing 0 for after raises the window; SWP_NOZORDER is what leaves the order
// alone. A child's position counts from the client area of its parent.
bool SetWindowPos(HWND window, HWND after, int x, int y, int width, int height, uint32_t flags);
bool MoveWindow(HWND window, int x, int y, int width, int height, bool repaint);
// Whether it was visible before.
bool ShowWindow(HWND window, int how);
bool BringWindowToTop(HWND window);
// Whether it was disabled before.
bool EnableWindow(HWND window, bool enable);
// Screen coordinates, frame included. For MoveWindow on a child they must first go through
// MapWindowPoints to the parent.
bool GetWindowRect(HWND window, RECT* rect);
// Left and top are 0, so right and bottom are the size.
bool GetClientRect(HWND window, RECT* rect);
// Changes the point in place, as does ScreenToClient.
bool ClientToScreen(HWND window, POINT* point);
bool ScreenToClient(HWND window, POINT* point);
// 0 stands for the screen.
int MapWindowPoints(HWND from, HWND to, POINT* points, uint32_t count);
bool SetWindowText(HWND window, const char* text);
int GetWindowText(HWND window, char* buffer, int size);
std::string GetWindowText(HWND window);

// Each context got here or from GetWindowDC has to go back through ReleaseDC.
HDC GetDC(HWND window);
HDC GetWindowDC(HWND window);
int ReleaseDC(HWND window, HDC context);
// Only in answer to WM_PAINT, and always followed by EndPaint. It marks the window as painted;
// without that WM_PAINT would keep coming.
HDC BeginPaint(HWND window, PAINTSTRUCT* paint);
bool EndPaint(HWND window, const PAINTSTRUCT* paint);
// Client coordinates; no rectangle or region: the whole window.
bool InvalidateRect(HWND window, const RECT* rect, bool erase);
bool ValidateRect(HWND window, const RECT* rect);
bool ValidateRgn(HWND window, HRGN region);
// Ask before BeginPaint, which leaves nothing to be repainted.
bool GetUpdateRect(HWND window, RECT* rect, bool erase);
// Paints at once instead of when the queue is empty, and only if something is invalid.
bool UpdateWindow(HWND window);
// Holds back drawing in one window at a time; 0 lets it go on.
bool LockWindowUpdate(HWND window);

// Both ends belong to the range: 0 to 9 has ten positions.
bool SetScrollRange(HWND window, int bar, int least, int most, bool redraw);
// The position before.
int SetScrollPos(HWND window, int bar, int position, bool redraw);
bool GetScrollRange(HWND window, int bar, int* least, int* most);
int GetScrollPos(HWND window, int bar);
bool ShowScrollBar(HWND window, int bar, bool show);

// To a window of another thread: waits, and runs what is sent to this thread
// meanwhile. 0 when the window dies.
LRESULT SendMessage(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam);
// 0: no answer in time.
LRESULT SendMessageTimeout(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam, uint32_t flags,
                           uint32_t milliseconds, uintptr_t* result);
// Returns before the message is handled, so lParam mustn't point to a local variable of the
// caller.
bool PostMessage(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam);
// It has no window, so DispatchMessage finds no procedure for it; the thread's own loop must pick
// it out.
bool PostThreadMessage(uint32_t thread, uint32_t message, WPARAM wParam, LPARAM lParam);
// The code arrives as wParam of WM_QUIT, for which GetMessage returns 0. A loop should test for
// more than 0, since -1 counts as true as well.
void PostQuitMessage(int code);
// 0 for WM_QUIT, -1 for a dead window.
int GetMessage(MSG* message, HWND window, uint32_t first, uint32_t last);
// Doesn't wait: false means that nothing fits. WM_QUIT gives true here, so the loop must look for
// it itself.
bool PeekMessage(MSG* message, HWND window, uint32_t first, uint32_t last, uint32_t flags);
// Sleeps until something new arrives, for loops with PeekMessage that would otherwise spin.
bool WaitMessage();
// Leaves the message as it is and posts a WM_CHAR for a key that has a character; call it before
// DispatchMessage.
bool TranslateMessage(const MSG* message);
LRESULT DispatchMessage(const MSG* message);
// The same name gives the same number to all who ask. It is known only at run time, so it can't be
// a case label.
uint32_t RegisterWindowMessage(const char* name);

int GetSystemMetrics(int index);
COLORREF GetSysColor(int index);
// The brush belongs to the system; don't delete it.
HBRUSH GetSysColorBrush(int index);

#pragma GCC visibility pop

}
