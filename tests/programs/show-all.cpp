// Draws one picture of nearly all that books can see of the layer, and writes it to the
// file that it is given: child windows with their frames, and a page of shapes,
// patterns, raster operations and texts. Started by a test, with and without a desktop.

#include "platform/font.h"
#include "platform/image.h"
#include "platform/process.h"
#include "platform/test.h"
#include "platform/window.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

using namespace platform;

namespace {

// What is selected goes with the context's state.
class Selected {
public:
    // Takes over the objects, which callers create right in the braces. The state is saved before
    // the first selection, so that restoring it brings back what was selected earlier.
    Selected(HDC dc, std::initializer_list<HGDIOBJ> objects) : dc_(dc), objects_(objects)
    {
        SaveDC(dc);
        for (const HGDIOBJ object : objects_)
            SelectObject(dc, object);
    }
    // The state is restored first, because an object must not be selected any more when it is
    // deleted. Colours that were set during the object's life, as in drawPatterns, go back with
    // it.
    ~Selected()
    {
        RestoreDC(dc_, -1);
        for (const HGDIOBJ object : objects_)
            DeleteObject(object);
    }
    // A copy would restore the state and delete the objects a second time.
    Selected(const Selected&) = delete;
    Selected& operator=(const Selected&) = delete;

private:
    HDC dc_;
    std::vector<HGDIOBJ> objects_;
};

// Draws one column of shapes for each pen, 45 wide and 54 apart. The seventh begins at 8 + 6 * 54
// = 332 and ends at 377, left of the texts at 400.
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
        // The points are joined so that the edges cross, which shows how the inside of such a
        // polygon is filled.
        const POINT star[] = {{x + 22, 8}, {x + 36, 44}, {x + 2, 20}, {x + 42, 20}, {x + 8, 44}};
        Polygon(dc, star, 5);
        Rectangle(dc, x, 52, x + 45, 82);
        RoundRect(dc, x, 90, x + 45, 120, 16, 16);
        Ellipse(dc, x, 128, x + 45, 158);
        // Pie and Arc share a box and have their end points swapped. Both run anticlockwise, so
        // the pie takes the quarter at the upper right and the arc the other three quarters.
        Pie(dc, x, 166, x + 45, 196, x + 45, 181, x + 22, 166);
        Arc(dc, x, 166, x + 45, 196, x + 22, 166, x + 45, 181);
        MoveToEx(dc, x, 204, nullptr);
        LineTo(dc, x + 45, 222);
        x += 54;
    }
}

