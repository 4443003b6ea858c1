// Draw contexts. What one has locked or made is given back only once something
// else is selected in its place: nothing can be deleted while it is in use.

#include "base/display/draw.h"

#include "base/display/inner/pens.h"
#include "base/display/paint.h"
#include "base/display/pens.h"
#include "base/store/screen.h"

#include <cassert>
#include <new>
#include <utility>

namespace base {
namespace {

// Deletes what was owned before, so that must no longer be selected in a device context.
void exchangeOwned(HGDIOBJ& owned, HGDIOBJ next)
{
    if (const HGDIOBJ before = std::exchange(owned, next))
        DeleteObject(before);
}

// Only for when the device context has been deleted or restored, so that none of these is still
// selected. Each field is cleared as it is given back, so a second call finds nothing.
void giveBack(DRAWCTX& ctx)
{
    releasePattern(std::exchange(ctx.lockedPattern, 0));
    releasePen(std::exchange(ctx.lockedPen, 0));
    exchangeOwned(ctx.ownBrush, 0);
    exchangeOwned(ctx.ownPen, 0);
}

// A printer keeps what it draws with until its page is done, longer than a shared object may live.
template<class Description> HGDIOBJ copyForPrinter(HGDIOBJ object, HGDIOBJ (*create)(const Description*))
{
    Description description;
    // Answers 0 when not printing or when the copy fails; select then uses the borrowed object
    // itself.
    return isPrinting() && GetObject(object, sizeof description, &description) ? create(&description) : 0;
}

// The new object is selected before the old one is deleted, because GDI doesn't delete a pen or
// brush in use. An own object takes precedence over the borrowed one.
void select(HDC hdc, HGDIOBJ& selected, HGDIOBJ& owned, HGDIOBJ borrowed, HGDIOBJ own)
{
    selected = own ? own : borrowed;
    SelectObject(hdc, selected);
    exchangeOwned(owned, own);
}

// Saves the GDI call when nothing changes, which works only as long as the record matches the
// device context.
template<class T> void setIfOther(HDC hdc, T& recorded, T value, T (*set)(HDC, T))
{
    if (std::exchange(recorded, value) != value)
        set(hdc, value);
}

}

DRAWCTX* NewDrawCtx()
{
    OwnedDrawCtx ctx(NewDrawCtxWithoutDC());
    if (ctx)
        ctx->hdc = CreateCompatibleDC(0);
    return ctx && ctx->hdc ? ctx.release() : nullptr;
}

// The brush and pen are those a new device context has selected, so asking for them first needs no
// call.
DRAWCTX* NewDrawCtxWithoutDC()
{
    return new (std::nothrow) DRAWCTX{.brush = GetStockObject(WHITE_BRUSH),
                                      .pen = GetStockObject(BLACK_PEN),
                                      .font = GetStockObject(DEVICE_DEFAULT_FONT)};
}

void FreeDrawCtx(DRAWCTX* ctx)
{
    assert(!ctx->saved);
    if (ctx->hdc)
        DeleteDC(ctx->hdc);
    giveBack(*ctx);
    delete ctx;
}

// The copy takes over the locks and owned objects, and the context starts with none, so that the
// next pop gives back only what came after this push. The copy also keeps the older saved pointer,
// which lets pushes nest.
DRAWCTX* PushDrawCtx(DRAWCTX* ctx)
{
    std::unique_ptr<DRAWCTX> copy(new (std::nothrow) DRAWCTX(*ctx));
    // On failure the copy is freed and the context hasn't been touched.
    if (!copy || (copy->saveLevel = SaveDC(ctx->hdc)) == 0)
        return nullptr;
    ctx->lockedPattern = ctx->lockedPen = 0;
    ctx->ownBrush = ctx->ownPen = 0;
    ctx->saved = copy.release();
    return ctx;
}

void PopDrawCtx(DRAWCTX* ctx)
{
    const std::unique_ptr<DRAWCTX> copy(ctx->saved);
    assert(copy);
    // Restoring selects the earlier objects again, and only then can the later ones be given back.
    // The copy's locks, owned objects and older saved state return last.
    RestoreDC(ctx->hdc, copy->saveLevel);
    giveBack(*ctx);
    *ctx = *copy;
}

void DrawCtxSelectBrush(DRAWCTX* ctx, HBRUSH brush)
{
    if (brush != ctx->brush)
        select(ctx->hdc, ctx->brush, ctx->ownBrush, brush, copyForPrinter(brush, CreateBrushIndirect));
}

void DrawCtxSelectPen(DRAWCTX* ctx, HPEN pen)
{
    if (pen != ctx->pen)
        select(ctx->hdc, ctx->pen, ctx->ownPen, pen, copyForPrinter(pen, CreatePenIndirect));
}

// Null leaves the current font in place.
void DrawCtxSelectFont(DRAWCTX* ctx, HFONT font)
{
    if (font && std::exchange(ctx->font, font) != font)
        SelectObject(ctx->hdc, font);
}

bool DrawCtxSetPattern(DRAWCTX* ctx, int pattern, COLORREF foreground, COLORREF background)
{
    const uint16_t index = LockPattern(pattern, forOutput(foreground), forOutput(background));
    if (index == 0)
        return false;
    // The new brush has to be selected before the lock on the earlier pattern goes. Selecting a
    // plain brush later doesn't end this lock; it lasts until the next pattern, pop or free.
    DrawCtxSelectBrush(ctx, gdiRegistry.handleAt(index));
    releasePattern(std::exchange(ctx->lockedPattern, index));
    return true;
}

bool DrawCtxSetPen(DRAWCTX* ctx, int style, COLORREF colour)
{
    const uint16_t index = LockPen(style, forOutput(colour));
    if (index == 0)
        return false;
    DrawCtxSelectPen(ctx, gdiRegistry.handleAt(index));
    releasePen(std::exchange(ctx->lockedPen, index));
    return true;
}

bool DrawCtxSetOwnPen(DRAWCTX* ctx, int style, int widthPixels, COLORREF colour)
{
    const HPEN pen = makeStylePen(style, widthPixels, forOutput(colour));
    // Nothing is borrowed here: the context owns the pen and deletes it once another takes its
    // place.
    if (pen)
        select(ctx->hdc, ctx->pen, ctx->ownPen, 0, pen);
    return pen != 0;
}

void DrawCtxSetROP2(DRAWCTX* ctx, int rop) { setIfOther(ctx->hdc, ctx->rop2, rop, SetROP2); }

void DrawCtxSetBkMode(DRAWCTX* ctx, int mode) { setIfOther(ctx->hdc, ctx->bkMode, mode, SetBkMode); }

void DrawCtxSetBkColor(DRAWCTX* ctx, COLORREF colour)
{
    // The record holds the colour as converted for the output, so the comparison is with what the
    // device context really has.
    setIfOther(ctx->hdc, ctx->bkColor, forOutput(colour), SetBkColor);
}

void DrawCtxSetTextColor(DRAWCTX* ctx, COLORREF colour) { setIfOther(ctx->hdc, ctx->textColor, colour, SetTextColor); }

}
