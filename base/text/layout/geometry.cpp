// Where a text lies, and each of its lines.

#include "base/text/inner/lines.h"

#include "base/model/engine.h"
#include "base/model/stored.h"
#include "base/store/screen.h"
#include "base/text/inner/button.h"
#include "base/text/inner/caret.h"
#include "base/text/inner/linetable.h"
#include "base/text/inner/walker.h"

#include <algorithm>

namespace base {
namespace {

// Turns the line table into positions: the rectangle inside a field's border, the lines within it,
// and back from a position or a y to a line. Vertical positions add up line heights from the top
// line that shows, while horizontal ones add indent and alignment to the text's left edge. Without
// a table the text counts as one line with default metrics, so callers need no special case for an
// empty text. Nothing here breaks lines; the answers are those of the last layout.
constexpr int gapBeforeDropButton = 60;
constexpr int shadowPixels = 4;

}

// The span looks into the table's vector, so it doesn't outlive a new layout.
std::span<const TextLine> TextLines::allLines() const
{
    const LINETABLE* const table = lineTable();
    return table ? std::span<const TextLine>(table->lines) : std::span<const TextLine>();
}

// The line of a combo box keeps clear of its highlight's edge.
int TextLines::linesOffset() const { return record_->dropDown ? borderUnit() : 0; }

bool TextLines::isScrolledSideways() const { return scrollsSideways() && line(0).first > 0; }

// Without any overlap, IntersectRect leaves an all-zero rectangle.
RECT TextLines::withinText(RECT rect) const
{
    const RECT area = textRect();
    IntersectRect(&rect, &rect, &area);
    return rect;
}

int borderUnit() { return storeScreen.onePixelX; }

RECT textRectOf(OP object)
{
    const FieldRecord& field = fieldOf(object);
    const RECT bounds = widened(field.bounds.get());
    const int unit = borderUnit(), width = bounds.right - bounds.left, height = bounds.bottom - bounds.top;
    RECT insets;
    switch (field.border) {
    case BORDER_RECTANGLE:
        insets = {unit, unit, unit, unit};
        break;
    case BORDER_SCROLLING: {
        // A field too small for the bar keeps a plain border on the right, so its text gets that
        // room.
        const bool hasBar = width >= storeScreen.scrollBarWidth && height >= storeScreen.scrollArrowHeight;
        insets = {unit, unit, hasBar ? storeScreen.scrollBarWidth : unit, unit};
        break;
    }
    case BORDER_SHADOWED:
        // In a small field the shadow takes at most a quarter of the side: with a unit of 15 and a
        // width of 200 it is 50, not 60, and the inset 65.
        insets = {unit, unit, std::min(shadowPixels * unit, width / 4) + unit,
                  std::min(shadowPixels * unit, height / 4) + unit};
        break;
    case BORDER_RAISED:
    case BORDER_INSET:
        insets = {2 * unit, 2 * unit, 2 * unit, 2 * unit};
        break;
    }
    // The button replaces the right inset that the border gave; the other three stay.
    if (field.dropDown) {
        const int button = dropButtonSizeOf(object).cx;
        insets.right = width < button ? unit : button + (field.selectsLines ? 0 : gapBeforeDropButton);
    }
    return {bounds.left + insets.left, bounds.top + insets.top, bounds.right - insets.right,
            bounds.bottom - insets.bottom};
}

SIZE dropButtonSizeOf(OP field)
{
    constexpr int arrowPixels = 9;
    const int side = (arrowPixels + (lookOf(field) == ControlLook::Chiselled ? 8 : 10)) * borderUnit();
    return {side, side};
}

int TextLines::lineCount() const { return std::max(int(allLines().size()), 1); }

// A negative number becomes a huge size_t, so it too gets the default line.
TextLine TextLines::line(int line) const
{
    return size_t(line) < allLines().size() ? allLines()[size_t(line)] : defaultLineMetrics();
}

// Not the same as line.end: in a field that doesn't wrap, the characters cut off at the right lie
// between the two.
int TextLines::nextLineStart(int number) const
{
    return number + 1 < lineCount() ? line(number + 1).first : textLength();
}

// For "ab" with CR LF from 0 to 4 this is 2. The checks against first keep it from reading into
// the line before.
int TextLines::lineTextEnd(int number) const
{
    const TextLine line = this->line(number);
    int end = line.end;
    if (end > line.first && textCharAt(end - 1) == '\n') {
        end--;
        end -= end > line.first && textCharAt(end - 1) == '\r';
    }
    return end;
}

int TextLines::lineOfChar(int position) const
{
    const auto lines = allLines();
    const auto behind = std::ranges::upper_bound(lines, position, {}, &TextLine::first);
    return std::max(int(behind - lines.begin()) - 1, 0);
}

// Must choose as LineSource::take does, which has subtracted the same indent from the line's
// available width.
int TextLines::lineIndent(int number) const
{
    return number == 0 || line(number - 1).endsParagraph ? record_->firstIndent : record_->leftIndent;
}

TextAlignment TextLines::lineAlignment(int number) const
{
    const FieldRecord& field = *record_;
    if (field.noWrap || field.alignment > ALIGN_JUSTIFIED)
        return ALIGN_LEFT;
    // The last line of a paragraph isn't stretched, nor is one that a lone LF ends; that one shows
    // by its text ending before the line does.
    if (field.alignment == ALIGN_JUSTIFIED && (line(number).endsParagraph || lineTextEnd(number) < line(number).end))
        return ALIGN_LEFT;
    return TextAlignment(field.alignment);
}

int TextLines::trailingBlankWidth(int number) const
{
    const int first = line(number).first, end = lineTextEnd(number);
    int from = end;
    // The line's first character is never counted, even if it is a blank.
    while (from > first + 1 && textCharAt(from - 1) == ' ')
        from--;
    if (from == end || isScrolledSideways())
        return 0;
    RunWalker walker(*this);
    walker.start(from, end, 0);
    while (walker.next()) {}
    return walker.x();
}

int TextLines::lineFreeSpace(int number) const
{
    // Blanks at the end don't push the text aside: of 3000 available and 2000 used, 100 of it
    // trailing blanks, 1100 is free, and centring moves the line by 550.
    return isScrolledSideways() ? 0 : line(number).available + trailingBlankWidth(number) - line(number).used;
}

int TextLines::lineAlignOffset(int line) const
{
    const TextAlignment alignment = lineAlignment(line);
    return alignment == ALIGN_RIGHT ? lineFreeSpace(line) : alignment == ALIGN_CENTER ? lineFreeSpace(line) / 2 : 0;
}

int TextLines::lineLeft(int line) const
{
    return textRect().left + linesOffset() + lineIndent(line) + lineAlignOffset(line);
}

// Neither -1, for a line scrolled off above, nor 0, for one behind the last, is a position.
int TextLines::lineTop(int line) const
{
    if (line < topLine())
        return -1;
    if (line >= lineCount())
        return 0;
    return textRect().top + linesOffset() + linesHeight(topLine(), line);
}

int TextLines::linesHeight(int from, int to) const
{
    int height = 0;
    for (int number = std::max(from, 0); number < std::min(to, lineCount()); number++)
        height += line(number).height();
    return height;
}

// A y on the edge between two lines belongs to the lower. Above the text it gives the top line,
// below the last line lineCount().
int TextLines::lineAtY(int y) const
{
    int number = std::min(topLine(), lineCount());
    for (int bottom = textRect().top + linesOffset(); number < lineCount(); number++)
        if ((bottom += line(number).height()) > y)
            break;
    return number;
}

RECT TextLines::linesRect(int firstLine, int lastLine) const
{
    const auto [first, last] = std::minmax(firstLine, lastLine);
    const int shown = topLine();
    if (last < shown)
        return {};
    RECT rect = textRect();
    const int top = rect.top + linesOffset();
    // A last line beyond the table leaves the bottom at the text's edge, which includes the empty
    // space below the lines.
    if (last < lineCount())
        rect.bottom = top + linesHeight(shown, last + 1);
    if (first > shown)
        rect.top = top + linesHeight(shown, first);
    return withinText(rect);
}

RECT TextLines::rangeRect(int from, int to) const
{
    const auto [start, end] = std::minmax(from, to);
    const int first = lineOfChar(start), last = lineOfChar(std::max(start, end - 1));
    RECT rect = linesRect(first, last);
    if (first == last) {
        rect.left = xOfChar(first, start);
        rect.right = xOfChar(first, end);
    }
    return withinText(rect);
}

RECT* wwGetTextRect(OP field, RECT* rect)
{
    *rect = storedAt<FieldRecord>(field) ? textRectOf(field) : RECT{};
    return rect;
}

}
