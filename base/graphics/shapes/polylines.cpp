// Open lines through a list of vertices: the angled line, and the curve that they pull at.

#include "base/model/shapes.h"

#include "base/display/draw.h"
#include "base/display/geometry.h"
#include "base/display/pens.h"
#include "base/graphics/inner/linelike.h"
#include "util/units.h"

namespace base {

// A device begins a dashed pen's pattern anew with each of a curve's many short pieces, so that
// we draw its dashes ourselves: in the stroke colour, and the gaps in the fill colour.
struct CurveDashes {
    DRAWCTX* ctx;
    COLORREF colours[2];
    int lengthsPixels[2];
    POINT last;
    int turn = 0, pixelsDone = 0;
};

void DrawDDSCurveSeg(int x, int y, LPARAM state)
{
    CurveDashes& dashes = *pointerIn<CurveDashes>(state);
    if (dashes.last == POINT{x, y})
        return;
    dashes.last = {x, y};
    if (++dashes.pixelsDone <= dashes.lengthsPixels[dashes.turn])
        return;
    LineTo(dashes.ctx->hdc, x, y);
    dashes.turn = 1 - dashes.turn;
    dashes.pixelsDone = 0;
    DrawCtxSetPen(dashes.ctx, PEN_THIN, dashes.colours[dashes.turn]);
}

namespace {

constexpr int dotTwips[] = {50, 50}, dashTwips[] = {320, 110};

std::vector<POINT> inPixels(std::vector<POINT> points)
{
    PageToClientPoints(points.data(), points.data(), points.size());
    return points;
}

void drawDashed(DRAWCTX* ctx, const PolylineRecord& curve, std::span<const POINT> pixels)
{
    const PushedDrawCtx pushed(ctx);
    if (!pushed || pixels.empty() || !DrawCtxSetPen(ctx, PEN_THIN, curve.stroke()))
        return;
    const bool isDashed = curve.pen.style == PEN_DASHED;
    const int* const lengths = isDashed ? dashTwips : dotTwips;
    CurveDashes dashes{
        ctx, {curve.stroke(), curve.fill()}, {FmPXTtoCXT(lengths[0]), FmPXTtoCXT(lengths[1])}, pixels[0]};

    MoveToEx(ctx->hdc, pixels[0].x, pixels[0].y, nullptr);
    for (size_t i = 1; i < pixels.size(); ++i) {
        const POINT from = pixels[i - 1], to = pixels[i];
        // A dot is short enough to cut the corner.
        if (isDashed)
            LineTo(ctx->hdc, from.x, from.y);
        LineDDA(from.x, from.y, to.x, to.y, DrawDDSCurveSeg, toArg(&dashes));
    }
    LineTo(ctx->hdc, pixels.back().x, pixels.back().y);
}

void drawCurve(DRAWPASS& pass, OP object)
{
    const PolylineRecord& curve = *static_cast<PolylineRecord*>(object);
    if (curve.pen.style == PEN_NONE)
        return;
    const std::vector<POINT> vertices = GraphicMapVertices(object);
    const std::vector<POINT> pixels = inPixels(flattenCurve(vertices));
    if (curve.pen.style == PEN_DOTTED || curve.pen.style == PEN_DASHED)
        drawDashed(pass.ctx, curve, pixels);
    else
        Polyline(pass.ctx->hdc, pixels.data(), int(pixels.size()));
    drawLineEnds(pass, object, lineEndsOn(object, vertices));
}

void drawAngledLine(DRAWPASS& pass, OP object)
{
    const std::vector<POINT> vertices = GraphicMapVertices(object);
    Polyline(pass.ctx->hdc, inPixels(vertices).data(), int(vertices.size()));
    drawLineEnds(pass, object, lineEndsOn(object, vertices));
}

}

ARG AngledLineMsgProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second)
{
    return answerAs({nullptr, drawAngledLine}, status, record, message, first, second);
}

ARG CurveMsgProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second)
{
    return answerAs({nullptr, drawCurve}, status, record, message, first, second);
}

}
