// Draws one line of a text. Every character is put where the walker says, so that
// caret and selection lie on the letters at any zoom and on any device.

#include "base/text/inner/drawing.h"

#include "base/display/paint.h"
#include "base/display/pens.h"
#include "base/display/view.h"
#include "base/model/book.h"
#include "base/model/context.h"
#include "base/model/instance.h"
#include "base/text/inner/button.h"
#include "base/text/inner/caret.h"
#include "base/text/inner/hotwords.h"
#include "base/text/inner/walker.h"
#include "platform/window.h"
#include "util/units.h"

namespace base {
namespace {

// The colours are settled first, then the line is walked once. Letters of one run gather into a
// row that is written in one go, while stretches of hotwords are only noted and marked later. The
// order builds the picture: highlight ground, letters and pictures, hotword marks, and last the
// inverted selection. A font that can't be selected or a row that can't be written is remembered
// and reported at the end, so the rest of the line is still drawn. The colour functions are apart
// from the painter because the ground of the whole text needs them too.
constexpr int underlineDepth = 15;

// Answers None for no record, without an instance, and while the view hides hotwords. A hotword
// without a style of its own takes the book's.
HotwordStyle shownStyleOf(const HotwordRecord* hotword)
{
    if (!hotword || !storeContext.instance || !storeContext.instance->view->hotwordsShown)
        return HotwordStyle::None;
    const HotwordStyle own = styleOf(*hotword);
    return own == HotwordStyle::BookDefault ? HotwordStyle(bookOf(storeContext.book).hotwordStyle) : own;
}

// Positions before and behind the text answer 0. A frame compares neighbours with this, so it
// closes at both ends of the text without a special case.
uint16_t hotwordOfChar(const StoredText& text, int position)
{
    return position >= 0 && position < text.textLength() ? text.runFormat(text.findRun(position).run()).hotword : 0;
}

// Good for one line and one call of paint(), since rows, hotwords and failures pile up in it.
class LinePainter {
public:
    // The members are initialised in the order of their declaration: highlighted_ reads line_, and
    // colors_ reads highlighted_.
    LinePainter(const CurrentText& text, DRAWCTX* ctx, int number, int top)
        : text_(text),
          ctx_(ctx),
          number_(number),
          line_(text_.line(number)),
          top_(top),
          highlighted_(line_.selected && text_.actsAsList()),
          colors_(textColor(text_, Highlighted(highlighted_)))
    {
    }

    Status paint()
    {
        if (highlighted_)
            drawHighlight();
        RunWalker walker(text_);
        walker.startLine(number_);
        while (walker.next() && !walker.cell().isLineBreak())
            take(walker);
        // The last run has no successor whose start would write its letters.
        flushLetters();
        for (const HotwordPart& part : hotwords_)
            wwDrawHotwordMark(part);
        invertSelection();
        // A drawing failure goes before whatever ended the walk.
        return failed_ ? Status::NoDrawingMemory : walker.status();
    }

private:
    // Page units and positions; "to" is the position behind the last character. The colour is kept
    // because the context has moved on to other runs when the mark is drawn.
    struct HotwordPart {
        uint16_t hotword;
        int from, to;  // positions
        int left, right;
        COLORREF color;
    };

    RECT between(int left, int right) const { return pixelsBetween({left, top_, right, top_ + line_.height()}); }

    void drawHighlight()
    {
        // With the field's own colours the ground is inverted, which is why textColor() answers
        // complements for a lit line.
        const RECT rect = lineHighlightRect(text_, top_, line_.height());
        if (text_.field().useWindowsColors)
            fillGround(text_, ctx_, rect, colors_.background);
        else
            InvertRect(ctx_->hdc, &rect);
    }

