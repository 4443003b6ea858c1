// Drawing on bitmaps and windows.

#include <doctest/doctest.h>

#include "platform/font.h"
#include "platform/inner/outline.h"
#include "platform/inner/surface.h"
#include "platform/smoothing.h"
#include "platform/test.h"
#include "platform/window.h"

#include "tests/platform/picture.h"

#include <QPainter>

#include <functional>

using namespace platform;

namespace {

// A context over a surface of its own.
struct Canvas {
    // The context is made from the surface and its whole rectangle, so the surface must be
    // declared, and thereby initialised, first.
    explicit Canvas(int width, int height, bool mono = false)
        : surface(MakeSurface(width, height, mono)), context(MakeContext(surface, {}, surface->rect(), {}))
    {
    }
    ~Canvas() { DeleteDC(context); }
    // A copy would delete the same context a second time.
    Canvas(const Canvas&) = delete;
    Canvas& operator=(const Canvas&) = delete;

    std::shared_ptr<Surface> surface;
    HDC context;
};

// The colours of a row, one letter for each pixel.
std::string rowOf(Surface& surface, int y)
{
    // The highest byte is left out of the comparison. Colours other than the five known ones
    // become "?", so a blended pixel shows in a failed check.
    std::string result;
    for (int x = 0; x < surface.width; x++)
        switch (surface.row(y)[x] & 0xFFFFFF) {
        case 0:
            result += '.';
            break;
        case 0xFFFFFF:
            result += ' ';
            break;
        case 0xFF0000:
            result += 'r';
            break;
        case 0x00FF00:
            result += 'g';
            break;
        case 0x0000FF:
            result += 'b';
            break;
        default:
            result += '?';
        }
    return result;
}

// The opposite of rowOf(): a letter it doesn't know, the space among them, becomes white. The
// letters must not be more than the surface is wide; the pixels after them stay as they were.
void setRow(Surface& surface, int y, std::string_view letters)
{
    for (size_t x = 0; x < letters.size(); x++)
        surface.row(y)[x] = letters[x] == '.' ? 0xFF000000
            : letters[x] == 'r'               ? 0xFFFF0000
            : letters[x] == 'g'               ? 0xFF00FF00
            : letters[x] == 'b'               ? 0xFF0000FF
                                              : 0xFFFFFFFF;
}

constexpr COLORREF red = RGB(255, 0, 0), green = RGB(0, 255, 0), blue = RGB(0, 0, 255);
// As pixels are stored, with red in the third byte and a full highest one. A COLORREF has red in
// its lowest byte instead, so the two kinds can't be mixed.
constexpr uint32_t black = 0xFF000000, white = 0xFFFFFFFF;

struct Unit {
    int pixel;  // how many make one
    // With 15 units to a pixel, the place 4 becomes 60.
    int operator()(int pixels) const { return pixels * pixel; }
};

// One of each kind in a cell; sizes change with the column.
const std::function<void(HDC, Unit, int x, int y, int size)> shapes[] = {
    [](HDC c, Unit u, int x, int y, int s) {
        MoveToEx(c, u(x + 4), u(y + 4), nullptr);
        LineTo(c, u(x + s), u(y + s / 2));
        LineTo(c, u(x + 6), u(y + s));
    },
    [](HDC c, Unit u, int x, int y, int s) {
        const POINT points[] = {
            {u(x + 5), u(y + 5)}, {u(x + s), u(y + 5)}, {u(x + s), u(y + s)}, {u(x + 9), u(y + 12)}};
        Polyline(c, points, 4);
    },
    [](HDC c, Unit u, int x, int y, int s) {
        // A star whose sides cross, so its middle depends on how crossing parts are filled.
        const POINT points[] = {{u(x + s / 2), u(y + 4)},
                                {u(x + s - 4), u(y + s)},
                                {u(x + 4), u(y + 14)},
                                {u(x + s), u(y + 14)},
                                {u(x + 8), u(y + s)}};
        Polygon(c, points, 5);
    },
    [](HDC c, Unit u, int x, int y, int s) { Rectangle(c, u(x + 5), u(y + 5), u(x + s), u(y + s - 6)); },
    [](HDC c, Unit u, int x, int y, int s) { RoundRect(c, u(x + 5), u(y + 5), u(x + s), u(y + s - 6), u(12), u(12)); },
    [](HDC c, Unit u, int x, int y, int s) { Ellipse(c, u(x + 5), u(y + 5), u(x + s), u(y + s - 6)); },
    [](HDC c, Unit u, int x, int y, int s) {
        // The last two points give directions from the middle, not places on the curve: it runs
        // against the clock from the upper right to the left.
        Arc(c, u(x + 5), u(y + 5), u(x + s), u(y + s - 6), u(x + s), u(y), u(x), u(y + 5));
    },
    [](HDC c, Unit u, int x, int y, int s) {
        Pie(c, u(x + 5), u(y + 5), u(x + s), u(y + s - 6), u(x), u(y + s), u(x + s), u(y + s / 2));
    },
};

// Each is a column of the sheet. They cover hair lines, broken lines, odd and even widths, pens
// that stay inside their frame, and none at all.
constexpr LOGPEN pens[] = {
    {PS_SOLID, {0, 0}, RGB(0, 0, 160)},
    {PS_SOLID, {1, 0}, 0},
    {PS_DOT, {1, 0}, 0},
    {PS_DASHDOT, {1, 0}, RGB(160, 0, 0)},
    {PS_SOLID, {2, 0}, 0},
    {PS_SOLID, {3, 0}, RGB(0, 0, 160)},
    {PS_SOLID, {4, 0}, 0},
    {PS_SOLID, {6, 0}, 0},
    {PS_SOLID, {8, 0}, RGB(0, 96, 0)},
    {PS_INSIDEFRAME, {4, 0}, 0},
    {PS_INSIDEFRAME, {5, 0}, 0},
    {PS_NULL, {0, 0}, 0},
};
// Shapes end at most 35 pixels into their cell, which leaves room for half of the widest pen.
constexpr int cell = 40;

// Draws each shape with each pen, a column for a pen and a row for a shape. The unit turns pixels
// into the context's own measure, so the same sheet can be drawn in another mapping.
void drawSheet(HDC context, Unit unit)
{
    const HBRUSH brush = CreateSolidBrush(RGB(255, 220, 120));
    SelectObject(context, brush);
    for (size_t column = 0; column < std::size(pens); column++) {
        LOGPEN wanted = pens[column];
        // Widths 0 and 1 stay as they are and give a line of one pixel in either mapping; 2
        // becomes 30 with 15 units to a pixel.
        if (wanted.lopnWidth.x > 1)
            wanted.lopnWidth.x = unit(wanted.lopnWidth.x);
        const HPEN pen = CreatePenIndirect(&wanted);
        const HGDIOBJ before = SelectObject(context, pen);
        // The size goes 35, 34, 33 and round again, so shapes with odd and even measures are
        // drawn.
        for (size_t row = 0; row < std::size(shapes); row++)
            shapes[row](context, unit, int(column) * cell, int(row) * cell, 35 - int(column) % 3);
        // A pen that is still selected can't be deleted, and the check below would fail.
        SelectObject(context, before);
        CHECK(DeleteObject(pen));
    }
    // Takes the sheet's brush out of the context, so that it can be deleted.
    SelectObject(context, GetStockObject(WHITE_BRUSH));
    DeleteObject(brush);
}

}

