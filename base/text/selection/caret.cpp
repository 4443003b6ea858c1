// Caret and selection of the field with the focus: where they lie, and what a change of the focus does to them.
//
// The text may have shrunk behind their back. Placing the caret cuts both to it.

#include "base/text/inner/caret.h"

#include "base/display/view.h"
#include "base/store/context.h"
#include "base/store/instance.h"
#include "base/text/inner/formats.h"
#include "base/text/inner/gestures.h"
#include "base/text/inner/linetable.h"
#include "base/text/inner/painting.h"
#include "base/text/inner/scrolling.h"

#include <climits>

namespace text {

namespace {

constexpr uint16_t endOfText = 0xFFFF;

int putCaret(int line, int x)
{
    if (!wwIsFocusField())
        return x;
    TEXTSELSTATE& selection = wwSelection();
    const bool shows = line >= wwField().topLine;
    selection.caretX = selection.targetX = x;
    selection.caretLineTop = shows ? wwLineTop(line) : wwTextRect().top - 1;
    selection.caretLineHeight = shows ? wwLine(line).height() : 0;
    selection.caretMidY = selection.caretLineTop + selection.caretLineHeight / 2;
    return x;
}

// Behind a line break stands only the end of a selection that includes it.
bool holdsCaret(int line, const TEXTSELSTATE& selection)
{
    const int last = wwActsAsList()           ? wwNextLineStart(line)
        : selection.caret != selection.anchor ? wwLine(line).end
                                              : wwLineTextEnd(line);
    return line >= 0 && line < wwLineCount() && selection.caret >= wwLine(line).first && selection.caret <= last;
}

uint16_t positionIn(uint16_t given, int limit)
{
    return uint16_t(given == endOfText ? limit : std::clamp<int>(int16_t(given), 0, limit));
}

void damageSelected()
{
    if (wwActsAsList())
        wwDamageAll();
    else if (wwIsFocusField())
        wwDamageChars(wwSelection().anchor, wwSelection().caret);
}

void loseFocus(FocusLevel level)
{
    if (scrollsSideways())
        (void)wwSetFirstVisible(0);
    if (level != FocusLevel::Inactive)
        damageSelected();
}

void resetSelection(FocusLevel before)
{
    TEXTSELSTATE& selection = wwSelection() = {};
    selection.caretLine = wwField().topLine;
    selection.anchor = selection.caret = uint16_t(wwLine(selection.caretLine).first);
    wwOrderSelection();
    wwPlaceCaret(selection.caretLine);
    if (!wwActsAsList())
        return;
    const int chosen = wwField().selectsSeveral ? -1 : wwFirstSelectedLine();
    wwSelectCaretLine(chosen >= 0 ? chosen : selection.caretLine);
    if (before != FocusLevel::Inactive)
        wwDamageAll();
}

void changeLevel(FocusLevel before, FocusLevel now)
{
    if (!wwActsAsList()) {
        if (before == FocusLevel::Inactive || now == FocusLevel::Inactive)
            damageSelected();
        return;
    }
    const int chosen = wwField().selectsSeveral ? -1 : wwFirstSelectedLine();
    const bool moves = chosen >= 0 && chosen != wwSelection().caretLine;
    if (moves)
        wwSelectCaretLine(chosen);
    if (moves || before == FocusLevel::WithCaret || now == FocusLevel::WithCaret)
        damageSelected();
}

}

bool wwIsFocusField() { return wwContext().record && !wwContext().addressesItems && FocusIsObject(wwContext().record); }

TEXTSELSTATE& wwSelection() { return storeContext.instance->text; }

bool wwSelectionShown() { return wwIsFocusField() && storeContext.instance->focus.level != FocusLevel::Inactive; }

bool wwInEditState() { return storeContext.instance && storeContext.instance->view->authorMode; }

bool wwActsAsList() { return wwField().selectsLines && !wwInEditState(); }

uint32_t wwGetSelection() { return wwIsFocusField() ? MAKELONG(wwSelection().anchor, wwSelection().caret) : 0; }

Status wwSetSelection(uint32_t packed)
{
    if (!wwIsFocusField())
        return Status::Ok;
    TRY(wwEnsureLayout());
    TEXTSELSTATE& selection = wwSelection();
    const int anchorBefore = selection.anchor, caretBefore = selection.caret;
    if (packed == MAKELONG(endOfText, endOfText)) {
        selection.anchor = selection.caret;
    } else {
        const int limit = wwField().singleLine && !scrollsSideways() ? wwLine(0).end : wwTextLength();
        selection.anchor = positionIn(LOWORD(packed), limit);
        selection.caret = positionIn(HIWORD(packed), limit);
    }
    if (wwSelectionShown())
        wwDamageSelection(anchorBefore, caretBefore, selection.anchor, selection.caret);

    if (const TextLine line = wwLine(0);
        scrollsSideways() && (std::max(selection.anchor, selection.caret) > line.end || selection.anchor < line.first))
        TRY(wwSetFirstVisible(selection.anchor < wwTextLength() ? selection.anchor : 0));
    wwPlaceCaret(wwLineOfChar(selection.caret));
    wwScrollToCaret();
    return Status::Ok;
}

void wwOrderSelection()
{
    if (!wwIsFocusField())
        return;
    TEXTSELSTATE& selection = wwSelection();
    std::tie(selection.selectionStart, selection.selectionEnd) = std::minmax(selection.anchor, selection.caret);
}

int wwPlaceCaret(int line)
{
    if (!wwIsFocusField())
        return 0;
    TEXTSELSTATE& selection = wwSelection();
    const auto length = uint16_t(wwTextLength());
    selection.caret = std::min(selection.caret, length);
    selection.anchor = std::min(selection.anchor, length);
    if (wwField().singleLine) {
        wwField().topLine = 0;
        // A paste or a script may bring a line break. What was typed behind it would never show.
        if (selection.anchor == selection.caret)
            selection.anchor = selection.caret =
                uint16_t(std::min<size_t>(selection.caret, wwText().find_first_of("\r\n")));
        if (!scrollsSideways() && selection.caret > wwLine(0).end && !wwField().layoutStale) {
            selection.anchor = selection.caret = uint16_t(wwLineTextEnd(0));
            wwSetInsertFont(0);
        }
    }
    selection.caretLine = holdsCaret(line, selection) ? line : wwLineOfChar(selection.caret);
    return putCaret(selection.caretLine, wwXOfChar(selection.caretLine, selection.caret));
}

void wwCaretLineFromPos()
{
    if (!wwIsFocusField())
        return;
    const TEXTSELSTATE& selection = wwSelection();
    const int line = wwLineOfChar(selection.caret);
    const bool upper = line > 0 && wwLine(line - 1).end == selection.caret && selection.caret >= selection.anchor;
    wwPlaceCaret(upper ? line - 1 : line);
}

void wwCaretAtLineStart(int line) { putCaret(line, wwLineLeft(line)); }

void wwCaretAtLineEnd(int line) { putCaret(line, wwXOfChar(line, wwLine(line).end)); }

void wwCaretFromPoint(int x, int y)
{
    if (!wwIsFocusField())
        return;
    const int under = wwField().singleLine ? 0 : wwLineAtY(y);
    const int line = std::min(under, wwLineCount() - 1);
    if (line > wwField().topLine && line == wwLastVisibleLine())
        wwRevealLastLine();
    const CharPlace place = wwCharFromX(line, under > line ? INT_MAX : x);
    wwSelection().caret = uint16_t(place.position);
    wwSelection().caretLine = line;
    putCaret(line, place.x);
}

void wwCaretRect()
{
    if (!wwIsFocusField())
        return;
    TEXTSELSTATE& selection = wwSelection();
    const RECT area = wwTextRect();
    const int top = selection.caretLineTop, unit = borderUnit();
    selection.caretPlace = {selection.caretX, top};
    selection.caretSize = {};
    if (top < area.top || top >= area.bottom || area.right - area.left < unit || isDragging() || !wwField().visible
        || wwActsAsList())
        return;
    selection.caretPlace.x = std::clamp(selection.caretX, area.left, area.right - unit);
    selection.caretSize = {unit, std::min(selection.caretLineHeight, area.bottom - top)};
}

int wwFocusChange(FocusChange kind, FocusLevel before, FocusLevel now)
{
    if (kind == FocusChange::Refresh)
        return 1;
    if (kind != FocusChange::NewLevel)
        forgetGestures();
    const bool refuses = wwField().disabled && (kind == FocusChange::Got || !wwInEditState());
    if (kind == FocusChange::Lost || refuses || !wwIsFocusField()) {
        loseFocus(now);
        return 0;
    }
    if (kind == FocusChange::Got)
        resetSelection(before);
    else
        changeLevel(before, now);
    return before == FocusLevel::WithCaret;
}

}
