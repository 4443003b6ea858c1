// The stored records of the drawn shapes. Code that serves all classes finds pen,
// pattern and vertex list by the functions at the end instead.
//
// Vertices stay in the frame in which they were drawn and are mapped into the
// bounds when they are used, so that resizing loses nothing.
#pragma once

#include "base/model/classes.h"
#include "base/model/graphic.h"

namespace base {

// The handles round a selected object.
enum class ResizeHandle : uint8_t { TopLeft, Top, TopRight, Left, Right, BottomLeft, Bottom, BottomRight };

// Index: of the shared pen or brush in the handle registry; 0 until the object is prepared.
struct ShapePen {
    uint8_t style;  // 1 to 9
    Stored<uint16_t> index;
};

struct ShapePattern {
    uint8_t pattern;  // 1 to 128, 253 to 255
    Stored<uint16_t> index;
};

struct LineEnd {
    uint8_t kind;  // 0 none, or 12 to 17
    uint8_t size;  // tens of page units
};

struct LINENDINFO {
    uint8_t present;  // either has a kind
    LineEnd start, end;
};

struct VertexList {
    static constexpr uint16_t maximum = 513;

    Stored<RECT16> frame;
    Stored<uint16_t> count;
    Stored<uint16_t> block;  // near offset of the points
};

// Rectangles, ellipses, and whatever else its bounds describe.
struct BoxRecord : GraphicRecord {
    ShapePen pen;
    ShapePattern brush;
};
static_assert(liesInPlace<BoxRecord>(40));

struct RoundedRecord : BoxRecord {
    Stored<uint16_t> cornerWidth, cornerHeight;

    uint16_t cornerSize() const
    {
        return uint16_t(std::min(bounds->right - bounds->left, bounds->bottom - bounds->top) / 3);
    }
    // After every change of the bounds.
    void fitCorners() { cornerWidth = cornerHeight = cornerSize(); }
};
static_assert(liesInPlace<RoundedRecord>(44));

struct LineRecord : GraphicRecord {
    ShapePen pen;
    uint8_t lowFlag : 1;
    uint8_t direction : 6;  // the ResizeHandle at whose corner the second point lies
    uint8_t : 1;
    Stored<POINT16> points[2];
    LINENDINFO ends;
};
static_assert(liesInPlace<LineRecord>(51));

// Polygon and IrregularPolygon.
struct PolygonRecord : BoxRecord {
    VertexList vertices;
};
static_assert(liesInPlace<PolygonRecord>(52));

// What Arc and Pie share: part of an ellipse, against the clock from the first point to the second.
struct SweepRecord : GraphicRecord {
    ShapePen pen;
    Stored<POINT16> points[2];
    Stored<POINT16> centre, radii;
    uint8_t wide : 1;       // the drag that made it went farther across than down
    uint8_t reversed : 1;   // that drag began at the second point
    uint8_t direction : 6;  // as for a line
};

struct ArcRecord : SweepRecord {
    LINENDINFO ends;
};
static_assert(liesInPlace<ArcRecord>(59));

struct PieRecord : SweepRecord {
    ShapePattern brush;
};
static_assert(liesInPlace<PieRecord>(57));

// AngledLine and Curve. A curve's vertices after the first come in pairs: a control point and a point on it.
struct PolylineRecord : GraphicRecord {
    ShapePen pen;
    VertexList vertices;
    LINENDINFO ends;
};
static_assert(liesInPlace<PolylineRecord>(54));

inline RoundedRecord& roundedOf(OP object) { return *static_cast<RoundedRecord*>(object); }
inline LineRecord& lineOf(OP line) { return *static_cast<LineRecord*>(line); }
inline SweepRecord& sweepOf(OP arcOrPie) { return *static_cast<SweepRecord*>(arcOrPie); }

// What the object's class has of these; else null.

template<class Part> Part* partAt(OP object, uint8_t offset)
{
    static_assert(alignof(Part) == 1);
    return offset ? reinterpret_cast<Part*>(static_cast<std::byte*>(object) + offset) : nullptr;
}

inline ShapePen* penOf(OP object) { return partAt<ShapePen>(object, ClassRowOfObject(object).constants.penStyle); }
inline ShapePattern* patternOf(OP object)
{
    return partAt<ShapePattern>(object, ClassRowOfObject(object).constants.pattern);
}
inline VertexList* vertexListOf(OP object)
{
    return partAt<VertexList>(object, ClassRowOfObject(object).constants.vertices);
}

// For the row of a class: finds those three, and the line ends, by the names of the record's members.

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Winvalid-offsetof"  // each record only adds members to another

template<class Record> constexpr ClassConstants constantsOf(HitRule hit = nullptr)
{
    ClassConstants at{.hit = hit};
    // Books, viewers and layers of older versions are smaller.
    if constexpr (std::is_base_of_v<ScriptedRecord, Record>)
        at.instanceSize = sizeof(Record);
    if constexpr (requires(Record record) { record.pen; }) {
        at.penStyle = offsetof(Record, pen.style);
        at.penIndex = offsetof(Record, pen.index);
    }
    if constexpr (requires(Record record) { record.brush; }) {
        at.pattern = offsetof(Record, brush.pattern);
        at.patternIndex = offsetof(Record, brush.index);
    }
    if constexpr (requires(Record record) { record.vertices; })
        at.vertices = offsetof(Record, vertices);
    if constexpr (requires(Record record) { record.ends; })
        at.lineEnds = offsetof(Record, ends);
    return at;
}

#pragma GCC diagnostic pop

}
