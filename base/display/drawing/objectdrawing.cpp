// Drawing one object: whether it is needed, and with which pen, brush and colours.
// The shape itself is its class's affair.

#include "base/display/draw.h"

#include "base/display/damage.h"
#include "base/display/endabledrawing.h"
#include "base/display/inner/drawing.h"
#include "base/display/inner/objects.h"
#include "base/display/paint.h"
#include "base/display/pens.h"
#include "base/store/screen.h"
#include "base/tables/storemessage.h"
#include "platform/window.h"

namespace base {
namespace {

// The object's record holds a 16-bit index into the registry at this offset; the stock object
// steps in when there is no handle at that index.
HGDIOBJ heldOr(OP object, uint8_t indexOffset, HGDIOBJ stock)
{
    const HGDIOBJ held = gdiRegistry.handleAt(fieldAt<Stored<uint16_t>>(object, indexOffset));
    return held ? held : stock;
}

// Uses a pen of its own for thick lines on paper, a locked one where the stored colours don't
// apply or it prints, and otherwise the one the object holds. A class without a pen style keeps
// the pen already selected, unless the object uses system colours: then it gets a thin one.
void selectPen(DRAWCTX* ctx, OP object, const CLASSROW& row, COLORREF stroke)
{
    const bool systemColours = graphicOf(object).useWindowsColors;
    // These constants are offsets into the object's record, and 0 means that the class has no such
    // field.
    const int style = row.constants.penStyle ? penStyleOf(object, row) : PEN_THIN;
    if (isPrinting() && style > PEN_THIN)
        DrawCtxSetOwnPen(ctx, style, PenStyleClientWidth(style), stroke);
    else if ((systemColours || (isPrinting() && row.constants.penStyle)) && IsValidPenStyle(style))
        DrawCtxSetPen(ctx, style, stroke);
    else if (row.constants.penStyle)
        DrawCtxSelectPen(ctx, heldOr(object, row.constants.penIndex, storeScreen.blackPen));
}

void selectBrush(DRAWCTX* ctx, OP object, const CLASSROW& row, const ObjectColours& colours)
{
    // Leaves the brush alone, so the solid one that selectPenAndBrush may have set for arrowheads
    // stays.
    if (!row.constants.pattern)
        return;
    const int pattern = fieldAt<uint8_t>(object, row.constants.pattern);
    // The held brush is used only on the screen with the object's own colours, or when the
    // pattern's index isn't valid.
    if ((graphicOf(object).useWindowsColors || isPrinting()) && IsValidPatternIndex(pattern))
        DrawCtxSetPattern(ctx, pattern, colours.stroke, colours.fill);
    else
        DrawCtxSelectBrush(ctx, heldOr(object, row.constants.patternIndex, storeScreen.whiteBrush));
}

void selectPenAndBrush(DRAWCTX* ctx, OP object, const CLASSROW& row)
{
    const ObjectColours colours = coloursOf(object);
    // R2_MASKPEN combines pen and ground with a bitwise AND: white lets the ground show through,
    // and black stays black.
    DrawCtxSetROP2(ctx, graphicOf(object).transparent ? R2_MASKPEN : R2_COPYPEN);
    if (storeScreen.systemColors) {
        DrawCtxSetTextColor(ctx, colours.text);
        DrawCtxSetBkColor(ctx, colours.fill);
    }
    // Without colours these two are black and white.
    if (row.has(Behaviour::SolidColors) || row.has(Behaviour::SolidArrowheads))
        DrawCtxSetPattern(ctx, PATTERN_SOLID_FILL, colours.stroke, colours.fill);
    // Such a class is done with a solid brush and a thin pen. One with only solid arrowheads goes
    // on to its own pen, and to its own brush if it has a pattern.
    if (row.has(Behaviour::SolidColors)) {
        DrawCtxSetPen(ctx, PEN_THIN, colours.stroke);
        return;
    }
    selectPen(ctx, object, row, colours.stroke);
    selectBrush(ctx, object, row, colours);
}

// It has asked to draw over itself, where the damage is deferred.
bool isMarked(OP object, const CLASSROW& row)
{
    const GraphicRecord& graphic = graphicOf(object);
    return row.has(Behaviour::Text) && (graphic.damaged || graphic.levelMark);
}

bool isDrawable(DRAWPASS& pass, OP object, const CLASSROW& row)
{
    const GraphicRecord& graphic = graphicOf(object);
    // Objects hidden from readers appear only in a view in author mode, so never in a pass without
    // a view.
    if (!graphic.visible || (graphic.hiddenFromReaders && !(pass.view && pass.view->view->authorMode)))
        return false;
    // The pass serves one object after another, so the answer for the last one must not carry
    // over.
    pass.groundKept = false;
    // Goes ahead whatever the mode and damage, and GraphicDraw selects no pen or brush for it.
    if (row.has(Behaviour::DrawsMembers))
        return true;
    if (pass.mode == DrawMode::PageText && !row.has(Behaviour::PageDependent))
        return false;
    if (pass.view && ViewGetDamage(pass.view, pass.level)->deferred && isMarked(object, row)) {
        // Has to be asked before the clip begins, which adds the deferred damage to the pending.
        // Until then, no damage at the object means that its last picture is intact; afterwards
        // the object's own request would count as damage too.
        pass.groundKept = !ObjectNeedsDraw(pass.view, pass.level, object);
        BeginObjectClip(pass.view, pass.level, pass.ctx->hdc, object);
    }
    return ObjectNeedsDraw(pass.view, pass.level, object);
}

}

ObjectColours coloursOf(OP object)
{
    const GraphicRecord& graphic = graphicOf(object);
    if (graphic.useWindowsColors)
        return {GetSysColor(COLOR_WINDOWFRAME), GetSysColor(COLOR_WINDOW), GetSysColor(COLOR_WINDOWTEXT)};
    // Text has no colour of its own here and takes that of the stroke.
    return {graphic.stroke(), graphic.fill(), graphic.stroke()};
}

void GraphicDraw(DRAWPASS* pass, OP object, ARG argument)
{
    const CLASSROW& row = ClassRowOfObject(object);
    if (EndableDrawing::isEnded() || !isDrawable(*pass, object, row))
        return;
    if (!row.has(Behaviour::DrawsMembers))
        selectPenAndBrush(pass->ctx, object, row);

    // One object that fails leaves the others to be seen.
    GraphicRecord& graphic = graphicOf(object);
    // Set before the message goes out, so that a draw caused by FirstDraw doesn't send it again.
    if (!graphic.drawnOnce) {
        graphic.drawnOnce = true;
        (void)sendMessage(object, StoreMessage::FirstDraw);
    }
    (void)sendMessage(object, StoreMessage::Draw, pass, argument);
    // Objects with text keep their mark here, as isMarked goes by it.
    if (!row.has(Behaviour::Text))
        graphic.damaged = false;
}

}
