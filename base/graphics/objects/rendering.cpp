// Draws objects, a group with all its members, into a bitmap of their own size.

#include "base/graphics/parts.h"

#include "base/display/draw.h"
#include "base/display/endabledrawing.h"
#include "base/display/geometry.h"
#include "base/display/pens.h"
#include "base/model/containers.h"
#include "base/model/loaded.h"
#include "base/model/requests.h"
#include "base/model/vertices.h"
#include "base/tables/classkinds.h"
#include "common/guards.h"
#include "platform/image.h"
#include "platform/window.h"

namespace base {
namespace {

// In pixels, with what a wide pen adds outside.
RECT coveredBy(OP object)
{
    RECT rect = PageRect16ToClient(graphicOf(object).bounds);
    if (isGroup(object)) {
        (void)forEachObject(object, {.skipHotwords = true}, [&](OP member) {
            // A group among the members adds nothing, as the rectangle is only united with itself.
            const RECT covered = isGroup(member) ? rect : coveredBy(member);
            UnionRect(&rect, &rect, &covered);
            return false;
        });
    }
    if (!(factsOf(classOf(object)).pen & PenPlace::WithMargin))
        return rect;

    // Half of the pen's width falls outside the bounds. With a pen of 6 pixels that is 3 on each
    // side, and 6 on each side if the object also has line ends.
    const int margin = displayWidthOfPen(penOf(object)->style) / 2;
    InflateRect(&rect, margin, margin);
    if (const LINENDINFO* const ends = lineEndsOf(object); ends && ends->present)
        InflateRect(&rect, margin, margin);
    return rect;
}

// A metafile picture sets up a mapping of its own, and takes the corner from the window origin.
void drawPicture(DRAWPASS& pass, OP picture, POINT corner)
{
    const HDC dc = pass.ctx->hdc;
    GraphicRecord& record = graphicOf(picture);
    // Drawing direct holds for this one call only; the record gets its former setting back
    // afterwards.
    const bool wasDirect = record.drawDirect;
    SetViewportOrgEx(dc, 0, 0, nullptr);
    SetWindowOrgEx(dc, corner.x, corner.y, nullptr);
    record.drawDirect = true;
    GraphicDraw(&pass, picture, 0);
    record.drawDirect = wasDirect;
    // Gives back the mapping renderObject set up, on which the objects drawn next rely. Both
    // mappings put the corner at pixel 0: with a corner at x = 40, a point at x = 50 lands on 10
    // either way.
    SetWindowOrgEx(dc, 0, 0, nullptr);
    SetViewportOrgEx(dc, -corner.x, -corner.y, nullptr);
}

// Only groups are taken apart here; members are drawn in the order of the container's offsets. The
// depth limit also ends the recursion should a group contain itself. A hidden group hides its
// members, whatever their own flags say.
void draw(DRAWPASS& pass, OP object, POINT corner, int depth)
{
    if (classOf(object) == ObjectClass::Picture)
        return drawPicture(pass, object, corner);
    if (classOf(object) != ObjectClass::Group)
        return GraphicDraw(&pass, object, 0);
    if (!graphicOf(object).visible || depth >= deepestGroup)
        return;
    for (const uint16_t offset : offsetsOfContainer(object))
        if (const OP member = objectAt(object, offset))
            draw(pass, member, corner, depth + 1);
}

// Made from the screen's context on purpose: a new memory context holds a monochrome bitmap, and a
// bitmap compatible with that would have no colours.
HBITMAP makeScreenBitmap(int width, int height)
{
    const HDC screen = GetDC(0);
    const HBITMAP bitmap = CreateCompatibleBitmap(screen, width, height);
    ReleaseDC(0, screen);
    return bitmap;
}

}

// On success the bitmap belongs to the caller, who must delete it. Size and corner come from the
// union of what all the objects cover, so the others are drawn where they lie relative to the
// first.
Result<HBITMAP> renderObject(OP object, COLORREF ground, const std::vector<VALUE>* others)
{
    const OwnedDrawCtx ctx(NewDrawCtx());
    LAYERENTRY* const layer = layerEntryOfRecord(object);
    if (!ctx || (layer && !LayerEnsureLoaded(layer, ForDisplay::Yes)))
        return Status::NoDrawingMemory;

    std::vector<OP> objects{object};
    RECT rect = coveredBy(object);
    for (const VALUE reference : others ? *others : std::vector<VALUE>()) {
        const OP other = objects.emplace_back(CdbObjectOfVALUE(reference));
        // Only the first object's layer has been loaded above, so an object from another layer is
        // refused, as is a reference that leads to no object.
        if (!other || layerEntryOfRecord(other) != layer)
            return Status::BadArgument;
        const RECT covered = coveredBy(other);
        UnionRect(&rect, &rect, &covered);
    }
    const HBITMAP bitmap = makeScreenBitmap(rect.right - rect.left, rect.bottom - rect.top);
    if (!bitmap)
        return Status::NoMemory;
    // Guards run in reverse order: the bitmap is first deselected, then deleted, and the context
    // goes last. GDI does not delete a bitmap that is still selected into a context.
    AtExit dropBitmap([&] { DeleteObject(bitmap); });
    const HGDIOBJ before = SelectObject(ctx->hdc, bitmap);
    if (!before)
        return Status::NoDrawingMemory;
    AtExit deselect([&] { SelectObject(ctx->hdc, before); });

    // Moves the top left corner of the union to pixel 0, 0, so that everything below can go on
    // using client coordinates.
    SetViewportOrgEx(ctx->hdc, -rect.left, -rect.top, nullptr);
    const HBRUSH brush = CreateSolidBrush(ground);
    if (!brush)
        return Status::ObjectHidden;
    FillRect(ctx->hdc, &rect, brush);
    DeleteObject(brush);

    const EndableDrawing drawing;
    DRAWPASS pass{.ctx = ctx.get()};
    for (const OP each : objects)
        draw(pass, each, {rect.left, rect.top}, 0);
    // Asked while the drawing guard still lives. A drawing that was ended is incomplete, so its
    // bitmap is dropped and not returned.
    if (EndableDrawing::isEnded())
        return Status::Cancelled;
    // Only the deletion is called off; the deselecting still runs, so the caller gets a bitmap
    // that no context holds.
    dropBitmap.cancel();
    return bitmap;
}

}
