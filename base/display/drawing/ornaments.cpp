// What several classes draw alike: the shadow of a frame, and the ends of lines.

#include "base/display/draw.h"

#include "base/display/damage.h"
#include "base/display/geometry.h"
#include "base/display/inner/drawing.h"
#include "base/display/inner/rects.h"
#include "base/display/pens.h"
#include "base/model/shapes.h"
#include "base/store/screen.h"
#include "platform/window.h"
#include "util/units.h"

namespace base {

// Draws a frame with a drop shadow, and the heads at the ends of lines. The frame is shrunk to
// leave room at its right and bottom, two filled strips go there, and the shrunk rectangle is
// returned. A line end is worked out in page units, turned into pixels and drawn as an open
// polyline or a closed polygon. Both push the drawing context before they change it, and draw
// nothing if that fails.
RECT DrawFrameRect(DRAWCTX* ctx, const RECT& rect, Shadow shadow)
{
    const PushedDrawCtx pushed(ctx);
    if (!pushed)
        return rect;
    constexpr int deepest = 4;
    // A quarter of the width, at most 4: a width of 10 gives 2, while 3 gives 0 and no strip on
    // this side. The clamp also turns a negative width into 0.
    const int across = std::clamp((rect.right - rect.left) / 4, 0, deepest);
    const int down = std::clamp((rect.bottom - rect.top) / 4, 0, deepest);
    const RECT inner{rect.left, rect.top, rect.right - across, rect.bottom - down};
    Rectangle(ctx->hdc, inner.left, inner.top, inner.right, inner.bottom);

    // Both strips cover the corner where they meet; with a copying operation, painting it twice
    // changes nothing.
    DrawCtxSetROP2(ctx, R2_COPYPEN);
    if (shadow == Shadow::SystemColour) {
        const COLORREF colour = GetSysColor(COLOR_BTNSHADOW);
        DrawCtxSetPattern(ctx, PATTERN_SOLID_FILL, colour, colour);
        DrawCtxSetPen(ctx, PEN_THIN, colour);
    } else {
        DrawCtxSelectBrush(ctx, storeScreen.blackBrush);
        DrawCtxSelectPen(ctx, storeScreen.blackPen);
    }
    if (across > 0)
        Rectangle(ctx->hdc, inner.right, rect.top + down, rect.right, rect.bottom);
    if (down > 0)
        Rectangle(ctx->hdc, rect.left + across, inner.bottom, rect.right, rect.bottom);
    return inner;
}

void DrawLineEnd(DRAWPASS* pass, OP object, LineEnd end, POINT from, POINT tip)
{
    POINT vector;
    if (!isLineEndKind(end.kind) || !ArrowVector(end.size, from, tip, &vector))
        return;
    const POINT point = pageToClientPoint(tip);
    // The vector is converted as a distance and taken from the tip, which is already in client
    // pixels.
    const Arrowhead head =
        ArrowPoints({point.x - FmPXTtoCXT(vector.x), point.y - FmPYTtoCYT(vector.y)}, point, end.kind);

    const PushedDrawCtx pushed(pass->ctx);
    if (!pushed)
        return;
    // Stretched bounds turn the head, and nobody would wipe away what then sticks out.
    const HDC hdc = pass->ctx->hdc;
    if (const RECT bounds = toPixels(GraphicGetBounds(object)); pass->view)
        PushLevelClip(pass->view, pass->level, hdc, &bounds);

    // Polygon fills with the selected brush, so a solid end needs one in the colour of the line.
    if (end.kind == LINEEND_SOLID_HEAD || end.kind == LINEEND_SOLID_TAIL) {
        const COLORREF stroke = coloursOf(object).stroke;
        DrawCtxSetPattern(pass->ctx, PATTERN_SOLID_FILL, stroke, stroke);
    }
    if (head.isOpen())
        Polyline(hdc, head.corners, head.count);
    else
        Polygon(hdc, head.corners, head.count);
}

}
