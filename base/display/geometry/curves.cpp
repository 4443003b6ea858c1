// Curves as straight pieces. They are quadratic, and are halved until they are flat.

#include "base/display/geometry.h"

#include <cstdlib>

namespace base {
namespace {

// Limits the work for one bow: four halvings leave at most 16 pieces, which add no more than two
// points each, so 32 points.
constexpr int mostHalvings = 4;

int signOf(int64_t number) { return (number > 0) - (number < 0); }

struct Leg {
    // Widened to 64 bits before subtracting, as the difference of two far points may not fit a
    // LONG.
    Leg(POINT from, POINT to) : dx(int64_t{to.x} - from.x), dy(int64_t{to.y} - from.y) {}

    // 1 steep, -1 shallow, 0 diagonal.
    int lean() const { return signOf(std::abs(dy) - std::abs(dx)); }
    // In 256ths, the longer side over the shorter.
    int64_t slope() const { return 256 * std::max(std::abs(dx), std::abs(dy)) / std::min(std::abs(dx), std::abs(dy)); }

    int64_t dx, dy;
};

// Both legs must run the same way on both axes and be equally steep within 1/256. Legs of (500,
// 250) and (501, 250) have slopes 512 and 513 and pass; (510, 250) gives 522 and doesn't.
bool isFlat(POINT start, POINT control, POINT end)
{
    const Leg first(start, control), second(control, end);
    if (signOf(first.dx) != signOf(second.dx) || signOf(first.dy) != signOf(second.dy))
        return false;
    // Must stay ahead of the slopes, which divide by the shorter side. The signs are equal by now,
    // so a side that isn't 0 in the first leg isn't 0 in the second either.
    if (first.dx == 0 || first.dy == 0)
        return true;
    return first.lean() != 0 && first.lean() == second.lean() && std::abs(first.slope() - second.slope()) <= 1;
}

// Halves go to the larger number, below zero too: 3 and 4 give 4, -3 and -4 give -3. The sum is 64
// bits wide so it can't overflow.
POINT between(POINT a, POINT b) { return {LONG((int64_t{a.x} + b.x + 1) >> 1), LONG((int64_t{a.y} + b.y + 1) >> 1)}; }

// The line has reached the start; it is carried on to the end.
void addBow(std::vector<POINT>& line, POINT start, POINT control, POINT end, int halvingsLeft)
{
    if (isFlat(start, control, end)) {
        line.push_back(end);
        return;
    }
    // The usual halving of a quadratic curve: middle lies on the curve, and left and right are the
    // controls of its two halves.
    const POINT left = between(start, control), right = between(control, end), middle = between(left, right);
    if (halvingsLeft > 0 && (std::abs(middle.x - control.x) > 1 || std::abs(middle.y - control.y) > 1)) {
        addBow(line, start, left, middle, halvingsLeft - 1);
        addBow(line, middle, right, end, halvingsLeft - 1);
        return;
    }
    // With halvings left, middle is within one unit of the control and is close enough. With none
    // left, the control itself becomes a corner of the line.
    line.push_back(halvingsLeft > 0 ? middle : control);
    line.push_back(end);
}

}

std::vector<POINT> flattenCurve(std::span<const POINT> points)
{
    if (points.size() < 2)
        return {};
    std::vector<POINT> line{points.front()};
    // Points at even indexes lie on the curve, and the odd ones are controls. Neighbouring bows
    // share a point, hence the step of 2.
    for (size_t i = 1; i + 1 < points.size(); i += 2)
        addBow(line, points[i - 1], points[i], points[i + 1], mostHalvings);
    // An even count leaves one point without a partner, and a straight piece leads to it. Two
    // points thus give a plain line.
    if (points.size() % 2 == 0)
        line.push_back(points.back());
    return line;
}

}
