// Adds, moves and removes the vertices of polygons, angled lines and curves. Each
// change starts from where the vertices lie now, which becomes their new frame.

#include "base/graphics/parts.h"

#include "base/display/geometry.h"
#include "base/model/blocks.h"
#include "base/model/vertices.h"

namespace base {
namespace {

// How far to the right of its neighbour a new vertex appears, and a curve's second one beyond that.
constexpr int firstStepTwips = 90, secondStepTwips = 270;

// Polygons need three vertices to enclose anything; lines and curves need their two ends.
size_t fewestVertices(OP object)
{
    return classOf(object) == ObjectClass::Polygon || classOf(object) == ObjectClass::IrregularPolygon ? 3 : 2;
}

// A curve's come and go in pairs, so that control points stay control points.
bool takesPairAt(OP object, size_t index, size_t count)
{
    // The last vertex of a curve counts alone: with 4 vertices, indexes 0 to 2 take a pair and
    // index 3 does not.
    return classOf(object) == ObjectClass::Curve && index + 1 != count;
}

}

// Takes points in page coordinates and makes them the new frame. Since frame and bounds are then
// both derived from the same points, the vertices stay where the caller put them.
Status storeVertices(OP object, std::span<const POINT> points)
{
    if (points.empty() || points.size() > VertexList::maximum)
        return Status::OutOfRange;
    VertexList& list = *vertexListOf(object);
    const uint32_t size = uint32_t(points.size() * sizeof(POINT16));
    if (!list.block) {
        TRY_SET(list.block, newNearBlock(object, size));
    } else if (points.size() != list.count) {
        // The block may move when resized, so its offset is stored again, and the array below is
        // looked up only afterwards.
        TRY_SET(list.block, resizeNearBlock(object, list.block, size));
    }

    TRY_SET(const auto stored, storedArray<Stored<POINT16>>(ObjNearToOP(object, list.block), points.size()));
    std::ranges::transform(points, stored.begin(), narrowed);
    list.count = uint16_t(points.size());
    // The order matters: the frame is read from the vertices just stored, and the bounds are
    // worked out after the frame.
    list.frame = BoundsOfPoints16(GraphicGetVertices(object));
    GraphicRecalcBounds(object);
    touch(object);
    return Status::Ok;
}

// Sets the first two vertices to the top left corner and the dragged bottom right corner. The list
// must already have a block with room for two; otherwise nothing changes. Count and bounds stay as
// they are.
void beginVertexDrag(OP object, POINT16 by)
{
    VertexList& list = *vertexListOf(object);
    const RECT16 bounds = graphicOf(object).bounds;
    const auto stored = storedArray<Stored<POINT16>>(ObjNearToOP(object, list.block), 2);
    if (!stored)
        return;
    (*stored)[0] = POINT16{bounds.left, bounds.top};
    (*stored)[1] = narrowed(POINT{bounds.right + by.x, bounds.bottom + by.y});
    list.frame = BoundsOfPoints16(GraphicGetVertices(object));
}

Status moveLastVertex(OP object, POINT16 by)
{
    // Mapped points and not the stored ones, because the bounds may have been moved or resized
    // since the frame was taken.
    std::vector<POINT> points = GraphicMapVertices(object);
    if (points.empty())
        return Status::Ok;
    points.back().x += by.x;
    points.back().y += by.y;
    return storeVertices(object, points);
}

Status appendVertex(OP object)
{
    std::vector<POINT> points = GraphicMapVertices(object);
    const RECT16 bounds = graphicOf(object).bounds;
    // The new vertex lies exactly on the last one, or in the top left corner of the bounds if it
    // is the first. moveLastVertex can then pull it away.
    points.push_back(points.empty() ? POINT{bounds.left, bounds.top} : points.back());
    return storeVertices(object, points);
}

Status insertVertex(OP object, uint16_t behind)
{
    std::vector<POINT> points = GraphicMapVertices(object);
    if (behind >= points.size())
        return Status::OutOfRange;
    // Behind a vertex at x = 100 the new one appears at 190, and a curve's second one at 460, all
    // at the same height.
    const POINT added{points[behind].x + firstStepTwips, points[behind].y};
    if (takesPairAt(object, behind, points.size()))
        points.insert(points.begin() + behind + 1, {added, POINT{added.x + secondStepTwips, added.y}});
    else
        points.insert(points.begin() + behind + 1, added);
    return storeVertices(object, points);
}

Status deleteVertex(OP object, uint16_t index)
{
    std::vector<POINT> points = GraphicMapVertices(object);
    if (index >= points.size())
        return Status::OutOfRange;
    // A shape already at its fewest vertices is left as it is, and that counts as success.
    if (points.size() <= fewestVertices(object))
        return Status::Ok;
    const bool pair = takesPairAt(object, index, points.size()) && points.size() > 3;
    // Pairs start at even indexes: deleting index 3 of 7 removes 2 and 3. A curve of 3 loses just
    // one vertex, as a pair would leave it fewer than 2.
    const auto first = points.begin() + (pair ? index - index % 2 : index);
    points.erase(first, first + (pair ? 2 : 1));
    return storeVertices(object, points);
}

}
