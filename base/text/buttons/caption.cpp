// Draws the caption of a button: its ground, and its letters across or downwards,
// greyed while the button is disabled.

#include "base/text/inner/button.h"

#include "base/display/draw.h"
#include "base/display/fontcache.h"
#include "base/display/paint.h"
#include "platform/font.h"
#include "platform/window.h"

#include <optional>

namespace base {
namespace {

constexpr int downwards = 2700;  // tenths of a degree
// For a font whose name can't be read: the upright form of the Japanese system font.
constexpr std::string_view uprightSystemFace = "@\x82\x6C\x82\x72 \x83\x53\x83\x56\x83\x62\x83\x4E";

// None where the face has painted it already, or what lies under it is to show.
std::optional<COLORREF> groundOf(const ButtonRecord& button)
{
    const bool onPaperWithDesktopColours = isPrinting() && button.useWindowsColors;
    const bool needsGround = hasMark(button.face()) ? !onPaperWithDesktopColours
        : button.face() == ButtonFace::Label        ? true
                                                    : button.captionPosition() == CaptionPosition::Center;
    if (button.transparent || !needsGround)
        return {};
    if (!button.useWindowsColors)
        return button.fill();
    return GetSysColor(hasNoGround(button.face()) || isPrinting() ? COLOR_WINDOW : COLOR_BTNFACE);
}

HFONT makeTurnedFont(HDC dc)
{
    TEXTMETRIC metrics;
    GetTextMetrics(dc, &metrics);
    std::string face = GetTextFace(dc);
    if (face.empty())
        face = uprightSystemFace;
    return CreateFont(metrics.tmInternalLeading - metrics.tmHeight, 0, downwards, downwards, metrics.tmWeight,
                      metrics.tmItalic, metrics.tmUnderlined, metrics.tmStruckOut, metrics.tmCharSet, 0, 0, 0,
                      metrics.tmPitchAndFamily & 0xF0, face.c_str());
}

// The tops of the letters point to the right, so that the line under the mnemonic runs at their left.
void drawDownwards(DRAWCTX* ctx, std::string_view caption, const RECT& rect, const RECT& content)
{
    const HDC dc = ctx->hdc;
    const auto lengthOf = [&](const std::string& text) {
        SIZE extent;
        GetTextExtentPoint32(dc, text.data(), int(text.size()), &extent);
        return extent.cx;
    };
    std::string plain;
    int markFrom = 0, markTo = 0;
    for (CaptionCharacter next; !(next = takeCharacter(caption)).bytes.empty();) {
        markFrom = next.isMnemonic ? lengthOf(plain) : markFrom;
        plain += next.bytes;
        markTo = next.isMnemonic ? lengthOf(plain) : markTo;
    }
    // The layout knows only how long the letters are on average.
    const int top = std::max(std::min((rect.top + rect.bottom - lengthOf(plain)) / 2, content.bottom - lengthOf(plain)),
                             content.top);
    const RECT clip{rect.left, content.top, rect.right, content.bottom};

    const HFONT turned = makeTurnedFont(dc);
    const HGDIOBJ before = SelectObject(dc, turned);
    ExtTextOut(dc, rect.right, top, ETO_CLIPPED, &clip, plain.data(), uint32_t(plain.size()), nullptr);
    SelectObject(dc, before);
    DeleteObject(turned);
    const int line = rect.left + screenPixel();
    fillRect(ctx, {line, top + markFrom, line + screenPixel(), std::min(top + markTo, content.bottom)}, ctx->textColor);
}

}

void drawCaption(DRAWCTX* ctx, const ButtonRecord& button, const ButtonLayout& layout)
{
    if (layout.text.empty())
        return;
    const PushedDrawCtx pushed(ctx);
    if (!pushed)
        return;
    const RECT rect = inPixels(layout.caption), content = inPixels(layout.content);
    if (RECT ground; groundOf(button) && IntersectRect(&ground, &rect, &content))
        fillRect(ctx, ground, *groundOf(button));

    DrawCtxSelectFont(ctx, GetFontHandle(layout.font));
    DrawCtxSetBkMode(ctx, TRANSPARENT);
    DrawCtxSetROP2(ctx, R2_COPYPEN);
    const auto drawLetters = [&](COLORREF colour, int shift) {
        RECT place = rect, within = content;
        OffsetRect(&place, shift, shift);
        OffsetRect(&within, shift, shift);
        DrawCtxSetTextColor(ctx, colour);
        if (button.verticalText)
            return drawDownwards(ctx, layout.text, place, within);
        const uint32_t alignment = button.face() == ButtonFace::Label ? DT_CENTER : DT_LEFT;
        DrawText(ctx->hdc, layout.text.data(), int(layout.text.size()), &place, alignment | DT_SINGLELINE | DT_NOCLIP);
    };

    const bool desktop = button.useWindowsColors;
    if (button.enabled) {
        drawLetters(ctx->textColor, 0);
    } else if (layout.look == ControlLook::Chiselled) {
        drawLetters(desktop ? GetSysColor(COLOR_BTNHIGHLIGHT) : white, screenPixel());
        drawLetters(desktop ? GetSysColor(COLOR_BTNSHADOW) : darkGrey, 0);
    } else {
        drawLetters(desktop ? GetSysColor(COLOR_GRAYTEXT) : greyedOn(button.fill()), 0);
    }
}

}
