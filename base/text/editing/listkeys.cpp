// The keys of a list: they move its focus line, and the selection with it.

#include "base/text/inner/editing.h"

#include "base/store/focus.h"
#include "base/store/storemessage.h"
#include "base/text/inner/lines.h"
#include "base/text/inner/painting.h"
#include "base/text/inner/scrolling.h"
#include "platform/input.h"

#include <algorithm>

namespace text {

namespace {

// The focus line moves as far as the text does, and where that stays, to its end.
int lineAfterPaging(int line, bool (*scroll)(), int end)
{
    const int top = wwField().topLine;
    scroll();
    return wwField().topLine == top ? end : line + wwField().topLine - top;
}

int lineForKey(int key, int line)
{
    const int last = wwLineCount() - 1;
    switch (key) {
    case VK_PRIOR:
        return lineAfterPaging(line, wwScrollPageUp, 0);
    case VK_NEXT:
        return lineAfterPaging(line, wwScrollPageDown, last);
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

void showSelected(int line, bool selected)
{
    wwSetLineSelected(line, selected);
    wwDamageLines(line, line);
}

}

void wwListKey(StoreMessage message, uint8_t code)
{
    const bool typed = message == StoreMessage::Character;
    if (wwTextLength() == 0 || (!typed && (code < VK_PRIOR || code > VK_DOWN)))
        return;
    const int old = wwSelection().caretLine;
    const bool several = wwField().selectsSeveral;
    if (typed && several && code == ' ') {
        showSelected(old, !wwLine(old).selected);
        return;
    }

    const int line = std::clamp(typed ? wwFindLineByChar(code, old) : lineForKey(code, old), 0, wwLineCount() - 1);
    const bool follows = typed || wwLine(old).selected;
    wwMoveFocusLine(line);
    if (!several && follows) {
        if (const int selected = wwFirstSelectedLine(); selected >= 0)
            showSelected(selected, false);
        showSelected(line, true);
    }
}

}
