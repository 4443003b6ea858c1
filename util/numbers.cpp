// Points, angles and rectangles, numbers in texts, and sorting.

#include "util/numbers.h"

#include "common/characters.h"
#include "common/records.h"
#include "platform/text.h"

#include <algorithm>
#include <cerrno>
#include <clocale>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <numeric>
#include <vector>

namespace util {
namespace {

// Results of 16 bits wrap.
POINT16 moved(POINT16 point, double dx, double dy) { return {int16_t(point.x + int(dx)), int16_t(point.y + int(dy))}; }

// The decimal number that a text begins with, 0 when there is none. The locale of
// the machine has no say, and "inf", "nan" and "0x10" are no numbers here.
double leadingNumber(const char* text)
{
    // Made at the first call and kept for the life of the process, since each conversion needs it.
    static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
    text += std::strspn(text, " \t\n\v\f\r");
    // Steps over one sign, only to look at the character behind it. strtod_l below still gets the
    // text with its sign.
    const char* digits = text + (*text == '-' || *text == '+');
    // The cast keeps characters above 127 from becoming negative indexes.
    const bool isNumber = characterTable[uint8_t(*digits)].flags & CharacterInfo::Decimal || *digits == '.';
    // strtod_l would read "0x10" as 16. The | 0x20 makes 'X' count as 'x'. A lone "." gets past
    // this test, but strtod_l finds no number in it and answers 0 as well.
    if (!isNumber || (digits[0] == '0' && (digits[1] | 0x20) == 'x'))
        return 0;
    return strtod_l(text, nullptr, plain);
}

// Puts the numbers of elements in order. Works on numbers alone, so that an
// error thrown by the comparison leaves the elements as they were, and one that
// contradicts itself only gives an odd order.
template<class Before> std::vector<uint16_t> sortedOrder(size_t count, Before before)
{
    // A merge sort from the bottom up: runs of 1, 2, 4 and so on are merged in pairs from one list
    // into the other. std::merge prefers the left run when neither element comes before the other,
    // so equal elements keep their order.
    std::vector<uint16_t> order(count), merged(count);
    std::iota(order.begin(), order.end(), 0);
    for (size_t width = 1; width < count; width *= 2) {
        for (size_t from = 0; from < count; from += 2 * width) {
            // The ends are cut to count. With 5 elements and width 2, the run from 4 has middle
            // and last at 5 and is copied as it is.
            const auto first = order.begin() + from;
            const auto middle = order.begin() + std::min(from + width, count);
            const auto last = order.begin() + std::min(from + 2 * width, count);
            std::merge(first, middle, middle, last, merged.begin() + from, before);
        }
        // The merged runs are the input of the next pass, and after the last pass they are the
        // result.
        order.swap(merged);
    }
    return order;
}

}
}

using namespace util;

// The caller's array must have room for count points. With centre (0, 0), first (0, 10) and count
// 4, the radius is 10 and the second point is (10, 0).
void ComputePolyPoints(POINT16 centre, POINT16 first, uint16_t count, POINT16* points)
{
    if (count == 0)
        return;
    const double dx = first.x - centre.x, dy = first.y - centre.y;
    // The arguments are dx, dy, so the angle is counted from the y axis. That is why the sine
    // gives x and the cosine gives y below.
    const double start = std::atan2(dx, dy), radius = std::sqrt(dx * dx + dy * dy);
    // Copied, not computed, so that cutting off fractions can't shift the corner the caller chose.
    points[0] = first;
    for (int i = 1; i < count; i++) {
        const double angle = i * 6.2831853072 / count + start;
        points[i] = moved(centre, std::sin(angle) * radius, std::cos(angle) * radius);
    }
}

POINT16 GdiEllipsePointFromAngle(POINT16 centre, int radiusX, int radiusY, uint16_t angle)
{
    constexpr int fullTurn = 360 * 128;
    // A uint16_t reaches 65535, more than the 46080 steps of a full turn.
    const int turned = angle % fullTurn;
    // For 135 degrees, an angle of 17280, this is 135 / 90 + 1 = 2: left of the centre and above
    // it, as y grows downwards.
    const int quadrant = turned / 128 / 90 + 1;
    const int right = quadrant == 1 || quadrant == 4 ? 1 : -1;
    const int down = quadrant <= 2 ? -1 : 1;
    // With a radius of 0 the ellipse is only a line, and the answer is its end on the side of the
    // quadrant. The formulas below would work with a radius of -0.5.
    if (radiusX == 0)
        return moved(centre, 0, down * radiusY);
    if (radiusY == 0)
        return moved(centre, right * radiusX, 0);

    // Each formula stays away from the angles where its tangent has no end.
    const double a = radiusX - 0.5, b = radiusY - 0.5;
    // The angle needn't be reduced to one turn here, because the tangent repeats every half turn.
    const double theta = angle * 0.0078125 * 0.017453292522222223;
    double x, y;
    if (turned <= 1 || turned >= 315 * 128) {
        const double t = std::tan(theta);
        // This is the ellipse's equation with y = x * t put in. At angle 0, t is 0, so x is a and
        // y is 0. The signs come from the quadrant, hence the absolute values.
        x = a * b / std::sqrt(a * a * t * t + b * b);
        y = x * std::abs(t);
    } else {
        // This is 1 / tan(theta). At 90 degrees it is about 0, which makes y equal to b and x
        // about 0.
        const double u = -std::tan(theta + 1.570796327);
        y = a * b / std::sqrt(u * u * b * b + a * a);
        x = y * std::abs(u);
    }
    return moved(centre, right * x, down * y);
}

