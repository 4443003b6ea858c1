// Resizing objects by their handles, turning and flipping them.
// The bodies lie in base/graphics/geometry/.
#pragma once

#include "base/model/shapes.h"
#include "common/result.h"

namespace base {

struct CDBINSTANCE;

// What becomes of a point (X, Y), counted from the middle of the object with y growing downwards.
enum class TransformKind : uint16_t {
    FlipHorizontal,  // -X, Y
    FlipVertical,    // X, -Y
    MirrorRising,    // -Y, -X
    MirrorFalling,   // Y, X
    TurnLeft,        // Y, -X
    HalfTurn,        // -X, -Y
    TurnRight,       // -Y, X
};

// Where a handle lies along each axis: -1 at the left or top, 0 in the middle, 1 at the right or bottom.
constexpr POINT16 handleSides[] = {{-1, -1}, {0, -1}, {1, -1}, {-1, 0}, {1, 0}, {-1, 1}, {0, 1}, {1, 1}};

#pragma GCC visibility push(default)

// In pixels, of an outline that lies inside the bounds; 0 for objects whose outline doesn't.
int GraphicPenWidth(OP object);

// One step of a drag. Answers the handle that it goes on with: the opposite one, once the dragged
// side has passed the other. The steps of a drag must follow each other.
ResizeHandle ResizeByHandle(OP object, ResizeHandle handle, int dx, int dy, RECT16* bounds, int penWidth);
// The middle stays where it is. Only for the corners.
ResizeHandle ResizeByHandleCentred(OP object, ResizeHandle handle, int dx, int dy, RECT16* bounds);

// Each turns or flips an object where it is; 1 when that changed it.
Result<int> TransformBounds(OP object, TransformKind kind);
Result<int> TransformVertices(OP object, TransformKind kind);
Result<int> TransformArcEnds(OP object, TransformKind kind);
// All members or, where one would leave the coordinates, none.
Result<int> TransformGroupMembers(OP group, TransformKind kind);

// The window of the nearest object in front of this one that has a window in the view; 0 when there is none.
HWND FindNextWindowedObject(OP object, CDBINSTANCE* view);

#pragma GCC visibility pop

}