// The number of a pixel tells its mix: bit 0 is the target, bit 1 the source and bit 2 the
// pattern. The result for pixel i is then bit i of the table. For 0xCC, which copies the source,
// the bits 2, 3, 6 and 7 are set, just where the source is white.
TEST_CASE("each raster operation follows its truth table")
{
    // Eight pixels hold every mix of pattern, source and target.
    for (const bool mono : {false, true}) {
        Canvas target(8, 1, mono), source(8, 1, mono), pattern(8, 1, mono);
        for (size_t i = 0; i < 8; i++) {
            source.surface->bits[i] = i & 2 ? white : black;
            pattern.surface->bits[i] = i & 4 ? white : black;
        }
        for (uint32_t table = 0; table < 256; table++) {
            // The last operation has overwritten the target, so it is laid out anew.
            for (size_t i = 0; i < 8; i++)
                target.surface->bits[i] = i & 1 ? white : black;
            // The pattern is black for the first four pixels and white for the others, so two
            // calls with a plain brush each do it.
            for (int x = 0; x < 8; x += 4) {
                const HBRUSH brush = CreateSolidBrush(x ? 0xFFFFFF : 0);
                const HGDIOBJ before = SelectObject(target.context, brush);
                // The table is the third byte of the code. The lower half is an arbitrary number,
                // to show that it has no influence.
                CHECK(BitBlt(target.context, x, 0, 4, 1, source.context, x, 0, table << 16 | 0x1234));
                SelectObject(target.context, before);
                DeleteObject(brush);
            }
            for (size_t i = 0; i < 8; i++)
                if (target.surface->bits[i] != (table >> i & 1 ? white : black))
                    FAIL_CHECK("operation " << table << ", mix " << i << ", mono " << mono);
        }
    }
}

