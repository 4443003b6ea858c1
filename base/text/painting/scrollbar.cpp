// Draws the scroll bar of a field, or the button of a combo box: chiselled, outlined, or
// for paper. Lengths are pixels of the output. All of the bar is covered, whatever was there.

#include "base/text/inner/drawing.h"

#include "base/display/geometry.h"
#include "base/display/paint.h"
#include "base/store/screen.h"
#include "base/text/inner/button.h"
#include "base/text/inner/scrolling.h"
#include "platform/image.h"
#include "platform/window.h"
#include "util/units.h"

namespace base {
namespace {

// The look of the bar and the part held by the mouse are settled when the painter is made; all
// drawing reads them from there. A bar is built from back to front: track, darkened page area,
// arrow buttons, thumb, and the outline of a dragged thumb. This order matters, as neighbours may
// share a line and the later one covers it. A combo box has just one button, made with the same
// face and arrow.
enum class Points { Up = -1, Down = 1 };

// Made at the first use and kept for all later bars. A pattern brush has its own copy of the
// bitmap, which can therefore go at once.
HBRUSH checkerBrush()
{
    static const HBRUSH brush = [] {
        // One word for each row, since CreateBitmap wants rows that fill whole words.
        const uint16_t rows[] = {0xAA, 0x55, 0xAA, 0x55, 0xAA, 0x55, 0xAA, 0x55};
        const HBITMAP bitmap = CreateBitmap(8, 8, 1, 1, rows);
        const HBRUSH made = CreatePatternBrush(bitmap);
        DeleteObject(bitmap);
        return made;
    }();
    return brush;
}

class BarPainter {
public:
    BarPainter(const CurrentText& text, DRAWCTX* ctx) : text_(text), ctx_(ctx) {}

    void paint()
    {
        const PushedDrawCtx pushed(ctx_);
        if (!pushed)
            return;
        DrawCtxSetROP2(ctx_, R2_COPYPEN);
        text_.field().dropDown ? drawDropButton() : drawBar();
    }

private:
    // A band over the full width of the bar, held inside it at top and bottom. It can come out
    // empty when there is no room.
    RECT rows(int top, int bottom) const
    {
        return {bar_.left, std::max<int>(top, bar_.top), bar_.right, std::min<int>(bottom, bar_.bottom)};
    }

    // Chiselled parts lie inside the field's border. Outlined ones share it, and a line with each other.
    RECT cell(RECT rect) const
    {
        // Nothing is taken off at the left. With a unit of 1, an up arrow of {0, 0, 16, 16} at the
        // top of its bar becomes {0, 1, 15, 16}.
        if (chiselled_)
            rect = {rect.left, std::max(rect.top, bar_.top + unit_), rect.right - unit_,
                    std::min(rect.bottom, bar_.bottom - unit_)};
        return rect;
    }

    void drawDropButton()
    {
        RECT rect = cell(bar_);
        // With these borders the button keeps two units from the bar's edges instead of one; this
        // replaces the result of cell().
        if (text_.field().border == BORDER_RAISED || text_.field().border == BORDER_INSET)
            rect = {bar_.left, bar_.top + 2 * unit_, bar_.right - 2 * unit_, bar_.bottom - 2 * unit_};
        const bool pressed = gesture_.held == BarPart::DropButton;
        drawArrow(drawFace(rect, pressed), Points::Down, pressed);
    }

