// Selecting with the mouse: by characters, by words after a double click, by lines in a list.

#include "base/text/inner/caret.h"

#include "base/display/geometry.h"
#include "base/text/inner/formats.h"
#include "base/text/inner/gestures.h"
#include "base/text/inner/linetable.h"
#include "base/text/inner/painting.h"
#include "base/text/inner/scrolling.h"
#include "base/text/inner/snapshots.h"
#include "platform/input.h"

namespace text {

namespace {

struct Span {
    int from, to;
};

struct Drag {
    bool going = false;
    bool beepsAtLimit = false;
    POINT point;
    std::optional<Span> firstWord;  // stays selected while the selection grows by words
};

Drag drag;

Span wordAt(int position)
{
    Span word{wwWordStart(position), wwWordEnd(position)};
    if (word.from == word.to && word.to < wwTextLength())
        word.to += 2;  // a double-byte character
    if (wwField().singleLine || wwField().noWrap)
        word.to = std::max(word.from, std::min(word.to, wwLine(wwSelection().caretLine).end));
    return word;
}

void select(int anchor, int caret)
{
    wwSelection().anchor = uint16_t(anchor);
    wwSelection().caret = uint16_t(caret);
    wwCaretLineFromPos();
}

void growByWords()
{
    const int caret = wwSelection().caret;
    const auto [from, to] = *drag.firstWord;
    if (caret < from)
        select(to, wordAt(caret).from);
    else
        select(from, caret > to ? wordAt(caret).to : to);
}

DragEdge wwMouseDrag(POINT point)
{
    drag.point = point;
    if (wwSelection().scrollBarHeld) {
        wwScrollBarDrag(point.x, point.y);
        return DragEdge::Inside;
    }
    const FieldRecord& field = wwField();
    const RECT area = wwTextRect();
    DragEdge edge = DragEdge::Inside;
    const auto keepWithin = [&](auto& value, int least, int most) {
        edge = value < least ? DragEdge::Before : value > most ? DragEdge::Behind : DragEdge::Inside;
        value = std::max(least, std::min<int>(value, most));
    };
    if (!field.singleLine)
        keepWithin(point.y, area.top, area.bottom - 1);
    else if (scrollsSideways())
        keepWithin(point.x, area.left + field.firstIndent, area.right - field.rightIndent);
    wwCaretFromPoint(point.x, point.y);
    if (drag.firstWord)
        growByWords();
    return edge;
}

void wwMouseDown(POINT point, unsigned keys)
{
    TEXTSELSTATE& selection = wwSelection();
    wwSetInsertFont(0);
    selection.hotwordCached = false;
    wwCaretFromPoint(point.x, point.y);
    if (!(keys & MK_SHIFT))
        selection.anchor = selection.caret;
}

void wwSelectWord()
{
    const int anchor = wwSelection().anchor, caret = wwSelection().caret;
    const Span word = wordAt(caret);
    if (anchor > word.to)
        select(anchor, word.from);
    else
        select(std::min(anchor, word.from), word.to);
    if (wwSelection().anchor != wwSelection().caret)
        drag.firstWord = anchor < word.from || anchor > word.to ? Span{anchor, anchor} : word;
}

// False: outside the field.
bool press(StoreMessage message, POINT point, unsigned keys)
{
    if (const RECT rect = GraphicGetDrawRect(&wwField()); !PtInRect(&rect, point))
        return false;
    wwUndoEndGroup();
    // The button may have gone up without our hearing of it.
    if (std::exchange(wwSelection().scrollBarHeld, false))
        wwDamageScrollBar();
    drag = {.going = true, .beepsAtLimit = !wwField().dropDown, .point = point, .firstWord = {}};
    if (wwScrollBarPress(point.x, point.y))
        return true;
    if (message == StoreMessage::MouseDown)
        wwMouseDown(point, keys);
    else if (!wwActsAsList())
        wwSelectWord();
    return true;
}

void wwMouseUp(POINT point)
{
    if (wwSelection().scrollBarHeld)
        wwScrollBarRelease(point.x, point.y);
    else if (drag.going && point != drag.point)
        wwMouseDrag(point);
    drag = {};
}

void stepBack()
{
    const int first = wwLine(0).first;
    const bool moved = scrollsSideways() ? first > 0
            && wwSetFirstVisible(std::min(first - 1 - wwIsTrailByte(first - 1), wwCharLeftOf(first, wwTextWidth() / 4)))
                == Status::Ok
                                         : wwField().topLine > 0 && wwScrollLineUp();
    if (!moved && std::exchange(drag.beepsAtLimit, false))
        MessageBeep(0);
}

void stepOn()
{
    if (!scrollsSideways()) {
        if (wwLastVisibleLine() < wwLineCount())
            wwScrollLineDown();
    } else if (const TextLine line = wwLine(0); line.end < wwTextLength()) {
        const int quarter = wwCharFromX(0, wwLineLeft(0) + wwTextWidth() / 4).position;
        (void)wwSetFirstVisible(std::max(quarter, line.first + 1));
    }
}

// Remembers how things stood before a message, and damages what it has changed.
class MouseStep {
public:
    uint32_t finish(bool pressed, uint16_t result) const
    {
        if (!wwActsAsList())
            wwDamageSelection(before_.anchor, before_.caret, wwSelection().anchor, wwSelection().caret);
        else if (!wwSelection().scrollBarHeld && (pressed || dragged_) && !wwText().empty())
            followCaretLine(pressed);
        wwOrderSelection();
        const int topLine = wwField().topLine;
        return MAKELONG(result, topLine == topLine_ ? 0xFFFF : topLine);
    }

private:
    void followCaretLine(bool pressed) const
    {
        const int line = wwSelection().caretLine;
        wwSelectCaretLine(line);
        if (!pressed && line == before_.caretLine)
            return;
        if (!wwField().selectsSeveral) {
            wwDamageFocusLine(wwFirstSelectedLine(), -1);
            wwClearSelectedLines();
            wwSetLineSelected(line, true);
        } else if (pressed) {
            wwSetLineSelected(line, !wwLine(line).selected);
        }
        wwDamageFocusLine(before_.caretLine, line);
    }