// The first sheet is compared with a stored picture and the second with the first, pixel by pixel.
// The exclusive or goes over the finished sheet and must bring it back after the second time.
TEST_CASE("shapes look alike in every mapping, and leave nothing when drawn twice by exclusive or")
{
    Canvas canvas(int(std::size(pens)) * cell, int(std::size(shapes)) * cell);
    drawSheet(canvas.context, {1});
    CHECK(looksLike(canvas.surface->image, "shapes"));

    Canvas scaled(canvas.surface->width, canvas.surface->height);
    SetMapMode(scaled.context, MM_ANISOTROPIC);
    // 1440 units to 96 pixels are 15 to one, which is the unit of the second sheet.
    SetWindowExtEx(scaled.context, 1440, 1440, nullptr);
    SetViewportExtEx(scaled.context, 96, 96, nullptr);
    drawSheet(scaled.context, {15});
    CHECK(scaled.surface->bits == canvas.surface->bits);

    const std::vector<uint32_t> before = canvas.surface->bits;
    SetROP2(canvas.context, R2_XORPEN);
    drawSheet(canvas.context, {1});
    // Otherwise a sheet that draws nothing would pass the next check.
    CHECK(canvas.surface->bits != before);
    drawSheet(canvas.context, {1});
    CHECK(canvas.surface->bits == before);
}

// The surface also keeps a finer picture for the eye. Where an edge is straight and lies between
// whole pixels, that picture has to be the coarse one enlarged.
TEST_CASE("people see the whole hole of a box whose pen is wider than its corners are high, or across")
{
    Canvas canvas(80, 80);
    const HPEN pen = CreatePen(PS_SOLID, 10, 0);
    const HGDIOBJ before = SelectObject(canvas.context, pen);
    // A corner 40 wide curves over 20 pixels at either side, from 10 to 30 and from 50 to 70. The
    // column 40 therefore crosses straight edges; the row 40 does so likewise for the other
    // corner.
    for (const SIZE corner : {SIZE{40, 6}, SIZE{6, 40}}) {
        RoundRect(canvas.context, 10, 10, 70, 70, corner.cx, corner.cy);
        const Surface& fine = *canvas.surface->fine;
        // The sides are straight there.
        for (const QRect middle : {QRect(40, 0, 1, 80), QRect(0, 40, 80, 1)})
            CHECK(fine.image.copy(enlarged(middle, fine.scale))
                  == canvas.surface->image.copy(middle).scaled(middle.size() * fine.scale));
    }
    SelectObject(canvas.context, before);
    DeleteObject(pen);
}

// The same shapes are drawn once whole and twice through clips that complete each other. If an
// edge depended on the clip, a seam would show where two fields meet.
TEST_CASE("people see the same edges of large shapes whether these are drawn at once or in parts")
{
    constexpr int width = 1000, height = 800, column = 370, row = 130;
    Canvas whole(width, height), parts(width, height);
    const auto drawAll = [](HDC context) {
        const HPEN pen = CreatePen(PS_SOLID, 7, RGB(0, 40, 160));
        const HGDIOBJ before = SelectObject(context, pen);
        // The shapes start above the surface and are larger than it is high, so they are cut by
        // its edges too.
        for (const auto& shape : shapes)
            shape(context, {1}, 20, -30, 900);
        SelectObject(context, before);
        DeleteObject(pen);
    };
    drawAll(whole.context);
    // As on a chessboard: first the white fields, then the black ones.
    for (const int colour : {0, 1}) {
        // Empty at first, and grown by one field at a time.
        const HRGN fields = CreateRectRgn(0, 0, 0, 0);
        for (int y = 0; y < height; y += row)
            for (int x = 0; x < width; x += column)
                if ((x / column + y / row) % 2 == colour) {
                    const HRGN field = CreateRectRgn(x, y, x + column, y + row);
                    CombineRgn(fields, fields, field, RGN_OR);
                    DeleteObject(field);
                }
        // The context keeps a copy of the region, which can therefore be deleted after the
        // drawing.
        SelectClipRgn(parts.context, fields);
        drawAll(parts.context);
        DeleteObject(fields);
    }
    // Both surfaces need their finer picture for the comparison; without it the next line would
    // follow a null pointer.
    REQUIRE(whole.surface->fine);
    CHECK(whole.surface->fine->bits == parts.surface->fine->bits);
}

