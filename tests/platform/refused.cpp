// What is gone answers as nothing: every function that takes a handle refuses a
// dead one, and one of another kind.

#include <doctest/doctest.h>

#include "platform/choose.h"
#include "platform/control.h"
#include "platform/file.h"
#include "platform/font.h"
#include "platform/image.h"
#include "platform/input.h"
#include "platform/memory.h"
#include "platform/menu.h"
#include "platform/module.h"
#include "platform/process.h"
#include "platform/settings.h"
#include "platform/test.h"
#include "platform/time.h"

#include <functional>
#include <span>

using namespace platform;

namespace {

// One row of a table: a call, and what it must answer when it is given a handle that it can't
// accept. The answers are widened to 64 bits, which keeps an unsigned 0xFFFFFFFF apart from a
// signed -1, so the expected value also has to fit the sign of the function's return type.
struct Refusal {
    const char* call;
    // A plain function pointer takes only lambdas that capture nothing. Whatever a call uses
    // besides the handle must therefore be static or stand outside the test case.
    int64_t (*answer)(uint32_t dead);
    int64_t expected;
};
// The call is used twice, as text for the report and as the body of the lambda. It has to spell
// its handle as dead, since that is the name of the lambda's parameter. Commas within the call's
// own parentheses don't split the macro's arguments.
#define REFUSED(call, expected) \
    Refusal \
    { \
        #call, [](uint32_t dead) { return int64_t(call); }, expected \
    }

// Tries each handle with each row, in the order of the table. A row therefore runs several times
// and must give the same answer each time, so it can't rely on anything that an earlier run may
// have used up.
void checkAll(std::initializer_list<uint32_t> dead, std::span<const Refusal> refusals)
{
    for (const uint32_t handle : dead)
        for (const Refusal& refusal : refusals) {
            // Both notes are printed only when the check below fails. They name the call and the
            // handle, which the check by itself, the same line for all rows, wouldn't tell.
            INFO(std::string(refusal.call));
            CAPTURE(handle);
            CHECK(refusal.answer(handle) == refusal.expected);
        }
}

// Room for whatever a function would write.
RECT rect = {0, 0, 10, 10};
// These stand outside the test cases so that the lambdas in the tables can reach them without a
// capture. Their contents are never checked, and rows overwrite each other's.
POINT point, points[4];
SIZE size;
char text[300];
uint32_t number;
// GetCharWidth32 is asked for the characters 0 to 255, both included, so it needs 256 places.
int whole, widths[256];
// Source for pictures: the calls with a 2 by 2 header at 32 bits describe 16 bytes, and the icon
// made further down takes both of its masks from here.
const uint8_t bits[64] = {};

}