void drawPatterns(HDC dc)
{
    // Rows of a monochrome bitmap are padded to 16 bits, so each of the eight rows takes one
    // element.
    const uint16_t grey[] = {0xAA, 0x55, 0xAA, 0x55, 0xAA, 0x55, 0xAA, 0x55};
    const HBITMAP pattern = CreateBitmap(8, 8, 1, 1, grey);
    int x = 8;
    // Goes one past the last hatch style; that extra turn uses the pattern brush.
    for (uint32_t hatch = HS_HORIZONTAL; hatch <= HS_DIAGCROSS + 1; hatch++) {
        const Selected objects(
            dc, {hatch <= HS_DIAGCROSS ? CreateHatchBrush(int(hatch), RGB(160, 0, 0)) : CreatePatternBrush(pattern)});
        // The background colour shows between the lines of a hatch. A monochrome pattern takes
        // both its colours from the context.
        SetBkColor(dc, RGB(230, 240, 255));
        SetTextColor(dc, RGB(0, 0, 160));
        Rectangle(dc, x, 232, x + 45, 262);
        x += 54;
    }
    // The bitmap isn't among the objects that Selected deletes, so it goes here, after the brush
    // made from it.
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
    // A new memory context has only a bitmap of one pixel, so the ring's must be selected before
    // anything is drawn.
    const HGDIOBJ before = SelectObject(from, ring);
    PatBlt(from, 0, 0, 36, 36, WHITENESS);
    {
        // The ring's bitmap was selected before this block, so it stays in the context when the
        // block's state is restored.
        const Selected objects(from, {CreatePen(PS_SOLID, 6, RGB(200, 0, 0)), CreateSolidBrush(RGB(255, 255, 0))});
        Ellipse(from, 4, 4, 32, 32);
    }
    int i = 0;
    for (const uint32_t code : codes) {
        // Nine codes to a row, 42 apart: number 10 is at x = 8 + 1 * 42 = 50 and y = 272 + 1 * 42
        // = 314.
        const int x = 8 + i % 9 * 42, y = 272 + i / 9 * 42;
        // Stripes of 6 in every 12 lines give each code both grey and plain ground to combine
        // with.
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
    // The negative width mirrors the picture, which extends to the left from 197. Only the upper
    // half of the ring is taken, stretched to the same 24 lines.
    StretchBlt(dc, 197, 356, -90, 24, from, 0, 0, 36, 18, SRCCOPY);
    // The ring's bitmap has to leave the context before it can be deleted.
    SelectObject(from, before);
    DeleteObject(ring);
    DeleteDC(from);
}

void drawTexts(HDC dc)
{
    int y = 8;
    for (const char* face : {"Arial", "Times New Roman", "Courier New"}) {
        for (const int height : {-11, -13, -19, -32}) {
            // Each size has its own look: -13 is italic and underlined, -19 bold on a yellow
            // ground, the others plain. Negative heights measure the characters without the
            // leading above them.
            const bool plain = height != -19;
            const Selected objects(dc,
                                   {CreateFont(height, 0, 0, 0, plain ? FW_NORMAL : FW_BOLD, height == -13,
                                               height == -13, false, 0, 0, 0, 0, 0, face)});
            SetBkColor(dc, height == -19 ? RGB(255, 255, 200) : RGB(255, 255, 255));
            const std::string text = height == -32 ? "\xC4gypten" : std::string(face) + ": \x93quick\x94 fox, 12 \x80";
            TextOut(dc, 400, y, text.data(), int(text.size()));
            SIZE size;
            GetTextExtentPoint32(dc, text.data(), int(text.size()), &size);
            // The next line follows from the measured height, so faces of different heights don't
            // run into each other.
            y += size.cy + 2;
        }
    }
    // Angles are in tenths of a degree, anticlockwise: 2700 is 270 degrees, which makes the text
    // run downwards.
    const Selected objects(dc,
                           {CreateFont(-13, 0, 2700, 2700, FW_NORMAL, false, false, false, 0, 0, 0, 0, 0, "Arial")});
    TextOut(dc, 720, 8, "From top to bottom", 18);
}

void drawAlignedTexts(HDC dc)
{
    const Selected objects(dc, {CreateFont(-13, 0, 0, 0, FW_NORMAL, false, false, false, 0, 0, 0, 0, 0, "Arial")});
    RECT r = {400, 330, 690, 380};
    FrameRect(dc, &r, HBRUSH(GetStockObject(GRAY_BRUSH)));
    // Keeps the texts 3 pixels clear of the frame: the rectangle becomes 403, 333, 687, 377.
    InflateRect(&r, -3, -3);
    DrawText(dc, "&Top left", -1, &r, DT_LEFT);
    // Vertical placing works only together with DT_SINGLELINE, hence the flag here and in the next
    // call.
    DrawText(dc, "centre", -1, &r, DT_CENTER | DT_VCENTER | DT_SINGLELINE);
    DrawText(dc, "bottom right", -1, &r, DT_RIGHT | DT_BOTTOM | DT_SINGLELINE);
    RECT focus = {214, 356, 300, 380};
    DrawFocusRect(dc, &focus);
    RECT inverted = {304, 356, 386, 380};
    TextOut(dc, 310, 360, "Inverted", 8);
    // Inverts what is already there, so the text must be drawn before it.
    InvertRect(dc, &inverted);
}

// Draws the whole page on every paint, whatever part is asked for. Without BeginPaint and EndPaint
// the area would stay invalid and the message would come again.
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

// The right and bottom of the place hold the width and height, not the far corner.
HWND make(const char* className, const char* title, uint32_t style, RECT place, HWND parent)
{
    return CreateWindowEx(0, className, title, style | WS_VISIBLE | WS_CLIPSIBLINGS, place.left, place.top, place.right,
                          place.bottom, parent, 0, 0, nullptr);
}

HWND makeFrame()
{
    const HWND frame =
        CreateWindowEx(0, "Shown", "Frame", WS_OVERLAPPEDWINDOW | WS_CLIPCHILDREN, 0, 0, 420, 330, 0, 0, 0, nullptr);
    // The first two children overlap between x 150 and 240 and y 60 and 124, so the picture shows
    // which one lies in front and how they clip each other.
    make("Shown", "Front", WS_CHILD | WS_CAPTION | WS_SYSMENU, {150, 60, 160, 90}, frame);
    make("Shown", "A child with a title", WS_CHILD | WS_OVERLAPPEDWINDOW, {20, 14, 220, 110}, frame);
    make("Shown", "", WS_CHILD | WS_BORDER, {20, 134, 60, 40}, frame);
    make("Shown", "", WS_CHILD | WS_DLGFRAME, {90, 134, 50, 40}, frame);
    return frame;
}

// Windows beside each other, on grey.
void write(const char* path, std::initializer_list<std::pair<HWND, POINT>> windows)
{
    constexpr int width = 1000, height = 780;
    std::string bytes(size_t(width * height * 3), '\x60');
    for (const auto& [window, place] : windows) {
        const TestPicture shown = TestPixels(window);
        // What would reach over the right or lower edge of the sheet is cut off; the places
        // themselves must not be negative.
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
    // The page is drawn only when its paint message is handled, so messages must run before the
    // pixels are read.
    TestPump(10000);
    // The frame ends at 10 + 330 = 340, above the sheet at 380, which ends at 770 of the picture's
    // 780 lines.
    write(target, {{frame, {10, 10}}, {sheet, {10, 380}}});
    for (const HWND window : {sheet, frame})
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
