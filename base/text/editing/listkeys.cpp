// The keys of a list: they move its focus line, and the selection with it.

#include "base/text/inner/editing.h"

#include "base/model/focus.h"
#include "base/tables/storemessage.h"
#include "base/text/inner/lines.h"
#include "platform/input.h"

#include <algorithm>

namespace base {
namespace {

// The focus line moves as far as the text does, and where that stays, to its end.
int lineAfterPaging(CurrentText& text, int line, bool (CurrentText::*scroll)(), int end)
{
    const int top = text.topLine();
    (text.*scroll)();
    return text.topLine() == top ? end : line + text.topLine() - top;
}

// The result may be -1 or one past the last line; listKey brings it back into range. Right and
// Down share the default.
int lineForKey(CurrentText& text, int key, int line)
{
    const int last = text.lineCount() - 1;
    switch (key) {
    case VK_PRIOR:
        return lineAfterPaging(text, line, &CurrentText::scrollPageUp, 0);
    case VK_NEXT:
        return lineAfterPaging(text, line, &CurrentText::scrollPageDown, last);
    case VK_HOME:
        return 0;
    case VK_END:
        return last;
    case VK_LEFT:
    case VK_UP:
        return line - 1;
    default:
        return line + 1;
    }
}

int lineForLetter(const CurrentText& text, char letter, int line)
{
    const auto lineText = [&](int number) {
        const int first = text.line(number).first;
        return textOf(text, {first, text.nextLineStart(number)});
    };
    // Enter looks for nothing and stays on its line, which listKey then selects.
    const int found = letter == '\r' ? -1 : typedIntoList.find(letter, text.lineCount(), line, lineText);
    return found < 0 ? line : found;
}

void showSelected(TextLines& text, int line, bool selected)
{
    text.setLineSelected(line, selected);
    text.damageLines(line, line);
}

}

// One for all lists, so it holds what was typed last in whichever list had the keys.
TypedBeginning typedIntoList;

void listKey(CurrentText& text, StoreMessage message, uint8_t code)
{
    const bool typed = message == StoreMessage::Character;
    // Escape and the like choose nothing.
    const bool isForList = typed ? code >= ' ' || code == '\r' : code >= VK_PRIOR && code <= VK_DOWN;
    if (text.textLength() == 0 || !isForList)
        return;
    const int old = text.selection().caretLine;
    const bool several = text.field().selectsSeveral;
    // Where several lines can be selected, Space switches the focus line on or off and forgets the
    // letters typed so far. In other lists it is a letter to look for.
    if (typed && several && code == ' ') {
        showSelected(text, old, !text.line(old).selected);
        typedIntoList = {};
        return;
    }

    const int line =
        std::clamp(typed ? lineForLetter(text, char(code), old) : lineForKey(text, code, old), 0, text.lineCount() - 1);
    // Read before the focus moves. An arrow key takes the selection along only from a selected
    // line, while a typed character selects the line it finds.
    const bool follows = typed || text.line(old).selected;
    text.moveFocusLine(line);
    if (!several && follows) {
        // The old line is cleared before the new one is set, or the search for the first selected
        // line could find the new one. With several selectable, only the focus has moved.
        if (const int selected = text.firstSelectedLine(); selected >= 0)
            showSelected(text, selected, false);
        showSelected(text, line, true);
    }
}

}