TEST_CASE("a dead window answers nothing to every function")
{
    const HWND window = CreateWindowEx(0, "Static", "Gone", WS_POPUP, 0, 0, 10, 10, 0, 0, 0, nullptr);
    // Static, so that the rows can name it without a capture. It is set by an assignment and not
    // by an initializer, because a static's initializer runs only the first time that control
    // passes here.
    static HWND alive;
    alive = CreateWindowEx(0, "Static", "Alive", WS_POPUP | WS_VISIBLE, 0, 0, 10, 10, 0, 0, 0, nullptr);
    // Without this the rows would try a living window, and their results would mean nothing.
    REQUIRE(DestroyWindow(window));
    static MSG message;
    static PAINTSTRUCT paint;
    static uintptr_t result;
    static bool translated;
    static const auto each = [](HWND, LPARAM) { return true; };
    // Most answer 0. GetMessage answers -1, because 0 from it means WM_QUIT, and
    // DialogBoxIndirectParam does too, because 0 can be a dialog's own result. Functions that take
    // two windows get the living one in the other place, so that only the dead one can be the
    // reason to refuse. The second handle tried lies 900 above the dead window, or 900 below where
    // that would pass 0xFFFE: 0xFF00 + 900 is 66180, more than 65534, so 64380 is taken.
    const Refusal refusals[] = {
        REFUSED(IsWindow(dead), 0),
        REFUSED(IsWindowVisible(dead), 0),
        REFUSED(IsWindowEnabled(dead), 0),
        REFUSED(IsIconic(dead), 0),
        REFUSED(IsZoomed(dead), 0),
        REFUSED(IsChild(dead, alive), 0),
        REFUSED(IsChild(alive, dead), 0),
        REFUSED(DestroyWindow(dead), 0),
        REFUSED(DefWindowProc(dead, WM_GETTEXTLENGTH, 0, 0), 0),
        REFUSED(DefWindowProc(dead, WM_SYSCOMMAND, SC_CLOSE, 0), 0),
        REFUSED(DefWindowProc(dead, WM_CLOSE, 0, 0), 0),
        REFUSED(DefWindowProc(dead, WM_PAINT, 0, 0), 0),
        REFUSED(DefWindowProc(dead, WM_NCCALCSIZE, 0, reinterpret_cast<LPARAM>(&rect)), 0),
        REFUSED(GetClassName(dead, text, 20), 0),
        REFUSED(GetWindowLong(dead, GWL_STYLE), 0),
        REFUSED(SetWindowLong(dead, GWL_STYLE, 1), 0),
        REFUSED(GetProp(dead, "a"), 0),
        REFUSED(SetProp(dead, "a", 1), 0),
        REFUSED(RemoveProp(dead, "a"), 0),
        REFUSED(GetParent(dead), 0),
        REFUSED(SetParent(dead, alive), 0),
        REFUSED(SetParent(alive, dead), 0),
        REFUSED(GetWindow(dead, GW_HWNDNEXT), 0),
        REFUSED(GetTopWindow(dead), 0),
        REFUSED(EnumChildWindows(dead, each, 0), 0),
        REFUSED(GetWindowThreadProcessId(dead, &number), 0),
        REFUSED(SetWindowPos(dead, 0, 1, 1, 1, 1, 0), 0),
        REFUSED(MoveWindow(dead, 1, 1, 1, 1, true), 0),
        REFUSED(ShowWindow(dead, SW_SHOW), 0),
        REFUSED(BringWindowToTop(dead), 0),
        REFUSED(EnableWindow(dead, true), 0),
        REFUSED(GetWindowRect(dead, &rect), 0),
        REFUSED(GetClientRect(dead, &rect), 0),
        REFUSED(ClientToScreen(dead, &point), 0),
        REFUSED(ScreenToClient(dead, &point), 0),
        REFUSED(MapWindowPoints(dead, alive, points, 4), 0),
        REFUSED(SetWindowText(dead, "a"), 0),
        REFUSED(GetWindowText(dead, text, 20), 0),
        REFUSED(GetDC(dead), 0),
        REFUSED(GetWindowDC(dead), 0),
        REFUSED(ReleaseDC(dead, dead), 0),
        REFUSED(BeginPaint(dead, &paint), 0),
        REFUSED(EndPaint(dead, &paint), 0),
        REFUSED(InvalidateRect(dead, &rect, true), 0),
        REFUSED(ValidateRect(dead, &rect), 0),
        REFUSED(ValidateRgn(dead, 0), 0),
        REFUSED(GetUpdateRect(dead, &rect, true), 0),
        REFUSED(UpdateWindow(dead), 0),
        REFUSED(LockWindowUpdate(dead), 0),
        REFUSED(SetScrollRange(dead, SB_VERT, 0, 9, true), 0),
        REFUSED(SetScrollPos(dead, SB_VERT, 1, true), 0),
        REFUSED(GetScrollRange(dead, SB_VERT, &whole, &whole), 0),
        REFUSED(GetScrollPos(dead, SB_VERT), 0),
        REFUSED(ShowScrollBar(dead, SB_BOTH, true), 0),
        REFUSED(SendMessage(dead, WM_GETTEXTLENGTH, 0, 0), 0),
        REFUSED(SendMessageTimeout(dead, WM_USER, 0, 0, 0, 100, &result), 0),
        REFUSED(PostMessage(dead, WM_USER, 0, 0), 0),
        REFUSED(GetMessage(&message, dead, 0, 0), -1),
        REFUSED(PeekMessage(&message, dead, 0, 0, PM_REMOVE), 0),
        REFUSED(SetFocus(dead), 0),
        REFUSED(SetActiveWindow(dead), 0),
        REFUSED(SetCapture(dead), 0),
        REFUSED(CreateCaret(dead, 0, 1, 1), 0),
        REFUSED(ShowCaret(dead), 0),
        REFUSED(HideCaret(dead), 0),
        REFUSED(SetTimer(dead, 1, 10, nullptr), 0),
        REFUSED(KillTimer(dead, 1), 0),
        REFUSED(SetMenu(dead, 0), 0),
        REFUSED(GetMenu(dead), 0),
        REFUSED(DrawMenuBar(dead), 0),
        REFUSED(GetSystemMenu(dead, false), 0),
        REFUSED(TrackPopupMenu(CreatePopupMenu(), 0, 0, 0, 0, dead, nullptr), 0),
        REFUSED(MessageBox(dead, "a", "b", 0), 0),
        REFUSED(EndDialog(dead, 0), 0),
        REFUSED(DefDlgProc(dead, WM_CLOSE, 0, 0), 0),
        REFUSED(IsDialogMessage(dead, &message), 0),
        REFUSED(GetDlgItem(dead, 1), 0),
        REFUSED(GetDlgCtrlID(dead), 0),
        REFUSED(SetDlgItemText(dead, 1, "a"), 0),
        REFUSED(GetDlgItemText(dead, 1, text, 20), 0),
        REFUSED(SetDlgItemInt(dead, 1, 1, true), 0),
        REFUSED(GetDlgItemInt(dead, 1, &translated, true), 0),
        REFUSED(SendDlgItemMessage(dead, 1, WM_USER, 0, 0), 0),
        REFUSED(CheckDlgButton(dead, 1, 1), 0),
        REFUSED(CheckRadioButton(dead, 1, 2, 1), 0),
        REFUSED(IsDlgButtonChecked(dead, 1), 0),
        REFUSED(GetNextDlgTabItem(dead, 0, false), 0),
        REFUSED(GetNextDlgGroupItem(dead, 0, false), 0),
        REFUSED(GetNextDlgTabItem(alive, dead, false), 0),
        REFUSED(DialogBoxIndirectParam(0, "dialog 0 0 9 9 \"\" style=0x80C800C0\n", dead, nullptr, 0), -1),
        REFUSED(CreateDialogIndirectParam(0, "dialog 0 0 9 9 \"\" style=0x80C800C0\n", dead, nullptr, 0), 0),
        REFUSED(CreateWindowEx(0, "Static", "", WS_CHILD, 0, 0, 9, 9, dead, 0, 0, nullptr), 0),
    };
    // One that was never given out, and one that can't be a window.
    checkAll({window, window + 900u > 0xFFFEu ? window - 900u : window + 900u, 0x12345678u}, refusals);
    // Some rows name the living window next to the dead one, as child, parent or owner of
    // coordinates. A refused call must not have harmed it.
    CHECK(IsWindow(alive));
    DestroyWindow(alive);
}