    COLORREF colorOf(const RunLook& run) const
    {
        if (text_.field().disabled)
            return colors_.text;
        const HotwordStyle style = shownStyleOf(hotwordAt(text_.holder(), run.format.hotword));
        // Relies on the order of the enumerators: every style from Color to Dotted colours its
        // letters. This goes before the run's own colour.
        if (style >= HotwordStyle::Color && style <= HotwordStyle::Dotted)
            return bookOf(storeContext.book).hotwordColor & 0xFFFFFF;
        if (const std::optional<COLORREF> own = run.format.color)
            return highlighted_ ? wwComplementColor(*own) : *own;
        return colors_.text;
    }

    void take(const RunWalker& walker)
    {
        const TextCell& cell = walker.cell();
        const RunLook& run = walker.run();
        const int baseline = top_ + line_.ascent;
        // The waiting letters belong to the run before, so they must be written before its font,
        // colour and baseline are replaced.
        if (run.index != run_) {
            flushLetters();
            run_ = run.index;
            lettersBaseline_ = PYTtoCYT(baseline + run.letterDrop());
            failed_ |= !selectFont(ctx_, run.slot);
            DrawCtxSetTextColor(ctx_, colorOf(run));
        }
        // Comes after the colour has been set, since a new part copies it from the context.
        if (run.format.hotword)
            extendHotword(run.format.hotword, cell);

        // These end the row and add no letter to it. A tab and a carriage return draw nothing;
        // they leave a gap.
        if (run.graphic || cell.byte == '\t' || cell.byte == '\r') {
            flushLetters();
            if (run.graphic)
                drawInlineGraphic(text_, ctx_, cell.x, baseline - run.graphicRise(), *run.graphic);
            return;
        }
        letters_.add(walker, PXTtoCXT);
    }

    void flushLetters() { failed_ |= !letters_.write(ctx_->hdc, lettersBaseline_); }

    void extendHotword(uint16_t hotword, const TextCell& cell)
    {
        // A part goes on only if this character follows its last one directly, even into another
        // run. Say hotword 7 covers positions 10 and 11: one part, 10 to 12. If 7 turns up again
        // at 15, a second part starts.
        if (hotwords_.empty() || hotwords_.back().hotword != hotword || hotwords_.back().to != cell.position)
            hotwords_.push_back({hotword, cell.position, 0, cell.x, 0, ctx_->textColor});
        hotwords_.back().to = cell.next();
        hotwords_.back().right = cell.x + cell.width;
    }

    void wwDrawHotwordMark(const HotwordPart& part)
    {
        const HotwordRecord* const hotword = hotwordAt(text_.holder(), part.hotword);
        const HotwordStyle style = shownStyleOf(hotword);
        const RECT rect = between(part.left, part.right);
        // A pressed hotword is inverted instead of getting its mark. On paper it gets the mark as
        // usual.
        if (hotword && hotword->pressed && !isPrinting()) {
            InvertRect(ctx_->hdc, &rect);
        } else if (style == HotwordStyle::Frame) {
            drawFrame(part, rect);
        } else if (style == HotwordStyle::Underline || style == HotwordStyle::Dotted) {
            // A line with little room below its letters would lose the mark, so it is held to the
            // last row of pixels. With a bottom of 40 that is 39, as a rectangle excludes its
            // bottom.
            const int y = std::min<int>(PYTtoCYT(top_ + line_.ascent + underlineDepth), rect.bottom - 1);
            DrawCtxSetPen(ctx_, style == HotwordStyle::Dotted ? PEN_DOTTED : PEN_THIN, part.color);
            MoveToEx(ctx_->hdc, rect.left, y, nullptr);
            LineTo(ctx_->hdc, rect.right, y);
        }
    }

    // Open on the side where the hotword goes on in another line.
    void drawFrame(const HotwordPart& part, const RECT& rect)
    {
        const int bar = screenPixel();
        // If the part reaches the end of the line's text, the character to compare is the first of
        // the next line, not the line break between them.
        const int behind = part.to == text_.lineTextEnd(number_) ? line_.end : part.to;
        fillRect(ctx_, {rect.left, rect.top, rect.right, rect.top + bar}, black);
        fillRect(ctx_, {rect.left, rect.bottom - bar, rect.right, rect.bottom}, black);
        if (hotwordOfChar(text_, part.from - 1) != part.hotword)
            fillRect(ctx_, {rect.left, rect.top, rect.left + bar, rect.bottom}, black);
        if (hotwordOfChar(text_, behind) != part.hotword)
            fillRect(ctx_, {rect.right - bar, rect.top, rect.right, rect.bottom}, black);
    }

