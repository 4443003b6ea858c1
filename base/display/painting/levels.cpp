// Drawing one level, on the screen or on paper.

#include "base/display/inner/drawing.h"

#include "base/display/damage.h"
#include "base/display/endabledrawing.h"
#include "base/display/geometry.h"
#include "base/display/inner/objects.h"
#include "base/display/inner/rects.h"
#include "base/display/overlap.h"
#include "base/display/pens.h"
#include "base/model/layer.h"

namespace base {

Result<void> DrawLevelObjects(DRAWPASS pass, const ShownLayers& layers, OP backdropOf)
{
    // Held here: an object may call the client, and that may turn the page.
    const std::shared_ptr<const DRAWLISTS> lists = pass.view->view->lists;
    // An empty list still goes on when a backdrop is due.
    if (!lists || (lists->of(pass.column).empty() && !backdropOf))
        return Status::Ok;
    // An ending counts for this pass only: the destructor makes the drawing around it the
    // innermost again, and the caller learns of it by Cancelled.
    const EndableDrawing drawing;
    const PushedDrawCtx pushed(pass.ctx);
    if (!pushed)
        return Status::TableFull;
    const DAMAGE& damage = *ViewGetDamage(pass.view, pass.level);
    if (backdropOf && !damage.pending.empty())
        TRY(DrawLayerBackdrop(pass.view, backdropOf, damage.pending, pass.ctx->hdc));
    BeginLevelClip(pass.view, pass.level, pass.ctx->hdc, nullptr);
    if (!isWindowedLevel(pass.level))
        LevelMarkFieldsUnderDamage(pass.view, pass.level);

    // Most objects lie far from the damage, whatever their pen: their bounds alone tell.
    const SIZE pixel = pixelInPageUnits();
    // Bounds leave out the pen's width, so the damage is grown by the widest pen: a reach of 4
    // pixels of 15 page units each adds 60 on every side.
    const int reach = displayWidthOfPen(PEN_WIDEST);
    const RECT nearDamage = grown(toTwips(damage.accumulated.box()), reach * pixel.cx, reach * pixel.cy);
    const OP layer = layers.of(pass.column);
    // Size and staleness are read anew each round, since drawing an object may change them. A
    // stale list ends the loop early without being a failure.
    for (size_t i = 0; i < lists->of(pass.column).size() && !lists->stale; i++) {
        const OP object = objectAt(layer, lists->of(pass.column)[i]);
        if (touchWithEdges(widened(graphicOf(object).bounds), nearDamage))
            GraphicDraw(&pass, object, 0);
    }
    return EndableDrawing::isEnded() ? Status::Cancelled : Status::Ok;
}

bool textsLieInBackground(OP background)
{
    // An overlap not yet asked for counts as none, so prepareLayers must have run before.
    return backgroundOf(background).recordFieldCount > 0
        && backgroundOf(background).recordFieldOverlap == SomeOverlapped;
}

Result<ShownLayers> prepareLayers(CDBINSTANCE& view)
{
    // The lists come first, since they name the layers to lock. The record fields are synchronized
    // before their overlap is asked for, and that answer stays in the background's record until it
    // is unknown again.
    TRY(ViewBuildDrawLists(&view));
    const DRAWLISTS& lists = *view.view->lists;
    TRY_SET(ShownLayers layers, lockShownLayers(lists));
    BackgroundRecord& background = backgroundOf(layers.background.op());
    if (background.recordFieldCount > 0) {
        TRY(BackgroundSyncRecordFields(&background, layers.page.op(), HIWORD(lists.page), !layers.page));
        if (background.recordFieldOverlap == OverlapUnknown)
            background.recordFieldOverlap =
                LevelRecordFieldsOverlapped(&view, &background) ? SomeOverlapped : NoneOverlapped;
    }
    return layers;
}

DrawMode backgroundMode(OP background)
{
    // With three record fields that nothing overlaps, the background is drawn without text; with
    // one of them overlapped, or with no fields, everything is drawn.
    const bool hasTexts = backgroundOf(background).recordFieldCount > 0;
    return hasTexts && !textsLieInBackground(background) ? DrawMode::WithoutText : DrawMode::Everything;
}

BorrowedDevice::BorrowedDevice(HDC hdc) : saveLevel_(SaveDC(hdc))
{
    // The client may have left anything in it.
    ctx_.hdc = hdc;
    // What ctx_ says and what the device holds must agree from the start, so each value is set in
    // both.
    DrawCtxSelectFont(&ctx_, GetStockObject(DEVICE_DEFAULT_FONT));
    SelectObject(hdc, ctx_.brush = GetStockObject(WHITE_BRUSH));
    SelectObject(hdc, ctx_.pen = GetStockObject(BLACK_PEN));
    SetROP2(hdc, ctx_.rop2);
    SetBkMode(hdc, ctx_.bkMode);
    SetBkColor(hdc, ctx_.bkColor);
    SetTextColor(hdc, ctx_.textColor);

    // Patterns begin at the corner of the page, as in the images, however it is scrolled.
    POINT corner;
    LPtoDP(hdc, &corner, 1);
    SetBrushOrgEx(hdc, corner.x, corner.y, nullptr);
}

// Going back to the saved level also takes the context's font, brush and pen out of the device.
BorrowedDevice::~BorrowedDevice() { RestoreDC(ctx_.hdc, saveLevel_); }

}