TEST_CASE("dead contexts, objects and bitmaps draw nothing and answer so")
{
    // The living partner for the calls that take two handles, such as BitBlt, which is tried with
    // the dead context once as target and once as source.
    static HDC alive;
    alive = CreateCompatibleDC(0);
    // One context, one pen and one bitmap are made and deleted at once. Their old numbers are then
    // tried both as contexts and as objects.
    const HDC context = CreateCompatibleDC(0);
    REQUIRE(DeleteDC(context));
    const HPEN pen = CreatePen(PS_SOLID, 1, 0);
    REQUIRE(DeleteObject(pen));
    const HBITMAP bitmap = CreateBitmap(2, 2, 1, 32, nullptr);
    REQUIRE(DeleteObject(bitmap));
    static TEXTMETRIC metrics;
    static PALETTEENTRY entry;
    // Two rows of two pixels at 4 bytes each make the 16 bytes of biSizeImage. The header is good
    // in itself, so a refusal can't be put down to it.
    static BITMAPINFOHEADER header{.biWidth = 2, .biHeight = 2, .biBitCount = 32, .biSizeImage = 16};
    static ICONINFO icon;
    // Colours answer 0xFFFFFFFF, since 0 is black and so a proper colour. SetTextAlign does the
    // same, since 0 is a proper alignment. For the others here 0 is the refusal. The remaining
    // arguments are sound ones, such as stock pens and brushes, so that the context is what gets
    // refused.
    const Refusal ofContexts[] = {
        REFUSED(DeleteDC(dead), 0),
        REFUSED(SaveDC(dead), 0),
        REFUSED(RestoreDC(dead, -1), 0),
        REFUSED(GetDeviceCaps(dead, LOGPIXELSX), 0),
        REFUSED(Escape(dead, GETPHYSPAGESIZE, 0, nullptr, &point), 0),
        REFUSED(SelectObject(dead, GetStockObject(WHITE_PEN)), 0),
        REFUSED(GetCurrentObject(dead, OBJ_PEN), 0),
        REFUSED(SetBrushOrgEx(dead, 1, 1, &point), 0),
        REFUSED(SetROP2(dead, R2_NOT), 0),
        REFUSED(SetBkMode(dead, OPAQUE), 0),
        REFUSED(SetBkColor(dead, 1), 0xFFFFFFFF),
        REFUSED(SetTextColor(dead, 1), 0xFFFFFFFF),
        REFUSED(GetTextColor(dead), 0xFFFFFFFF),
        REFUSED(SetStretchBltMode(dead, 1), 0),
        REFUSED(GetStretchBltMode(dead), 0),
        REFUSED(SetMapMode(dead, MM_TEXT), 0),
        REFUSED(GetMapMode(dead), 0),
        REFUSED(SetWindowOrgEx(dead, 1, 1, &point), 0),
        REFUSED(SetViewportOrgEx(dead, 1, 1, &point), 0),
        REFUSED(SetWindowExtEx(dead, 1, 1, &size), 0),
        REFUSED(SetViewportExtEx(dead, 1, 1, &size), 0),
        REFUSED(GetWindowOrgEx(dead, &point), 0),
        REFUSED(GetViewportOrgEx(dead, &point), 0),
        REFUSED(GetWindowExtEx(dead, &size), 0),
        REFUSED(GetViewportExtEx(dead, &size), 0),
        REFUSED(LPtoDP(dead, points, 4), 0),
        REFUSED(DPtoLP(dead, points, 4), 0),
        REFUSED(SelectClipRgn(dead, 0), 0),
        REFUSED(OffsetClipRgn(dead, 1, 1), 0),
        REFUSED(IntersectClipRect(dead, 0, 0, 1, 1), 0),
        REFUSED(ExcludeClipRect(dead, 0, 0, 1, 1), 0),
        REFUSED(GetClipBox(dead, &rect), 0),
        REFUSED(FillRgn(dead, CreateRectRgn(0, 0, 1, 1), GetStockObject(BLACK_BRUSH)), 0),
        REFUSED(MoveToEx(dead, 1, 1, &point), 0),
        REFUSED(LineTo(dead, 1, 1), 0),
        REFUSED(Polyline(dead, points, 4), 0),
        REFUSED(Polygon(dead, points, 4), 0),
        REFUSED(Rectangle(dead, 0, 0, 1, 1), 0),
        REFUSED(RoundRect(dead, 0, 0, 1, 1, 1, 1), 0),
        REFUSED(Ellipse(dead, 0, 0, 1, 1), 0),
        REFUSED(Arc(dead, 0, 0, 9, 9, 0, 0, 1, 1), 0),
        REFUSED(Pie(dead, 0, 0, 9, 9, 0, 0, 1, 1), 0),
        REFUSED(SetPixel(dead, 0, 0, 0), 0xFFFFFFFF),
        REFUSED(GetPixel(dead, 0, 0), 0xFFFFFFFF),
        REFUSED(FillRect(dead, &rect, GetStockObject(BLACK_BRUSH)), 0),
        REFUSED(FrameRect(dead, &rect, GetStockObject(BLACK_BRUSH)), 0),
        REFUSED(InvertRect(dead, &rect), 0),
        REFUSED(DrawFocusRect(dead, &rect), 0),
        REFUSED(PatBlt(dead, 0, 0, 1, 1, PATCOPY), 0),
        REFUSED(BitBlt(dead, 0, 0, 1, 1, alive, 0, 0, SRCCOPY), 0),
        REFUSED(BitBlt(alive, 0, 0, 1, 1, dead, 0, 0, SRCCOPY), 0),
        REFUSED(StretchBlt(dead, 0, 0, 1, 1, alive, 0, 0, 1, 1, SRCCOPY), 0),
        REFUSED(StretchBlt(alive, 0, 0, 1, 1, dead, 0, 0, 1, 1, SRCCOPY), 0),
        REFUSED(ScrollDC(dead, 1, 1, nullptr, nullptr, 0, &rect), 0),
        REFUSED(GetTextMetrics(dead, &metrics), 0),
        REFUSED(GetTextFace(dead, 20, text), 0),
        REFUSED(GetCharWidth32(dead, 0, 255, widths), 0),
        REFUSED(GetTextExtentPoint32(dead, "a", 1, &size), 0),
        REFUSED(TextOut(dead, 0, 0, "a", 1), 0),
        REFUSED(ExtTextOut(dead, 0, 0, ETO_OPAQUE, &rect, "a", 1, nullptr), 0),
        REFUSED(SetTextAlign(dead, 0), 0xFFFFFFFF),
        REFUSED(SetTextJustification(dead, 1, 1), 0),
        REFUSED(DrawText(dead, "a", 1, &rect, 0), 0),
        REFUSED(TabbedTextOut(dead, 0, 0, "a", 1, 0, nullptr, 0), 0),
        REFUSED(SetDIBitsToDevice(dead, 0, 0, 2, 2, 0, 0, 0, 2, bits, &header, 0), 0),
        REFUSED(StretchDIBits(dead, 0, 0, 2, 2, 0, 0, 2, 2, bits, &header, 0, SRCCOPY), 0),
        REFUSED(DrawIcon(dead, 0, 0, LoadIcon(0, 32512)), 0),
    };
    // The stock brush is alive, but it is no context, so it covers handles of the wrong kind.
    checkAll({context, pen, bitmap, GetStockObject(BLACK_BRUSH)}, ofContexts);

    // Here the handle stands where an object is wanted, and the context, where one is needed, is
    // alive. FillRgn is tried twice, once with a dead region and once with a good region and a
    // dead brush, because each argument needs its own refusal.
    const Refusal ofObjects[] = {
        REFUSED(SelectObject(alive, dead), 0),
        REFUSED(GetObject(dead, sizeof text, text), 0),
        REFUSED(GetObjectType(dead), 0),
        REFUSED(DeleteObject(dead), 0),
        REFUSED(CreatePatternBrush(dead), 0),
        REFUSED(SetRectRgn(dead, 0, 0, 1, 1), 0),
        REFUSED(CombineRgn(dead, dead, dead, RGN_OR), 0),
        REFUSED(GetRgnBox(dead, &rect), 0),
        REFUSED(RectInRegion(dead, &rect), 0),
        REFUSED(PtInRegion(dead, 0, 0), 0),
        REFUSED(SelectClipRgn(alive, dead), 0),
        REFUSED(FillRgn(alive, dead, GetStockObject(BLACK_BRUSH)), 0),
        REFUSED(FillRgn(alive, CreateRectRgn(0, 0, 1, 1), dead), 0),
        REFUSED(FillRect(alive, &rect, dead), 0),
        REFUSED(FrameRect(alive, &rect, dead), 0),
        REFUSED(GetBitmapBits(dead, 16, text), 0),
        REFUSED(GetDIBits(alive, dead, 0, 2, text, &header, 0), 0),
        REFUSED(SetDIBits(alive, dead, 0, 2, bits, &header, 0), 0),
        REFUSED(ResizePalette(dead, 2), 0),
        REFUSED(GetPaletteEntries(dead, 0, 1, &entry), 0),
        REFUSED(SetPaletteEntries(dead, 0, 1, &entry), 0),
        REFUSED(DrawIcon(alive, 0, 0, dead), 0),
        REFUSED(GetIconInfo(dead, &icon), 0),
        REFUSED(DestroyIcon(dead), 0),
        REFUSED(DestroyCursor(dead), 0),
        REFUSED(ShowDragPicture(dead, 0, point), 0),
    };
    // The stock brush is not tried here: it is a proper object, which SelectObject and FillRect
    // would rightly accept. A number far from the others takes its place.
    checkAll({context, pen, bitmap, 0x7FFFFFFFu}, ofObjects);
    // Only now, because rows of both tables draw on it or select into it.
    DeleteDC(alive);
}

