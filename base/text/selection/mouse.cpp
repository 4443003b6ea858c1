// Selecting with the mouse: by characters, by words after a double click, by lines in a list.

#include "base/text/inner/caret.h"

#include "base/display/geometry.h"
#include "base/model/context.h"
#include "base/model/instance.h"
#include "base/tables/storemessage.h"
#include "base/text/inner/formats.h"
#include "base/text/inner/gestures.h"
#include "base/text/inner/scrolling.h"
#include "base/text/inner/snapshots.h"
#include "platform/input.h"

namespace base {
namespace {

// Turns presses, moves, releases and scroll ticks into a selection in the field with the focus.
// mouseMessage and dragScrollStep first make a MouseStep, which keeps the state before the
// message; press, mouseDrag or a scroll step then changes it, and finish damages the difference
// and packs the answer. Between messages the one Drag remembers what the press began: the last
// point, the first word and a line just revealed. mouseDrag answers which edge the mouse has
// passed, and dragScrollStep takes such an edge, scrolls, and repeats the drag from the remembered
// point.
struct Span {
    int from, to;
};

struct Drag {
    // The drag is shared by all instances. forgetGestures compares this, so that one instance does
    // not end the drag of another.
    CDBID instance = 0;
    bool going = false;
    bool beepsAtLimit = false;
    POINT point;
    std::optional<Span> firstWord;  // stays selected while the selection grows by words
    // The press has brought this line into view, above the mouse. That still means it, until it has left it.
    std::optional<int> revealed;
};

Drag drag;

Span wordAt(const TextLines& text, int position)
{
    Span word{wordStart(text, position), wordEnd(text, position)};
    if (word.from == word.to && word.to < text.textLength())
        word.to += 2;  // a double-byte character
    // Without wrapping, a word may run on behind the end of the line that shows, and is cut there.
    // The maximum keeps the span from turning round.
    if (text.field().singleLine || text.field().noWrap)
        word.to = std::max(word.from, std::min(word.to, text.line(text.selection().caretLine).end));
    return word;
}

void select(CurrentText& text, int anchor, int caret)
{
    text.selection().anchor = uint16_t(anchor);
    text.selection().caret = uint16_t(caret);
    text.caretLineFromPos();
}

void growByWords(CurrentText& text)
{
    const int caret = text.selection().caret;
    const auto [from, to] = *drag.firstWord;
    // The anchor changes sides so that the first word stays selected. With the first word 10 to
    // 15, a caret in a word 2 to 6 selects from 15 back to 2, and one in a word 18 to 22 selects
    // from 10 to 22.
    if (caret < from)
        select(text, to, wordAt(text, caret).from);
    else
        select(text, from, caret > to ? wordAt(text, caret).to : to);
}

DragEdge mouseDrag(CurrentText& text, POINT point)
{
    // Stored before it is cut to the field, since mouseUp compares it and dragScrollStep drags
    // from it again.
    drag.point = point;
    if (text.selection().scrollBarHeld) {
        scrollBarDrag(text, point.x, point.y);
        return DragEdge::Inside;
    }
    const FieldRecord& field = text.field();
    const RECT area = text.textRect();
    DragEdge edge = DragEdge::Inside;
    const auto keepWithin = [&](auto& value, int least, int most) {
        // With limits 10 and 109, a value of 130 becomes 109 and the edge is Behind.
        edge = value < least ? DragEdge::Before : value > most ? DragEdge::Behind : DragEdge::Inside;
        value = std::max(least, std::min<int>(value, most));
    };
    // One direction counts: up and down with several lines, left and right with sideways
    // scrolling. A single line that does not scroll stays Inside.
    if (!field.singleLine)
        keepWithin(point.y, area.top, area.bottom - 1);
    else if (text.scrollsSideways())
        keepWithin(point.x, area.left + field.firstIndent, area.right - field.rightIndent);
    // A line that shows in part comes into view with the next tick, however often the mouse moves until then.
    if (const int partial = text.lastVisibleLine(); edge == DragEdge::Behind && partial < text.lineCount())
        point.y = std::min<int>(point.y, text.lineTop(partial) - 1);
    if (drag.revealed) {
        const int top = text.lineTop(*drag.revealed);
        if (edge == DragEdge::Inside && point.y >= top)
            point.y = std::min<int>(point.y, top + text.line(*drag.revealed).height() - 1);
        else
            drag.revealed.reset();
    }
    text.caretFromPoint(point.x, point.y);
    if (drag.firstWord)
        growByWords(text);
    return edge;
}

void mouseDown(CurrentText& text, POINT point, unsigned keys)
{
    TEXTSELSTATE& selection = text.selection();
    setInsertFont(text, 0);
    selection.hotwordCached = false;
    const int topLine = text.topLine();
    text.caretFromPoint(point.x, point.y);
    // A changed top line means that caretFromPoint has scrolled the pressed line up, away from
    // under the mouse.
    if (text.topLine() != topLine)
        drag.revealed = selection.caretLine;
    // With Shift the anchor stays, and the press extends the selection.
    if (!(keys & MK_SHIFT))
        selection.anchor = selection.caret;
}

void selectWord(CurrentText& text)
{
    const int anchor = text.selection().anchor, caret = text.selection().caret;
    const Span word = wordAt(text, caret);
    if (anchor > word.to)
        select(text, anchor, word.from);
    else
        select(text, std::min(anchor, word.from), word.to);
    // An anchor outside the word, as after Shift, becomes an empty span, so that growing by words
    // turns about that point. Anchor 30 and word 10 to 15 select from 30 to 10 and keep 30 as the
    // fixed end.
    if (text.selection().anchor != text.selection().caret)
        drag.firstWord = anchor < word.from || anchor > word.to ? Span{anchor, anchor} : word;
}

// False: outside the field.
bool press(CurrentText& text, StoreMessage message, POINT point, unsigned keys)
{
    if (const RECT rect = GraphicGetDrawRect(&text.field()); !PtInRect(&rect, point))
        return false;
    wwUndoEndGroup();
    // The button may have gone up without our hearing of it.
    if (std::exchange(text.selection().scrollBarHeld, false))
        text.damageScrollBar();
    drag = {.instance = storeContext.instance->handle,
            .going = true,
            .beepsAtLimit = !text.field().dropDown,
            .point = point,
            .firstWord = {},
            .revealed = message == StoreMessage::MouseDown ? std::nullopt : drag.revealed};
    if (scrollBarPress(text, point.x, point.y))
        return true;
    if (message == StoreMessage::MouseDown)
        mouseDown(text, point, keys);
    else if (!text.actsAsList())
        selectWord(text);
    return true;
}

void mouseUp(CurrentText& text, POINT point)
{
    // The release may come at a point that no move has reported, and then counts as one last move.
    if (text.selection().scrollBarHeld)
        scrollBarRelease(text, point.y);
    else if (drag.going && point != drag.point)
        mouseDrag(text, point);
    // The second press of a double click is for the same line.
    const std::optional<int> revealed = drag.revealed;
    drag = {};
    drag.revealed = revealed;
}

void stepBack(CurrentText& text)
{
    const int first = text.line(0).first;
    // Sideways it goes back by a quarter of the width, but by one character at least, or a wide
    // character could hold it in place. From 12 that is 11, or 10 if byte 11 is a trail byte.
    const bool moved = text.scrollsSideways() ? first > 0
            && text.setFirstVisible(
                   std::min(first - 1 - text.isTrailByte(first - 1), text.charLeftOf(first, text.textWidth() / 4)))
                == Status::Ok
                                              : text.topLine() > 0 && text.scrollLineUp();
    // The exchange lets one drag beep once, however many ticks follow at the limit.
    if (!moved && std::exchange(drag.beepsAtLimit, false))
        MessageBeep(0);
}

void stepOn(CurrentText& text)
{
    if (!text.scrollsSideways()) {
        if (text.lastVisibleLine() < text.lineCount())
            text.scrollLineDown();
    } else if (const TextLine line = text.line(0); line.end < text.textLength()) {
        const int quarter = text.charFromX(0, text.lineLeft(0) + text.textWidth() / 4).position;
        (void)text.setFirstVisible(std::max(quarter, line.first + 1));
    }
}

// Remembers how things stood before a message, and damages what it has changed.
class MouseStep {
public:
    explicit MouseStep(CurrentText& text) : text_(text) {}