    void drawBar()
    {
        // In a low bar the arrows get half each, rounded up. With a unit of 1 and a height of 21
        // each gets 11, so they overlap in one row; with 20 each gets 10.
        const int arrow = std::min(FmPYTtoCYT(storeScreen.scrollArrowHeight), (bar_.bottom - bar_.top + unit_) / 2);
        const RECT up = rows(bar_.top, bar_.top + arrow), down = rows(bar_.bottom - arrow, bar_.bottom);
        // A disabled field or a track that is too short has no thumb. The empty rectangle is then
        // not used.
        const bool hasThumb = trackLength(text_) > 2 * borderUnit() && !text_.field().disabled;
        const RECT thumb = hasThumb ? thumbAt(thumbTop(text_), down.top) : RECT{};

        drawTrack(rows(up.bottom, down.top));
        // Without a thumb the two page areas meet here.
        const int middle = (bar_.top + bar_.bottom) / 2;
        if (gesture_.held == BarPart::PageUp)
            darken(rows(up.bottom, hasThumb ? thumb.top : middle));
        if (gesture_.held == BarPart::PageDown)
            darken(rows(hasThumb ? thumb.bottom : middle, down.top));
        drawArrowButton(cell(up), Points::Up, gesture_.held == BarPart::UpArrow);
        drawArrowButton(cell(down), Points::Down, gesture_.held == BarPart::DownArrow);
        if (hasThumb)
            drawFace(thumb, false);
        // The thumb itself stays where the text stands; only the outline follows the mouse.
        // DrawFocusRect inverts, so it must come after everything beneath it.
        if (gesture_.held == BarPart::Thumb) {
            RECT outline = thumbAt(gesture_.outlineTop, down.top);
            InflateRect(&outline, -unit_, 0);
            DrawFocusRect(ctx_->hdc, &outline);
        }
    }

    // Page units.
    RECT thumbAt(int top, int downArrowTop) const
    {
        // With top at pixel 50, height 16 and unit 1, a chiselled thumb covers 51 to 66 and an
        // outlined one 50 to 66.
        const int first = PYTtoCYT(top) + (chiselled_ ? unit_ : 0);
        const int behind = first + FmPYTtoCYT(storeScreen.scrollThumbHeight) + (chiselled_ ? -unit_ : 0);
        // An outlined thumb may reach one unit into the down arrow, to share its line. A chiselled
        // one ends before it.
        return cell(rows(first, std::min(behind, downArrowTop + (chiselled_ ? 0 : unit_))));
    }

    void fillChecker(const RECT& rect, COLORREF one, COLORREF other, uint32_t operation)
    {
        // The brush is monochrome and takes its two colours from the device context, so they must
        // be set before the fill.
        DrawCtxSetTextColor(ctx_, one);
        DrawCtxSetBkColor(ctx_, other);
        DrawCtxSelectBrush(ctx_, checkerBrush());
        if (!IsRectEmpty(&rect))
            PatBlt(ctx_->hdc, rect.left, rect.top, rect.right - rect.left, rect.bottom - rect.top, operation);
    }

    void drawTrack(const RECT& rect)
    {
        const COLORREF highlight = GetSysColor(COLOR_BTNHIGHLIGHT), track = GetSysColor(COLOR_SCROLLBAR);
        if (chiselled_) {
            // Both colours of the checker are then the same, which makes the track plain.
            const bool solid = track == highlight && highlight != GetSysColor(COLOR_WINDOW);
            return fillChecker(cell(rect), highlight, solid ? highlight : GetSysColor(COLOR_BTNFACE), PATCOPY);
        }
        // What the second fill leaves uncovered are the black lines at both sides.
        fillRect(ctx_, rect, black);
        fillRect(ctx_, {rect.left + unit_, rect.top, rect.right - unit_, rect.bottom}, track);
    }

    void darken(const RECT& rect)
    {
        // Inverts every second pixel of the track already drawn: white flips a pixel and black
        // keeps it. The side lines are left out.
        fillChecker({rect.left + (chiselled_ ? 0 : unit_), rect.top, rect.right - unit_, rect.bottom}, white, black,
                    PATINVERT);
    }

    // Answers what lies inside its edges.
    RECT drawFace(const RECT& rect, bool pressed)
    {
        const COLORREF face = GetSysColor(COLOR_BTNFACE), shadow = GetSysColor(COLOR_BTNSHADOW);
        RECT inside;
        // Each drawEdges() answers what is left inside, so nested calls draw rings from the
        // outside in.
        if (onPaper_)
            inside = drawEdges(ctx_, rect, black, black);
        else if (!chiselled_)
            inside = drawEdges(ctx_, drawEdges(ctx_, rect, black, black), pressed ? darkGrey : white,
                               pressed ? lightGrey : darkGrey);
        else if (pressed)
            inside = drawEdges(ctx_, drawEdges(ctx_, rect, shadow, shadow), face, face);
        else
            inside = drawEdges(ctx_, drawEdges(ctx_, rect, GetSysColor(COLOR_3DLIGHT), GetSysColor(COLOR_3DDKSHADOW)),
                               GetSysColor(COLOR_BTNHIGHLIGHT), shadow);
        const COLORREF onPaper = text_.field().dropDown ? face : GetSysColor(COLOR_SCROLLBAR);
        fillRect(ctx_, inside, onPaper_ ? onPaper : chiselled_ ? face : lightGrey);
        return inside;
    }

