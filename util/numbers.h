// Points, angles and rectangles, numbers in texts, and sorting.
#pragma once

#include "common/types.h"

struct POINT16 {
    int16_t x = 0, y = 0;
    friend constexpr bool operator==(const POINT16&, const POINT16&) = default;
};

struct RECT16 {
    int16_t left = 0, top = 0, right = 0, bottom = 0;
    friend constexpr bool operator==(const RECT16&, const RECT16&) = default;
};

// Elements of one size, sorted where they lie. Those that are equal keep their
// order.
struct QSORT {
    int (*compare)(const void* a, const void* b) = nullptr;  // null: by the uint16_t at their beginning
    uint16_t count = 0;
    uint16_t size = 0;  // of an element, in bytes
    void* first = nullptr;
};

// What GdiAtof answers.
enum : int {
    ATOF_REAL = 0,
    ATOF_INTEGER = 1,
    ATOF_OVERFLOW = 2,
    ATOF_UNDERFLOW = 3,
    ATOF_INEXACT = 4,  // stored, but smaller than the precision reaches
};

#pragma GCC visibility push(default)

// Corners of a regular polygon.
void ComputePolyPoints(POINT16 centre, POINT16 first, uint16_t count, POINT16* points);

// Angles are counted in 1/128 degree, against the clock from the right.
POINT16 GdiEllipsePointFromAngle(POINT16 centre, int radiusX, int radiusY, uint16_t angle);
uint16_t GdiAtan2(int a, int b);

int PtOnLine(int x1, int y1, int x2, int y2, int px, int py, int penWidth);

// Puts the sides in order.
RECT* OrientRect(RECT* rect);
RECT16* OrientRect16(RECT16* rect);
void OffsetRect16(RECT16* rect, int16_t dx, int16_t dy);
void SetRect16(RECT16* rect, int16_t left, int16_t top, int16_t right, int16_t bottom);
void InflateRect16(RECT16* rect, int16_t dx, int16_t dy);
int EqualRect16(const RECT16* a, const RECT16* b);

// Whole numbers of 16 bits go to *integer, all others to *real.
int GdiAtof(int32_t* integer, double* real, const char* text);

void QuickSort(const QSORT* sort);
// Ignores case.
void SortStringPtrList(const char** texts, uint16_t count);

#pragma GCC visibility pop
