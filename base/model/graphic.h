// What every object on a page begins with. Records nest: an object that can have
// a script begins with a ScriptedRecord, one that is drawn with a GraphicRecord,
// and its class adds the rest (shapes.h, base/model/button.h). They are used where
// they lie; who changes one calls ObjTouch.
//
// Read next: handlers.h for what all these classes answer, transform.h for
// resizing, turning and flipping.
#pragma once

#include "base/objfile/objfile.h"
#include "common/stored.h"
#include "util/numbers.h"

namespace base {

// In a layer older than version 513, until it is prepared, name, userProperties
// and rareData are near offsets, with 0 for none.
struct ScriptedRecord {
    Stored<uint32_t> id;              // unique in its layer
    Stored<uint16_t> owner;           // near offset of its layer or group; 0 while it is in none
    Stored<uint16_t> name;            // near handle of a text, or noNearHandle
    Stored<uint16_t> userProperties;  // near handle, or noNearHandle
    uint8_t scriptForm : 2;           // how the script is stored
    uint8_t hiddenFromReaders : 1;
    uint8_t drawnOnce : 1;  // has been told of its first drawing since it was prepared
    uint8_t classFlags : 4;
    Stored<uint16_t> script;    // 0: none
    Stored<uint16_t> rareData;  // near handle of a RareData, or noNearHandle
};
static_assert(liesInPlace<ScriptedRecord>(15));

// What few objects have. Resources stand as their type and their stored id, which
// is the id + 1, or 0 for none.
struct RareData {
    static constexpr uint8_t currentVersion = 2;

    uint8_t version;
    uint8_t allowDrag : 1, allowDrop : 1, : 6;
    Stored<uint16_t> dragImageId, dragImageType;
    Stored<uint16_t> noDropImageId, noDropImageType;
    // Version 1 ends here.
    Stored<uint16_t> sharedScriptType, sharedScriptId, sharedScriptBook;
    uint8_t reserved[4];
};
static_assert(liesInPlace<RareData>(20));

struct GraphicRecord : ScriptedRecord {
    Stored<RECT16> bounds;                    // page units; the sides are in order
    Stored<COLORREF> strokeColor, fillColor;  // the upper byte doesn't count
    uint8_t visible : 1;
    uint8_t transparent : 1;
    uint8_t damaged : 1;    // to be drawn in the next pass, wherever the damage lies
    uint8_t levelMark : 1;  // the display's second mark
    uint8_t : 1;
    uint8_t drawDirect : 1;
    uint8_t useWindowsColors : 1;
    uint8_t : 1;
    uint8_t unused[2];

    COLORREF stroke() const { return strokeColor & 0xFFFFFF; }
    COLORREF fill() const { return fillColor & 0xFFFFFF; }
};
static_assert(liesInPlace<GraphicRecord>(34));

inline ScriptedRecord& scriptedOf(OP object) { return *static_cast<ScriptedRecord*>(object); }
inline GraphicRecord& graphicOf(OP object) { return *static_cast<GraphicRecord*>(object); }

// The layer or group that lists the object; null while it is in none.
inline OP ownerOf(OP object) { return ObjNearToOP(object, scriptedOf(object).owner); }

// Points travel in messages with x in the lower half and y in the upper, sizes
// likewise. Widened without their sign, like everything that is packed.
constexpr ARG packPoint(int x, int y) { return ARG(MAKELONG(x, y)); }
constexpr ARG packPoint(POINT16 point) { return packPoint(point.x, point.y); }
constexpr POINT16 unpackPoint(ARG packed) { return {int16_t(LOWORD(packed)), int16_t(HIWORD(packed))}; }

constexpr bool fits16(int64_t coordinate) { return coordinate == int16_t(coordinate); }
constexpr int16_t clamp16(int64_t coordinate) { return int16_t(std::clamp<int64_t>(coordinate, INT16_MIN, INT16_MAX)); }
constexpr RECT widened(RECT16 rect) { return {rect.left, rect.top, rect.right, rect.bottom}; }
constexpr RECT16 clamped(const RECT& rect)
{
    return {clamp16(rect.left), clamp16(rect.top), clamp16(rect.right), clamp16(rect.bottom)};
}
constexpr POINT widened(POINT16 point) { return {point.x, point.y}; }
constexpr POINT16 narrowed(POINT point) { return {clamp16(point.x), clamp16(point.y)}; }

// Of a new object, from the two points that it is drawn between.
constexpr RECT16 boundsBetween(const POINT* corners)
{
    const auto [left, right] = std::minmax(corners[0].x, corners[1].x);
    const auto [top, bottom] = std::minmax(corners[0].y, corners[1].y);
    return clamped(RECT{left, top, right, bottom});
}

}
