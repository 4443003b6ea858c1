// Draws one picture of nearly all that the layer can draw, and writes it to the
// file that it is given: a frame with menu line, scroll bars and child windows,
// a dialog with every control, and a page of shapes, patterns, raster operations
// and texts. Started by a test, with and without a desktop.

#include "platform/control.h"
#include "platform/font.h"
#include "platform/image.h"
#include "platform/input.h"
#include "platform/menu.h"
#include "platform/module.h"
#include "platform/process.h"
#include "platform/test.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

using namespace platform;

namespace {

// A monochrome bitmap of 16 × 9, an arrow, as a button's picture.
const uint8_t arrow[] = {
    40, 0,    0,    0,   16,  0,    0,    0,    9, 0,    0,    0,    1, 0,    1,    0,    0, 0,    0,    0,    0,
    0,  0,    0,    0,   0,   0,    0,    0,    0, 0,    0,    0,    0, 0,    0,    0,    0, 0,    0,    0,    0,
    0,  0,    255,  255, 255, 0,    0xFF, 0x7F, 0, 0,    0xFF, 0x3F, 0, 0,    0xFF, 0x1F, 0, 0,    0x80, 0x0F, 0,
    0,  0x80, 0x07, 0,   0,   0x80, 0x0F, 0,    0, 0xFF, 0x1F, 0,    0, 0xFF, 0x3F, 0,    0, 0xFF, 0x7F, 0,    0,
};
const ResourceItem resources[] = {{2, 0, "Arrow", arrow, sizeof arrow}};
const ModuleInfo pictures = {.fileName = "SHOWN.DLL", .entry = nullptr, .resources = resources, .exports = {}};
MODULE(pictures);

constexpr const char* dialogText = "dialog 0 0 330 200 \"Every control\" style=0x80C800C0 font=8,\"MS Shell Dlg\"\n"
                                   "static -1 7 7 60 8 \"&Left:\"\n"
                                   "edit 10 70 5 90 12 \"One line\" style=0x10080\n"
                                   "static -1 7 23 60 8 \"Right:\" style=2\n"
                                   "edit 11 70 21 90 12 \"secret\" style=0x100A0\n"
                                   "static -1 7 39 60 8 \"Centre:\" style=1\n"
                                   "edit 12 70 37 90 12 \"Read only\" style=0x10880\n"
                                   "edit 13 7 55 153 34 \"Several lines, the second of which is longer than the "
                                   "control is wide.\\r\\nThe third\" style=0x211044\n"
                                   "button -1 7 94 74 50 \"Check\" style=7\n"
                                   "button 20 13 104 60 10 \"&On\" style=0x10003\n"
                                   "button 21 13 116 60 10 \"O&ff\" style=3\n"
                                   "button 22 13 128 60 10 \"Disabled\" style=0x08000003\n"
                                   "button -1 86 94 74 50 \"Choose\" style=7\n"
                                   "button 23 92 104 60 10 \"&First\" style=0x30009\n"
                                   "button 24 92 116 60 10 \"&Second\" style=9\n"
                                   "button 25 92 128 60 10 \"Disabled\" style=0x08000009\n"
                                   "listbox 30 168 5 70 44 \"\" style=0x210103\n"
                                   "listbox 31 244 5 79 44 \"\" style=0x110A01\n"
                                   "listbox 32 168 55 70 34 \"\" style=0x210881\n"
                                   "combobox 33 244 55 79 60 \"\" style=0x210002\n"
                                   "combobox 34 244 73 79 60 \"\" style=0x210003\n"
                                   "combobox 35 168 94 70 50 \"\" style=0x210001\n"
                                   "scrollbar 36 244 94 79 10 \"\" style=0\n"
                                   "scrollbar 37 313 108 10 36 \"\" style=1\n"
                                   "static -1 244 108 18 16 \"\" style=4\n"
                                   "static -1 266 108 18 16 \"\" style=5\n"
                                   "static -1 288 108 18 16 \"\" style=6\n"
                                   "static -1 244 128 18 16 \"\" style=7\n"
                                   "static -1 266 128 18 16 \"\" style=8\n"
                                   "static -1 288 128 18 16 \"\" style=18\n"
                                   "static 38 7 150 21 20 \"\" style=3\n"
                                   "static 39 35 150 40 20 \"\" style=14\n"
                                   "static -1 80 150 80 20 \"A text that goes over && two lines\"\n"
                                   "static -1 7 174 316 1 \"\" style=16\n"
                                   "BRIS_BMPBTN 40 168 150 28 18 \"Arrow\" style=0x10000\n"
                                   "button 41 200 150 60 18 \"Owner\" style=0x1000B\n"
                                   "button 1 168 180 48 14 \"OK\" style=0x10001\n"
                                   "button 2 221 180 48 14 \"Cancel\" style=0x10000\n"
                                   "button 3 275 180 48 14 \"&Help\" style=0x08010000\n";

intptr_t dialogProcedure(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    if (message == WM_INITDIALOG) {
        const struct {
            int control;
            uint32_t add;
            std::initializer_list<const char*> items;
            int chosen;
        } lists[] = {
            {30, LB_ADDSTRING, {"pear", "Apple", "cherry", "fig", "Plum", "quince"}, 2},
            {31, LB_ADDSTRING, {"1", "2", "3", "4", "5", "6", "7", "8", "9", "10"}, -1},
            {32, LB_ADDSTRING, {"a\tone", "b\ttwo", "c\tthree", "d\tfour"}, -1},
            {33, CB_ADDSTRING, {"Inches", "Centimetres"}, 1},
            {34, CB_ADDSTRING, {"Portrait", "Landscape"}, 0},
            {35, CB_ADDSTRING, {"8", "10", "12", "14", "18"}, 2},
        };
        for (const auto& list : lists) {
            for (const char* item : list.items)
                SendDlgItemMessage(dialog, list.control, list.add, 0, reinterpret_cast<LPARAM>(item));
            if (list.chosen >= 0)
                SendDlgItemMessage(dialog, list.control, list.add == LB_ADDSTRING ? LB_SETCURSEL : CB_SETCURSEL,
                                   WPARAM(list.chosen), 0);
        }
        SendDlgItemMessage(dialog, 31, LB_SETCOLUMNWIDTH, 30, 0);
        for (const int item : {1, 2, 5})
            SendDlgItemMessage(dialog, 31, LB_SETSEL, 1, item);
        SendDlgItemMessage(dialog, 32, LB_SETSEL, 1, 1);
        CheckDlgButton(dialog, 20, 1);
        CheckDlgButton(dialog, 22, 1);
        CheckRadioButton(dialog, 23, 25, 24);
        for (const int bar : {36, 37}) {
            SetScrollRange(GetDlgItem(dialog, bar), SB_CTL, 0, 10, false);
            SetScrollPos(GetDlgItem(dialog, bar), SB_CTL, 3, false);
        }
        // Black where the mask and the picture are 0, else white or the ground.
        uint16_t mask[32][2], colours[32][2] = {};
        for (int y = 0; y < 32; y++)
            for (int x = 0; x < 2; x++) {
                mask[y][x] = uint16_t(y < 4 || y > 27 ? 0xFFFF : x ? 0x0F00 : 0x000F);
                colours[y][x] = uint16_t(y > 8 && y < 23 ? 0xF0F0 : 0);
            }
        SendDlgItemMessage(dialog, 38, STM_SETICON, CreateIcon(0, 32, 32, 1, 1, mask, colours), 0);
        SendDlgItemMessage(dialog, 39, STM_SETIMAGE, IMAGE_BITMAP, LoadBitmap(GetModuleHandle("SHOWN.DLL"), "Arrow"));
        return 1;
    }
    if (message == WM_DRAWITEM) {
        const auto& item = *reinterpret_cast<const DRAWITEMSTRUCT*>(lParam);
        RECT r = item.rcItem;
        FillRect(item.hDC, &r, COLOR_INFOBK + 1);
        FrameRect(item.hDC, &r, HBRUSH(GetStockObject(BLACK_BRUSH)));
        SetBkMode(item.hDC, TRANSPARENT);
        DrawText(item.hDC, "Owner-drawn", -1, &r, DT_CENTER | DT_VCENTER | DT_SINGLELINE);
        return 1;
    }
    (void)wParam;
    return 0;
}

// What is selected goes with the context's state.
class Selected {
public:
    Selected(HDC dc, std::initializer_list<HGDIOBJ> objects) : dc_(dc), objects_(objects)
    {
        SaveDC(dc);
        for (const HGDIOBJ object : objects_)
            SelectObject(dc, object);
    }
    ~Selected()
    {
        RestoreDC(dc_, -1);
        for (const HGDIOBJ object : objects_)
            DeleteObject(object);
    }
    Selected(const Selected&) = delete;
    Selected& operator=(const Selected&) = delete;

private:
    HDC dc_;
    std::vector<HGDIOBJ> objects_;
};

void drawShapes(HDC dc)
{
    const struct {
        uint32_t style;
        int width;
        COLORREF colour;
    } pens[] = {
        {PS_SOLID, 1, RGB(0, 0, 0)},
        {PS_DASH, 1, RGB(160, 0, 0)},
        {PS_DOT, 1, RGB(0, 0, 160)},
        {PS_DASHDOT, 1, RGB(0, 100, 0)},
        {PS_SOLID, 3, RGB(0, 0, 160)},
        {PS_INSIDEFRAME, 6, RGB(0, 100, 0)},
        {PS_NULL, 0, 0},
    };
    int x = 8;
    for (const auto& pen : pens) {
        const Selected objects(
            dc, {CreatePen(int(pen.style), pen.width, pen.colour), CreateSolidBrush(RGB(255, 220, 130))});
        const POINT star[] = {{x + 22, 8}, {x + 36, 44}, {x + 2, 20}, {x + 42, 20}, {x + 8, 44}};
        Polygon(dc, star, 5);
        Rectangle(dc, x, 52, x + 45, 82);
        RoundRect(dc, x, 90, x + 45, 120, 16, 16);
        Ellipse(dc, x, 128, x + 45, 158);
        Pie(dc, x, 166, x + 45, 196, x + 45, 181, x + 22, 166);
        Arc(dc, x, 166, x + 45, 196, x + 22, 166, x + 45, 181);
        MoveToEx(dc, x, 204, nullptr);
        LineTo(dc, x + 45, 222);
        x += 54;
    }
}

void drawPatterns(HDC dc)
{
    const uint16_t grey[] = {0xAA, 0x55, 0xAA, 0x55, 0xAA, 0x55, 0xAA, 0x55};
    const HBITMAP pattern = CreateBitmap(8, 8, 1, 1, grey);
    int x = 8;
    for (uint32_t hatch = HS_HORIZONTAL; hatch <= HS_DIAGCROSS + 1; hatch++) {
        const Selected objects(
            dc, {hatch <= HS_DIAGCROSS ? CreateHatchBrush(int(hatch), RGB(160, 0, 0)) : CreatePatternBrush(pattern)});
        SetBkColor(dc, RGB(230, 240, 255));
        SetTextColor(dc, RGB(0, 0, 160));
        Rectangle(dc, x, 232, x + 45, 262);
        x += 54;
    }
    DeleteObject(pattern);
}

// Each code that programs use, a ring over stripes with a pattern between them.
void drawOperations(HDC dc)
{
    const uint32_t codes[] = {SRCCOPY,     SRCAND,    SRCPAINT,   SRCINVERT,  SRCERASE,   NOTSRCCOPY,
                              NOTSRCERASE, MERGECOPY, MERGEPAINT, PATCOPY,    PATPAINT,   PATINVERT,
                              DSTINVERT,   BLACKNESS, WHITENESS,  0x00A000C9, 0x00B8074A, 0x00E20746};
    const HDC from = CreateCompatibleDC(dc);
    const HBITMAP ring = CreateCompatibleBitmap(dc, 36, 36);
    const HGDIOBJ before = SelectObject(from, ring);
    PatBlt(from, 0, 0, 36, 36, WHITENESS);
    {
        const Selected objects(from, {CreatePen(PS_SOLID, 6, RGB(200, 0, 0)), CreateSolidBrush(RGB(255, 255, 0))});
        Ellipse(from, 4, 4, 32, 32);
    }
    int i = 0;
    for (const uint32_t code : codes) {
        const int x = 8 + i % 9 * 42, y = 272 + i / 9 * 42;
        for (int stripe = 0; stripe < 36; stripe += 12) {
            const RECT r = {x, y + stripe, x + 36, y + stripe + 6};
            FillRect(dc, &r, HBRUSH(GetStockObject(GRAY_BRUSH)));
        }
        const Selected objects(dc, {CreateHatchBrush(HS_BDIAGONAL, RGB(0, 0, 200))});
        BitBlt(dc, x, y, 36, 36, from, 0, 0, code);
        i++;
    }
    SetStretchBltMode(dc, COLORONCOLOR);
    StretchBlt(dc, 8, 356, 90, 24, from, 0, 0, 36, 36, SRCCOPY);
    StretchBlt(dc, 197, 356, -90, 24, from, 0, 0, 36, 18, SRCCOPY);
    SelectObject(from, before);
    DeleteObject(ring);
    DeleteDC(from);
}

void drawTexts(HDC dc)
{
    int y = 8;
    for (const char* face : {"Arial", "Times New Roman", "Courier New"}) {
        for (const int height : {-11, -13, -19, -32}) {
            const bool plain = height != -19;
            const Selected objects(dc,
                                   {CreateFont(height, 0, 0, 0, plain ? FW_NORMAL : FW_BOLD, height == -13,
                                               height == -13, false, 0, 0, 0, 0, 0, face)});
            SetBkColor(dc, height == -19 ? RGB(255, 255, 200) : RGB(255, 255, 255));
            const std::string text = height == -32 ? "\xC4gypten" : std::string(face) + ": \x93quick\x94 fox, 12 \x80";
            TextOut(dc, 400, y, text.data(), int(text.size()));
            SIZE size;
            GetTextExtentPoint32(dc, text.data(), int(text.size()), &size);
            y += size.cy + 2;
        }
    }
    const Selected objects(dc,
                           {CreateFont(-13, 0, 2700, 2700, FW_NORMAL, false, false, false, 0, 0, 0, 0, 0, "Arial")});
    TextOut(dc, 720, 8, "From top to bottom", 18);
}

void drawAlignedTexts(HDC dc)
{
    const Selected objects(dc, {CreateFont(-13, 0, 0, 0, FW_NORMAL, false, false, false, 0, 0, 0, 0, 0, "Arial")});
    RECT r = {400, 330, 690, 380};
    FrameRect(dc, &r, HBRUSH(GetStockObject(GRAY_BRUSH)));
    InflateRect(&r, -3, -3);
    DrawText(dc, "&Top left", -1, &r, DT_LEFT);
    DrawText(dc, "centre", -1, &r, DT_CENTER | DT_VCENTER | DT_SINGLELINE);
    DrawText(dc, "bottom right", -1, &r, DT_RIGHT | DT_BOTTOM | DT_SINGLELINE);
    RECT focus = {214, 356, 300, 380};
    DrawFocusRect(dc, &focus);
    RECT inverted = {304, 356, 386, 380};
    TextOut(dc, 310, 360, "Inverted", 8);
    InvertRect(dc, &inverted);
}

LRESULT page(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    if (message != WM_PAINT)
        return DefWindowProc(window, message, wParam, lParam);
    PAINTSTRUCT paint;
    const HDC dc = BeginPaint(window, &paint);
    drawShapes(dc);
    drawPatterns(dc);
    drawOperations(dc);
    drawTexts(dc);
    drawAlignedTexts(dc);
    EndPaint(window, &paint);
    return 0;
}

HWND make(const char* className, const char* title, uint32_t style, RECT place, HWND parent, uint32_t exStyle = 0)
{
    return CreateWindowEx(exStyle, className, title, style | WS_VISIBLE | WS_CLIPSIBLINGS, place.left, place.top,
                          place.right, place.bottom, parent, 0, 0, nullptr);
}

HWND makeFrame()
{
    const HMENU bar = CreateMenu();
    for (const char* title : {"&File", "&Edit", "&Text", "&Page", "&Object", "&Draw", "&Help"})
        AppendMenu(bar, MF_POPUP, CreatePopupMenu(), title);
    EnableMenuItem(bar, 4, MF_BYPOSITION | MF_GRAYED);
    const HWND frame =
        CreateWindowEx(0, "Shown", "Frame", WS_OVERLAPPEDWINDOW | WS_HSCROLL | WS_VSCROLL | WS_CLIPCHILDREN, 0, 0, 420,
                       330, 0, bar, 0, nullptr);
    SetScrollRange(frame, SB_VERT, 0, 100, false);
    SetScrollPos(frame, SB_VERT, 40, false);
    make("Shown", "Front", WS_CHILD | WS_CAPTION | WS_SYSMENU, {150, 60, 160, 90}, frame);
    make("Shown", "A child with a title", WS_CHILD | WS_OVERLAPPEDWINDOW, {20, 14, 220, 110}, frame);
    make("Shown", "", WS_CHILD | WS_BORDER, {20, 134, 60, 40}, frame);
    make("Shown", "", WS_CHILD | WS_DLGFRAME, {90, 134, 50, 40}, frame);
    make("Shown", "", WS_CHILD, {20, 184, 60, 40}, frame, WS_EX_CLIENTEDGE);
    make("Shown", "", WS_CHILD | WS_HSCROLL | WS_VSCROLL | WS_BORDER, {150, 160, 160, 64}, frame);
    return frame;
}

// Windows beside each other, on grey.
void write(const char* path, std::initializer_list<std::pair<HWND, POINT>> windows)
{
    constexpr int width = 1000, height = 780;
    std::string bytes(size_t(width * height * 3), '\x60');
    for (const auto& [window, place] : windows) {
        const TestPicture shown = TestPixels(window);
        for (int y = 0; y < std::min(shown.height, height - place.y); y++)
            for (int x = 0; x < std::min(shown.width, width - place.x); x++)
                for (int part = 0; part < 3; part++)
                    bytes[size_t(((y + place.y) * width + x + place.x) * 3 + part)] =
                        char(shown.at(x, y) >> (16 - 8 * part));
    }
    if (FILE* file = std::fopen(path, "wb")) {
        std::fprintf(file, "P6 %d %d 255\n", width, height);
        std::fwrite(bytes.data(), 1, bytes.size(), file);
        std::fclose(file);
    }
}

const char* target;

int run(HMODULE, const char*, int)
{
    const WNDCLASS plain{.lpfnWndProc = DefWindowProc, .hbrBackground = COLOR_WINDOW + 1, .lpszClassName = "Shown"};
    const WNDCLASS drawn{.lpfnWndProc = page, .hbrBackground = COLOR_WINDOW + 1, .lpszClassName = "Page"};
    RegisterClass(&plain);
    RegisterClass(&drawn);
    const HWND frame = makeFrame();
    ShowWindow(frame, SW_SHOW);
    const HWND sheet = make("Page", "", WS_POPUP, {0, 0, 760, 390}, 0);
    const HWND dialog = CreateDialogIndirectParam(GetModuleHandle("SHOWN.DLL"), dialogText, 0, dialogProcedure, 0);
    ShowWindow(dialog, SW_SHOW);
    TestPump(1000);
    SetActiveWindow(dialog);
    SetFocus(GetDlgItem(dialog, 24));
    TestPump(1000);
    write(target, {{frame, {10, 10}}, {dialog, {440, 10}}, {sheet, {10, 380}}});
    for (const HWND window : {dialog, sheet, frame})
        DestroyWindow(window);
    return 0;
}

}

int main(int argc, char** argv)
{
    if (argc != 2)
        return 2;
    target = argv[1];
    return PlatformRun(argc, argv, run);
}
