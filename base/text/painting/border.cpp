// The border of a field, and the background inside it.

#include "base/text/inner/drawing.h"

#include "base/display/geometry.h"
#include "base/display/pens.h"
#include "base/text/inner/button.h"
#include "platform/window.h"

namespace base {

// Paints a field's border and the ground inside it in the pixels of the client area. Rectangular
// borders are drawn with pen and pattern, which fill the ground as well; the raised and inset ones
// are two nested edges, after which the ground fills the rectangle that remains. Any other border
// value fills the whole bounds.
void paintBorder(const StoredText& text, DRAWCTX* ctx)
{
    const FieldRecord& field = text.field();
    const RECT pixels = PageRect16ToClient(field.bounds);
    const COLORREF background = textColor(text, Highlighted::No).background;
    const COLORREF highlight = GetSysColor(COLOR_BTNHIGHLIGHT), light = GetSysColor(COLOR_3DLIGHT),
                   shadow = GetSysColor(COLOR_BTNSHADOW), darkShadow = GetSysColor(COLOR_3DDKSHADOW);
    switch (field.border) {
    case BORDER_RECTANGLE:
    case BORDER_SCROLLING:
    case BORDER_SHADOWED:
        // R2_MASKPEN keeps only the bits that colour and screen share: white leaves what lies
        // beneath, black covers it. This must be set before the shape is drawn.
        DrawCtxSetROP2(ctx, field.transparent ? R2_MASKPEN : R2_COPYPEN);
        DrawCtxSetPen(ctx, PEN_THIN, field.useWindowsColors ? GetSysColor(COLOR_WINDOWFRAME) : field.stroke());
        DrawCtxSetPattern(ctx, PATTERN_SOLID_FILL, background, background);
        if (field.border == BORDER_SHADOWED)
            DrawFrameRect(ctx, pixels, field.useWindowsColors ? Shadow::SystemColour : Shadow::Black);
        else
            Rectangle(ctx->hdc, pixels.left, pixels.top, pixels.right, pixels.bottom);
        break;
    case BORDER_RAISED:
        // The inner call runs first and draws the outer edge; the rectangle it returns is where
        // the second edge goes.
        fillGround(text, ctx, drawEdges(ctx, drawEdges(ctx, pixels, light, darkShadow), highlight, shadow), background);
        break;
    case BORDER_INSET:
        fillGround(text, ctx, drawEdges(ctx, drawEdges(ctx, pixels, shadow, highlight), darkShadow, light), background);
        break;
    default:
        fillGround(text, ctx, pixels, background);
    }
}

}
