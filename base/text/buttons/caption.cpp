// Draws the caption of a button: its ground, and its letters across or downwards,
// greyed while the button is disabled.

#include "base/text/inner/button.h"

#include "base/display/fontcache.h"
#include "base/display/paint.h"
#include "base/text/inner/drawing.h"
#include "platform/font.h"
#include "platform/window.h"
#include "util/units.h"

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
    // Marks paint nothing behind their caption, so it needs a ground, except on paper with the
    // desktop's colours. Faces that fill themselves need one only where the caption lies over the
    // picture.
    const bool needsGround = hasMark(button.face()) ? !onPaperWithDesktopColours
        : button.face() == ButtonFace::Label        ? true
                                                    : button.captionPosition() == CaptionPosition::Center;
    if (button.transparent || !needsGround)
        return {};
    if (!button.useWindowsColors)
        return button.fill();
    // On paper the grey of a button face is avoided too.
    return GetSysColor(hasNoGround(button.face()) || isPrinting() ? COLOR_WINDOW : COLOR_BTNFACE);
}

// Copies the font now selected in the context, turned by a quarter, so the upright font has to be
// selected first. The caller owns the result and must delete it.
HFONT makeTurnedFont(HDC dc)
{
    TEXTMETRIC metrics;
    GetTextMetrics(dc, &metrics);
    std::string face = GetTextFace(dc);
    if (face.empty())
        face = uprightSystemFace;
    // A negative height asks for the height of the characters without the leading: 16 with 3 of
    // leading gives -13. The mask keeps the family and drops the low bits, which mean something
    // else in a text metric than in a request for a font.
    return CreateFont(metrics.tmInternalLeading - metrics.tmHeight, 0, downwards, downwards, metrics.tmWeight,
                      metrics.tmItalic, metrics.tmUnderlined, metrics.tmStruckOut, metrics.tmCharSet, 0, 0, 0,
                      metrics.tmPitchAndFamily & 0xF0, face.c_str());
}

// A letter of a caption, in pixels from where that begins.
struct CaptionLetter {
    CaptionCharacter character;
    // Each letter ends where the next begins.
    int from, to;
};

// The letters point into the caption's own bytes, so that text must outlive them.
std::vector<CaptionLetter> lettersOf(std::string_view caption, const FONTENTRY& font)
{
    std::vector<CaptionLetter> letters;
    int end = 0;
    for (CaptionCharacter next; !(next = takeCharacter(caption)).bytes.empty();) {
        const int from = end;
        end += FontEntryGetCharWidth(&font, next.bytes.data(), WidthSet::Screen);
        // Converts the running sum and not the single width, so that rounding doesn't add up. With
        // 15 units to the pixel, three letters of 100 end at exactly 20 pixels; rounded one by one
        // to 7 they would end at 21.
        letters.push_back({next, FmPXTtoCXT(from), FmPXTtoCXT(end)});
    }
    return letters;
}

void drawAcross(DRAWCTX* ctx, const std::vector<CaptionLetter>& letters, POINT corner, int ascent)
{
    // The line under a mnemonic lies one screen pixel below this, which leaves a gap under the
    // letter.
    const int baseline = corner.y + ascent, pixel = screenPixel();
    LetterRow row;
    for (const auto& [character, from, to] : letters)
        row.add(character.bytes, corner.x + from, corner.x + to);
    row.write(ctx->hdc, baseline);
    for (const auto& [character, from, to] : letters)
        if (character.isMnemonic)
            fillRect(ctx, {corner.x + from, baseline + pixel, corner.x + to, baseline + 2 * pixel}, ctx->textColor);
}

