// Moves the top line of the current text, or the first character of a single line.

#include "base/text/inner/scrolling.h"

#include "base/text/inner/caret.h"
#include "base/text/inner/gestures.h"
#include "base/text/inner/linetable.h"
#include "base/text/inner/painting.h"

namespace text {

namespace {

int topLine() { return wwField().topLine; }
int lastLine() { return wwLineCount() - 1; }
// Other fields scroll on until their last line is the top line.
bool endsAtBottom() { return wwField().noWrap && wwField().selectsLines; }

bool moveTopLine(int line)
{
    if (line == topLine())
        return false;
    wwField().topLine = uint16_t(line);
    wwDamageScrollLines();
    if (wwIsFocusField()) {
        // Moves up and down aim at the same place afterwards.
        TEXTSELSTATE& selection = wwSelection();
        const TEXTSELSTATE before = selection;
        wwPlaceCaret(selection.caretLine);
        selection.targetX = before.targetX;
        selection.caretMidY = before.caretMidY;
    }
    return true;
}

bool scrollTo(int line)
{
    const bool moved = moveTopLine(line);
    if (!moved)
        disarmLimitBeep();
    return moved;
}

void moveCaret(int position, int line)
{
    if (!wwIsFocusField())
        return;
    wwSelection().caret = uint16_t(position);
    wwPlaceCaret(line);
}

// Leaves a quarter of the width ahead of the caret, so that typing doesn't scroll at every key.
void scrollSidewaysTo(int caret)
{
    const int width = wwLine(0).available;
    if (caret < wwLine(0).first)
        (void)wwSetFirstVisible(wwCharLeftOf(caret, width / 4));
    else if (caret > wwLine(0).end)
        (void)wwSetFirstVisible(std::max(wwCharLeftOf(caret, width * 3 / 4), wwLine(0).first));
    // Line breaks and tabs, which take another width there.
    while (caret > wwLine(0).end && wwLine(0).end > wwLine(0).first)
        if (wwSetFirstVisible(wwLine(0).end) != Status::Ok)
            return;
}

int topLineForCaret(const TEXTSELSTATE& selection)
{
    const int line = selection.caretLine, firstCut = wwLastVisibleLine();
    if (line <= firstCut)
        return wwTopLineShowing(line);
    const int first = wwLineOfChar(selection.selectionStart);
    const int last = std::max(wwLineOfChar(selection.selectionEnd), line);
    const bool showsAll =
        !wwActsAsList() && selection.anchor != selection.caret && wwLinesHeight(first, last + 1) <= wwTextHeight();
    return showsAll ? first : std::min(line, wwLastTopLine());
}

int topLineEndingWith(int line)
{
    int room = wwTextHeight() - wwLine(line).height();
    while (line > 0 && (room -= wwLine(line - 1).height()) >= 0)
        line--;
    return line;
}

}

int wwLastVisibleLine()
{
    int line = std::min(topLine(), lastLine());
    for (int room = wwTextHeight(); line < wwLineCount() && (room -= wwLine(line).height()) >= 0;)
        line++;
    return line == topLine() && line < lastLine() ? line + 1 : line;
}

int wwTopLineShowing(int line) { return line <= topLine() ? line : std::max(topLine(), topLineEndingWith(line)); }

int wwTopLineForEnd() { return topLineEndingWith(lastLine()); }

int wwLastTopLine() { return endsAtBottom() ? wwTopLineForEnd() : lastLine(); }

int wwLineAfterHeight(int from, int height)
{
    while (from < lastLine() && (height -= wwLine(from).height()) > 0)
        from++;
    return from;
}

int wwLineBeforeHeight(int line, int height)
{
    while (line > 0 && (height -= wwLine(line).height()) > 0)
        line--;
    return line == topLine() && line > 0 ? line - 1 : line;
}

void wwSetTopLine(int line) { moveTopLine(std::min<int>(uint16_t(line), wwLastTopLine())); }

bool wwScrollLineDown() { return scrollTo(topLine() < wwLastTopLine() ? topLine() + 1 : topLine()); }

bool wwScrollLineUp() { return scrollTo(std::max(topLine() - 1, 0)); }

bool wwScrollPageDown() { return scrollTo(std::max(topLine(), std::min(wwLastVisibleLine(), wwLastTopLine()))); }

bool wwScrollPageUp() { return scrollTo(wwLineBeforeHeight(topLine(), wwTextHeight())); }

void wwRevealLastLine()
{
    if (wwField().singleLine)
        wwScrollToEnd();
    else if (const int line = wwLastVisibleLine(); line < wwLineCount())
        moveTopLine(wwTopLineShowing(line));
}

void wwScrollToStart()
{
    moveTopLine(0);
    moveCaret(0, 0);
}

void wwScrollToEnd()
{
    if (wwField().singleLine)
        return moveCaret(wwLineTextEnd(0), 0);
    if (wwLastVisibleLine() <= lastLine())
        moveTopLine(wwLastTopLine());
    moveCaret(wwTextLength(), lastLine());
}

bool wwCaretLineUp()
{
    if (wwField().singleLine)
        wwScrollToStart();
    else
        wwScrollLineUp();
    return true;
}

bool wwCaretPageDown()
{
    if (wwField().singleLine) {
        wwScrollToEnd();
        return true;
    }
    if (topLine() >= lastLine()) {
        if (wwActsAsList() || !wwIsFocusField() || wwSelection().caret >= wwTextLength())
            disarmLimitBeep();
        else
            wwScrollToEnd();
        return true;
    }
    if (endsAtBottom() && wwLastVisibleLine() > lastLine()) {
        disarmLimitBeep();
        return false;
    }
    if (const int line = std::min(wwLastVisibleLine(), wwLastTopLine()); line < lastLine())
        moveTopLine(line);
    else
        wwScrollToEnd();
    return true;
}

bool wwCaretPageUp()
{
    if (topLine() > 0)
        return wwScrollPageUp();
    if (!wwField().singleLine && (!wwIsFocusField() || wwSelection().caretLine == 0)) {
        disarmLimitBeep();
        return false;
    }
    wwScrollToStart();
    return true;
}

void wwScrollToCaret(Clamp clamp)
{
    if (!wwIsFocusField() || wwEnsureLayout() != Status::Ok)
        return;
    TEXTSELSTATE& selection = wwSelection();
    if (clamp == Clamp::ToLine && cutsLines())
        for (uint16_t* const end : {&selection.caret, &selection.anchor})
            *end = std::min(*end, uint16_t(wwLine(wwLineOfChar(*end)).end));
    wwPlaceCaret(selection.caretLine);
    wwOrderSelection();
    if (scrollsSideways())
        scrollSidewaysTo(selection.caret);
    else if (moveTopLine(topLineForCaret(selection)))
        wwPlaceCaret(selection.caretLine);
}

Status wwSetFirstVisible(int position)
{
    position = std::clamp(position, 0, wwTextLength());
    if (!scrollsSideways() || position == wwLine(0).first)
        return Status::Ok;
    ensureLineTable().lines[0].first = position;
    const Status laidOut = wwLayoutLines();
    wwDamageAll();
    return laidOut;
}

}