    uint32_t finish(bool pressed, uint16_t result) const
    {
        if (!text_.actsAsList())
            text_.damageSelection(before_.anchor, before_.caret, text_.selection().anchor, text_.selection().caret);
        else if (!text_.selection().scrollBarHeld && (pressed || dragged_) && !text_.text().empty())
            followCaretLine(pressed);
        text_.orderSelection();
        const int topLine = text_.topLine();
        // The high word is the new top line, or 0xFFFF if it has not changed.
        return MAKELONG(result, topLine == topLine_ ? 0xFFFF : topLine);
    }

private:
    void followCaretLine(bool pressed) const
    {
        const int line = text_.selection().caretLine;
        // The mouse has set just the caret; this makes the selection cover the whole line again.
        text_.selectCaretLine(line);
        if (!pressed && line == before_.caretLine)
            return;
        if (!text_.field().selectsSeveral) {
            // The old choice is damaged before its mark goes, because afterwards firstSelectedLine
            // would no longer find it.
            text_.damageFocusLine(text_.firstSelectedLine(), -1);
            text_.clearSelectedLines();
            text_.setLineSelected(line, true);
        } else if (pressed) {
            // With several choices a press turns the line's mark over, while dragging on moves the
            // caret line alone.
            text_.setLineSelected(line, !text_.line(line).selected);
        }
        text_.damageFocusLine(before_.caretLine, line);
    }

