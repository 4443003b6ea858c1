// Paints a field where its view is damaged.
//
// Each pixel is drawn from the background up, so a part comes out as it would in a paint of
// the whole. The one short cut: a text that has only scrolled moves the pixels that it has.

#include "base/text/inner/drawing.h"

#include "base/display/fontcache.h"
#include "base/display/geometry.h"
#include "base/display/overlap.h"
#include "base/display/paint.h"
#include "base/display/pens.h"
#include "base/display/view.h"
#include "base/store/context.h"
#include "base/store/instance.h"
#include "base/store/stored.h"
#include "base/text/inner/caret.h"
#include "base/text/inner/formats.h"
#include "base/text/inner/linetable.h"
#include "base/text/inner/scrolling.h"
#include "util/units.h"

namespace text {

namespace {

constexpr int baselinePattern = 25;

bool showsFocusFrame()
{
    return wwIsFocusField() && wwActsAsList() && storeContext.instance->focus.level == FocusLevel::WithCaret
        && !isPrinting();
}

void drawBaseline(DRAWCTX* ctx, const RECT& area, int lineBottom)
{
    const RECT row = pixelsBetween({area.left, lineBottom - borderUnit(), area.right + borderUnit(), lineBottom});
    if (DrawCtxSetPattern(ctx, baselinePattern, 0, 0xFFFFFF))
        PatBlt(ctx->hdc, row.left, row.top, row.right - row.left, row.bottom - row.top, PATAND);
}

enum class Ground : bool { IsFilled, ToFill };

// What lies of the text in a rectangle of pixels.
Status wwDrawLines(DRAWCTX* ctx, RECT part, Ground ground)
{
    const RECT area = wwTextRect(), pixels = PageRectToClient(area);
    const PushedDrawCtx pushed(ctx);
    if (!pushed || area.left > area.right || area.top > area.bottom || !IntersectRect(&part, &part, &pixels))
        return Status::Ok;
    IntersectClipRect(ctx->hdc, part.left, part.top, part.right, part.bottom);
    DrawCtxSetROP2(ctx, R2_COPYPEN);
    DrawCtxSetBkMode(ctx, TRANSPARENT);
    if (ground == Ground::ToFill)
        fillGround(ctx, part, wwTextColor(Highlighted::No).background);

    const int firstLine = std::min<int>(wwField().topLine, wwLineCount() - 1);
    int top = wwField().topLine == firstLine ? wwLineTop(firstLine) : area.top;
    for (int line = firstLine; PYTtoCYT(top) < part.bottom && (line < wwLineCount() || wwField().baselines); line++) {
        const int height = std::max(wwLine(line).height(), borderUnit());
        // The highlight of a combo box is as high as its text rectangle.
        if (PYTtoCYT(top + height) > part.top || wwField().dropDown) {
            if (line < wwLineCount())
                TRY(wwDrawLine(ctx, line, top));
            if (wwField().baselines)
                drawBaseline(ctx, area, top + height);
            if (showsFocusFrame() && line == wwSelection().caretLine) {
                const RECT frame = wwLineHighlightRect(top, height);
                DrawFocusRect(ctx->hdc, &frame);
            }
        }
        top += height;
    }
    return Status::Ok;
}

// The pixels by which the text has moved up since it was painted, when the rest of them can be kept.
std::optional<int> scrolledPixels(const DRAWPASS& pass)
{
    FieldRecord& field = wwField();
    const LINETABLE* const table = wwContext().lines;
    // Dots belong to the page: moved, they would be out of step with those that are drawn.
    if (!pass.groundKept || isPrinting() || field.damaged || field.transparent || field.baselines || !table
        || table->paintedTop < 0 || (!isImageLevel(pass.level) && pass.view->view->noScrollByCopy))
        return {};
    if (field.overlapUnknown) {
        MarkObjectOverlapped(pass.view, &field, pass.column);
        field.overlapUnknown = false;
    }
    const int height =
        wwLinesHeight(table->paintedTop, field.topLine) - wwLinesHeight(field.topLine, table->paintedTop);
    // Above the page, rounding goes the other way.
    if (field.overlapped || std::abs(height) >= wwTextHeight() || wwTextRect().top < 0)
        return {};
    return FmPYTtoCYT(height);
}

Status scrollByCopy(DRAWCTX* ctx, int pixels)
{
    const RECT area = PageRectToClient(wwTextRect());
    RECT uncovered;
    if (pixels == 0)
        return Status::Ok;
    ScrollDC(ctx->hdc, 0, -pixels, &area, &area, 0, &uncovered);
    // It is rounded where the window magnifies.
    InflateRect(&uncovered, 1, 1);
    TRY(wwDrawLines(ctx, uncovered, Ground::ToFill));
    if (const int line = showsFocusFrame() ? wwSelection().caretLine : -1; line >= wwField().topLine)
        TRY(wwDrawLines(ctx, wwLineHighlightRect(wwLineTop(line), wwLine(line).height()), Ground::ToFill));
    return Status::Ok;
}

RECT clipBoxOf(const DRAWCTX* ctx)
{
    RECT box = PageRectToClient(wwTextRect());
    if (!isPrinting()) {
        GetClipBox(ctx->hdc, &box);
        InflateRect(&box, 1, 1);
    }
    return box;
}

void drawBar(DRAWCTX* ctx)
{
    if (wwHasScrollBar())
        wwDrawScrollBar(ctx);
}

Status layOutForPrinter(HDC printer)
{
    for (int run = -1; PrinterFontsActive() && run < wwRunCount(); run++)
        if (!CreatePrinterFont(printer, wwFontSlot(wwRunFormat(run).font), 0))
            return Status::TableFull;
    return layOutLines(FmCXTtoPXT(FmPXTtoCXT(wwTextWidth())));
}

// A field may lie in several levels. The border of a record field belongs to the background and its text
// to the page; a text that is drawn directly lies above the image that holds its border.
Status paintParts(DRAWPASS& pass)
{
    const FieldRecord& field = wwField();
    const bool isSplit = pass.view && field.drawTextDirect && !field.drawDirect;
    const bool withBorder = pass.mode != DrawMode::PageText && !(isSplit && !isImageLevel(pass.column));
    const bool pageDrawsText = pass.mode == DrawMode::WithoutText && classOf(&field) == ObjectClass::RecordField;
    const bool withText =
        !(isSplit && isImageLevel(pass.column)) && !(pageDrawsText && classOf(wwHolder()) == ObjectClass::Page);

    const Status laidOut = !withText ? Status::Ok : isPrinting() ? layOutForPrinter(pass.ctx->hdc) : wwEnsureLayout();
    if (const std::optional<int> pixels = withText ? scrolledPixels(pass) : std::nullopt) {
        drawBar(pass.ctx);
        return scrollByCopy(pass.ctx, *pixels);
    }
    if (withBorder)
        wwPaintBorder(pass.ctx);
    if (!withText)
        return Status::Ok;
    drawBar(pass.ctx);
    TRY(laidOut);
    return wwDrawLines(pass.ctx, clipBoxOf(pass.ctx),
                       withBorder || field.transparent ? Ground::IsFilled : Ground::ToFill);
}

}

RECT pixelsBetween(const RECT& rect)
{
    return {PXTtoCXT(rect.left), PYTtoCYT(rect.top), PXTtoCXT(rect.right), PYTtoCYT(rect.bottom)};
}

void fillGround(DRAWCTX* ctx, const RECT& pixels, COLORREF color)
{
    if (!IsRectEmpty(&pixels) && DrawCtxSetPattern(ctx, PATTERN_SOLID_FILL, color, color))
        PatBlt(ctx->hdc, pixels.left, pixels.top, pixels.right - pixels.left, pixels.bottom - pixels.top,
               wwField().transparent ? PATAND : PATCOPY);
}

Status wwFieldPaint(OP record, DRAWPASS& pass)
{
    const CurrentText current(record);
    const PushedDrawCtx pushed(pass.ctx);
    if (!wwContext().record || !pushed)
        return Status::NoDrawingMemory;
    FieldRecord& field = wwField();
    const uint16_t topLine = field.topLine;
    const Status painted = paintParts(pass);

    if (isPrinting()) {
        field.topLine = topLine;
        wwMarkLayoutStale();
    } else if (pass.view) {
        field.damaged = field.levelMark = false;
        if (LINETABLE* const table = wwContext().lines)
            table->paintedTop = painted == Status::Ok && !field.layoutStale ? field.topLine.get() : -1;
    }
    return painted;
}

}
