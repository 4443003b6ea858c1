// The keys of a text that is edited, and the moves of its caret.

#include "base/text/inner/editing.h"

#include "base/model/focus.h"
#include "base/tables/storemessage.h"
#include "platform/input.h"
#include "platform/text.h"

#include <algorithm>

namespace base {
namespace {

// Turns the keys and characters that reach an edited text into moves of its caret or changes of
// its letters. editKey is the way in: characters go through takeCharacter to typeChar, Backspace
// and Delete to deleteAtCaret, and the rest to moveByKey, which picks a move for the key. Moves
// set the caret and its line; moveByKey saves the old anchor and caret first, then settles the new
// anchor, scrolls and repaints. Positions are byte offsets, and charBefore, charAfter and
// wordBoundary keep a step from ending inside a double-byte character or a "\r\n" pair.
constexpr char noBreakSpace = '\xA0';

bool isBlank(const StoredText& text, int position)
{
    // The no-break space isn't among these, so words that it joins are crossed as one.
    return std::string_view(" \r\n\t").find(char(text.textCharAt(position))) != std::string_view::npos;
}

int wordBoundary(const StoredText& text, int position, Towards side)
{
    const int length = text.textLength();
    const auto isLetter = [&](int at) {
        // Neither half of a double-byte character counts as a letter, so wordBoundary steps over
        // such characters one at a time, not in runs.
        return !isBlank(text, at) && !text.isTrailByte(at + 1) && !text.isTrailByte(at);
    };
    if (side == Towards::Left) {
        while (position > 0 && isBlank(text, position - 1))
            position--;
        if (position > 0 && !isLetter(position - 1))
            return charBefore(text, position);
        while (position > 0 && isLetter(position - 1))
            position--;
        return position;
    }

    int end = position;
    if (text.isTrailByte(end + 1))
        end = charAfter(text, end);
    else
        while (end < length && isLetter(end))
            end++;
    int next = end;
    while (next < length && isBlank(text, next))
        next++;
    // Blanks that end the text are a stop of their own. In "ab cd  ", a step from 0 gives 3, from
    // 3 gives 5, the end of the word, and only the next one gives 7.
    return next == length && end > position ? end : next;
}

void moveCaret(CurrentText& text, int position, int line)
{
    // The anchor isn't set here: moveByKey does that after the move, when it knows whether Shift
    // holds it.
    text.selection().caret = uint16_t(position);
    text.selection().caretLine = line;
    text.placeCaret(line);
}

// From a selection to its edge, as everywhere.
int nextPosition(const CurrentText& text, Towards side, Modifiers modifiers)
{
    // Shift and Control step from the caret even when something is selected; a plain arrow only
    // drops the selection and lands on its edge.
    const TextRange selected = selectionRange(text);
    if (selected.isEmpty() || modifiers.shift || modifiers.control)
        return stepFrom(text, text.selection().caret, side, modifiers.step());
    return side == Towards::Left ? selected.from : selected.to;
}

void moveLeft(CurrentText& text, Modifiers modifiers)
{
    const int position = nextPosition(text, Towards::Left, modifiers);
    const int line = text.lineOfChar(position);
    // A position in the hidden rest of a cut line is drawn back to the last place that shows. The
    // line is looked up before that, from the position as it was stepped to.
    moveCaret(text, text.cutsLines() ? std::min(position, text.lineTextEnd(line)) : position, line);
}

void moveRight(CurrentText& text, Modifiers modifiers)
{
    int position = nextPosition(text, Towards::Right, modifiers);
    // Over the rest of a paragraph, which a field without wrap hides.
    if (const int line = text.lineOfChar(position); text.cutsLines() && position > text.lineTextEnd(line))
        position = line + 1 < text.lineCount() ? text.nextLineStart(line) : text.lineTextEnd(line);
    // Looked up again, since the position may have gone on to the next line.
    moveCaret(text, position, text.lineOfChar(position));
}

void moveByLine(CurrentText& text, int step)
{
    const int line = text.selection().caretLine + step, x = text.selection().targetX;
    // With no line to go to the caret stays, but moveByKey still drops the selection unless Shift
    // is down.
    if (text.field().singleLine || line < 0 || line >= text.lineCount())
        return;
    text.setTopLine(text.topLineShowing(line));
    moveCaret(text, text.charFromX(line, x).position, line);
}

// The caret keeps its place in the field while the text moves under it.
void moveByPage(CurrentText& text, bool (CurrentText::*scroll)())
{
    // The caret has to be in view first, or its place in the field would be no place to return to
    // after the scrolling.
    text.scrollToCaret();
    const TEXTSELSTATE& state = text.selection();
    // Copied before the scrolling, because state refers to the live selection. Half the line's
    // height aims at the middle of the line, away from its neighbours.
    const POINT place{state.targetX, state.caretLineTop + state.caretLineHeight / 2};
    const int caret = state.caret;
    // At either end the scrolling takes the caret along itself.
    if ((text.*scroll)() && state.caret == caret)
        text.caretFromPoint(place.x, place.y);
}

Status moveHome(CurrentText& text, bool ofText)
{
    if (text.scrollsSideways())
        TRY(text.setFirstVisible(0));
    // Without ofText the line is the one that the caret was last put on, not one looked up from
    // its position.
    const int line = ofText ? 0 : text.selection().caretLine;
    moveCaret(text, text.line(line).first, line);
    return Status::Ok;
}

void moveEnd(CurrentText& text, bool ofText)
{
    const int line = ofText ? text.lineCount() - 1 : text.selection().caretLine;
    // A text that scrolls sideways goes to its very end, with or without ofText.
    moveCaret(text, text.scrollsSideways() ? text.textLength() : text.lineTextEnd(line), line);
}

Status moveByKey(CurrentText& text, int key, Modifiers modifiers)
{
    // The virtual keys from VK_PRIOR to VK_DOWN are the two paging keys, End, Home and the four
    // arrows. Other keys leave here before endTyping, so they don't break the typing's undo group
    // or its pending format.
    if (key < VK_PRIOR || key > VK_DOWN)
        return Status::Ok;
    TEXTSELSTATE& state = text.selection();
    const int oldAnchor = state.anchor, oldCaret = state.caret;
    endTyping(text);
    switch (key) {
    case VK_PRIOR:
    case VK_NEXT:
        moveByPage(text, key == VK_PRIOR ? &CurrentText::caretPageUp : &CurrentText::caretPageDown);
        break;
    case VK_HOME:
        TRY(moveHome(text, modifiers.control));
        break;
    case VK_END:
        moveEnd(text, modifiers.control);
        break;
    case VK_LEFT:
        moveLeft(text, modifiers);
        break;
    case VK_RIGHT:
        moveRight(text, modifiers);
        break;
    default:
        moveByLine(text, key == VK_UP ? -1 : 1);
    }
    // With Shift the anchor goes back to where it was before the key, whatever the move did to it;
    // without, it joins the caret and the selection is empty.
    state.anchor = uint16_t(modifiers.shift ? oldAnchor : state.caret);
    text.scrollToCaret();
    text.damageSelection(oldAnchor, oldCaret, state.anchor, state.caret);
    return Status::Ok;
}

Status takeCharacter(CurrentText& text, char byte, Modifiers modifiers)
{
    char& heldLeadByte = text.selection().heldLeadByte;
    // The held byte is taken out before typing, so a character that is refused doesn't leave half
    // of itself for the next one.
    if (const char lead = std::exchange(heldLeadByte, 0))
        return typeChar(text, std::string{lead, byte});
    if (IsDBCSLeadByte(uint8_t(byte))) {
        heldLeadByte = byte;
        return Status::Ok;
    }
    // Shift+Enter becomes a lone '\n', which typeChar inserts as it is, while a plain '\r' becomes
    // "\r\n" there.
    if (byte == ' ' && modifiers.shift && modifiers.control)
        byte = noBreakSpace;
    else if (byte == '\r' && modifiers.shift)
        byte = '\n';
    return typeChar(text, {&byte, 1});
}

}

Status editKey(CurrentText& text, StoreMessage message, uint8_t code, Modifiers modifiers)
{
    if (message == StoreMessage::Character)
        return takeCharacter(text, char(code), modifiers);
    // A key that comes between the two bytes of a character gives up the first.
    text.selection().heldLeadByte = 0;
    if (text.textLength() == 0)
        return Status::Ok;
    // Backspace acts here, as a key. The control character that Windows sends after it is dropped
    // by typeChar.
    return code == VK_BACK  ? deleteAtCaret(text, Towards::Left, modifiers.step())
        : code == VK_DELETE ? deleteAtCaret(text, Towards::Right, modifiers.step())
                            : moveByKey(text, code, modifiers);
}

int charBefore(const StoredText& text, int position)
{
    if (position <= 0)
        return 0;
    // In "a\r\n" the step back from 3 goes to 1, over both bytes of the line end.
    const bool isPair = text.isTrailByte(position - 1) || textOf(text, {0, position}).ends_with("\r\n");
    return position - (isPair ? 2 : 1);
}

int charAfter(const StoredText& text, int position)
{
    const bool isPair = text.isTrailByte(position + 1) || textOf(text, {position, position + 2}) == "\r\n";
    // The limit matters at the end of the text, where position + 1 would already lie outside.
    return std::min(position + (isPair ? 2 : 1), text.textLength());
}

// The arrow keys and deleteAtCaret both step through here, so a key deletes just what the caret
// would have crossed.
int stepFrom(const StoredText& text, int position, Towards side, Step step)
{
    return step == Step::Word   ? wordBoundary(text, position, side)
        : side == Towards::Left ? charBefore(text, position)
                                : charAfter(text, position);
}

}
