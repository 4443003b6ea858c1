// Rectangles, scaled numbers, the last error and the debugger's text.

#include "platform/types.h"

#include <cstdio>
#include <cstdlib>

namespace platform {
namespace {
// Holds the helpers for rectangles and scaled numbers, and one last error per thread, so that a
// failure in one thread doesn't overwrite another's.
thread_local uint32_t lastError = 0;
}

void OffsetRect(RECT* rect, int dx, int dy)
{
    *rect = {rect->left + dx, rect->top + dy, rect->right + dx, rect->bottom + dy};
}

void InflateRect(RECT* rect, int dx, int dy)
{
    *rect = {rect->left - dx, rect->top - dy, rect->right + dx, rect->bottom + dy};
}

bool IntersectRect(RECT* result, const RECT* a, const RECT* b)
{
    *result = {std::max(a->left, b->left), std::max(a->top, b->top), std::min(a->right, b->right),
               std::min(a->bottom, b->bottom)};
    // Rectangles that don't meet would leave crossed edges; they become all zeros instead.
    if (IsRectEmpty(result))
        *result = {};
    return !IsRectEmpty(result);
}

bool UnionRect(RECT* result, const RECT* a, const RECT* b)
{
    // An empty rectangle is left out, or its position would stretch the result.
    if (IsRectEmpty(a))
        *result = IsRectEmpty(b) ? RECT{} : *b;
    else if (IsRectEmpty(b))
        *result = *a;
    else
        *result = {std::min(a->left, b->left), std::min(a->top, b->top), std::max(a->right, b->right),
                   std::max(a->bottom, b->bottom)};
    return !IsRectEmpty(result);
}

bool IsRectEmpty(const RECT* rect) { return rect->left >= rect->right || rect->top >= rect->bottom; }

bool PtInRect(const RECT* rect, POINT point)
{
    return point.x >= rect->left && point.x < rect->right && point.y >= rect->top && point.y < rect->bottom;
}

int MulDiv(int a, int b, int c)
{
    if (c == 0)
        return -1;
    const int64_t product = int64_t(a) * b;
    // Widened before the sign changes, since the smallest int has no positive counterpart in 32
    // bits.
    const int64_t divisor = c < 0 ? -int64_t(c) : c;
    // Half the divisor is added to the magnitude and the sign comes after, so 5 * 1 / 2 gives 3
    // and -5 * 1 / 2 gives -3.
    const int64_t magnitude = ((product < 0 ? -product : product) + divisor / 2) / divisor;
    const int64_t result = (product < 0) != (c < 0) ? -magnitude : magnitude;
    return result == int32_t(result) ? int(result) : -1;
}

uint32_t GetLastError() { return lastError; }

void SetLastError(uint32_t error) { lastError = error; }

void OutputDebugString(const char* text)
{
    // Read once; setting the variable later has no effect.
    static const bool wanted = std::getenv("VELLUMIA_DEBUG") != nullptr;
    if (wanted && text)
        std::fputs(text, stderr);
}

}