// Going to colour, black bits become the text colour and white ones the ground colour of the
// target. Going to monochrome, pixels of the source's ground colour turn white and the others
// black, even white ones: "rgb. g" with a green ground gives ". ... ".
TEST_CASE("bits take the target's colours on a colour surface, and the source's ground turns white on a monochrome one")
{
    Canvas mono(6, 1, true), colours(6, 1), back(6, 1, true);
    setRow(*mono.surface, 0, ".. .  ");
    SetTextColor(colours.context, red);
    SetBkColor(colours.context, green);
    BitBlt(colours.context, 0, 0, 6, 1, mono.context, 0, 0, SRCCOPY);
    CHECK(rowOf(*colours.surface, 0) == "rrgrgg");
    setRow(*colours.surface, 0, "rgb. g");
    BitBlt(back.context, 0, 0, 6, 1, colours.context, 0, 0, SRCCOPY);
    CHECK(rowOf(*back.surface, 0) == ". ... ");
}

// Works out for each pixel where it should have come from and compares it with a copy made before.
// Source and target overlap, so a wrong order of copying would read pixels that were already
// overwritten.
TEST_CASE("pixels moved within a surface arrive whole, whichever way and clip")
{
    const int size = 40;
    // The last way is longer than the surface: nothing arrives, and what the clip leaves free is
    // uncovered.
    for (const POINT way : {POINT{3, 0}, POINT{-3, 0}, POINT{0, 2}, POINT{0, -2}, POINT{5, -1}, POINT{-1, 7},
                            POINT{2, 2}, POINT{-4, -4}, POINT{50, 0}}) {
        CAPTURE(way.x);
        CAPTURE(way.y);
        Canvas canvas(size, size);
        // The largest number, 1599 * 7919, fits into 24 bits, so no two pixels are alike and a
        // wrong origin can't go unseen.
        for (int i = 0; i < size * size; i++)
            canvas.surface->bits[size_t(i)] = black | uint32_t(i) * 7919;
        const std::vector<uint32_t> before = canvas.surface->bits;
        // A hole makes several rectangles that read each other's pixels.
        const RECT hole{12, 15, 20, 22};
        ExcludeClipRect(canvas.context, hole.left, hole.top, hole.right, hole.bottom);
        const HRGN uncovered = CreateRectRgn(0, 0, 0, 0);
        RECT box;
        CHECK(ScrollDC(canvas.context, way.x, way.y, nullptr, nullptr, uncovered, &box));
        int wrong = 0;
        for (int y = 0; y < size; y++)
            for (int x = 0; x < size; x++) {
                const POINT from{x - way.x, y - way.y};
                const bool free = !PtInRect(&hole, {x, y});
                // A pixel moves only if its origin lies on the surface and outside of the hole as
                // well.
                const bool moved =
                    free && from.x >= 0 && from.x < size && from.y >= 0 && from.y < size && !PtInRect(&hole, from);
                // Pixels to which nothing moved keep their old colour; nothing is painted over
                // them.
                wrong += canvas.surface->row(y)[x] != before[size_t(moved ? from.y * size + from.x : y * size + x)];
                // The uncovered region is what may be drawn but got no pixel. The hole doesn't
                // belong to it.
                wrong += PtInRegion(uncovered, x, y) != (free && !moved);
            }
        CHECK(wrong == 0);
        DeleteObject(uncovered);
    }
}

TEST_CASE("stretched bits are dropped, repeated, joined and mirrored, never mixed")
{
    Canvas source(4, 1), target(8, 1);
    setRow(*source.surface, 0, "rg b");
    // Lays the target out black before each try, so the dots show what was not written.
    const auto stretch = [&](int x, int width, int fromX, int fromWidth, int mode) {
        setRow(*target.surface, 0, "........");
        SetStretchBltMode(target.context, mode);
        CHECK(StretchBlt(target.context, x, 0, width, 1, source.context, fromX, 0, fromWidth, 1, SRCCOPY));
        return rowOf(*target.surface, 0);
    };
    CHECK(stretch(0, 8, 0, 4, COLORONCOLOR) == "rrgg  bb");
    // A negative width runs to the left from its start, so the picture ends at 0 and is mirrored.
    CHECK(stretch(8, -8, 0, 4, COLORONCOLOR) == "bb  ggrr");
    CHECK(stretch(1, 4, 4, -4, COLORONCOLOR) == ".b gr...");
    // Here two pixels become one by "and": red and green have no bit in common and give black,
    // white and blue give blue.
    CHECK(stretch(0, 2, 0, 4, BLACKONWHITE) == ".b......");
    CHECK(stretch(0, 2, 2, 2, WHITEONBLACK) == " b......");
    // By "or", white and blue give white.
    CHECK(stretch(0, 1, 2, 2, WHITEONBLACK) == " .......");
    // Pixels 4 and 5 don't exist in the source, so the last four of the target stay black.
    CHECK(stretch(0, 8, 2, 4, COLORONCOLOR) == "  bb....");  // nothing comes from outside the source
}

