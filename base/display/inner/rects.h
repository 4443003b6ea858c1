// Rectangles as values. Right and bottom lie outside, unless a name says otherwise.
#pragma once

#include "common/types.h"

namespace base {

constexpr RECT rectOfSize(SIZE size) { return {0, 0, size.cx, size.cy}; }
constexpr SIZE sizeOf(const RECT& rect) { return {rect.right - rect.left, rect.bottom - rect.top}; }

constexpr bool isEmpty(const RECT& rect) { return rect.left >= rect.right || rect.top >= rect.bottom; }

constexpr RECT common(const RECT& a, const RECT& b)
{
    const RECT both{std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right),
                    std::min(a.bottom, b.bottom)};
    return isEmpty(both) ? RECT{} : both;
}

constexpr bool meet(const RECT& a, const RECT& b) { return !isEmpty(common(a, b)); }

constexpr RECT around(const RECT& a, const RECT& b)
{
    if (isEmpty(a) || isEmpty(b))
        return isEmpty(a) ? b : a;
    return {std::min(a.left, b.left), std::min(a.top, b.top), std::max(a.right, b.right), std::max(a.bottom, b.bottom)};
}

constexpr RECT grown(const RECT& rect, int dx, int dy)
{
    return {rect.left - dx, rect.top - dy, rect.right + dx, rect.bottom + dy};
}

// Also when one of them has no extent.
constexpr bool touchWithEdges(const RECT& a, const RECT& b)
{
    return a.left <= b.right && b.left <= a.right && a.top <= b.bottom && b.top <= a.bottom;
}

constexpr bool holdsWithEdges(const RECT& rect, POINT point)
{
    return point.x >= rect.left && point.x <= rect.right && point.y >= rect.top && point.y <= rect.bottom;
}

// Corner by corner, so that what lies outside stays outside.
RECT toPixels(const RECT& twips);
RECT toTwips(const RECT& pixels);

}