TEST_CASE("other handles are refused once they are closed")
{
    // A living menu to which a dead popup is to be appended. It is made before the other one and
    // both exist for a while, so their handles can't be equal.
    static HMENU aliveMenu;
    aliveMenu = CreateMenu();
    const HMENU menu = CreatePopupMenu();
    REQUIRE(DestroyMenu(menu));
    // GetTempFileName also creates the file, which is why OPEN_EXISTING finds it below.
    const std::string path = GetTempFileName(GetTempPath(), "dea");
    const HANDLE file = CreateFile(path, GENERIC_READ | GENERIC_WRITE, 0, OPEN_EXISTING);
    REQUIRE(CloseHandle(file));
    // The file can go as soon as its handle is closed. The rows need only the number of the
    // handle.
    DeleteFile(path);
    HKEY key = 0;
    REQUIRE(RegCreateKeyEx(HKEY_CURRENT_USER, "Dead", 0, &key) == 0);
    // Closing the handle leaves the key itself in the registry, so it has to be deleted by name at
    // the end of the test.
    REQUIRE(RegCloseKey(key) == 0);
    const HGLOBAL block = GlobalAlloc(0, 10);
    GlobalFree(block);
    const HANDLE heap = HeapCreate(0, 0, 0);
    REQUIRE(HeapDestroy(heap));
    const HANDLE mutex = CreateMutex("dead");
    REQUIRE(CloseHandle(mutex));
    // A module's handle dies with its last reference. Here it is loaded and freed once, and the
    // rows then ask the old handle for names, procedures and resources.
    const HMODULE module = LoadLibrary("VLTESTMODULE.DLL");
    REQUIRE(FreeLibrary(module));

    static FILETIME time;
    static FindData found;
    static HKEY subkey;
    static uint16_t command;
    static MSG message;
    // What means refusal depends on the function. The registry functions return an error code in
    // which 0 is success, so they answer 6. Where 0 would be a proper result, as for a file
    // position, a count of items, a menu's state or a wait that succeeded, the answer is -1,
    // 0xFFFFFFFF or a constant of its own. Functions that return a pointer are wrapped in bool, so
    // that a null pointer compares as 0.
    const Refusal refusals[] = {
        REFUSED(IsMenu(dead), 0),
        REFUSED(DestroyMenu(dead), 0),
        REFUSED(AppendMenu(dead, 0, 1, "a"), 0),
        REFUSED(InsertMenu(dead, 0, 0, 1, "a"), 0),
        REFUSED(AppendMenu(aliveMenu, MF_POPUP, dead, "a"), 0),
        REFUSED(ModifyMenu(dead, 0, 0, 1, "a"), 0),
        REFUSED(RemoveMenu(dead, 0, 0), 0),
        REFUSED(DeleteMenu(dead, 0, 0), 0),
        REFUSED(CheckMenuItem(dead, 0, 0), 0xFFFFFFFF),
        REFUSED(EnableMenuItem(dead, 0, 0), -1),
        REFUSED(GetMenuState(dead, 0, 0), 0xFFFFFFFF),
        REFUSED(GetMenuString(dead, 0, text, 20, 0), 0),
        REFUSED(GetMenuItemCount(dead), -1),
        REFUSED(GetMenuItemID(dead, 0), 0xFFFFFFFF),
        REFUSED(GetSubMenu(dead, 0), 0),
        REFUSED(TrackPopupMenu(dead, 0, 0, 0, 0, 0, nullptr), 0),
        REFUSED(ReadFile(dead, text, 1, &number), 0),
        REFUSED(WriteFile(dead, "a", 1, &number), 0),
        REFUSED(SetFilePointer(dead, 0, 0), -1),
        REFUSED(SetEndOfFile(dead), 0),
        REFUSED(GetFileSize(dead), -1),
        REFUSED(FlushFileBuffers(dead), 0),
        REFUSED(CloseHandle(dead), 0),
        REFUSED(FindNextFile(dead, &found), 0),
        REFUSED(FindClose(dead), 0),
        REFUSED(GetFileTime(dead, &time, &time, &time), 0),
        REFUSED(SetFileTime(dead, &time, &time, &time), 0),
        REFUSED(RegOpenKeyEx(dead, "a", &subkey), 6),
        REFUSED(RegCreateKeyEx(dead, "a", 0, &subkey), 6),
        REFUSED(RegCloseKey(dead), 6),
        REFUSED(RegQueryValueEx(dead, "a", nullptr, nullptr, nullptr), 6),
        REFUSED(RegSetValueEx(dead, "a", 1, "a", 2), 6),
        REFUSED(RegDeleteValue(dead, "a"), 6),
        REFUSED(RegDeleteKey(dead, "a"), 6),
        REFUSED(RegEnumKey(dead, 0, text, 20), 6),
        REFUSED(RegEnumValue(dead, 0, text, &number), 6),
        REFUSED(RegQueryInfoKey(dead, &number, nullptr, nullptr, nullptr, nullptr), 6),
        REFUSED(GlobalReAlloc(dead, 5, 0), 0),
        REFUSED(bool(GlobalLock(dead)), 0),
        REFUSED(GlobalUnlock(dead), 0),
        REFUSED(GlobalSize(dead), 0),
        REFUSED(GlobalFlags(dead), GMEM_INVALID_HANDLE),
        REFUSED(HeapDestroy(dead), 0),
        REFUSED(bool(HeapAlloc(dead, 0, 1)), 0),
        REFUSED(HeapFree(dead, 0, text), 0),
        REFUSED(HeapSize(dead, 0, text), -1),
        REFUSED(HeapValidate(dead, 0, nullptr), 0),
        REFUSED(ReleaseMutex(dead), 0),
        REFUSED(WaitForSingleObject(dead, 0), WAIT_FAILED),
        REFUSED(GetExitCodeProcess(dead, &number), 0),
        REFUSED(FreeLibrary(dead), 0),
        REFUSED(bool(GetProcAddress(dead, "a")), 0),
        REFUSED(bool(GetProcAddress(dead, 1)), 0),
        REFUSED(GetModuleFileName(dead, text, 20), 0),
        REFUSED(FindResource(dead, 1, 6), 0),
        REFUSED(LoadResource(dead, dead), 0),
        REFUSED(bool(LockResource(dead)), 0),
        REFUSED(SizeofResource(dead, dead), 0),
        REFUSED(LoadString(dead, 1, text, 20), 0),
        REFUSED(LoadBitmap(dead, 1), 0),
        REFUSED(LoadIcon(dead, 1), 0),
        REFUSED(LoadCursor(dead, 1), 0),
        REFUSED(LoadAccelerators(dead, 1), 0),
        REFUSED(TranslateAccelerator(0, dead, &message), 0),
        REFUSED(IsAccelerator(dead, &message, &command), 0),
        REFUSED(UnhookWindowsHookEx(dead), 0),
        REFUSED(DialogBoxParam(dead, 1, 0, nullptr, 0), -1),
    };
    // Every row meets all nine numbers, not just the one of its own kind: ReadFile gets the closed
    // file, but also the dead menu, key and heap. A new row must therefore refuse all of them with
    // the same answer.
    checkAll({menu, file, key, block, heap, mutex, module, 0x7FFFFFFFu, 5u}, refusals);
    DestroyMenu(aliveMenu);
    RegDeleteKey(HKEY_CURRENT_USER, "Dead");
}

