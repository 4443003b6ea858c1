// The frame of a stage: from the outside in an outline, a raised bevel, the border and a sunken
// bevel. Their widths are page units, the size of the media inside is pixels.

#include "base/graphics/stages.h"

#include "base/display/draw.h"
#include "base/display/geometry.h"
#include "base/display/pens.h"
#include "base/display/view.h"
#include "base/model/instance.h"
#include "base/store/screen.h"
#include "platform/font.h"
#include "platform/text.h"
#include "platform/window.h"
#include "util/units.h"

namespace base {
namespace {

// Measures and paints a stage's frame, and converts between its bounds in page units and its
// media's size in pixels. wholeFrame adds up the parts, and frameWithin drops the frame altogether
// where it leaves no room; drawStage, takeMediaSize and innerBounds build on that decision and so
// agree on the inside. boundsRoundMedia goes the other way, from media to bounds, and in a
// stretching stage keeps the point that takeAnchorPoint stored in its place.
constexpr COLORREF black = RGB(0, 0, 0), white = RGB(255, 255, 255), overlayKey = RGB(255, 0, 255);

SIZE inPixels(uint16_t twips)
{
    const int width = std::min<int>(twips, INT16_MAX);
    return {FmPXTtoCXT(width), FmPYTtoCYT(width)};
}

// The outline counts in pixels as it stands. Each other part is converted by itself, just as
// drawStage does for its bands; converting their sum could round to a different total.
SIZE wholeFrame(const StageRecord& stage)
{
    SIZE frame{stage.outline, stage.outline};
    for (const uint16_t part : {stage.outerBevelWidth, stage.borderWidth, stage.innerBevelWidth})
        frame = {frame.cx + inPixels(part).cx, frame.cy + inPixels(part).cy};
    return frame;
}

RECT inside(RECT rect, SIZE by)
{
    InflateRect(&rect, -by.cx, -by.cy);
    return rect;
}

struct Colours {
    COLORREF light, shadow, face, window, text;
};

Colours coloursOf(const StageRecord& stage)
{
    if (!stage.useWindowsColors)
        return {white, storeScreen.shadowColor, stage.stroke(), stage.fill(), stage.stroke()};
    return {GetSysColor(COLOR_BTNHIGHLIGHT), GetSysColor(COLOR_BTNSHADOW), GetSysColor(COLOR_BTNFACE),
            GetSysColor(COLOR_WINDOW), GetSysColor(COLOR_BTNTEXT)};
}

void fill(DRAWCTX* ctx, COLORREF colour, std::initializer_list<RECT> rects)
{
    // One pattern serves the whole list; if it cannot be set, nothing is painted.
    if (DrawCtxSetPattern(ctx, PATTERN_SOLID_FILL, colour, colour))
        for (const RECT& rect : rects)
            PatBlt(ctx->hdc, rect.left, rect.top, rect.right - rect.left, rect.bottom - rect.top, PATCOPY);
}

// Each answers what is left inside.

RECT drawOutline(DRAWCTX* ctx, const RECT& rect, int cornerCut)
{
    // The side lines leave out the first and last row, so a cut of 0 gives square corners and a
    // cut of 1 leaves the four corner pixels unpainted.
    const auto [left, top, right, bottom] = rect;
    fill(ctx, black,
         {{left + cornerCut, top, right - cornerCut, top + 1},
          {left + cornerCut, bottom - 1, right - cornerCut, bottom},
          {left, top + 1, left + 1, bottom - 1},
          {right - 1, top + 1, right, bottom - 1}});
    return inside(rect, {1, 1});
}

// The two colours meet on the diagonals of two corners.
RECT drawBand(DRAWCTX* ctx, const RECT& rect, SIZE width, COLORREF upperLeft, COLORREF lowerRight)
{
    const RECT rest = inside(rect, width);
    fill(ctx, upperLeft, {{rect.left, rect.top, rect.right, rest.top}, {rect.left, rest.top, rest.left, rest.bottom}});
    fill(ctx, lowerRight,
         {{rest.right, rest.top, rect.right, rest.bottom}, {rect.left, rest.bottom, rect.right, rect.bottom}});
    // The strips above give each of the two corners a single colour; these rows repaint a triangle
    // in it. In a band 4 by 4 the top row gets 1 pixel of lowerRight and the fourth row 4. With a
    // height of 0 the loop does not run, so MulDiv gets no zero divisor.
    for (int row = 0; upperLeft != lowerRight && row < width.cy; row++) {
        const int across = MulDiv(row, width.cx, width.cy);
        fill(ctx, lowerRight, {{rect.right - across - 1, rect.top + row, rect.right, rect.top + row + 1}});
        fill(ctx, upperLeft, {{rect.left, rect.bottom - row - 1, rect.left + across, rect.bottom - row}});
    }
    return rest;
}

void drawLabel(DRAWCTX* ctx, const StageRecord& stage, RECT rect, const Colours& colours)
{
    constexpr int middleBrightness = 384;
    const COLORREF ground = colours.window;
    // The sum runs from 0 to 765. It counts just where text and ground are the same colour: a
    // ground of overlayKey adds up to 510 and gets black text.
    const bool isBright = GetRValue(ground) + GetGValue(ground) + GetBValue(ground) > middleBrightness;
    DrawCtxSelectFont(ctx, storeScreen.deviceFont);
    DrawCtxSetBkMode(ctx, TRANSPARENT);
    DrawCtxSetTextColor(ctx, colours.text != ground ? colours.text : isBright ? black : white);
    const std::string label = Format("%d x %d", stage.mediaWidth.get(), stage.mediaHeight.get());
    DrawText(ctx->hdc, label.c_str(), -1, &rect, DT_CENTER | DT_VCENTER | DT_SINGLELINE);
}

}

SIZE frameWithin(const StageRecord& stage, const RECT& pixels, int magnification)
{
    const SIZE frame{wholeFrame(stage).cx * magnification, wholeFrame(stage).cy * magnification};
    // At least one pixel has to stay inside: a frame of 5 fits into 11 pixels but not into 10. If
    // one axis is too short, both lose the frame.
    const bool fits = 2 * frame.cx < pixels.right - pixels.left && 2 * frame.cy < pixels.bottom - pixels.top;
    return fits ? frame : SIZE{};
}

void takeMediaSize(StageRecord& stage)
{
    const RECT pixels = PageRect16ToClient(stage.bounds), media = inside(pixels, frameWithin(stage, pixels));
    stage.mediaWidth = clamp16(std::max(media.right - media.left, 0));
    stage.mediaHeight = clamp16(std::max(media.bottom - media.top, 0));
}

void takeAnchorPoint(StageRecord& stage)
{
    const auto [left, top, right, bottom] = stage.bounds.get();
    // StageAnchor is the index into this table, so the order must match its values. A stored value
    // beyond the end counts as TopLeft.
    const POINT points[] = {{left + (right - left) / 2, top + (bottom - top) / 2},
                            {left, top},
                            {right, top},
                            {left, bottom},
                            {right, bottom}};
    const auto anchor = size_t(stage.sizing == StageSizing::StretchStage ? stage.anchor.get() : StageAnchor::TopLeft);
    stage.anchorPoint = narrowed(points[anchor < std::size(points) ? anchor : size_t(StageAnchor::TopLeft)]);
}

RECT16 boundsOfSize(const StageRecord& stage, SIZE twips)
{
    POINT corner{stage.bounds->left, stage.bounds->top};
    if (stage.sizing == StageSizing::StretchStage) {
        using enum StageAnchor;
        const StageAnchor anchor = stage.anchor;
        // The corner is worked out from the point that stays put: with BottomRight at (3000, 2000)
        // and a size of 1200 by 800 it becomes (1800, 1200).
        corner = widened(stage.anchorPoint.get());
        corner.x -= anchor == Centre ? twips.cx / 2 : anchor == TopRight || anchor == BottomRight ? twips.cx : 0;
        corner.y -= anchor == Centre ? twips.cy / 2 : anchor == BottomLeft || anchor == BottomRight ? twips.cy : 0;
    }
    return clamped(RECT{corner.x, corner.y, corner.x + twips.cx, corner.y + twips.cy});
}

RECT16 boundsRoundMedia(const StageRecord& stage)
{
    // The last pixel is the one in which the bounds end.
    const SIZE frame = wholeFrame(stage);
    // Media 320 wide in a frame of 5 span 330 pixels, so 329 is converted. The whole frame counts,
    // even if the present bounds have no room for it.
    return boundsOfSize(stage,
                        {FmCXTtoPXT(std::max(stage.mediaWidth + 2 * frame.cx - 1, 0)),
                         FmCYTtoPYT(std::max(stage.mediaHeight + 2 * frame.cy - 1, 0))});
}

RECT innerBounds(const StageRecord& stage)
{
    const RECT pixels = PageRect16ToClient(stage.bounds), media = inside(pixels, frameWithin(stage, pixels));
    // The far edges follow the stored media size, not the present bounds, which may have changed
    // since takeMediaSize.
    return {PPXTtoPXT(media.left), PPYTtoPYT(media.top), PPXTtoPXT(media.left + stage.mediaWidth),
            PPYTtoPYT(media.top + stage.mediaHeight)};
}

void drawStage(OP object, DRAWPASS& pass)
{
    const StageRecord& stage = stageOf(object);
    DRAWCTX* const ctx = pass.ctx;
    const PushedDrawCtx pushed(ctx);
    if (!pushed)
        return;
    Colours colours = coloursOf(stage);
    // A view without an entry gives a failed Result and keeps the stage's usual colour.
    if (const Result<StageMedia> shown = mediaInView(object, pass.view ? pass.view->handle : 0);
        shown && shown->overlay)
        colours.window = overlayKey;

    RECT rect = PageRect16ToClient(stage.bounds);
    // This is settled before the outline shrinks rect, because the whole frame includes the
    // outline. A stage with no frame has zero on both sides and counts as fitting.
    const bool frameFits = frameWithin(stage, rect) == wholeFrame(stage);
    if (stage.outline && rect.right - rect.left > 1 && rect.bottom - rect.top > 1)
        rect = drawOutline(ctx, rect, stage.roundedCorners);
    if (!frameFits) {
        if (DrawCtxSetPen(ctx, PEN_THIN, colours.face)
            && DrawCtxSetPattern(ctx, PATTERN_SOLID_FILL, colours.window, colours.window))
            Rectangle(ctx->hdc, rect.left, rect.top, rect.right, rect.bottom);
        return;
    }
    rect = drawBand(ctx, rect, inPixels(stage.outerBevelWidth), colours.light, colours.shadow);
    rect = drawBand(ctx, rect, inPixels(stage.borderWidth), colours.face, colours.face);
    rect = drawBand(ctx, rect, inPixels(stage.innerBevelWidth), colours.shadow, colours.light);
    fill(ctx, colours.window, {rect});
    // This comes after the fill, which would otherwise cover the picture.
    if (!pass.view || !pass.view->window)
        copyPicture(object, ctx->hdc, rect);
    if (pass.view && pass.view->view->authorMode)
        drawLabel(ctx, stage, rect, colours);
}

}
