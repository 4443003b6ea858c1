// The keys of a text that is edited, and the moves of its caret.

#include "base/text/inner/editing.h"

#include "base/store/focus.h"
#include "base/store/storemessage.h"
#include "base/text/inner/linetable.h"
#include "base/text/inner/painting.h"
#include "base/text/inner/scrolling.h"
#include "platform/input.h"
#include "platform/text.h"

#include <algorithm>

namespace text {

namespace {

constexpr char noBreakSpace = '\xA0';

// The first half of a double-byte character, until the second comes; else 0.
char heldLeadByte = 0;

bool isBlank(int position)
{
    return std::string_view(" \r\n\t").find(char(wwTextCharAt(position))) != std::string_view::npos;
}
bool isDoubleByte(int position) { return wwIsTrailByte(position + 1); }

void moveCaret(int position, int line)
{
    wwSelection().caret = uint16_t(position);
    wwSelection().caretLine = line;
    wwPlaceCaret(line);
}

void wwMoveLeft(bool byWord)
{
    const int caret = wwSelection().caret;
    const int position = byWord ? wwWordBoundary(caret, Direction::Left) : wwCharBefore(caret);
    const int line = wwLineOfChar(position);
    moveCaret(cutsLines() ? std::min(position, wwLineTextEnd(line)) : position, line);
}

void wwMoveRight(bool byWord)
{
    const int caret = wwSelection().caret;
    int position = byWord ? wwWordBoundary(caret, Direction::Right) : wwCharAfter(caret);
    // Over the rest of a paragraph, which a field without wrap hides.
    if (const int line = wwLineOfChar(position); cutsLines() && position > wwLineTextEnd(line))
        position = line + 1 < wwLineCount() ? wwNextLineStart(line) : wwLineTextEnd(line);
    moveCaret(position, wwLineOfChar(position));
}

void moveByLine(int step)
{
    const int line = wwSelection().caretLine + step, x = wwSelection().targetX;
    if (wwField().singleLine || line < 0 || line >= wwLineCount())
        return;
    wwSetTopLine(wwTopLineShowing(line));
    moveCaret(wwCharFromX(line, x).position, line);
}

// The caret keeps its place in the field while the text moves under it.
void moveByPage(bool (*scroll)())
{
    wwScrollToCaret();
    const TEXTSELSTATE& state = wwSelection();
    const POINT place{state.targetX, state.caretLineTop + state.caretLineHeight / 2};
    const int caret = state.caret;
    // At either end the scrolling takes the caret along itself.
    if (scroll() && state.caret == caret)
        wwCaretFromPoint(place.x, place.y);
}

Status wwMoveHome(bool ofText)
{
    if (scrollsSideways())
        TRY(wwSetFirstVisible(0));
    const int line = ofText ? 0 : wwSelection().caretLine;
    moveCaret(wwLine(line).first, line);
    return Status::Ok;
}

void wwMoveEnd(bool ofText)
{
    const int line = ofText ? wwLineCount() - 1 : wwSelection().caretLine;
    moveCaret(scrollsSideways() ? wwTextLength() : wwLineTextEnd(line), line);
}

Status moveByKey(int key, Modifiers modifiers)
{
    if (key < VK_PRIOR || key > VK_DOWN)
        return Status::Ok;
    TEXTSELSTATE& state = wwSelection();
    const int oldAnchor = state.anchor, oldCaret = state.caret;
    wwEndTyping();
    switch (key) {
    case VK_PRIOR:
    case VK_NEXT:
        moveByPage(key == VK_PRIOR ? wwCaretPageUp : wwCaretPageDown);
        break;
    case VK_HOME:
        TRY(wwMoveHome(modifiers.control));
        break;
    case VK_END:
        wwMoveEnd(modifiers.control);
        break;
    case VK_LEFT:
        wwMoveLeft(modifiers.control);
        break;
    case VK_RIGHT:
        wwMoveRight(modifiers.control);
        break;
    default:
        moveByLine(key == VK_UP ? -1 : 1);
    }
    state.anchor = uint16_t(modifiers.shift ? oldAnchor : state.caret);
    wwScrollToCaret();
    wwDamageSelection(oldAnchor, oldCaret, state.anchor, state.caret);
    return Status::Ok;
}

Status takeCharacter(char byte, Modifiers modifiers)
{
    if (const char lead = std::exchange(heldLeadByte, 0))
        return wwTypeChar(std::string{lead, byte});
    if (IsDBCSLeadByte(uint8_t(byte))) {
        heldLeadByte = byte;
        return Status::Ok;
    }
    if (byte == ' ' && modifiers.shift && modifiers.control)
        byte = noBreakSpace;
    else if (byte == '\r' && modifiers.shift)
        byte = '\n';
    return wwTypeChar({&byte, 1});
}

}

Status wwEditKey(StoreMessage message, uint8_t code, Modifiers modifiers)
{
    if (message == StoreMessage::Character)
        return takeCharacter(char(code), modifiers);
    heldLeadByte = 0;
    if (wwTextLength() == 0)
        return Status::Ok;
    return code == VK_BACK ? wwDeleteBack() : code == VK_DELETE ? wwDeleteForward() : moveByKey(code, modifiers);
}

int wwCharBefore(int position)
{
    if (position <= 0)
        return 0;
    const bool isPair = wwIsTrailByte(position - 1) || wwTextOf({0, position}).ends_with("\r\n");
    return position - (isPair ? 2 : 1);
}

int wwCharAfter(int position)
{
    const bool isPair = isDoubleByte(position) || wwTextOf({position, position + 2}) == "\r\n";
    return std::min(position + (isPair ? 2 : 1), wwTextLength());
}

int wwWordBoundary(int position, Direction direction)
{
    const int length = wwTextLength();
    const auto isLetter = [](int at) { return !isBlank(at) && !isDoubleByte(at) && !wwIsTrailByte(at); };
    if (direction == Direction::Left) {
        while (position > 0 && isBlank(position - 1))
            position--;
        if (position > 0 && !isLetter(position - 1))
            return wwCharBefore(position);
        while (position > 0 && isLetter(position - 1))
            position--;
        return position;
    }

    int end = position;
    if (isDoubleByte(end))
        end = wwCharAfter(end);
    else
        while (end < length && isLetter(end))
            end++;
    int next = end;
    while (next < length && isBlank(next))
        next++;
    return next == length && end > position ? end : next;
}

}
