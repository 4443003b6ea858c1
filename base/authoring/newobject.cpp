// A new object's record: made, listed in its layer, and given the look that a client
// asks for. Nothing is left of one that fails on the way.

#include "base/authoring/inner/newobject.h"

#include "base/display/bitmaps.h"
#include "base/display/damage.h"
#include "base/display/geometry.h"
#include "base/display/pens.h"
#include "base/model/blocks.h"
#include "base/model/handlers.h"
#include "base/model/picture.h"
#include "base/model/prepare.h"
#include "base/model/root.h"
#include "base/model/textrecords.h"
#include "base/model/vertices.h"
#include "base/store/screen.h"
#include "base/tables/classkinds.h"
#include "base/tables/storemessage.h"
#include "common/guards.h"
#include "util/units.h"

namespace base {
namespace {

constexpr uint32_t bitmapHeaderSize = 40, colorEntrySize = 4;
constexpr int fewestSides = 3;
constexpr int16_t comboBoxIndent = 15;

void giveColors(OP object, const OBJATTRS& attributes)
{
    GraphicRecord& record = graphicOf(object);
    record.visible = true;
    record.hiddenFromReaders = false;
    record.transparent = attributes.transparent;
    record.drawDirect = attributes.drawDirect;
    record.useWindowsColors = attributes.useWindowsColors;
    record.strokeColor = attributes.strokeColor & 0xFFFFFF;
    record.fillColor = attributes.fillColor & 0xFFFFFF;
}

Status givePenAndPattern(OP object, const OBJATTRS& attributes)
{
    const GraphicRecord& record = graphicOf(object);
    ShapePen* const pen = penOf(object);
    ShapePattern* const brush = patternOf(object);
    if ((pen && !IsValidPenStyle(attributes.lineStyle)) || (brush && !IsValidPatternIndex(attributes.pattern)))
        return Status::BadValue;
    if (pen) {
        pen->style = uint8_t(attributes.lineStyle);
        if ((pen->index = LockPen(attributes.lineStyle, record.stroke())) == 0)
            return Status::NoPenOrPattern;
    }
    if (brush) {
        brush->pattern = uint8_t(attributes.pattern);
        if ((brush->index = LockPattern(attributes.pattern, record.stroke(), record.fill())) == 0)
            return Status::NoPenOrPattern;
    }
    return Status::Ok;
}

// An outline that lies inside the bounds must fit from the first step of the drag on.
void makeRoomForPen(OP object, const OBJATTRS& attributes)
{
    if (!(factsOf(classOf(object)).pen & PenPlace::WithRoom))
        return;
    const int extra = PenStyleWidth(attributes.lineStyle) - 1;
    RECT bounds = widened(graphicOf(object).bounds);
    bounds.right += extra * storeScreen.onePixelX;
    bounds.bottom += extra * storeScreen.onePixelY;
    graphicOf(object).bounds = clamped(bounds);
}

Status giveVertices(OP object, std::span<const POINT16> points)
{
    VertexList& list = *vertexListOf(object);
    const auto size = uint32_t(points.size_bytes());
    TRY_SET(list.block, list.block ? resizeNearBlock(object, list.block, size) : newNearBlock(object, size));
    std::ranges::copy(points, static_cast<Stored<POINT16>*>(ObjNearToOP(object, list.block)));
    list.count = uint16_t(points.size());
    graphicOf(object).bounds = BoundsOfPoints16(points);
    GraphicRecalcBounds(object);
    return Status::Ok;
}

Status giveShape(OP object, POINT16 position, std::span<const POINT> given, const OBJATTRS& attributes)
{
    std::vector<POINT16> points(given.size());
    CopyPOINTtoPOINT16(points.data(), given.data(), int(given.size()));
    if (points.empty())
        makeRoomForPen(object, attributes);

    if (classOf(object) == ObjectClass::Polygon) {
        if (attributes.vertexCount < fewestSides || attributes.vertexCount >= VertexList::maximum)
            return Status::OutOfRange;
        std::vector<POINT16> corners(size_t(attributes.vertexCount));
        ComputePolyPoints(position, points.empty() ? position : points[1], uint16_t(corners.size()), corners.data());
        return giveVertices(object, corners);
    }
    if (vertexListOf(object))
        return giveVertices(object, points.empty() ? std::vector{position, position} : points);
    // An arc or pie finds its bounds when it is initialised.
    if (!points.empty() && pointsNeeded(classOf(object)) == 2) {
        RECT16 bounds{points[0].x, points[0].y, points[1].x, points[1].y};
        graphicOf(object).bounds = *OrientRect16(&bounds);
    }
    return Status::Ok;
}

Status givePictureHeader(OP picture, OBJATTRS& attributes)
{
    if (classOf(picture) == ObjectClass::PaintObject && attributes.bitmapInfo) {
        attributes.colorCount = DIBNumColors(attributes.bitmapInfo);
        attributes.hasColorTable = true;
    }
    if (attributes.colorCount > (UINT16_MAX - bitmapHeaderSize) / colorEntrySize)
        return Status::OutOfRange;
    TRY_SET(pictureOf(picture).header,
            newNearBlock(picture, bitmapHeaderSize + attributes.colorCount * colorEntrySize));
    return Status::Ok;
}

Status giveComboBoxText(OP object, const OBJATTRS& attributes)
{
    ComboBoxRecord& box = comboBoxOf(object);
    box.leftIndent = attributes.leftIndent;
    box.rightIndent = attributes.rightIndent;
    box.firstIndent = comboBoxIndent;
    box.alignment = attributes.alignment;
    box.spacing = attributes.spacing;
    box.tabType = attributes.decimalTabs;
    box.tabSpacing = attributes.tabSpacing;
    box.baselines = false;
    box.layoutComplete = box.noWrap = box.selectsLines = box.dropDown = true;
    box.savedBounds = box.bounds;
    box.selectedItem = -1;
    TRY_SET(box.font, ask(BookFontAddRef, &attributes.font));
    return Status::Ok;
}

Status listInLayer(OP layer, OP object)
{
    TRY_SET(const ARG id, sendMessage(layer, StoreMessage::NewObjectId));
    scriptedOf(object).id = uint32_t(id);
    return sendMessage(layer, StoreMessage::AddObject, inFrontOfAll, nearOffsetOf(object)).status();
}

}

size_t pointsNeeded(ObjectClass objectClass) { return factsOf(objectClass).draw == ThreePoints ? 3 : 2; }

Result<OP> makeObject(OP layer, ObjectClass objectClass, POINT16 position, std::span<const POINT> points,
                      OBJATTRS attributes)
{
    const CLASSROW* const row = ClassTblOfObject(layer)->find(objectClass);
    TRY_SET(const OH handle, GraphicNewRecord(layer, objectClass, row->constants.instanceSize));
    const OP object = ObjNearToOP(layer, LOWORD(handle));
    // Whenever it is freed, its class counts one object less; it counts one more only when it is initialised.
    bool counted = false;
    AtExit giveUp([&] {
        if (!counted)
            (void)RootAddClassUse(object);
        discardObject(object);
    });

    graphicOf(object).bounds = RECT16{position.x, position.y, position.x, position.y};
    giveColors(object, attributes);
    if (isPicture(objectClass))
        TRY(givePictureHeader(object, attributes));
    TRY(givePenAndPattern(object, attributes));
    TRY(giveShape(object, position, points, attributes));
    TRY(listInLayer(layer, object));

    const POINT* const firstPoint = points.empty() ? nullptr : points.data();
    TRY(sendMessage(object, StoreMessage::Initialise, &attributes, firstPoint));
    counted = true;
    if (row->linked)
        TRY(sendMessage(object, StoreMessage::ApplyAttributes, &attributes));
    if (objectClass == ObjectClass::ComboBox) {
        // With a font it finds its height.
        TRY(giveComboBoxText(object, attributes));
        TRY(sendMessage(object, StoreMessage::Initialise, &attributes, firstPoint));
        TRY(RootReleaseClass(object));
    }
    giveUp.cancel();
    return object;
}

void discardObject(OP object)
{
    const OP layer = principalOf(object);
    (void)sendMessage(layer, StoreMessage::RemoveObject, nearOffsetOf(object));
    (void)ask(ObjFreeNear, layer, nearOffsetOf(object));
}

Status placePicture(THREADREC& thread, const GRAPHICIMPORT& source, const OBJATTRS& attributes)
{
    const OP layer = ViewLayerOfSelection(&thread);
    if (!IsValidPenStyle(attributes.lineStyle))
        return Status::BadValue;
    TRY_SET(const OH handle,
            source.kind == GRAPHICIMPORT::Kind::Bitmap ? NewPaintObject(layer, source.bitmap)
                                                       : NewPictureFromMetaFile(layer, &source));
    const OP picture = ObjNearToOP(layer, LOWORD(handle));
    AtExit giveUp([&] { discardObject(picture); });
    giveColors(picture, attributes);
    pictureOf(picture).pen.style = uint8_t(attributes.lineStyle);
    TRY(listInLayer(layer, picture));
    TRY(ObjUpgradeLoaded(thread.layer(), picture, uint16_t(PREPARE_FIRST_LOAD | PREPARE_DISPLAY)));
    giveUp.cancel();

    thread.selection = {{nearOffsetOf(picture)}};
    InvalidateObject(picture);
    UndoFlush(&thread);
    return syncScreensOfSelection(&thread);
}

}