    void drawArrowButton(const RECT& rect, Points way, bool pressed)
    {
        // Only a chiselled button sinks. An outlined one is drawn as if released and then inverted
        // inside its outline, together with its arrow.
        const bool sinks = pressed && chiselled_;
        drawArrow(drawFace(rect, sinks), way, sinks);
        const RECT inside{rect.left + unit_, rect.top + unit_, rect.right - unit_, rect.bottom - unit_};
        if (pressed && !sinks)
            InvertRect(ctx_->hdc, &inside);
    }

    void drawArrow(const RECT& face, Points way, bool pressed)
    {
        const int shift = pressed ? unit_ : 0;
        if (!text_.field().disabled)
            return fillArrow(face, way, shift, chiselled_ ? GetSysColor(COLOR_BTNTEXT) : black);
        // A disabled chiselled arrow looks engraved: a light copy one unit lower and to the right,
        // partly covered by the dark one.
        if (chiselled_)
            fillArrow(face, way, shift + unit_, GetSysColor(COLOR_BTNHIGHLIGHT));
        const COLORREF grey = GetSysColor(COLOR_GRAYTEXT);
        // Grey letters on a face of the same light grey would vanish, hence the darker one.
        fillArrow(face, way, shift, chiselled_ ? GetSysColor(COLOR_BTNSHADOW) : grey == lightGrey ? darkGrey : grey);
    }

    // Row by row from its tail: how far each reaches to both sides of the middle, -1 for none.
    void fillArrow(const RECT& face, Points way, int shift, COLORREF color)
    {
        static constexpr int stemHeadAndBar[] = {1, 1, 1, 3, 2, 1, 0, -1, 3};
        const bool withBar = text_.field().dropDown && !onPaper_;
        // The plain arrow is the part 3, 2, 1, 0: rows 7, 5, 3 and 1 units wide. The other has a
        // stem before that, and for a combo box a gap and a bar behind it.
        const std::span<const int> shape =
            plainArrows_ ? std::span(stemHeadAndBar).subspan(3, 4) : std::span(stemHeadAndBar).first(withBar ? 9 : 7);
        const int count = int(shape.size());
        // A face from 0 to 15 with unit 1 has its middle column at 7. Four rows then start at 5.
        const int x = (face.left + face.right - unit_) / 2 + shift;
        const int top = (face.top + face.bottom - count * unit_) / 2 + shift;
        for (int i = 0; i < count; i++) {
            // An arrow that points up reads the same shape backwards.
            const int reach = shape[size_t(way == Points::Down ? i : count - 1 - i)] * unit_, y = top + i * unit_;
            // For a reach of -1 the left side lies beyond the right, so nothing intersects and the
            // row stays blank. Clipping also keeps the arrow inside a small button.
            if (RECT row{x - reach, y, x + reach + unit_, y + unit_}; IntersectRect(&row, &row, &face))
                fillRect(ctx_, row, color);
        }
    }

    const CurrentText& text_;
    DRAWCTX* ctx_;
    // The initialisers run in this order, and later ones use earlier ones: text_ first, and
    // onPaper_ and plainArrows_ before chiselled_.
    const RECT bar_ = PageRectToClient(scrollBarRect(text_));
    const int unit_ = screenPixel();
    const bool onPaper_ = isPrinting();
    // Paper keeps the plain arrows of this look, though not its chiselled edges.
    const bool plainArrows_ = lookOf(&text_.field()) == ControlLook::Chiselled;
    const bool chiselled_ = plainArrows_ && !onPaper_;
    // On paper no part is shown as held.
    const BarGesture gesture_ = onPaper_ ? BarGesture() : barGesture(text_);
};

}

void drawScrollBar(const CurrentText& text, DRAWCTX* ctx)
{
    if (hasScrollBar(text))
        BarPainter(text, ctx).paint();
}

}