TEST_CASE("whatever meets a full disk leaves what was there")
{
    // The test needs this folder to be new. The check that it can be removed at the end shows that
    // no temporary file stayed behind, which works only if nothing else was in it.
    const std::string folder = GetTempPath() + "full";
    REQUIRE(CreateDirectory(folder));
    // The first file is the source, the second holds the old contents that must survive, and the
    // third must never come to exist.
    const std::string from = folder + "\\from.vlk", to = folder + "\\to.ini", made = folder + "\\made.fot";
    // Writes a whole file through ReplaceFile, which hands the callback an open handle. The
    // callback returns whether the write succeeded, and that goes back through ReplaceFile to the
    // caller. It is used only while the disk still has room.
    const auto fill = [](const std::string& path, std::string_view bytes) {
        return ReplaceFile(path,
                           [&](HANDLE file) { return WriteFile(file, bytes.data(), uint32_t(bytes.size()), &number); });
    };
    // Reads at most 100 bytes and cuts the string to the number that was read. That is enough
    // here: the texts are 42 and 10 bytes long, and a file that had wrongly grown would still
    // compare as different.
    const auto read = [](const std::string& path) {
        const HANDLE file = CreateFile(path, GENERIC_READ, FILE_SHARE_READ, OPEN_EXISTING);
        std::string bytes(100, 0);
        ReadFile(file, bytes.data(), 100, &number);
        CloseHandle(file);
        bytes.resize(number);
        return bytes;
    };
    REQUIRE(fill(from, "A new text that is longer than the old one"));
    REQUIRE(fill(to, "[a]\nb=old\n"));
    // These calls use the paths of this test, so they are held in std::function, which allows
    // captures, and not in the plain pointers of the tables above.
    const struct {
        const char* name;
        std::function<bool()> call;
    } cases[] = {
        {"copy over a file", [&] { return CopyFile(from, to, false); }},
        {"copy to a new file", [&] { return CopyFile(from, made, true); }},
        {"set a value", [&] { return WritePrivateProfileString("a", "b", "new and longer", to.c_str()); }},
        {"name a font", [&] { return CreateScalableFontResource(0, made.c_str(), from.c_str(), nullptr); }},
    };
    for (const auto& c : cases) {
        INFO(std::string(c.name));
        // The disk is full only during the call itself. It is set back before the checks, so that
        // they look at the files under normal conditions, and before the next case begins.
        TestFullDisk(5);
        CHECK_FALSE(c.call());
        TestFullDisk(-1);
        // Both checks follow every case, whichever file it was aimed at. The old file must be
        // unchanged to the byte, so neither cut short nor half replaced, and the new one must not
        // be there even in part.
        CHECK(read(to) == "[a]\nb=old\n");
        CHECK(GetFileAttributes(made) == INVALID_FILE_ATTRIBUTES);
    }
    for (const std::string& path : {from, to})
        CHECK(DeleteFile(path));
    CHECK(RemoveDirectory(folder));  // nothing else was left in it
}

