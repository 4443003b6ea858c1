// Paints a field where its view is damaged.
//
// Each pixel is drawn from the background up, so a part comes out as it would in a paint of
// the whole. The one short cut: a text that has only scrolled moves the pixels that it has.

#include "base/text/inner/drawing.h"

#include "base/display/geometry.h"
#include "base/display/overlap.h"
#include "base/display/paint.h"
#include "base/display/pens.h"
#include "base/display/view.h"
#include "base/model/context.h"
#include "base/model/instance.h"
#include "base/model/stored.h"
#include "base/tables/objectclass.h"
#include "base/text/inner/caret.h"
#include "base/text/inner/linetable.h"
#include "util/units.h"

namespace base {
namespace {

constexpr int baselinePattern = 25;

bool showsFocusFrame(const TextLines& text)
{
    return text.isFocusField() && text.actsAsList() && storeContext.instance->focus.level == FocusLevel::WithCaret
        && !isPrinting();
}

void drawBaseline(DRAWCTX* ctx, const RECT& area, int lineBottom)
{
    const RECT row = pixelsBetween({area.left, lineBottom, area.right + borderUnit(), lineBottom});
    const int top = row.top - screenPixel();
    if (!DrawCtxSetPattern(ctx, baselinePattern, 0, 0xFFFFFF))
        return;
    // On the screen dots belong to the page. On paper the line would show parts of two of their rows, which close up.
    POINT before;
    if (isPrinting())
        SetBrushOrgEx(ctx->hdc, row.left, top, &before);
    PatBlt(ctx->hdc, row.left, top, row.right - row.left, row.top - top, PATAND);
    if (isPrinting())
        SetBrushOrgEx(ctx->hdc, before.x, before.y, nullptr);
}

enum class Ground : bool { IsFilled, ToFill };

// What lies of the text in a rectangle of pixels.
Status drawLines(const CurrentText& text, DRAWCTX* ctx, RECT part, Ground ground)
{
    const RECT area = text.textRect(), pixels = PageRectToClient(area);
    const PushedDrawCtx pushed(ctx);
    if (!pushed || area.left > area.right || area.top > area.bottom || !IntersectRect(&part, &part, &pixels))
        return Status::Ok;
    IntersectClipRect(ctx->hdc, part.left, part.top, part.right, part.bottom);
    DrawCtxSetROP2(ctx, R2_COPYPEN);
    DrawCtxSetBkMode(ctx, TRANSPARENT);
    if (ground == Ground::ToFill)
        fillGround(text, ctx, part, textColor(text, Highlighted::No).background);

    const int firstLine = std::min(text.topLine(), text.lineCount() - 1);
    int top = text.topLine() == firstLine ? text.lineTop(firstLine) : area.top;
    for (int line = firstLine; PYTtoCYT(top) < part.bottom && (line < text.lineCount() || text.field().baselines);
         line++) {
        const int height = std::max(text.line(line).height(), borderUnit());
        // The highlight of a combo box is as high as its text rectangle.
        if (PYTtoCYT(top + height) > part.top || text.field().dropDown) {
            if (line < text.lineCount())
                TRY(drawLine(text, ctx, line, top));
            if (text.field().baselines)
                drawBaseline(ctx, area, top + height);
            if (showsFocusFrame(text) && line == text.selection().caretLine) {
                const RECT frame = lineHighlightRect(text, top, height);
                DrawFocusRect(ctx->hdc, &frame);
            }
        }
        top += height;
    }
    return Status::Ok;
}

// The pixels by which the text has moved up since it was painted, when the rest of them can be kept.
std::optional<int> scrolledPixels(const TextLines& text, const DRAWPASS& pass)
{
    FieldRecord& field = text.field();
    const LINETABLE* const table = text.lineTable();
    // Dots belong to the page: moved, they would be out of step with those that are drawn.
    if (!pass.groundKept || isPrinting() || field.damaged || field.transparent || field.baselines || !table
        || table->paintedTop < 0 || (!isImageLevel(pass.level) && pass.view->view->noScrollByCopy))
        return {};
    if (field.overlapUnknown) {
        MarkObjectOverlapped(pass.view, &field, pass.column);
        field.overlapUnknown = false;
    }
    const int height =
        text.linesHeight(table->paintedTop, text.topLine()) - text.linesHeight(text.topLine(), table->paintedTop);
    // Above the page, rounding goes the other way.
    if (field.overlapped || std::abs(height) >= text.textHeight() || text.textRect().top < 0)
        return {};
    return FmPYTtoCYT(height);
}

Status scrollByCopy(const CurrentText& text, DRAWCTX* ctx, int pixels)
{
    const RECT area = PageRectToClient(text.textRect());
    RECT uncovered;
    if (pixels == 0)
        return Status::Ok;
    ScrollDC(ctx->hdc, 0, -pixels, &area, &area, 0, &uncovered);
    // It is rounded where the window magnifies.
    InflateRect(&uncovered, 1, 1);
    TRY(drawLines(text, ctx, uncovered, Ground::ToFill));
    if (const int line = showsFocusFrame(text) ? text.selection().caretLine : -1; line >= text.topLine())
        TRY(drawLines(text, ctx, lineHighlightRect(text, text.lineTop(line), text.line(line).height()),
                      Ground::ToFill));
    return Status::Ok;
}

RECT clipBoxOf(const TextLines& text, const DRAWCTX* ctx)
{
    RECT box = PageRectToClient(text.textRect());
    if (!isPrinting()) {
        GetClipBox(ctx->hdc, &box);
        InflateRect(&box, 1, 1);
    }
    return box;
}

// A field may lie in several levels. The border of a record field belongs to the background and its text
// to the page; a text that is drawn directly lies above the image that holds its border.
Status paintParts(CurrentText& text, DRAWPASS& pass)
{
    const FieldRecord& field = text.field();
    const bool isSplit = pass.view && field.drawTextDirect && !field.drawDirect;
    const bool withBorder = pass.mode != DrawMode::PageText && !(isSplit && !isImageLevel(pass.column));
    const bool pageDrawsText = pass.mode == DrawMode::WithoutText && classOf(&field) == ObjectClass::RecordField;
    const bool withText =
        !(isSplit && isImageLevel(pass.column)) && !(pageDrawsText && classOf(text.holder()) == ObjectClass::Page);

    const Status laidOut = withText ? text.ensureLayout() : Status::Ok;
    if (const std::optional<int> pixels = withText ? scrolledPixels(text, pass) : std::nullopt) {
        drawScrollBar(text, pass.ctx);
        return scrollByCopy(text, pass.ctx, *pixels);
    }
    if (withBorder)
        paintBorder(text, pass.ctx);
    if (!withText)
        return Status::Ok;
    drawScrollBar(text, pass.ctx);
    TRY(laidOut);
    return drawLines(text, pass.ctx, clipBoxOf(text, pass.ctx),
                     withBorder || field.transparent ? Ground::IsFilled : Ground::ToFill);
}

}

RECT pixelsBetween(const RECT& rect)
{
    return {PXTtoCXT(rect.left), PYTtoCYT(rect.top), PXTtoCXT(rect.right), PYTtoCYT(rect.bottom)};
}

void fillGround(const StoredText& text, DRAWCTX* ctx, const RECT& pixels, COLORREF color)
{
    if (!IsRectEmpty(&pixels) && DrawCtxSetPattern(ctx, PATTERN_SOLID_FILL, color, color))
        PatBlt(ctx->hdc, pixels.left, pixels.top, pixels.right - pixels.left, pixels.bottom - pixels.top,
               text.field().transparent ? PATAND : PATCOPY);
}

Status wwFieldPaint(OP record, DRAWPASS& pass)
{
    CurrentText text(record);
    const PushedDrawCtx pushed(pass.ctx);
    if (!text.hasRecord() || !pushed)
        return Status::NoDrawingMemory;
    FieldRecord& field = text.field();
    const Status painted = paintParts(text, pass);
    if (pass.view && !isPrinting()) {
        field.damaged = field.levelMark = false;
        if (LINETABLE* const table = text.lineTable())
            table->paintedTop = painted == Status::Ok && !field.layoutStale ? text.topLine() : -1;
    }
    return painted;
}

}