// The first region reaches from 0 to 10 and the second from 5 to 20. The points at 2, 7 and 15 lie
// in the first alone, in both and in the second alone.
TEST_CASE("regions are combined into any handle, their own sources too")
{
    const struct {
        int how, answer;
        RECT box;
        bool left, common, right;
    } cases[] = {
        {RGN_AND, SIMPLEREGION, {5, 0, 10, 10}, false, true, false},
        {RGN_OR, SIMPLEREGION, {0, 0, 20, 10}, true, true, true},
        {RGN_XOR, COMPLEXREGION, {0, 0, 20, 10}, true, false, true},
        {RGN_DIFF, SIMPLEREGION, {0, 0, 5, 10}, true, false, false},
        {RGN_COPY, SIMPLEREGION, {0, 0, 10, 10}, true, true, false},
    };
    for (const auto& c : cases) {
        CAPTURE(c.how);
        const HRGN a = CreateRectRgn(0, 0, 10, 10), b = CreateRectRgn(5, 0, 20, 10);
        // The target is also the second source, so it may be changed only after it was read.
        CHECK(CombineRgn(b, a, b, c.how) == c.answer);
        RECT box;
        CHECK(GetRgnBox(b, &box) == c.answer);
        CHECK(box == c.box);
        CHECK(PtInRegion(b, 2, 2) == c.left);
        CHECK(PtInRegion(b, 7, 2) == c.common);
        CHECK(PtInRegion(b, 15, 2) == c.right);
        // One handle in all three places: what is taken from itself leaves nothing.
        CHECK(CombineRgn(b, b, b, RGN_XOR) == NULLREGION);
        DeleteObject(a);
        // A deleted source makes the call fail.
        CHECK(CombineRgn(b, a, b, RGN_OR) == 0);
        DeleteObject(b);
    }
}

// The pattern repeats after eight pixels, with its line at 4 and 12. It is counted from the brush
// origin and not from the rectangle, so the two fills that meet at 5 show no seam.
TEST_CASE("patterns meet from the brush origin on, and hatches let the ground through when told so")
{
    Canvas canvas(16, 8);
    const HBRUSH brush = CreateHatchBrush(HS_VERTICAL, red);
    const RECT left{0, 0, 5, 1}, right{5, 0, 16, 1};
    SetBkColor(canvas.context, green);
    FillRect(canvas.context, &left, brush);
    FillRect(canvas.context, &right, brush);
    CHECK(rowOf(*canvas.surface, 0) == "ggggrgggggggrggg");
    POINT before;
    // Moves the lines one pixel to the left, to 3 and 11.
    SetBrushOrgEx(canvas.context, -1, 0, &before);
    CHECK(before == POINT{0, 0});
    // Now the gaps of the hatch leave what is there, so the old lines at 4 and 12 stay beside the
    // new ones.
    SetBkMode(canvas.context, TRANSPARENT);
    const RECT all{0, 0, 16, 1};
    FillRect(canvas.context, &all, brush);
    CHECK(rowOf(*canvas.surface, 0) == "gggrrggggggrrggg");
    DeleteObject(brush);
}