    const TEXTSELSTATE before_ = wwSelection();
    const int topLine_ = wwField().topLine;
    const bool dragged_ = drag.going && !before_.scrollBarHeld;
};

}

bool isDragging() { return drag.going; }

void forgetGestures()
{
    drag = {};
    forgetBarGesture();
}

void disarmLimitBeep() { drag.beepsAtLimit = false; }

uint32_t wwMouseMessage(StoreMessage message, POINT point, unsigned keys)
{
    if (!wwIsFocusField())
        return 0;
    const MouseStep step;
    if (message == StoreMessage::MouseMove)
        return step.finish(false, uint16_t(drag.going ? wwMouseDrag(point) : DragEdge::Inside));
    if (message == StoreMessage::MouseUp) {
        wwMouseUp(point);
        return step.finish(false, 0);
    }
    const bool inside = press(message, point, keys);
    return step.finish(inside && message == StoreMessage::MouseDown, inside);
}

uint32_t wwDragScrollStep(DragEdge edge)
{
    if (!wwIsFocusField())
        return 0;
    const MouseStep step;
    if (wwSelection().scrollBarHeld) {
        wwScrollBarRepeat();
    } else if (drag.going && (edge == DragEdge::Before || edge == DragEdge::Behind)) {
        edge == DragEdge::Before ? stepBack() : stepOn();
        // A step of one line: following the mouse mustn't scroll a second time for a line that shows in part.
        POINT point = drag.point;
        if (const int partial = wwLastVisibleLine(); edge == DragEdge::Behind && partial < wwLineCount())
            point.y = std::min<int>(point.y, wwLineTop(partial) - 1);
        const POINT mouse = drag.point;
        wwMouseDrag(point);
        drag.point = mouse;
    }
    return step.finish(false, 0);
}

}
