// Where the text of the current record lies, and each of its lines.

#include "base/text/inner/lines.h"

#include "base/store/screen.h"
#include "base/text/inner/button.h"
#include "base/text/inner/caret.h"
#include "base/text/inner/linetable.h"
#include "base/text/inner/walker.h"
#include "util/units.h"

#include <algorithm>

namespace text {

namespace {

constexpr int gapBeforeDropButton = 60;
constexpr int shadowPixels = 4;

std::span<const TextLine> allLines()
{
    const LINETABLE* const table = wwContext().lines;
    return table ? std::span<const TextLine>(table->lines) : std::span<const TextLine>();
}

// The line of a combo box keeps clear of its highlight's edge.
int linesOffset() { return wwField().dropDown ? borderUnit() : 0; }

bool isScrolledSideways() { return scrollsSideways() && wwLine(0).first > 0; }

RECT withinText(RECT rect)
{
    const RECT area = wwTextRect();
    IntersectRect(&rect, &rect, &area);
    return rect;
}

}

int borderUnit() { return storeScreen.onePixelX; }

SIZE wwDropButtonSize()
{
    constexpr int arrowPixels = 9;
    const int side = (arrowPixels + (lookOf(&wwField()) == ControlLook::Chiselled ? 8 : 10)) * borderUnit();
    return {side, side};
}

RECT wwTextRect()
{
    const FieldRecord& field = wwField();
    const RECT bounds = widened(field.bounds.get());
    const int unit = borderUnit(), width = bounds.right - bounds.left, height = bounds.bottom - bounds.top;
    RECT insets;
    switch (field.border) {
    case BORDER_RECTANGLE:
        insets = {unit, unit, unit, unit};
        break;
    case BORDER_SCROLLING: {
        const bool hasBar = width >= storeScreen.scrollBarWidth && height >= storeScreen.scrollArrowHeight;
        insets = {unit, unit, hasBar ? storeScreen.scrollBarWidth : unit, unit};
        break;
    }
    case BORDER_SHADOWED:
        insets = {unit, unit, std::min(FmCXTtoPXT(shadowPixels), width / 4) + unit,
                  std::min(FmCYTtoPYT(shadowPixels), height / 4) + unit};
        break;
    case BORDER_RAISED:
    case BORDER_INSET:
        insets = {2 * unit, 2 * unit, 2 * unit, 2 * unit};
        break;
    }
    if (field.dropDown) {
        const int button = wwDropButtonSize().cx;
        insets.right = width < button ? unit : button + (field.selectsLines ? 0 : gapBeforeDropButton);
    }
    return {bounds.left + insets.left, bounds.top + insets.top, bounds.right - insets.right,
            bounds.bottom - insets.bottom};
}

int wwLineCount() { return std::max(int(allLines().size()), 1); }

TextLine wwLine(int line)
{
    return size_t(line) < allLines().size() ? allLines()[size_t(line)] : wwDefaultLineMetrics();
}

int wwNextLineStart(int line) { return line + 1 < wwLineCount() ? wwLine(line + 1).first : wwTextLength(); }

int wwLineTextEnd(int number)
{
    const TextLine line = wwLine(number);
    int end = line.end;
    if (end > line.first && wwTextCharAt(end - 1) == '\n') {
        end--;
        end -= end > line.first && wwTextCharAt(end - 1) == '\r';
    }
    return end;
}

int wwLineOfChar(int position)
{
    const auto lines = allLines();
    const auto behind = std::ranges::upper_bound(lines, position, {}, &TextLine::first);
    return std::max(int(behind - lines.begin()) - 1, 0);
}

int wwLineIndent(int line)
{
    return line == 0 || wwLine(line - 1).endsParagraph ? wwField().firstIndent : wwField().leftIndent;
}

Alignments wwLineAlignment(int line)
{
    const FieldRecord& field = wwField();
    if (field.noWrap || field.alignment > ALIGN_JUSTIFIED)
        return ALIGN_LEFT;
    if (field.alignment == ALIGN_JUSTIFIED && (wwLine(line).endsParagraph || wwLineTextEnd(line) < wwLine(line).end))
        return ALIGN_LEFT;
    return Alignments(field.alignment);
}

int wwTrailingBlankWidth(int line)
{
    const int first = wwLine(line).first, end = wwLineTextEnd(line);
    int from = end;
    while (from > first + 1 && wwTextCharAt(from - 1) == ' ')
        from--;
    if (from == end || isScrolledSideways())
        return 0;
    RunWalker walker;
    walker.start(from, end, 0);
    while (walker.next()) {}
    return walker.x();
}

int wwLineFreeSpace(int line)
{
    return isScrolledSideways() ? 0 : wwLine(line).available + wwTrailingBlankWidth(line) - wwLine(line).used;
}

int wwLineAlignOffset(int line)
{
    const Alignments alignment = wwLineAlignment(line);
    return alignment == ALIGN_RIGHT ? wwLineFreeSpace(line) : alignment == ALIGN_CENTER ? wwLineFreeSpace(line) / 2 : 0;
}

int wwLineLeft(int line) { return wwTextRect().left + linesOffset() + wwLineIndent(line) + wwLineAlignOffset(line); }

int wwLineTop(int line)
{
    if (line < wwField().topLine)
        return -1;
    if (line >= wwLineCount())
        return 0;
    return wwTextRect().top + linesOffset() + wwLinesHeight(wwField().topLine, line);
}

int wwLinesHeight(int from, int to)
{
    int height = 0;
    for (int line = std::max(from, 0); line < std::min(to, wwLineCount()); line++)
        height += wwLine(line).height();
    return height;
}

int wwLineAtY(int y)
{
    int line = std::min<int>(wwField().topLine, wwLineCount());
    for (int bottom = wwTextRect().top + linesOffset(); line < wwLineCount(); line++)
        if ((bottom += wwLine(line).height()) > y)
            break;
    return line;
}

RECT wwLinesRect(int firstLine, int lastLine)
{
    const auto [first, last] = std::minmax(firstLine, lastLine);
    const int topLine = wwField().topLine;
    if (last < topLine)
        return {};
    RECT rect = wwTextRect();
    const int top = rect.top + linesOffset();
    if (last < wwLineCount())
        rect.bottom = top + wwLinesHeight(topLine, last + 1);
    if (first > topLine)
        rect.top = top + wwLinesHeight(topLine, first);
    return withinText(rect);
}

RECT wwRangeRect(int from, int to)
{
    const auto [start, end] = std::minmax(from, to);
    const int first = wwLineOfChar(start), last = wwLineOfChar(std::max(start, end - 1));
    RECT rect = wwLinesRect(first, last);
    if (first == last) {
        rect.left = wwXOfChar(first, start);
        rect.right = wwXOfChar(first, end);
    }
    return withinText(rect);
}

}

RECT* wwGetTextRect(RECT* rect)
{
    *rect = text::wwContext().record ? text::wwTextRect() : RECT{};
    return rect;
}