    void invertSelection()
    {
        // A list shows its selection by highlighted lines instead.
        if (!text_.selectionShown() || text_.actsAsList() || isPrinting())
            return;
        // The anchor may lie behind the caret. With anchor 12, caret 5 and a line from 0 to 10,
        // the part inverted is 5 to 10.
        const auto [start, end] = std::minmax<int>({text_.selection().anchor, text_.selection().caret});
        const int from = std::max(start, line_.first), to = std::min(end, line_.end);
        if (from >= to)
            return;
        const RECT rect = between(text_.xOfChar(number_, from), text_.xOfChar(number_, to));
        InvertRect(ctx_->hdc, &rect);
    }

    const CurrentText& text_;
    DRAWCTX* ctx_;
    int number_;
    TextLine line_;
    int top_;
    bool highlighted_;
    TextColors colors_;

    int run_ = -1;
    // Of one run, and not written yet.
    LetterRow letters_;
    int lettersBaseline_ = 0;  // pixels
    std::vector<HotwordPart> hotwords_;
    bool failed_ = false;
};

}

TextColors textColor(const StoredText& text, Highlighted highlighted)
{
    const FieldRecord& field = text.field();
    const bool lit = highlighted == Highlighted::Yes;
    // The choices build on each other: own colours, then those of Windows or the complements, and
    // last grey letters for a disabled field, whose ground stays as chosen.
    TextColors colors{field.stroke(), field.fill()};
    if (field.useWindowsColors)
        colors = {GetSysColor(lit ? COLOR_HIGHLIGHTTEXT : COLOR_WINDOWTEXT),
                  GetSysColor(lit ? COLOR_HIGHLIGHT : COLOR_WINDOW)};
    else if (lit)
        colors = {wwComplementColor(colors.text), wwComplementColor(colors.background)};
    if (field.disabled)
        colors.text = field.useWindowsColors ? GetSysColor(COLOR_GRAYTEXT) : greyedOn(field.fill());
    return colors;
}

COLORREF wwComplementColor(COLORREF color)
{
    // Pure colours and those between two of them keep their strength.
    COLORREF strength = 0, absent = 0;
    bool sameStrength = true;
    for (int shift = 0; shift < 24; shift += 8) {
        const COLORREF part = color >> shift & 0xFF;
        // Holds while all parts that aren't zero are equal.
        sameStrength &= !part || !strength || part == strength;
        strength = part ? part : strength;
        // Puts a 1 into each part that is zero, so that one multiplication below fills just those.
        absent |= COLORREF(!part) << shift;
    }
    // 0x0000FF has strength 0xFF and absent 0x010100, which gives 0xFFFF00. 0x102030 has mixed
    // strengths and is simply inverted to 0xEFDFCF. Black has no strength, and white and greys
    // have nothing absent, so they are inverted as well.
    return strength && absent && sameStrength ? absent * strength : ~color & 0xFFFFFF;
}

Status drawLine(const CurrentText& text, DRAWCTX* ctx, int line, int top)
{
    return LinePainter(text, ctx, line, top).paint();
}

// For a combo box top and height don't count: all of the text rectangle is meant, less a unit at
// the left and top. The focus frame uses this too, so it lies exactly on the highlight.
RECT lineHighlightRect(const TextLines& text, int top, int height)
{
    const RECT area = text.textRect();
    const int unit = borderUnit();
    return pixelsBetween(text.field().dropDown ? RECT{area.left + unit, area.top + unit, area.right, area.bottom}
                                               : RECT{area.left, top, area.right + unit, top + height});
}

}