// SaveDC answers with the depth of the saved state, and RestoreDC takes such a number or, if it is
// negative, counts back from the last one.
TEST_CASE("saved states come back whole, and what they hold cannot be deleted")
{
    Canvas canvas(10, 1);
    const HDC c = canvas.context;
    const HPEN pen = CreatePen(PS_SOLID, 1, red);
    const HGDIOBJ black = SelectObject(c, pen);
    CHECK(black == GetStockObject(BLACK_PEN));
    CHECK(SaveDC(c) == 1);
    IntersectClipRect(c, 2, 0, 9, 1);
    // Clips only get smaller: 2 to 9 and 0 to 8 leave 2 to 8.
    IntersectClipRect(c, 0, 0, 8, 1);
    SetTextColor(c, blue);
    CHECK(SaveDC(c) == 2);
    SelectObject(c, black);
    // The context has the black pen now, but the saved states still hold this one, so it can't be
    // deleted.
    CHECK_FALSE(DeleteObject(pen));
    ExcludeClipRect(c, 4, 0, 5, 1);
    SetWindowOrgEx(c, 5, 5, nullptr);
    // Undoes the pen, the hole in the clip and the moved origin, and takes the second state off.
    CHECK(RestoreDC(c, -1));
    RECT box;
    CHECK(GetClipBox(c, &box) == SIMPLEREGION);
    // The box is given in the context's own units, so an origin left at 5,5 would show here too.
    CHECK(box == RECT{2, 0, 8, 1});
    CHECK(GetCurrentObject(c, OBJ_PEN) == pen);
    SaveDC(c);
    // Goes back past the state just saved, which is dropped with it. No state is left, so the same
    // call fails the next time.
    CHECK(RestoreDC(c, 1));
    CHECK_FALSE(RestoreDC(c, 1));
    CHECK(GetTextColor(c) == 0);
    GetClipBox(c, &box);
    CHECK(box == RECT{0, 0, 10, 1});
    SelectObject(c, black);
    CHECK(DeleteObject(pen));
    // A deleted handle is refused and the selection stays.
    CHECK(SelectObject(c, pen) == 0);
    CHECK(GetObjectType(pen) == 0);
    // Deleting a stock object is answered with success, but the object stays.
    CHECK(DeleteObject(black));
    CHECK(GetObjectType(black) == OBJ_PEN);
}

// The end is left out, so a line from 1 to 4 fills 1, 2 and 3, and the way back from 4 to 1 fills
// 4, 3 and 2.
TEST_CASE("lines leave out their last pixel, also those that reach far beyond the surface")
{
    Canvas canvas(6, 6);
    MoveToEx(canvas.context, 1, 1, nullptr);
    LineTo(canvas.context, 4, 1);
    MoveToEx(canvas.context, 4, 3, nullptr);
    LineTo(canvas.context, 1, 3);
    // Begins where the last one ended, so it has no length and draws nothing.
    LineTo(canvas.context, 1, 3);
    // The two ends are 4000000000 apart, more than a signed 32-bit number holds.
    MoveToEx(canvas.context, -2000000000, 5, nullptr);
    LineTo(canvas.context, 2000000000, 5);
    CHECK(rowOf(*canvas.surface, 1) == " ...  ");
    CHECK(rowOf(*canvas.surface, 3) == "  ... ");
    CHECK(rowOf(*canvas.surface, 5) == "......");
    std::string places;
    LineDDA(
        0, 0, -4, 2,
        [](int x, int y, LPARAM to) {
            *reinterpret_cast<std::string*>(to) += std::to_string(x) + ',' + std::to_string(y) + ' ';
        },
        reinterpret_cast<LPARAM>(&places));
    // The line has a slope of one half. At -1 and -3 it passes midway between two pixels, and the
    // one further on is taken.
    CHECK(places == "0,0 -1,1 -2,1 -3,2 ");
}

// The child's client area begins at 30 + 5, 20 + 6 on the screen and is 20 by 10 large. Its own
// context counts from there, that of the screen from the screen's corner.
TEST_CASE("clips and patterns of a window begin at its client area, and the screen can be read")
{
    const WNDCLASS description{
        .lpfnWndProc = DefWindowProc, .hbrBackground = CreateSolidBrush(blue), .lpszClassName = "Drawn"};
    REQUIRE(RegisterClass(&description));
    const HWND top = CreateWindowEx(0, "Drawn", "", WS_POPUP | WS_VISIBLE, 30, 20, 40, 30, 0, 0, 0, nullptr);
    const HWND child = CreateWindowEx(0, "Drawn", "", WS_CHILD | WS_VISIBLE, 5, 6, 20, 10, top, 0, 0, nullptr);
    // Lets the windows paint their blue ground before something is drawn over it.
    TestPump(100);
    const HDC context = GetDC(child);
    const HRGN region = CreateRectRgn(2, 1, 50, 50);
    CHECK(SelectClipRgn(context, region) == SIMPLEREGION);
    RECT box;
    GetClipBox(context, &box);
    // The region reaches to 50, but the client area ends at 20 and 10.
    CHECK(box == RECT{2, 1, 20, 10});
    SetViewportOrgEx(context, 3, 2, nullptr);
    // With the origin at 3,2 this means 1,0 to 13,7, which leaves 2,1 to 13,7 of the earlier clip.
    // Clips are kept in pixels, so setting the origin back doesn't move them.
    IntersectClipRect(context, -2, -2, 10, 5);
    SetViewportOrgEx(context, 0, 0, nullptr);
    GetClipBox(context, &box);
    CHECK(box == RECT{2, 1, 13, 7});
    const RECT all{0, 0, 100, 100};
    FillRect(context, &all, HBRUSH(GetStockObject(BLACK_BRUSH)));
    ReleaseDC(child, context);
    DeleteObject(region);

    const HDC screen = GetDC(0);
    CHECK(GetPixel(screen, 30, 20) == blue);
    // The child's pixel 1,1 lies outside of the clip and kept its ground; 2,1 is the first that
    // the black fill reached.
    CHECK(GetPixel(screen, 30 + 5 + 1, 20 + 6 + 1) == blue);
    CHECK(GetPixel(screen, 30 + 5 + 2, 20 + 6 + 1) == 0);
    // The windows stay as they are, as the next line shows: drawing on the screen's context
    // doesn't touch them.
    PatBlt(screen, 0, 0, 100, 100, WHITENESS);
    CHECK(GetPixel(screen, 30, 20) == blue);
    CHECK(GetDeviceCaps(screen, RASTERCAPS) == 0x2801);
    TestDisplay(8);
    // Differs from the other answer in the bit 0x100 alone, which tells programs that the display
    // has a palette.
    CHECK(GetDeviceCaps(screen, RASTERCAPS) == 0x2901);
    TestDisplay(0);
    ReleaseDC(0, screen);
    DestroyWindow(top);
}