// Makes the first allocation fail, then the second and so on, until a call gets through. This way
// each place in a function where memory can run out is visited once.
TEST_CASE("whichever allocation fails, nothing is made, and the next try succeeds")
{
    const std::string path = GetTempPath() + "one.bmp";
    const uint8_t picture[58] = {'B', 'M', 58, 0, 0, 0, 0, 0, 0, 0, 54, 0, 0, 0, 40,
                                 0,   0,   0,  1, 0, 0, 0, 1, 0, 0, 0,  1, 0, 24};
    // The file is written before any allocation is made to fail, so that only the reading of it is
    // put to the test.
    REQUIRE(ReplaceFile(path, [&](HANDLE file) { return WriteFile(file, picture, sizeof picture, &number); }));
    void* rows;
    // Each case returns a handle, and 0 means that nothing was made. The bitmap section starts 14
    // bytes into the picture, because a bitmap file begins with a file header of that length and
    // the function wants the header that follows it.
    const struct {
        const char* name;
        std::function<uint32_t()> make;
    } cases[] = {
        {"bitmap", [] { return CreateBitmap(9, 9, 1, 32, nullptr); }},
        {"predefined bitmap", [] { return LoadBitmap(0, OBM_COMBO); }},
        {"bitmap section", [&] { return CreateDIBSection(0, picture + 14, DIB_RGB_COLORS, &rows, 0, 0); }},
        {"picture from a file", [&] { return ReadPictureFile(path); }},
        {"icon", [] { return CreateIcon(0, 8, 8, 1, 1, bits, bits); }},
        {"heap", [] { return HeapCreate(0, 0, 0); }},
    };
    for (const auto& c : cases) {
        INFO(std::string(c.name));
        int failed = 0;
        // The counter is both the number of tries so far and the choice of the allocation to fail.
        // If a call allocates three times, the tries 1, 2 and 3 fail and the fourth succeeds, as
        // it never reaches a fourth allocation. The counter then stands at 4.
        for (uint32_t made = 0; !made; failed++) {
            // Stops a case that would never succeed, which otherwise would loop forever. It leaves
            // room for 19 failures and a success, so a function that allocates more often needs a
            // higher limit.
            REQUIRE(failed < 20);
            TestFailAllocation(failed + 1);
            // Clears the error of the try before, which would otherwise satisfy the check below
            // even if this try set none.
            SetLastError(0);
            made = c.make();
            // Switched off before the check, so that memory the test framework itself may need is
            // not refused.
            TestFailAllocation(0);
            CHECK((made || GetLastError() == ERROR_NOT_ENOUGH_MEMORY));
        }
        // The successful try counts too, so 1 would mean that the very first try succeeded and no
        // allocation was ever refused. The case would then have tested nothing.
        CHECK(failed > 1);
    }
    DeleteFile(path);
}
