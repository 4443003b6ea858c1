// The part of scripted objects, drawn objects and shapes in the walk through a book.
// Findings name the object by its id.

#include "base/model/handlers.h"

#include "base/display/pens.h"
#include "base/graphics/parts.h"
#include "base/model/layer.h"
#include "base/model/vertices.h"
#include "base/model/walk.h"
#include "base/tables/objectclass.h"

namespace base {
namespace {

// At 4 bytes each these take 65532 bytes; one more would no longer fit a 16-bit size.
constexpr uint16_t mostStoredVertices = 16383;

// Equal sides are in order too, so a flat or empty rectangle passes.
bool isInOrder(RECT16 rect) { return rect.left <= rect.right && rect.top <= rect.bottom; }

// Checks both directions: the layer must list this object's offset under the very id that the
// record bears, and the owner must be reachable.
Status checkPlaceInLayer(const Walk& walk, const ScriptedRecord& record)
{
    const OP object = walk.op();
    TRY_SET(const OP layer, WalkResolveRecord(object, walk.mode(), &walk.context()));
    uint32_t listedId = 0;
    TRY(WalkIdOfHandle(layer, nearOffsetOf(object), walk.mode(), &walk.context(), &listedId));
    TRY(walk.require(listedId == record.id));
    // The owner of a record field's hotword lies in another segment.
    return classOf(object) == ObjectClass::RecordHotword ? Status::Ok : walk.near<uint8_t>(record.owner).status();
}

Status walkRareData(const Walk& walk, uint16_t handle)
{
    // Only the version byte is reached at first. It tells the size, and the block is checked for
    // that size before the rest is read as RareData.
    TRY_SET(uint8_t* const version, walk.byHandle<uint8_t>(handle));
    const uint16_t size = GraphicRareSize(*version);
    if (size == 0)
        return walk.fail(WalkFinding::BadValue, *version);
    TRY(walk.block(version, size));

    RareData& rare = *reinterpret_cast<RareData*>(version);
    TRY(walk.dispensableResource(ResourceType(rare.dragImageType.get()), rare.dragImageId));
    TRY(walk.dispensableResource(ResourceType(rare.noDropImageType.get()), rare.noDropImageId));
    // In version 1 the block ends before these fields, so reading them would go past it.
    if (walk.checks() && rare.version == RareData::currentVersion)
        TRY(walk.dispensableResource(ResourceType(rare.sharedScriptType.get()), rare.sharedScriptId));
    return Status::Ok;
}

// A block offset of 0 means there are no vertices yet, and the count is then not looked at. The
// frame has to be in order in both cases.
Status checkVertices(const Walk& walk, const VertexList& list)
{
    if (list.block) {
        TRY(walk.require(list.count <= mostStoredVertices));
        TRY(walk.block(ObjNearToOP(walk.op(), list.block), list.count * sizeof(POINT16)));
    }
    return walk.require(isInOrder(list.frame));
}

// Lines, arcs and pies run towards a corner, so the handles in the middle of a side are no valid
// direction for them.
bool isCorner(uint8_t direction)
{
    using enum ResizeHandle;
    const ResizeHandle handle{direction};
    return handle == TopLeft || handle == TopRight || handle == BottomLeft || handle == BottomRight;
}

// What only one class has.
bool hasSoundDetails(OP shape)
{
    switch (classOf(shape)) {
    case ObjectClass::RoundedRectangle: {
        const RoundedRecord& record = roundedOf(shape);
        // Width and height are both compared with the one size that the record works out, so they
        // must also equal each other.
        return record.cornerWidth == record.cornerSize() && record.cornerHeight == record.cornerSize();
    }
    case ObjectClass::Line:
        return isCorner(lineOf(shape).direction);
    case ObjectClass::Arc:
    case ObjectClass::Pie:
        return isCorner(sweepOf(shape).direction);
    default:
        return true;
    }
}

}

Status walkScriptedReferences(const Walk& whole)
{
    TRY_SET(const ScriptedRecord* const record, whole.record<ScriptedRecord>());
    // From here on findings carry the object's id, which is known only once the record could be
    // read.
    const Walk walk = whole.about(record->id);
    // Place and name are looked at only by a walk that checks; user properties and script are
    // walked in each mode.
    if (walk.checks()) {
        TRY(checkPlaceInLayer(walk, *record));
        if (record->name != noNearHandle)
            TRY(walk.text(ObjNearHandleToOP(walk.op(), record->name)));
    }
    TRY(walk.userProperties(record->userProperties));
    TRY(walk.script(record->script, record->scriptForm));
    // A walk that translates stops here, before the rare data.
    if (record->rareData == noNearHandle || walk.translates())
        return Status::Ok;
    return walkRareData(walk.in("GOBJRARE"), record->rareData);
}

Status GraphicWalkRefs(const Walk& walk)
{
    TRY_SET(const GraphicRecord* const record, walk.record<GraphicRecord>());
    TRY(walkScriptedReferences(walk));
    // The bounds matter only to a walk that checks; other walks pass with whatever is stored.
    return walk.about(record->id).require(!walk.checks() || isInOrder(record->bounds));
}

// Goes from the general to the particular: the shape's whole block, then the references, then the
// values of pen, pattern, vertices and class.
Status walkShape(const Walk& whole)
{
    const OP shape = whole.op();
    // Comes first, because the class's full record must lie in the block before the parts below
    // are read from it.
    TRY(whole.block(shape, ClassRowOfObject(shape).constants.instanceSize));
    TRY(GraphicWalkRefs(whole));
    if (!whole.checks())
        return Status::Ok;

    const Walk walk = whole.about(scriptedOf(shape).id);
    TRY(walk.require(penOf(shape)->style <= PEN_WIDEST));
    if (const ShapePattern* const brush = patternOf(shape))
        TRY(walk.require(IsValidPatternIndex(brush->pattern)));
    if (const VertexList* const vertices = vertexListOf(shape))
        TRY(checkVertices(walk, *vertices));
    TRY(walk.require(hasSoundDetails(shape)));
    const LINENDINFO* const ends = lineEndsOf(shape);
    // A class that has no line ends passes with nothing more to check.
    return ends ? CheckLineEndInfo(walk, *ends) : Status::Ok;
}

}
