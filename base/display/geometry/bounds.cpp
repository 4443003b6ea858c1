// What objects cover, in page units and in pixels.

#include "base/display/geometry.h"

#include "base/display/inner/objects.h"
#include "base/display/inner/rects.h"
#include "base/display/paint.h"
#include "base/display/pens.h"
#include "base/store/screen.h"
#include "base/tables/classkinds.h"
#include "util/units.h"

namespace base {
namespace {

// Pixels before the left and top sides, and behind the right and bottom ones.
struct Overhang {
    // Counted in pixels and not page units, so boundsWith has to multiply them by the pixel size
    // before adding them to a rectangle.
    int before, behind;
};

// A line runs along the middle of its pen.
constexpr Overhang overhangOfPen(int width) { return {width / 2, width - width / 2 + 1}; }

// The half that doesn't divide goes behind, plus one because right and bottom lie outside: a pen 3
// pixels wide gives 1 before and 3 behind.
Overhang overhangOfPen(OP object)
{
    return overhangOfPen(displayWidthOfPen(penStyleOf(object, ClassRowOfObject(object))));
}

Overhang overhangOf(OP object)
{
    // A group gets fixed room whatever its pen is, so this test has to come before the one for
    // pens.
    if (classOf(object) == ObjectClass::Group)
        return {4, 6};
    if (factsOf(classOf(object)).pen & PenPlace::OnPoints)
        return overhangOfPen(object);
    // Nothing in front, and one pixel behind to turn the last covered pixel into an edge that lies
    // outside.
    return {0, 1};
}

RECT boundsWith(OP object, Overhang overhang)
{
    const RECT bounds = widened(graphicOf(object).bounds);
    // An object without extent in both directions stays empty. One that is flat in a single
    // direction, such as a level line, still gets its overhang.
    if (bounds.left == bounds.right && bounds.top == bounds.bottom)
        return bounds;
    const SIZE pixel = pixelInPageUnits();
    return {bounds.left - overhang.before * pixel.cx, bounds.top - overhang.before * pixel.cy,
            bounds.right + overhang.behind * pixel.cx, bounds.bottom + overhang.behind * pixel.cy};
}

}

// Maps the two corners by themselves, so right and bottom are the pixels on which those edges
// fall. PageRectToClient adds the 1 that puts them outside.
RECT toPixels(const RECT& twips)
{
    const POINT first = pageToClientPoint({twips.left, twips.top});
    const POINT last = pageToClientPoint({twips.right, twips.bottom});
    return {first.x, first.y, last.x, last.y};
}

RECT toTwips(const RECT& pixels)
{
    if (modeOfPrinting())
        return {PPXTtoPXT(pixels.left), PPYTtoPYT(pixels.top), PPXTtoPXT(pixels.right), PPYTtoPYT(pixels.bottom)};
    // Not CXTtoPXT, which ends at 16 bits: a page may be wider.
    const SIZE pixel = pixelInPageUnits();
    return {pixels.left * pixel.cx, pixels.top * pixel.cy, pixels.right * pixel.cx, pixels.bottom * pixel.cy};
}

void PageToClientPoints(POINT* pixels, const POINT* points, size_t count)
{
    // Works in place because a point is read in full before the pixel of the same index is
    // written. Ranges that overlap with a shift would not work.
    std::transform(points, points + count, pixels, pageToClientPoint);
}

POINT pageToClientPoint(POINT point)
{
    // The mode is looked up on each call, so the same point gives other pixels while printing.
    // Don't keep results across a change of mode.
    if (modeOfPrinting())
        return {PXTtoPPXT(point.x), PYTtoPPYT(point.y)};
    return {PXTtoCXT(point.x), PYTtoCYT(point.y)};
}

RECT PageRectToClient(const RECT& rect)
{
    const RECT pixels = toPixels(rect);
    return {pixels.left, pixels.top, pixels.right + 1, pixels.bottom + 1};
}

RECT PageRect16ToClient(RECT16 rect) { return PageRectToClient(widened(rect)); }

SIZE pixelInPageUnits() { return {storeScreen.onePixelX, storeScreen.onePixelY}; }

RECT GraphicGetBounds(OP object) { return boundsWith(object, overhangOf(object)); }

RECT GraphicGetDrawRect(OP object)
{
    // Rounding goes the other way to the left of the page and above it.
    const RECT16 bounds = graphicOf(object).bounds;
    if (bounds.left < 0 || bounds.top < 0) {
        // A button is treated as if it had a pen of 1 pixel, which gives an overhang of 0 before
        // and 2 behind.
        if (classOf(object) == ObjectClass::Button)
            return boundsWith(object, overhangOfPen(1));
        if (classOf(object) == ObjectClass::RoundedRectangle)
            return boundsWith(object, overhangOfPen(object));
    }
    return GraphicGetBounds(object);
}

}