// What is drawn on the surface also goes to the painter of a page. A page can't be read back, so
// inversions and exclusive or are hard there; in the end both pictures have to be equal.
TEST_CASE("a sheet shows what its surface shows, operations that need the ground included")
{
    Canvas canvas(120, 60);
    QImage sheet(canvas.surface->image.size(), QImage::Format_RGB32);
    // A new surface is white, and the sheet has to start the same.
    sheet.fill(Qt::white);
    QPainter painter(&sheet);
    canvas.surface->page = &painter;
    const HDC c = canvas.context;
    const RECT box{5, 5, 60, 40};
    FillRect(c, &box, COLOR_HIGHLIGHT + 1);
    SetBkColor(c, green);
    TextOut(c, 20, 10, "Sheet", 5);
    const HBRUSH hatch = CreateHatchBrush(HS_CROSS, red);
    SelectObject(c, hatch);
    // From here on, operations come whose result depends on what lies below.
    PatBlt(c, 40, 20, 50, 30, PATINVERT);
    Rectangle(c, 70, 5, 110, 25);
    SelectObject(c, GetStockObject(NULL_BRUSH));
    Rectangle(c, 65, 2, 115, 30);
    SetROP2(c, R2_NOT);
    Ellipse(c, 10, 10, 100, 55);
    // Source and target are the same surface and overlap.
    BitBlt(c, 80, 30, 30, 20, c, 10, 10, SRCINVERT);
    // Possible since another brush was selected before.
    DeleteObject(hatch);
    painter.end();
    // The painter ends with this test, so the surface must not keep a pointer to it.
    canvas.surface->page = nullptr;
    CHECK(sheet == canvas.surface->image);
}

// Such a one is filled part by part.
TEST_CASE("a polygon of a thousand long sides is whole")
{
    constexpr int height = 1000;
    const Canvas c(6, height);
    std::vector<POINT> points;
    // Goes up and down along the same line, 1499 times. That number is odd, so the sides count as
    // one edge, and the inside lies between 1 and 4.
    for (int i = 0; i < 1500; i++)
        points.push_back({1, i % 2 * height});
    points.insert(points.end(), {{4, height}, {4, 0}});
    // Without a pen, only the filling can make the pixels 1 to 3 black.
    SelectObject(c.context, GetStockObject(NULL_PEN));
    SelectObject(c.context, GetStockObject(BLACK_BRUSH));
    PatBlt(c.context, 0, 0, 6, height, WHITENESS);
    Polygon(c.context, points.data(), int(points.size()));
    int whole = 0;
    for (int y = 0; y < height; y++)
        whole += rowOf(*c.surface, y) == " ...  ";
    CHECK(whole == height);
}

// As 7 and 512 have no common divisor, i * 7 % side comes to each row once in 512 steps, twelve
// times altogether. Every second pixel is added, so neighbours can't be joined to longer runs.
TEST_CASE("pixels that lines pass many times are kept once")
{
    constexpr int side = 512, times = 12;
    Pixels pixels;
    for (int i = 0; i < times * side; i++)
        for (int x = 0; x < side; x += 2)
            pixels.add(i * 7 % side, x, x + 1);
    // 12 * 512 * 256 runs were added, and at most half of them may be held: repeated ones have to
    // be dropped along the way, not just at the end.
    CHECK(pixels.runs().size() < times * side * side / 4);
    pixels.tidy();
    // 512 rows with 256 single pixels each.
    CHECK(pixels.runs().size() == side * side / 2);
}

