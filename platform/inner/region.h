// Regions of pixels. Right and bottom of a RECT lie outside, as in
// QRect(left, top, width, height).
#pragma once

#include "platform/types.h"

#include <QRegion>

namespace platform {

using Region = QRegion;

#pragma GCC visibility push(default)

Region RegionOf(HRGN region);
HRGN MakeRegion(const Region& region);
// Gives an existing one another shape.
bool SetRegion(HRGN region, const Region& shape);

#pragma GCC visibility pop

// The same in a picture with so many pixels for each, along a side.
inline QRect enlarged(const QRect& r, int scale) { return {r.topLeft() * scale, r.size() * scale}; }
inline POINT enlarged(POINT p, int scale) { return {p.x * scale, p.y * scale}; }

inline QRect rectangleOf(const RECT& r) { return QRect(r.left, r.top, r.right - r.left, r.bottom - r.top); }

inline RECT rectOf(const QRect& r) { return {r.left(), r.top(), r.left() + r.width(), r.top() + r.height()}; }

}
