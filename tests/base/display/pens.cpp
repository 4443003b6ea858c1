/*
 * Follows pens, patterns and frame shadows down to pixels and GDI handles. A Canvas gives a draw
 * context with a bitmap of its own; most tests set a pattern or draw a frame, fill, and read
 * pixels back. The mode of printing lies outside the context, so it is replaced for a scope and
 * then put back. What isn't released shows in a count of the registry's live entries.
 */
#include "base/display/pens.h"

#include "base/display/draw.h"
#include "base/display/paint.h"
#include "base/model/store.h"
#include "base/store/screen.h"
#include "common/guards.h"
#include "platform/image.h"

#include <doctest/doctest.h>

namespace {

constexpr COLORREF red = RGB(255, 0, 0), blue = RGB(0, 0, 255);

size_t registered()
{
    return size_t(std::ranges::count_if(gdiRegistry.entries, [](const auto& entry) { return entry.handle != 0; }));
}

// The context goes before the bitmap, since GDI doesn't delete a bitmap that is still selected.
struct Canvas {
    Canvas()
    {
        REQUIRE(ask(CdbInit));
        ctx.reset(NewDrawCtx());
        SelectObject(ctx->hdc, bitmap);
    }
    ~Canvas()
    {
        ctx.reset();
        DeleteObject(bitmap);
    }

    COLORREF at(int x, int y) const { return GetPixel(ctx->hdc, x, y); }
    void fill() const { PatBlt(ctx->hdc, 0, 0, 64, 64, PATCOPY); }

    HBITMAP bitmap = CreateBitmap(64, 64, 1, 32, nullptr);
    OwnedDrawCtx ctx;
};

}

TEST_CASE("a shared pen lives from its first lock to its last unlock")
{
    REQUIRE(ask(CdbInit));
    const uint16_t index = LockPen(PEN_DASHED, red);
    const HPEN pen = gdiRegistry.handleAt(index);
    CHECK(LockPen(PEN_DASHED, red) == index);
    // The second lock took the same entry, so one unlock must leave the pen alive.
    UnlockPen(PEN_DASHED, index);
    CHECK(GetObjectType(pen) == OBJ_PEN);
    UnlockPen(PEN_DASHED, index);
    CHECK(GetObjectType(pen) == 0);
    CHECK(gdiRegistry.handleAt(index) == 0);
}

TEST_CASE("patterns paint their 0 bits in the stroke colour, on the screen and on paper")
{
    const struct {
        int pattern;
        COLORREF corner, beside;
    } cases[] = {{PATTERN_SOLID_FILL, blue, blue}, {PATTERN_SOLID_STROKE, red, red}, {17, red, blue}, {16, blue, red}};
    for (const uint16_t mode : {0, PRINT_ON | PRINT_COLOURS}) {
        for (const auto& c : cases) {
            CAPTURE(mode);
            CAPTURE(c.pattern);
            const Canvas canvas;
            const Replaced output(modeOfPrinting(), mode);
            // GDI paints the 0 bits of a monochrome brush in the text colour and the 1 bits in the
            // background colour.
            DrawCtxSetTextColor(canvas.ctx.get(), red);
            DrawCtxSetBkColor(canvas.ctx.get(), blue);
            REQUIRE(DrawCtxSetPattern(canvas.ctx.get(), c.pattern, red, blue));
            canvas.fill();
            // Patterns repeat after eight pixels, so 8, 8 is the pattern's corner again.
            CHECK(canvas.at(8, 8) == c.corner);
            CHECK(canvas.at(9, 8) == c.beside);
        }
    }
}

TEST_CASE("a printer without colours gets lightened greys")
{
    const Canvas canvas;
    const Replaced<uint16_t> output(modeOfPrinting(), PRINT_ON);
    DrawCtxSetPattern(canvas.ctx.get(), PATTERN_SOLID_FILL, 0, red);
    canvas.fill();
    // Red weighs about 0.3 * 255 = 76 as a plain grey, so 141 is clearly lighter.
    CHECK(canvas.at(0, 0) == RGB(141, 141, 141));
    CHECK(GammaGreyColor(RGB(10, 10, 10)) == RGB(10, 10, 10));
}

TEST_CASE("a pop gives back all that was taken since the push, and nothing from before")
{
    for (const uint16_t mode : {0, PRINT_ON | PRINT_COLOURS}) {
        CAPTURE(mode);
        const Canvas canvas;
        const Replaced output(modeOfPrinting(), mode);
        DRAWCTX* const ctx = canvas.ctx.get();
        DrawCtxSetPattern(ctx, PATTERN_SOLID_FILL, 0, red);
        const size_t before = registered();
        HPEN inner = 0;
        {
            const PushedDrawCtx pushed(ctx);
            // Several changes in a row also bring in pens and patterns that are replaced again
            // before the pop.
            for (const COLORREF colour : {blue, red, blue}) {
                DrawCtxSetPattern(ctx, PATTERN_SOLID_FILL, 0, colour);
                DrawCtxSetPen(ctx, PEN_WIDEST, colour);
            }
            inner = ctx->pen;
        }
        CHECK(registered() == before);
        CHECK(GetObjectType(inner) == 0);
        canvas.fill();
        CHECK(canvas.at(0, 0) == red);
    }
}

TEST_CASE("a frame's shadow is a quarter of its size, four pixels at most")
{
    const Canvas canvas;
    // Width and height are quartered separately: 3 / 4 leaves no shadow at the right, 12 / 4 takes
    // 3 off the bottom. For 40 the quarter of 10 is cut to 4.
    CHECK(DrawFrameRect(canvas.ctx.get(), {50, 0, 53, 12}, Shadow::Black) == RECT{50, 0, 53, 9});
    canvas.fill();
    CHECK(DrawFrameRect(canvas.ctx.get(), {0, 0, 40, 40}, Shadow::Black) == RECT{0, 0, 36, 36});
    CHECK(canvas.at(38, 20) == 0);
    // The shadow starts below the upper edge, so this corner stays as it was filled.
    CHECK(canvas.at(38, 2) == RGB(255, 255, 255));
}