// The whole result would have 2^40 pixels, so only the visible 4 by 4 can be worked out. They lie
// in the middle of it, where the four black pixels of the source meet.
TEST_CASE("a picture that is blended to a size beyond all memory shows where it can be seen")
{
    const Canvas dot(2, 2), canvas(4, 4);
    PatBlt(dot.context, 0, 0, 2, 2, BLACKNESS);
    SetStretchBltMode(canvas.context, HALFTONE);
    constexpr int large = 1 << 20;
    CHECK(StretchBlt(canvas.context, -large / 2, -large / 2, large, large, dot.context, 0, 0, 2, 2, SRCCOPY));
    CHECK(rowOf(*canvas.surface, 3) == "....");
}

// Four columns become one, while two rows become eight, so each direction needs its own way of
// blending. One black and three white pixels give 3 * 255 / 4 = 191; a way that skips some would
// give another grey.
TEST_CASE("a picture that is blended to a narrower and higher one passes over none of its pixels")
{
    const Canvas columns(16, 2), canvas(4, 8);
    PatBlt(columns.context, 0, 0, 16, 2, WHITENESS);
    for (int x = 0; x < 16; x += 4)
        PatBlt(columns.context, x, 0, 1, 2, BLACKNESS);
    SetStretchBltMode(canvas.context, HALFTONE);
    CHECK(StretchBlt(canvas.context, 0, 0, 4, 8, columns.context, 0, 0, 16, 2, SRCCOPY));
    CHECK(GetPixel(canvas.context, 1, 4) == RGB(191, 191, 191));
}

// The differences, sums and negations of such places don't fit into 32 bits. The calls in the loop
// are not compared with anything: it is enough that they return.
TEST_CASE("no place or size is too large for a shape")
{
    Canvas canvas(8, 8);
    const HDC c = canvas.context;
    const int far = INT32_MAX, near = INT32_MIN;
    const HPEN wide = CreatePen(PS_SOLID, far, 0), dotted = CreatePen(PS_DOT, 1, 0);
    const POINT points[] = {{near, near}, {far, near}, {far, far}, {3, 3}, {near, far}};
    // The extents take effect in the last mode only, where they turn the vertical axis over and
    // enlarge the places further.
    for (const int mode : {MM_TEXT, MM_TWIPS, MM_ANISOTROPIC}) {
        SetMapMode(c, mode);
        SetWindowExtEx(c, 1, -1, nullptr);
        SetViewportExtEx(c, 100, 7, nullptr);
        for (const HGDIOBJ pen :
             {GetStockObject(BLACK_PEN), HGDIOBJ(wide), HGDIOBJ(dotted), GetStockObject(NULL_PEN)}) {
            const HGDIOBJ before = SelectObject(c, pen);
            Rectangle(c, near, near, far, far);
            Ellipse(c, near, near, far, 4);
            RoundRect(c, near, 0, far, far, far, near);
            Arc(c, near, near, far, far, 0, 0, far, near);
            Pie(c, 0, 0, far, far, near, near, 5, 5);
            Polygon(c, points, 5);
            Polyline(c, points, 5);
            BitBlt(c, near, near, far, far, c, far, far, SRCCOPY);
            StretchBlt(c, near, near, far, far, c, 0, 0, 8, 8, SRCCOPY);
            StretchBlt(c, 0, 0, far, near, c, near, near, far, far, SRCCOPY);
            ScrollDC(c, far, near, nullptr, nullptr, 0, nullptr);
            ExtTextOut(c, near, far, 0, nullptr, "far", 3, nullptr);
            IntersectClipRect(c, near, near, far, far);
            // The pens are deleted at the end, which fails for one that is still selected.
            SelectObject(c, before);
        }
    }
    const HRGN all = CreateRectRgn(near, near, far, far);
    CHECK(PtInRegion(all, 1000000, -1000000));
    CHECK(SelectClipRgn(c, all) == SIMPLEREGION);
    // The region can be deleted although it is the clip, since the context has a copy.
    for (const HGDIOBJ object : {HGDIOBJ(all), HGDIOBJ(wide), HGDIOBJ(dotted)})
        CHECK(DeleteObject(object));
}
