// The cursors that the desktop doesn't have: black figures with a white edge, drawn when
// they are first asked for. Four figures in eight directions each are there for books to
// choose from.

#include "runtime/viewers/inner/input.h"

#include "platform/image.h"
#include "platform/input.h"

#include <cmath>
#include <map>
#include <numbers>

namespace runtime {
namespace {

constexpr int side = 32, directions = 8;

// Around the middle, pointing up. The first corner is the hot spot.
using Figure = std::vector<POINT>;

// The order decides the ids: eight to a figure from firstOwnCursor on, one for each direction.
const Figure turningFigures[] = {
    {{0, -12}, {8, -2}, {3, -2}, {3, 11}, {-3, 11}, {-3, -2}, {-8, -2}},  // arrow
    {{0, -12}, {9, 9}, {0, 4}, {-9, 9}},                                  // dart
    {{0, -12}, {4, -5}, {4, 12}, {-4, 12}, {-4, -5}},                     // pencil
    {{0, -12}, {10, -2}, {10, 5}, {0, -4}, {-10, 5}, {-10, -2}},          // chevron
};
const Figure diamond = {{0, -10}, {10, 0}, {0, 10}, {-10, 0}};
const Figure sheet = {{-8, -11}, {3, -11}, {8, -6}, {8, 11}, {-8, 11}};

Figure placed(Figure figure, int direction)
{
    // As y grows downwards, the directions go clockwise in steps of 45 degrees. In direction 2 the
    // arrow's tip {0, -12} turns to {12, 0} and lands on {28, 16}.
    const double angle = 2 * std::numbers::pi * direction / directions, cos = std::cos(angle), sin = std::sin(angle);
    for (POINT& p : figure)
        p = {side / 2 + LONG(std::lround(p.x * cos - p.y * sin)), side / 2 + LONG(std::lround(p.x * sin + p.y * cos))};
    return figure;
}

HBITMAP drawn(const Figure& figure, uint32_t ground, int pen)
{
    const HBITMAP bitmap = CreateBitmap(side, side, 1, 1, nullptr);
    const HDC context = CreateCompatibleDC(0);
    SelectObject(context, bitmap);
    PatBlt(context, 0, 0, side, side, ground);
    SelectObject(context, GetStockObject(pen));
    SelectObject(context, GetStockObject(BLACK_BRUSH));
    Polygon(context, figure.data(), int(figure.size()));
    // A bitmap can't be used elsewhere while a context holds it, so the context goes first. The
    // caller deletes the bitmap.
    DeleteDC(context);
    return bitmap;
}

HCURSOR makeCursor(const Figure& figure)
{
    // The mask is white where the screen shows through and black under the figure; the second
    // bitmap adds the white edge. False makes it a cursor, for which the hot spot counts.
    const ICONINFO parts{false, uint32_t(figure[0].x), uint32_t(figure[0].y), drawn(figure, WHITENESS, BLACK_PEN),
                         drawn(figure, BLACKNESS, WHITE_PEN)};
    const HCURSOR cursor = CreateIconIndirect(&parts);
    // The cursor has copies of both.
    DeleteObject(parts.hbmMask);
    DeleteObject(parts.hbmColor);
    return cursor;
}

Figure figureOf(uint32_t id)
{
    // 118 gives 17: the pencil in direction 1. 133 gives 32, past the turning figures, and becomes
    // the diamond.
    const uint32_t number = id - firstOwnCursor;
    if (number < std::size(turningFigures) * directions)
        return placed(turningFigures[number / directions], int(number % directions));
    return placed(id == dragCursor ? sheet : diamond, 0);
}

}

HCURSOR loadCursorShape(uint32_t id)
{
    if (!id)
        return 0;
    if (id == noDropCursor || id == handCursor)
        return LoadCursor(0, id == handCursor ? IDC_HAND : IDC_NO);
    if (id >= IDC_ARROW)
        return LoadCursor(0, id);
    // Each shape is made once and then shared, so callers must not destroy it. After a failure the
    // next call tries again.
    static std::map<uint32_t, HCURSOR> made;
    HCURSOR& cursor = made[id];
    if (!cursor)
        cursor = makeCursor(figureOf(id));
    return cursor;
}

}
