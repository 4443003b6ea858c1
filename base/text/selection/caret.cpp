// Caret and selection of the field with the focus: where they lie, and what a change of the focus does to them.
//
// The text may have shrunk behind their back. Placing the caret cuts both to it.

#include "base/text/inner/caret.h"

#include "base/display/view.h"
#include "base/model/context.h"
#include "base/model/instance.h"
#include "base/text/inner/formats.h"
#include "base/text/inner/gestures.h"

#include <climits>

namespace base {
namespace {

// Keeps the anchor, the caret, its line and its pixel place in step with the text and its layout.
// These lie in the TEXTSELSTATE of the instance, which belongs to the field with the focus, so
// setSelection, placeCaret and caretRect return early for another field. A new position is stored
// first; placeCaret then cuts it, settles the line and has putCaret store the pixels, from which
// caretRect works out what shows. focusChange begins a fresh selection when a field gets the
// focus, and adapts the old one when just the level changes.
constexpr uint16_t endOfText = 0xFFFF;

uint16_t positionIn(uint16_t given, int limit)
{
    // Read as signed, so that a position from 0x8000 up counts as negative and becomes 0. With a
    // limit of 10, 25 gives 10, 0xFFFE gives 0 and 0xFFFF gives 10.
    return uint16_t(given == endOfText ? limit : std::clamp<int>(int16_t(given), 0, limit));
}

void damageSelected(const TextLines& text)
{
    // The highlight of a list comes from marks in the line table, which anchor and caret do not
    // describe, so the whole field is drawn again.
    if (text.actsAsList())
        text.damageAll();
    else if (text.isFocusField())
        text.damageChars(text.selection().anchor, text.selection().caret);
}

void loseFocus(CurrentText& text, FocusLevel level)
{
    if (text.scrollsSideways())
        (void)text.setFirstVisible(0);
    if (level != FocusLevel::Inactive)
        damageSelected(text);
}

void resetSelection(CurrentText& text, FocusLevel before)
{
    // Clearing the whole state also lets go of a held scroll bar. The caret then starts at the top
    // line and not at character 0, so that it is in view without scrolling.
    TEXTSELSTATE& selection = text.selection() = {};
    selection.caretLine = text.topLine();
    selection.anchor = selection.caret = uint16_t(text.line(selection.caretLine).first);
    text.orderSelection();
    text.placeCaret(selection.caretLine);
    if (!text.actsAsList())
        return;
    // With several choices there is no one line to go to, and the caret line stays the top line.
    const int chosen = text.field().selectsSeveral ? -1 : text.firstSelectedLine();
    text.selectCaretLine(chosen >= 0 ? chosen : selection.caretLine);
    if (before != FocusLevel::Inactive)
        text.damageAll();
}

void changeLevel(CurrentText& text, FocusLevel before, FocusLevel now)
{
    if (!text.actsAsList()) {
        // Selected characters show at every level but Inactive, so other changes of level leave
        // the picture as it is.
        if (before == FocusLevel::Inactive || now == FocusLevel::Inactive)
            damageSelected(text);
        return;
    }
    const int chosen = text.field().selectsSeveral ? -1 : text.firstSelectedLine();
    const bool moves = chosen >= 0 && chosen != text.selection().caretLine;
    if (moves)
        text.selectCaretLine(chosen);
    if (moves || before == FocusLevel::WithCaret || now == FocusLevel::WithCaret)
        damageSelected(text);
}

}

void CurrentText::putCaret(int number, int x)
{
    TEXTSELSTATE& selection = this->selection();
    // A line scrolled off above gets a top one pixel over the text area and no height. caretRect
    // takes that as out of view and hides the caret.
    const bool shows = number >= topLine();
    selection.caretX = selection.targetX = x;
    selection.caretLineTop = shows ? lineTop(number) : textRect().top - 1;
    selection.caretLineHeight = shows ? line(number).height() : 0;
    selection.caretMidY = selection.caretLineTop + selection.caretLineHeight / 2;
}

// Behind a line break stands only the end of a selection that includes it.
bool CurrentText::holdsCaret(int number, const TEXTSELSTATE& selection) const
{
    // In a list selectCaretLine puts the caret at the start of the next line, and that position
    // must still count as this line.
    const int last = actsAsList()             ? nextLineStart(number)
        : selection.caret != selection.anchor ? line(number).end
                                              : lineTextEnd(number);
    return number >= 0 && number < lineCount() && selection.caret >= line(number).first && selection.caret <= last;
}

bool CurrentText::selectionShown() const
{
    return isFocusField() && storeContext.instance->focus.level != FocusLevel::Inactive;
}

bool isInEditState() { return storeContext.instance && storeContext.instance->view->authorMode; }

// In author mode a list behaves as plain text, so that its characters can be selected and edited.
bool TextLines::actsAsList() const { return record_->selectsLines && !isInEditState(); }

Status CurrentText::setSelection(uint32_t packed)
{
    if (!isFocusField())
        return Status::Ok;
    TRY(ensureLayout());
    TEXTSELSTATE& selection = this->selection();
    const int anchorBefore = selection.anchor, caretBefore = selection.caret;
    // Both halves 0xFFFF drop the selection and leave the caret where it is. One half alone with
    // that value means the end of the text.
    if (packed == MAKELONG(endOfText, endOfText)) {
        selection.anchor = selection.caret;
    } else {
        // A single line that cannot scroll sideways never shows what lies behind its end, so a
        // position may not go there.
        const int limit = record_->singleLine && !scrollsSideways() ? this->line(0).end : textLength();
        selection.anchor = positionIn(LOWORD(packed), limit);
        selection.caret = positionIn(HIWORD(packed), limit);
    }
    if (selectionShown())
        damageSelection(anchorBefore, caretBefore, selection.anchor, selection.caret);

    if (const TextLine line = this->line(0);
        scrollsSideways() && (std::max(selection.anchor, selection.caret) > line.end || selection.anchor < line.first))
        TRY(setFirstVisible(selection.anchor < textLength() ? selection.anchor : 0));
    placeCaret(lineOfChar(selection.caret));
    scrollToCaret();
    return Status::Ok;
}

void CurrentText::orderSelection()
{
    if (!isFocusField())
        return;
    TEXTSELSTATE& selection = this->selection();
    // Anchor 9 and caret 4 give start 4 and end 9. The anchor and caret themselves keep the
    // direction of the selection.
    std::tie(selection.selectionStart, selection.selectionEnd) = std::minmax(selection.anchor, selection.caret);
}

void CurrentText::placeCaret(int number)
{
    if (!isFocusField())
        return;
    TEXTSELSTATE& selection = this->selection();
    const auto length = uint16_t(textLength());
    selection.caret = std::min(selection.caret, length);
    selection.anchor = std::min(selection.anchor, length);
    if (record_->singleLine) {
        storeTopLine(0);
        // A paste or a script may bring a line break. What was typed behind it would never show.
        if (selection.anchor == selection.caret)
            selection.anchor = selection.caret =
                uint16_t(std::min<size_t>(selection.caret, text().find_first_of("\r\n")));
        // A stale layout still has the old line end, which must not pull back a caret that has
        // moved on with new text.
        if (!scrollsSideways() && selection.caret > line(0).end && !record_->layoutStale) {
            selection.anchor = selection.caret = uint16_t(lineTextEnd(0));
            setInsertFont(*this, 0);
        }
    }
    // Where a line wraps, one position is both the end of a line and the start of the next. The
    // caller's line is kept if it can hold the caret; otherwise the position decides.
    selection.caretLine = holdsCaret(number, selection) ? number : lineOfChar(selection.caret);
    putCaret(selection.caretLine, xOfChar(selection.caretLine, selection.caret));
}

void CurrentText::caretLineFromPos()
{
    if (!isFocusField())
        return;
    const TEXTSELSTATE& selection = this->selection();
    const int number = lineOfChar(selection.caret);
    const bool upper = number > 0 && line(number - 1).end == selection.caret && selection.caret >= selection.anchor;
    placeCaret(upper ? number - 1 : number);
}

void CurrentText::caretFromPoint(int x, int y)
{
    if (!isFocusField())
        return;
    const int under = record_->singleLine ? 0 : lineAtY(y);
    const int line = std::min(under, lineCount() - 1);
    // This may scroll, so it comes before the caret's pixels are stored. mouseDown compares the
    // top line to learn of it.
    if (line > topLine() && line == lastVisibleLine())
        revealLastLine();
    // A point below the last line means the end of that line, whatever its x.
    const CharPlace place = charFromX(line, under > line ? INT_MAX : x);
    selection().caret = uint16_t(place.position);
    selection().caretLine = line;
    putCaret(line, place.x);
}

void CurrentText::caretRect()
{
    if (!isFocusField())
        return;
    TEXTSELSTATE& selection = this->selection();
    const RECT area = textRect();
    const int top = selection.caretLineTop, unit = borderUnit();
    selection.caretPlace = {selection.caretX, top};
    // An empty size means that no caret shows, and it stays so at the early return below.
    selection.caretSize = {};
    if (top < area.top || top >= area.bottom || area.right - area.left < unit || isDragging() || !record_->visible
        || actsAsList())
        return;
    // In an area from 0 to 100 with a unit of 2, the caret goes no further right than 98. The
    // width test above keeps the limits of the clamp in order.
    selection.caretPlace.x = std::clamp(selection.caretX, area.left, area.right - unit);
    selection.caretSize = {unit, std::min(selection.caretLineHeight, area.bottom - top)};
}

int focusChange(CurrentText& text, FocusChange kind, FocusLevel before, FocusLevel now)
{
    if (kind == FocusChange::Refresh)
        return 1;
    if (kind != FocusChange::NewLevel)
        forgetGestures();
    // A disabled field cannot get the focus in either mode. If it already has it, it keeps it
    // through a change of level in author mode alone.
    const bool refuses = text.field().disabled && (kind == FocusChange::Got || !isInEditState());
    if (kind == FocusChange::Lost || refuses || !text.isFocusField()) {
        loseFocus(text, now);
        return 0;
    }
    if (kind == FocusChange::Got)
        resetSelection(text, before);
    else
        changeLevel(text, before, now);
    return before == FocusLevel::WithCaret;
}

}
