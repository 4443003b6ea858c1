// Draws a button: one of its twelve faces, then caption and picture. All lengths here
// are pixels of the output; what is one pixel on the screen is more on paper.

#include "base/text/inner/button.h"

#include "base/display/draw.h"
#include "base/display/fontcache.h"
#include "base/display/geometry.h"
#include "base/display/paint.h"
#include "base/display/pens.h"
#include "platform/window.h"
#include "util/units.h"

namespace base {
namespace {

// The defaults serve buttons with colours of their own. shadesOf fills the fields by position, so
// their order matters.
struct Shades {
    COLORREF highlight = white, light = lightGrey, shadow = darkGrey, darkShadow = black, frame = black;
};

Shades shadesOf(const ButtonRecord& button, ControlLook look)
{
    if (!button.useWindowsColors)
        return {};
    return {GetSysColor(COLOR_BTNHIGHLIGHT), GetSysColor(COLOR_3DLIGHT), GetSysColor(COLOR_BTNSHADOW),
            GetSysColor(COLOR_3DDKSHADOW),
            GetSysColor(look == ControlLook::Chiselled ? COLOR_3DDKSHADOW : COLOR_WINDOWFRAME)};
}

// By so many pixels of the screen on each side.
RECT inset(RECT rect, int pixels)
{
    InflateRect(&rect, -pixels * screenPixel(), -pixels * screenPixel());
    return rect;
}

int widthOf(const RECT& rect) { return rect.right - rect.left; }
int heightOf(const RECT& rect) { return rect.bottom - rect.top; }
// Compares the shorter side, and strictly: a mark of exactly 6 pixels doesn't exceed 6.
bool exceeds(const RECT& rect, int pixels) { return std::min(widthOf(rect), heightOf(rect)) > pixels * screenPixel(); }

// Works for one drawing of one button. It keeps references to the button and the layout, so it
// must not outlive them. The face is drawn before the caption and the marks of pressing after it,
// which is why they are separate calls.
class FacePainter {
public:
    FacePainter(DRAWCTX* ctx, const ButtonRecord& button, const ButtonLayout& layout)
        : ctx_(ctx),
          dc_(ctx->hdc),
          button_(button),
          layout_(layout),
          face_(PageRect16ToClient(button.bounds)),
          shades_(shadesOf(button, layout.look)),
          outlined_(layout.look == ControlLook::Outlined)
    {
    }

    void drawFace();
    void drawPressedMarks();

private:
    void usePen(COLORREF colour) { DrawCtxSetPen(ctx_, PEN_THIN, colour); }
    void useBrush(COLORREF colour) { DrawCtxSetPattern(ctx_, PATTERN_SOLID_FILL, colour, colour); }
    void useNoBrush() { DrawCtxSelectBrush(ctx_, GetStockObject(NULL_BRUSH)); }
    void line(int fromX, int fromY, int toX, int toY);
    void outline(const RECT& rect, bool round);
    void roundedBox();
    // One pixel wide. Both answer what lies within.
    RECT edges(const RECT& rect, COLORREF topLeft, COLORREF bottomRight)
    {
        return drawEdges(ctx_, rect, topLeft, bottomRight);
    }
    RECT roundEdges(const RECT& rect, COLORREF topLeft, COLORREF bottomRight);

    COLORREF faceColour() const { return button_.useWindowsColors ? GetSysColor(COLOR_BTNFACE) : button_.fill(); }
    void drawPushFace();
    void drawChiselledBevel(const RECT& rect);
    void drawOutlinedBevel(const RECT& rect);

    struct MarkColours {
        COLORREF frame, fill;
    };
    MarkColours markColours() const;
    bool showsMark() const;
    void drawMark();
    void drawCheck(const RECT& mark, COLORREF colour);
    void drawCross(const RECT& rect, int thickness);
    void drawTick(const RECT& rect);