    CurrentText& text_;
    const TEXTSELSTATE before_ = text_.selection();
    const int topLine_ = text_.topLine();
    // Asked before the message is handled, since mouseUp clears the drag before finish runs.
    const bool dragged_ = drag.going && !before_.scrollBarHeld;
};

}

bool isDragging() { return drag.going; }

void forgetGestures()
{
    if (drag.instance != storeContext.instance->handle)
        return;
    drag = {};
    forgetBarGesture();
}

void disarmLimitBeep() { drag.beepsAtLimit = false; }

uint32_t mouseMessage(CurrentText& text, StoreMessage message, POINT point, unsigned keys)
{
    if (!text.isFocusField())
        return 0;
    const MouseStep step(text);
    if (message == StoreMessage::MouseMove)
        return step.finish(false, uint16_t(drag.going ? mouseDrag(text, point) : DragEdge::Inside));
    if (message == StoreMessage::MouseUp) {
        mouseUp(text, point);
        return step.finish(false, 0);
    }
    const bool inside = press(text, message, point, keys);
    // The second press of a double click does not count as pressed, or it would turn the mark of a
    // list line back again.
    return step.finish(inside && message == StoreMessage::MouseDown, inside);
}

uint32_t dragScrollStep(CurrentText& text, DragEdge edge)
{
    if (!text.isFocusField())
        return 0;
    const MouseStep step(text);
    if (text.selection().scrollBarHeld) {
        scrollBarRepeat(text);
    } else if (drag.going && (edge == DragEdge::Before || edge == DragEdge::Behind)) {
        // Scrolling comes first; the drag from the old point then picks up the text that has moved
        // under a resting mouse.
        edge == DragEdge::Before ? stepBack(text) : stepOn(text);
        mouseDrag(text, drag.point);
    }
    return step.finish(false, 0);
}

}