uint16_t GdiAtan2(int a, int b)
{
    double angle = std::atan2(a, b);
    // atan2 answers from minus half a turn to half a turn. A full turn is added to the negative
    // half, as the result has no sign.
    if (angle < 0)
        angle += 6.283185307;
    // The cast cuts off the fraction, so a quarter turn, GdiAtan2(1, 0), comes out as 11519.
    return uint16_t(angle * 57.29577950560105 * 128);
}

int PtOnLine(int x1, int y1, int x2, int y2, int px, int py, int penWidth)
{
    // Held in 64 bits so that the sums in the lambda don't overflow an int. A pen of 5 reaches 2
    // to either side.
    const int64_t half = penWidth / 2;
    const auto within = [&](int64_t from, int64_t to, int64_t value) {
        return value >= std::min(from, to) - half && value <= std::max(from, to) + half;
    };
    // The line ends at its two points, so a point outside their box, widened by half the pen,
    // can't be on it.
    if (!within(x1, x2, px) || !within(y1, y2, py))
        return 0;
    // For an upright or level line the box is the whole answer. This also keeps dx and dy from
    // being 0 in the divisions below.
    if (x1 == x2 || y1 == y2)
        return 1;
    const int64_t dx = int64_t{x1} - x2, dy = int64_t{y1} - y2;
    // From (0, 0) to (10, 20) the line is at x = 5 where y is 10. With a pen of 2, the point (6,
    // 10) is 1 away and counts as on it.
    const int16_t xOfLine = int16_t(x1 + (int64_t{py} - y1) * dx / dy);
    const int16_t yOfLine = int16_t(y1 + (int64_t{px} - x1) * dy / dx);
    // One direction is enough: a steep line is judged better by x, a flat one by y.
    return within(xOfLine, xOfLine, px) || within(yOfLine, yOfLine, py);
}

RECT* OrientRect(RECT* rect)
{
    if (rect->left > rect->right)
        std::swap(rect->left, rect->right);
    if (rect->top > rect->bottom)
        std::swap(rect->top, rect->bottom);
    return rect;
}

RECT16* OrientRect16(RECT16* rect)
{
    if (rect->left > rect->right)
        std::swap(rect->left, rect->right);
    if (rect->top > rect->bottom)
        std::swap(rect->top, rect->bottom);
    return rect;
}

void OffsetRect16(RECT16* rect, int16_t dx, int16_t dy)
{
    *rect = {int16_t(rect->left + dx), int16_t(rect->top + dy), int16_t(rect->right + dx), int16_t(rect->bottom + dy)};
}

void SetRect16(RECT16* rect, int16_t left, int16_t top, int16_t right, int16_t bottom)
{
    *rect = {left, top, right, bottom};
}

void InflateRect16(RECT16* rect, int16_t dx, int16_t dy)
{
    *rect = {int16_t(rect->left - dx), int16_t(rect->top - dy), int16_t(rect->right + dx), int16_t(rect->bottom + dy)};
}

int EqualRect16(const RECT16* a, const RECT16* b) { return *a == *b; }

int GdiAtof(int32_t* integer, double* real, const char* text)
{
    // strtod_l sets errno when a number is out of range but never clears it, so an old ERANGE
    // would be taken for its own.
    errno = 0;
    const double value = leadingNumber(text);
    const bool outOfRange = errno == ERANGE;
    // ERANGE stands for too large and too small alike; the size of the value tells which. Nothing
    // is stored for an overflow or an underflow to 0.
    if (outOfRange && std::abs(value) > 1)
        return ATOF_OVERFLOW;
    if (outOfRange && value == 0)
        return ATOF_UNDERFLOW;
    // "12.0" is an integer here, "40000" a real. A text without a number counts as the integer 0.
    if (value >= INT16_MIN && value <= INT16_MAX && value == std::trunc(value)) {
        *integer = int32_t(value);
        return ATOF_INTEGER;
    }
    *real = value;
    return outOfRange ? ATOF_INEXACT : ATOF_REAL;
}

void QuickSort(const QSORT* sort)
{
    if (sort->count < 2)
        return;
    auto* const bytes = static_cast<std::byte*>(sort->first);
    const auto element = [&](uint16_t index) { return bytes + size_t{index} * sort->size; };
    const auto order = sortedOrder(sort->count, [&](uint16_t a, uint16_t b) {
        // Asks whether b belongs behind a. Equal elements answer no both ways and so keep their
        // order.
        if (sort->compare)
            return sort->compare(element(b), element(a)) > 0;
        return loadNumber<uint16_t>(element(a)) < loadNumber<uint16_t>(element(b));
    });
    // The elements are written back from a copy, as each write may cover one that is still to be
    // moved. The order 2, 0, 1 puts element 2 over element 0 before element 0 is placed.
    const std::vector<std::byte> before(bytes, element(0) + size_t{sort->count} * sort->size);
    for (size_t i = 0; i < order.size(); i++)
        std::memcpy(element(uint16_t(i)), &before[size_t{order[i]} * sort->size], sort->size);
}

void SortStringPtrList(const char** texts, uint16_t count)
{
    // Only the pointers move. Texts that differ in nothing but case stay in the order they came
    // in.
    std::stable_sort(texts, texts + count, [](const char* a, const char* b) { return lstrcmpi(a, b) < 0; });
}