    DRAWCTX* ctx_;
    HDC dc_;
    const ButtonRecord& button_;
    const ButtonLayout& layout_;
    RECT face_;
    Shades shades_;
    bool outlined_;
};

void FacePainter::line(int fromX, int fromY, int toX, int toY)
{
    MoveToEx(dc_, fromX, fromY, nullptr);
    LineTo(dc_, toX, toY);
}

// Uses the pen and brush now set: with a brush it fills as well, with the null brush it draws the
// frame alone.
void FacePainter::outline(const RECT& rect, bool round)
{
    (round ? Ellipse : Rectangle)(dc_, rect.left, rect.top, rect.right, rect.bottom);
}

void FacePainter::roundedBox()
{
    // RoundRect takes the full width of the corner's ellipse, so the radius is a sixth of the
    // shorter side, the same as the margin in contentOf. A face of 120 by 60 has a radius and a
    // margin of 10.
    const int corner = std::min(widthOf(face_), heightOf(face_)) / 3;
    RoundRect(dc_, face_.left, face_.top, face_.right, face_.bottom, corner, corner);
}

RECT FacePainter::roundEdges(const RECT& rect, COLORREF topLeft, COLORREF bottomRight)
{
    usePen(topLeft);
    // Arcs run counterclockwise: from the upper right over the top and left to the lower left
    // here, and back along the bottom and right below.
    Arc(dc_, rect.left, rect.top, rect.right, rect.bottom, rect.right, rect.top, rect.left, rect.bottom);
    usePen(bottomRight);
    Arc(dc_, rect.left, rect.top, rect.right, rect.bottom, rect.left, rect.bottom, rect.right, rect.top);
    return inset(rect, 1);
}

// Leaves the caption and picture to others. A mark belongs to the face and is drawn here, a
// label's ground to drawCaption.
void FacePainter::drawFace()
{
    const PushedDrawCtx pushed(ctx_);
    if (!pushed)
        return;
    useBrush(faceColour());
    switch (button_.face()) {
    case ButtonFace::None:
        // The pen has the colour of the fill, so the rectangle shared with the next case shows no
        // frame.
        usePen(faceColour());
        [[fallthrough]];
    case ButtonFace::Rectangle:
        return outline(face_, false);
    case ButtonFace::Rounded:
        return roundedBox();
    case ButtonFace::Shadowed:
        DrawFrameRect(ctx_, face_, button_.useWindowsColors ? Shadow::SystemColour : Shadow::Black);
        return;
    case ButtonFace::CheckBox:
    case ButtonFace::RadioButton:
    case ButtonFace::CheckBox3D:
    case ButtonFace::RadioButton3D:
        return drawMark();
    case ButtonFace::PushButton:
    case ButtonFace::CommandButton:
    case ButtonFace::ToolButton:
        return drawPushFace();
    case ButtonFace::Label:
        return;
    }
}

void FacePainter::drawPushFace()
{
    // A face this small has no room for its bevel and isn't drawn at all.
    if (!exceeds(face_, 4))
        return;
    PatBlt(dc_, face_.left, face_.top, widthOf(face_), heightOf(face_), button_.transparent ? PATAND : PATCOPY);
    // The extra frame of a checked command button pushes the bevel in by one pixel.
    const bool framed = button_.face() == ButtonFace::CommandButton && button_.checked;
    const RECT rect = framed ? edges(face_, shades_.frame, shades_.frame) : face_;
    if (outlined_)
        drawOutlinedBevel(rect);
    else
        drawChiselledBevel(rect);
}

// The inner call of edges draws the outer ring and answers what lies within, where the next ring
// goes. Pressing puts the dark colours at the top left, so the face seems to sink.
void FacePainter::drawChiselledBevel(const RECT& rect)
{
    const auto& [highlight, light, shadow, darkShadow, frame] = shades_;
    const ButtonFace face = button_.face();
    if (face == ButtonFace::ToolButton)
        edges(rect, button_.pressed ? shadow : highlight, button_.pressed ? highlight : shadow);
    else if (button_.pressed && face == ButtonFace::CommandButton && button_.checked)
        edges(rect, shadow, shadow);
    else if (button_.pressed)
        edges(edges(rect, shadow, highlight), darkShadow, light);
    else if (face == ButtonFace::PushButton)
        edges(edges(rect, light, darkShadow), highlight, shadow);
    else
        edges(edges(rect, highlight, darkShadow), light, shadow);
}

void FacePainter::drawOutlinedBevel(const RECT& outer)
{
    // Frame and two rings make the three pixels that contentOf leaves free around an outlined
    // button that isn't pressed.
    const RECT rect = edges(outer, shades_.frame, shades_.frame);
    if (!button_.pressed) {
        edges(edges(rect, shades_.highlight, shades_.shadow), shades_.highlight, shades_.shadow);
        return;
    }
    // While pressed, there are bars at the top and left only, two pixels wide; the right and
    // bottom keep just the frame, as contentOf reckons with.
    const RECT within = inset(rect, 2);
    fillRect(ctx_, {rect.left, rect.top, rect.right, within.top}, shades_.shadow);
    fillRect(ctx_, {rect.left, rect.top, within.left, rect.bottom}, shades_.shadow);
}

FacePainter::MarkColours FacePainter::markColours() const
{
    if (button_.useWindowsColors)
        return {GetSysColor(button_.enabled ? COLOR_WINDOWTEXT : COLOR_BTNSHADOW),
                GetSysColor(button_.enabled && !button_.pressed ? COLOR_WINDOW : COLOR_BTNFACE)};
    const COLORREF fill = button_.fill();
    const COLORREF frame = button_.enabled ? button_.stroke() : greyedOn(fill);
    // Pressing a sunken mark swaps the two colours, and the check with them, since drawMark gives
    // it the frame's colour. A flat mark stays as it is and gets a thicker frame in
    // drawPressedMarks.
    return button_.pressed && hasSunkenMark(button_.face()) ? MarkColours{fill, frame} : MarkColours{frame, fill};
}

// A mark as wide or as high as the whole face is left out, and so is its check.
bool FacePainter::showsMark() const
{
    return !layout_.shownPicture && widthOf(layout_.picture) < widthOf(layout_.face)
        && heightOf(layout_.picture) < heightOf(layout_.face);
}

void FacePainter::drawMark()
{
    if (!showsMark())
        return;
    const RECT mark = inPixels(layout_.picture);
    const bool round = isRadioButton(button_.face()), sunken = hasSunkenMark(button_.face());
    const MarkColours colours = markColours();

    DrawCtxSetROP2(ctx_, R2_COPYPEN);
    usePen(colours.frame);
    if (button_.transparent)
        useNoBrush();
    else
        useBrush(colours.fill);
    // For a sunken mark this only lays the ground, as the rings cover its frame; a transparent one
    // needs no ground and skips it.
    if (!sunken || !button_.transparent)
        outline(mark, round);
    if (sunken) {
        const auto border = round ? &FacePainter::roundEdges : &FacePainter::edges;
        (this->*border)((this->*border)(mark, shades_.shadow, shades_.highlight), shades_.darkShadow, shades_.light);
    }
    if (button_.checked)
        drawCheck(mark, colours.frame);
}

void FacePainter::drawCheck(const RECT& mark, COLORREF colour)
{
    usePen(colour);
    useBrush(colour);
    const auto dot = [&](int margin) {
        // Drawn only if something is left of the mark between the margins.
        if (exceeds(mark, 2 * margin))
            outline(inset(mark, margin), true);
    };
    switch (button_.face()) {
    case ButtonFace::CheckBox:
        return drawCross(mark, 1);
    case ButtonFace::RadioButton:
        return dot(2);
    case ButtonFace::RadioButton3D:
        // A mark of 13 pixels gets a margin of 4 and so a dot of 5; one of 7 gets a margin of 3
        // and a dot of 1.
        return dot(exceeds(mark, 7) ? 4 : 3);
    default:
        // Three pixels on each side stay free for the two rings, so a mark of 6 or less would have
        // no room for a check.
        if (exceeds(mark, 6))
            outlined_ ? drawCross(inset(mark, 3), 3 * screenPixel()) : drawTick(inset(mark, 3));
    }
}

// Of diagonals side by side, each as long as the rectangle lets it be.
void FacePainter::drawCross(const RECT& rect, int thickness)
{
    // LineTo leaves out its last point, so the lines aim one past the rectangle: down to right and
    // bottom, or from this last column to one before the left.
    const int last = rect.right - 1;
    // A thickness of 1 gives the offset 0 alone, 3 gives -1, 0 and 1. Positive offsets shift the
    // line sideways, negative ones downwards, and each is shortened to stay within.
    for (int offset = -thickness / 2; offset <= thickness / 2; ++offset) {
        const int across = std::max(offset, 0), down = std::max(-offset, 0);
        line(rect.left + across, rect.top + down, rect.right - down, rect.bottom - across);
        line(last - across, rect.top + down, rect.left - 1 + down, rect.bottom - across);
    }
}

void FacePainter::drawTick(const RECT& rect)
{
    const int thickness = 3 * screenPixel();
    // In a rectangle 7 pixels wide and high the short leg is 2 and the foot at 4, so the tick goes
    // down 2, then up 5 to the upper right corner. Three copies below each other give it its
    // thickness and end at the bottom edge.
    const int shortLeg = widthOf(rect) * 2 / 7, foot = rect.bottom - thickness;
    for (int down = 0; down < thickness; ++down) {
        const POINT tick[] = {{rect.left, foot - shortLeg + down},
                              {rect.left + shortLeg, foot + down},
                              {rect.right, rect.top - 1 + down}};
        Polyline(dc_, tick, int(std::size(tick)));
    }
}

// What pressing adds on top of the caption. Bevelled faces and sunken marks show it in drawFace
// already and have nothing to do here.
void FacePainter::drawPressedMarks()
{
    const PushedDrawCtx pushed(ctx_);
    if (!pushed)
        return;
    const RECT content = inPixels(layout_.content);
    switch (button_.face()) {
    case ButtonFace::None:
        if (!layout_.showsInvertPicture)
            InvertRect(dc_, &face_);
        return;
    case ButtonFace::Rectangle:
    case ButtonFace::Shadowed:
        // The content and not the face, so that frame and shadow keep their colours. The caption
        // is already there and is inverted with it.
        InvertRect(dc_, &content);
        return;
    case ButtonFace::Rounded:
        // All of it, and the frame again: a smaller box would not meet the frame in the corners.
        DrawCtxSetROP2(ctx_, R2_NOT);
        // Inverts fill and frame alike; the second call, with the pen alone, restores the frame.
        roundedBox();
        DrawCtxSetROP2(ctx_, R2_COPYPEN);
        useNoBrush();
        return roundedBox();
    case ButtonFace::CheckBox:
    case ButtonFace::RadioButton:
        // The frame grows thicker, and the check still shows.
        if (showsMark() && button_.captionPosition() != CaptionPosition::Center) {
            usePen(markColours().frame);
            useNoBrush();
            outline(inset(inPixels(layout_.picture), 1), isRadioButton(button_.face()));
        }
        return;
    default:
        return;
    }
}

}

// The order matters: the face covers the old drawing, pressing inverts face and caption, and the
// picture comes after that so it isn't inverted. A caption over the picture has to come last.
void drawButton(DRAWPASS& pass, OP object)
{
    const ButtonRecord& button = buttonOf(object);
    DRAWCTX* const ctx = pass.ctx;
    const PushedDrawCtx pushed(ctx);
    if (!pushed)
        return;
    // Worked out once and passed to all the steps, so that they agree on the places.
    const ButtonLayout layout = layOut(object);

    // What a large picture or letter left outside would never be repainted.
    const RECT face = PageRect16ToClient(button.bounds);
    IntersectClipRect(ctx->hdc, face.left, face.top, face.right, face.bottom);

    FacePainter painter(ctx, button, layout);
    painter.drawFace();
    const bool captionOverPicture = layout.shownPicture && button.captionPosition() == CaptionPosition::Center;
    if (!captionOverPicture)
        drawCaption(ctx, button, layout);
    if (button.pressed)
        painter.drawPressedMarks();
    if (layout.shownPicture)
        drawPicture(pass, object, layout);
    if (captionOverPicture)
        drawCaption(ctx, button, layout);
}

// Leaves its brush selected in the context, so a caller that needs another must set it again. An
// empty or inverted rectangle draws nothing, where PatBlt would take a negative width and draw the
// other way.
void fillRect(DRAWCTX* ctx, const RECT& pixels, COLORREF colour)
{
    if (!IsRectEmpty(&pixels) && DrawCtxSetPattern(ctx, PATTERN_SOLID_FILL, colour, colour))
        PatBlt(ctx->hdc, pixels.left, pixels.top, widthOf(pixels), heightOf(pixels), PATCOPY);
}

// The bottom and right strips run the full length, so the upper right and lower left corners have
// their colour. The answer may be inverted for a very thin rectangle; a further ring then draws
// nothing.
RECT drawEdges(DRAWCTX* ctx, const RECT& pixels, COLORREF topLeft, COLORREF bottomRight)
{
    if (IsRectEmpty(&pixels))
        return pixels;
    const auto [left, top, right, bottom] = pixels;
    const RECT within = inset(pixels, 1);
    fillRect(ctx, {left, top, within.right, within.top}, topLeft);
    fillRect(ctx, {left, top, within.left, within.bottom}, topLeft);
    fillRect(ctx, {left, within.bottom, right, bottom}, bottomRight);
    fillRect(ctx, {within.right, top, right, bottom}, bottomRight);
    return within;
}

// A new push button has the desktop's colour, on which light grey can't be read either.
COLORREF greyedOn(COLORREF fill)
{
    return fill == lightGrey || fill == GetSysColor(COLOR_BTNFACE) ? darkGrey : lightGrey;
}

// At least 1, since lengths are multiplied by it and lines would vanish at a coarse scale.
int screenPixel() { return std::max(FmPXTtoCXT(pixelInPageUnits().cx), 1); }

}
