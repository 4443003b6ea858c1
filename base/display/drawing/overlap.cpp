// Which texts lie under other objects.

#include "base/display/overlap.h"

#include "base/display/damage.h"
#include "base/display/geometry.h"
#include "base/display/inner/objects.h"
#include "base/display/inner/rects.h"
#include "base/display/inner/views.h"
#include "base/display/pens.h"
#include "base/model/engine.h"
#include "base/model/layer.h"
#include "base/model/textrecords.h"
#include "base/tables/classkinds.h"

namespace base {
namespace {

// Finds out whether other objects are drawn over a text, by holding its area against what each
// later object covers. The lists give offsets in drawing order, so entries behind the text's own
// count, and for some texts of the background the whole list of the page above it too. The answer
// can be stored in the field at once, or the field is only marked as unknown when damage touches
// it. Rectangles are in page units.
RECT lessOnePixel(const RECT& rect)
{
    const SIZE pixel = pixelInPageUnits();
    return {rect.left, rect.top, rect.right - pixel.cx, rect.bottom - pixel.cy};
}

// What an object covers depends on its pen. With a null pen GDI fills a rectangle one pixel
// narrower and shorter, so the bounds are cut by a pixel; with a thin pen they count in full.
RECT coveredBy(OP object)
{
    const CLASSROW& row = ClassRowOfObject(object);
    const int style = row.constants.penStyle ? penStyleOf(object, row) : PEN_THIN;
    if (!IsValidPenStyle(style))
        return {};
    if (style > PEN_THIN)
        return lessOnePixel(GraphicGetDrawRect(object));
    const RECT bounds = widened(graphicOf(object).bounds);
    return style == PEN_NONE ? lessOnePixel(bounds) : bounds;
}

// The pixels at its right and bottom belong to it.
RECT textAreaOf(OP field)
{
    RECT area;
    wwGetTextRect(field, &area);
    const SIZE pixel = pixelInPageUnits();
    return grown(area, pixel.cx, pixel.cy);
}

bool isOverlapped(const DRAWLISTS& lists, OP field, Level column)
{
    const std::span<const uint16_t> objects = lists.of(column);
    const auto place = std::ranges::find(objects, nearOffsetOf(field));
    const Result<ShownLayers> layers = lockShownLayers(lists);
    // A text that isn't in the list, or layers that can't be locked, count as overlapped. True
    // therefore doesn't prove that something lies above.
    if (place == objects.end() || !layers)
        return true;

    // These are drawn where the page's objects are, just before them.
    const bool underPage = column == Level::BackgroundDirect
        || (column == Level::Background && classOf(field) == ObjectClass::RecordField);
    const RECT area = textAreaOf(field);
    // Of offsets 10, 20 and 30, a text at 20 is held against 30 only. The next level up is the
    // page's, and its list is searched from the start.
    return RectHitsLaterObjects(field, {place + 1, objects.end()}, area)
        || (underPage && RectHitsLaterObjects(layers->page.op(), lists.of(Level(int(column) + 1)), area));
}

void markFieldsInRect(OP layer, std::span<const uint16_t> objects, const RECT& rect)
{
    for (const uint16_t offset : objects) {
        const OP object = objectAt(layer, offset);
        if (isTextClass(classOf(object)) && meet(widened(graphicOf(object).bounds), rect))
            fieldOf(object).overlapUnknown = true;
    }
}

}

bool MarkObjectOverlapped(CDBINSTANCE* view, OP field, Level column)
{
    // The unknown mark that LevelMarkFieldsUnderDamage sets is left as it is here.
    fieldOf(field).overlapped = isOverlapped(*view->view->lists, field, column);
    return fieldOf(field).overlapped;
}

// Each field is held only against the background objects behind it; the page above isn't looked
// at.
bool LevelRecordFieldsOverlapped(CDBINSTANCE* view, OP background)
{
    const std::span<const uint16_t> objects = view->view->lists->of(Level::Background);
    for (size_t i = 0; i < objects.size(); i++) {
        const OP object = objectAt(background, objects[i]);
        if (classOf(object) != ObjectClass::RecordField)
            continue;
        // Its scroll bar is drawn with the text of the page.
        RECT area = textAreaOf(object);
        area.right = std::max<int>(area.right, graphicOf(object).bounds->right);
        if (RectHitsLaterObjects(background, objects.subspan(i + 1), area))
            return true;
    }
    return false;
}

void LevelMarkFieldsUnderDamage(CDBINSTANCE* view, Level level)
{
    const DRAWLISTS& lists = *view->view->lists;
    const RECT box = DamageBox(view, level);
    const Result<ShownLayers> layers = lockShownLayers(lists);
    // Leaving here doesn't clear the layer's flag, so the check stays due.
    if (isEmpty(box) || !layers || !layers->of(level))
        return;
    LAYERREC& layer = layerOf(layers->of(level));
    // Image levels and the others have a flag each. It is cleared at the end, and further calls do
    // nothing until it is set again.
    if (isImageLevel(level) ? !layer.checkLowerText : !layer.checkUpperText)
        return;

    markFieldsInRect(&layer, lists.of(level), box);
    // What changes on the page can also cover or uncover texts of the background, one level below.
    if (isPageLevel(level))
        markFieldsInRect(layers->background.op(), lists.of(Level(int(level) - 1)), box);
    if (isImageLevel(level))
        layer.checkLowerText = false;
    else
        layer.checkUpperText = false;
}

// Touching edges don't count: a span from 10 to 20 misses one from 0 to 10. An upright line at 5
// hits the latter, since 5 < 10 and 0 < 5.
bool RectHitsLaterObjects(OP layer, std::span<const uint16_t> objects, const RECT& rect)
{
    // A level or an upright line covers pixels, although its bounds have no extent.
    return std::ranges::any_of(objects, [&](uint16_t offset) {
        const RECT covered = coveredBy(objectAt(layer, offset));
        return covered.left < rect.right && rect.left < covered.right && covered.top < rect.bottom
            && rect.top < covered.bottom;
    });
}

}
