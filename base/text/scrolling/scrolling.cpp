// Moves the top line of a text, or the first character of a single line.

#include "base/text/inner/caret.h"

#include "base/text/inner/gestures.h"
#include "base/text/inner/linetable.h"

namespace base {

// Other fields scroll on until their last line is the top line.
bool CurrentText::endsAtBottom() const { return record_->noWrap && record_->selectsLines; }

// Takes the line as given, so callers limit it first. The answer tells whether it differs from the
// present top line.
bool CurrentText::moveTopLine(int line)
{
    if (line == topLine())
        return false;
    storeTopLine(line);
    damageScrollLines();
    if (isFocusField()) {
        // Moves up and down aim at the same place afterwards.
        TEXTSELSTATE& selection = this->selection();
        const TEXTSELSTATE before = selection;
        placeCaret(selection.caretLine);
        selection.targetX = before.targetX;
        selection.caretMidY = before.caretMidY;
    }
    return true;
}

bool CurrentText::scrollTo(int line)
{
    const bool moved = moveTopLine(line);
    if (!moved)
        disarmLimitBeep();
    return moved;
}

void CurrentText::moveCaret(int position, int line)
{
    // The selection belongs to the focus field; others have no caret to move.
    if (!isFocusField())
        return;
    selection().caret = uint16_t(position);
    placeCaret(line);
}

// Leaves a quarter of the width ahead of the caret, so that typing doesn't scroll at every key.
void CurrentText::scrollSidewaysTo(int caret)
{
    // In a width of 400 the caret aims at 100 from the left edge when it went out on the left, and
    // at 300 when on the right. There the maximum keeps the text from moving back.
    const int width = line(0).available;
    if (caret < line(0).first)
        (void)setFirstVisible(charLeftOf(caret, width / 4));
    else if (caret > line(0).end)
        (void)setFirstVisible(std::max(charLeftOf(caret, width * 3 / 4), line(0).first));
    // Line breaks and tabs, which take another width there.
    while (caret > line(0).end && line(0).end > line(0).first)
        if (setFirstVisible(line(0).end) != Status::Ok)
            return;
}

int CurrentText::topLineForCaret(const TEXTSELSTATE& selection) const
{
    const int line = selection.caretLine, firstCut = lastVisibleLine();
    // A line above, in view or just cut off needs the smallest move. One further down gets a fresh
    // view, with the whole selection if it fits.
    if (line <= firstCut)
        return topLineShowing(line);
    const int first = lineOfChar(selection.selectionStart);
    const int last = std::max(lineOfChar(selection.selectionEnd), line);
    const bool showsAll =
        !actsAsList() && selection.anchor != selection.caret && linesHeight(first, last + 1) <= textHeight();
    // The end of the text fills the field: a last line alone would look as if the rest were gone.
    return std::min(showsAll ? first : line, topLineEndingWith(lastLine()));
}

int CurrentText::topLineEndingWith(int number) const
{
    int room = textHeight() - line(number).height();
    while (number > 0 && (room -= line(number - 1).height()) >= 0)
        number--;
    return number;
}

int CurrentText::lastVisibleLine() const
{
    int number = std::min(topLine(), lastLine());
    for (int room = textHeight(); number < lineCount() && (room -= line(number).height()) >= 0;)
        number++;
    // A top line taller than the field counts as seen, or paging down would stay on it.
    return number == topLine() && number < lastLine() ? number + 1 : number;
}

int CurrentText::topLineShowing(int line) const
{
    // Going down, the text moves just until the line is whole; going up, the line becomes the top
    // line.
    return line <= topLine() ? line : std::max(topLine(), topLineEndingWith(line));
}

int CurrentText::lastTopLine() const { return endsAtBottom() ? topLineEndingWith(lastLine()) : lastLine(); }

int CurrentText::lineBeforeHeight(int number, int height) const
{
    while (number > 0 && (height -= line(number).height()) > 0)
        number--;
    // Past a tall line it goes back by at least one.
    return number == topLine() && number > 0 ? number - 1 : number;
}

// The cast makes -1 into 65535, which the minimum turns into the last possible top line.
void CurrentText::setTopLine(int line) { moveTopLine(std::min<int>(uint16_t(line), lastTopLine())); }

bool CurrentText::scrollLineDown() { return scrollTo(topLine() < lastTopLine() ? topLine() + 1 : topLine()); }

bool CurrentText::scrollLineUp() { return scrollTo(std::max(topLine() - 1, 0)); }

// The line that was cut becomes the top line. The maximum keeps a text that is already past its
// last top line from moving up.
bool CurrentText::scrollPageDown() { return scrollTo(std::max(topLine(), std::min(lastVisibleLine(), lastTopLine()))); }

bool CurrentText::scrollPageUp() { return scrollTo(lineBeforeHeight(topLine(), textHeight())); }

void CurrentText::revealLastLine()
{
    if (record_->singleLine)
        scrollToEnd();
    else if (const int line = lastVisibleLine(); line < lineCount())
        moveTopLine(topLineShowing(line));
}

void CurrentText::scrollToStart()
{
    moveTopLine(0);
    moveCaret(0, 0);
}

void CurrentText::scrollToEnd()
{
    if (record_->singleLine)
        return moveCaret(lineTextEnd(0), 0);
    // When the end is in view the text stays, and only the caret moves.
    if (lastVisibleLine() <= lastLine())
        moveTopLine(lastTopLine());
    moveCaret(textLength(), lastLine());
}

bool CurrentText::caretPageDown()
{
    if (record_->singleLine) {
        scrollToEnd();
        return true;
    }
    // The last line is on top already, so what is left is to take the caret to the end of the
    // text, unless it is there.
    if (topLine() >= lastLine()) {
        if (actsAsList() || !isFocusField() || selection().caret >= textLength())
            disarmLimitBeep();
        else
            scrollToEnd();
        return true;
    }
    if (endsAtBottom() && lastVisibleLine() > lastLine()) {
        disarmLimitBeep();
        return false;
    }
    // A next page that would begin with the last line goes to the end instead, caret included.
    if (const int line = std::min(lastVisibleLine(), lastTopLine()); line < lastLine())
        moveTopLine(line);
    else
        scrollToEnd();
    return true;
}

bool CurrentText::caretPageUp()
{
    if (topLine() > 0)
        return scrollPageUp();
    // At the top, a caret in a lower line still goes to the start; from the first line there is
    // nothing left to do.
    if (!record_->singleLine && (!isFocusField() || selection().caretLine == 0)) {
        disarmLimitBeep();
        return false;
    }
    scrollToStart();
    return true;
}

void CurrentText::scrollToCaret(Clamp clamp)
{
    // The line table must be up to date before positions are looked up in it.
    if (!isFocusField() || ensureLayout() != Status::Ok)
        return;
    TEXTSELSTATE& selection = this->selection();
    // What a cut line doesn't show can't hold the caret or the anchor, so both go back to its end.
    if (clamp == Clamp::ToLine && cutsLines())
        for (uint16_t* const end : {&selection.caret, &selection.anchor})
            *end = std::min(*end, uint16_t(line(lineOfChar(*end)).end));
    // Both calls come before topLineForCaret(), which reads the caret's line and the ordered ends
    // of the selection.
    placeCaret(selection.caretLine);
    orderSelection();
    // After a move the caret is placed once more, for moveTopLine() has put back the old aim for
    // moves up and down.
    if (scrollsSideways())
        scrollSidewaysTo(selection.caret);
    else if (moveTopLine(topLineForCaret(selection)))
        placeCaret(selection.caretLine);
}

Status CurrentText::setFirstVisible(int position)
{
    position = std::clamp(position, 0, textLength());
    if (!scrollsSideways() || position == line(0).first)
        return Status::Ok;
    ensureLineTable().lines[0].first = position;
    const Status laidOut = layoutLines();
    damageAll();
    return laidOut;
}

}