// The tops of the letters point to the right, so that the line under the mnemonic runs at their left.
void drawDownwards(DRAWCTX* ctx, const std::vector<CaptionLetter>& letters, const RECT& rect, const RECT& content,
                   int ascent)
{
    const PushedDrawCtx pushed(ctx);
    if (!pushed)
        return;
    // The layout knows only how long the letters are on average.
    const int length = letters.back().to;
    // Centred if it fits, else moved up to end within the content, but never above its top. With a
    // content from 0 to 100 and a length of 120, it goes from -10 to -20 and then to 0, and the
    // clip cuts off the end.
    const int top = std::max(std::min((rect.top + rect.bottom - length) / 2, content.bottom - length), content.top);
    IntersectClipRect(ctx->hdc, rect.left, content.top, rect.right, content.bottom);

    LetterRow row;
    for (const auto& [character, from, to] : letters)
        row.add(character.bytes, top + from, top + to);
    const HFONT turned = makeTurnedFont(ctx->hdc);
    const HGDIOBJ before = SelectObject(ctx->hdc, turned);
    // The letters lie on their side with their tops to the right, so the baseline is an ascent in
    // from the right edge.
    row.write(ctx->hdc, rect.right - ascent, LetterRow::Way::Downwards);
    // A font must not be deleted while it is selected, so the former one goes back first.
    SelectObject(ctx->hdc, before);
    DeleteObject(turned);
    const int line = rect.left + screenPixel();
    for (const auto& [character, from, to] : letters)
        if (character.isMnemonic)
            fillRect(ctx, {line, top + from, line + screenPixel(), top + to}, ctx->textColor);
}

}

void drawCaption(DRAWCTX* ctx, const ButtonRecord& button, const ButtonLayout& layout)
{
    // Also guards the calls of letters.back() below: a text that isn't empty has at least one
    // letter.
    if (layout.text.empty())
        return;
    const PushedDrawCtx pushed(ctx);
    const FONTENTRY* const font = GetFontEntry(layout.font);
    if (!pushed || !font)
        return;
    const RECT rect = inPixels(layout.caption), content = inPixels(layout.content);
    // Cut to the content, so that a caption too large for it doesn't paint over the frame or
    // bevel.
    if (RECT ground; groundOf(button) && IntersectRect(&ground, &rect, &content))
        fillRect(ctx, ground, *groundOf(button));

    // Has to come before any letters: makeTurnedFont reads its metrics from the selected font.
    selectFont(ctx, layout.font);
    // Otherwise the second pass of a chiselled caption would wipe out the first.
    DrawCtxSetBkMode(ctx, TRANSPARENT);
    DrawCtxSetROP2(ctx, R2_COPYPEN);
    const std::vector<CaptionLetter> letters = lettersOf(layout.text, *font);
    const int ascent = FmPYTtoCYT(font->letterAscent);
    // Moves the content along with the caption, so that the clip of a shifted copy fits it as
    // well.
    const auto drawLetters = [&](COLORREF colour, int shift) {
        RECT place = rect, within = content;
        OffsetRect(&place, shift, shift);
        OffsetRect(&within, shift, shift);
        DrawCtxSetTextColor(ctx, colour);
        if (button.verticalText)
            return drawDownwards(ctx, letters, place, within, ascent);
        // A label has margins.
        const int margin = (place.right - place.left - letters.back().to) / 2;
        drawAcross(ctx, letters, {place.left + margin, place.top}, ascent);
    };

    const bool desktop = button.useWindowsColors;
    if (button.enabled) {
        drawLetters(ctx->textColor, 0);
    } else if (layout.look == ControlLook::Chiselled) {
        // The light copy goes first, a pixel down and right, and the dark one over it, so that the
        // light shows only as an edge.
        drawLetters(desktop ? GetSysColor(COLOR_BTNHIGHLIGHT) : white, screenPixel());
        drawLetters(desktop ? GetSysColor(COLOR_BTNSHADOW) : darkGrey, 0);
    } else {
        // One pass in a grey chosen to stand out from the fill.
        drawLetters(desktop ? GetSysColor(COLOR_GRAYTEXT) : greyedOn(button.fill()), 0);
    }
}

}
