// What the focus, the keys and a press of the mouse do to a combo box.
//
// The flag popupOpen outlives a list that a click has closed, so that this click doesn't drop it again.

#include "base/text/inner/combo.h"

#include "base/model/context.h"
#include "base/model/controls.h"
#include "base/model/handlers.h"
#include "base/model/instance.h"
#include "base/tables/storemessage.h"
#include "base/text/inner/editing.h"
#include "base/text/inner/scrolling.h"
#include "platform/input.h"

namespace base {
namespace {

// The client sends OpenDropDown when its scripts have heard that the box is entered.
constexpr ARG wantsToDropDown = 0x10001;

// The drop button is hit-tested as a part of the field's scroll bar.
bool isOnButton(OP box, POINT16 point)
{
    const CurrentText text(box);
    return scrollBarHitTest(text, point.x, point.y) == BarPart::DropButton;
}

// Answers 1 in every case, so the key goes no further. In a box that can be typed in, the list
// starts at the item that matches the line, or at the first one when findItem gives a negative
// number.
Result<ARG> dropByKey(OP box)
{
    if (isListOpen(box) || isInEditState())
        return 1;
    if (!isListOnly(box))
        comboBoxOf(box).selectedItem = int16_t(std::max(findItem(box, lineTextOf(box)), 0));
    openList(box, MouseHeld::No);
    return 1;
}

Result<ARG> selectByLetter(OP box, char letter)
{
    // An open list finds the item by itself, and shows it in the line.
    if (isListOpen(box) || uint8_t(letter) < ' ')
        return 1;
    const int selected = comboBoxOf(box).selectedItem;
    const std::vector<std::string> items = itemsOf(box);
    const auto textOf = [&](int item) -> const std::string& { return items[size_t(item)]; };
    // typedIntoList outlives this call, and the search is also told which item is selected now.
    const int item = typedIntoList.find(letter, int(items.size()), selected, textOf);
    // Nothing found, or the item that is already selected: the line stays and no script hears of
    // it.
    if (item < 0 || item == selected)
        return 1;
    const std::string& text = textOf(item);
    TRY(showInLine(box, text));
    // The line shows it before a script asks about it.
    TRY(syncScreensOfSelection(storeContext.thread));
    announceItem(box, item, text);
    return 1;
}

}

void highlightLine(OP box, bool on)
{
    CurrentText text(box, WithLayout::Yes);
    // A line that is already as asked is left alone, which spares a redraw at each repeated change
    // of focus.
    if (!text || text.line(0).selected == on)
        return;
    text.setLineSelected(0, on);
    if (GraphicIsShown(box))
        text.damageAll();
}

void showButtonPressed(OP box, bool pressed)
{
    {
        CurrentText text(box);
        // Pressing twice or releasing what isn't held does nothing. The braces end the use of the
        // text before the screens are brought up to date.
        if (pressed == (barGesture(text).held == BarPart::DropButton))
            return;
        // No mouse position is given here, so the bar is pressed at its own corner.
        const RECT button = scrollBarRect(text);
        if (pressed)
            scrollBarPress(text, button.left, button.top);
        else
            scrollBarRelease(text, button.top);
    }
    if (storeContext.thread)
        (void)syncScreensOfSelection(storeContext.thread);
}

// Returns wantsToDropDown instead of opening the list for a reader, whose scripts come first; only
// an author's press opens it at once. A press beside the button goes to the field when the line
// can be typed in or the box is being edited.
Result<ARG> pressComboBox(OP object, StoreMessage message, ARG point, ARG keys)
{
    ComboBoxRecord& box = comboBoxOf(object);
    if (isListOpen(object))
        return 0;
    destroyHiddenList(object);
    const bool byAuthor = isInEditState();
    if (box.disabled && !byAuthor)
        return 0;
    const bool onButton = isOnButton(object, unpackPoint(point));
    if (!onButton && (byAuthor || !isListOnly(object))) {
        box.popupOpen = false;
        return ask(FieldMsgProc, object, message, point, keys);
    }
    if (box.popupOpen) {
        // Cleared so that only this one click is swallowed and the next drops the list again.
        box.popupOpen = false;
        return 0;
    }
    if (onButton)
        showButtonPressed(object, true);
    return byAuthor && openList(object, MouseHeld::Yes) ? 0 : wantsToDropDown;
}

Result<ARG> keyToComboBox(OP box, StoreMessage message, ARG code, ARG keys)
{
    const bool isCharacter = message == StoreMessage::Character;
    const uint8_t key = uint8_t(code);
    // Return arrives both as a key and as a character. Only the character chooses, so that it
    // happens once.
    if (key == VK_RETURN) {
        if (isCharacter)
            chooseFromList(box);
        return 1;
    }
    // The test for a character is needed because the codes overlap: '(' is 0x28 like VK_DOWN and
    // '&' is 0x26 like VK_UP. In the same way '.' shares 0x2E with VK_DELETE below.
    if (!isCharacter && (key == VK_DOWN || key == VK_UP))
        return key == VK_DOWN ? dropByKey(box) : 1;
    if (isListOnly(box) && !isInEditState())
        return isCharacter ? selectByLetter(box, char(key)) : 1;

    const bool deletes = key == VK_BACK || (!isCharacter && key == VK_DELETE);
    const bool types = isCharacter && key >= ' ' && !isListOnly(box);
    const Result<ARG> done = ask(FieldMsgProc, box, message, code, keys);
    // Must come after the field has taken the key, so that the new text is what gets looked up.
    if (deletes || types)
        followLine(box);
    return done;
}

Result<ARG> changeComboBoxFocus(OP object, ARG first, ARG second)
{
    ComboBoxRecord& box = comboBoxOf(object);
    const FocusChange kind{LOWORD(first)};
    // Gaining or losing the focus ends any list, and with popupOpen cleared the next press may
    // drop it.
    if (kind == FocusChange::Lost || kind == FocusChange::Got) {
        closeList(object, TellFocus::No);
        box.popupOpen = false;
    } else if (kind == FocusChange::NewLevel && isListOpen(object)) {
        if (FocusLevel(LOWORD(second)) == FocusLevel::Inactive)
            box.popupOpen = false;
        // The list shows the focus meanwhile.
        if (FocusLevel(HIWORD(second)) != FocusLevel::Inactive)
            second = MAKELONG(uint16_t(FocusLevel::Inactive), HIWORD(second));
    }

    if (!isInEditState()) {
        // Reads second after it may have been replaced above, so the line isn't highlighted while
        // an open list shows the focus.
        const bool shows = kind != FocusChange::Lost && FocusLevel(LOWORD(second)) != FocusLevel::Inactive;
        // A box that can't be typed in shows the focus by its highlighted line. A mere refresh
        // leaves that as it is, unless the box is disabled, when the highlight is taken away.
        if (isListOnly(object) && (box.disabled || kind != FocusChange::Refresh))
            highlightLine(object, shows && !box.disabled);
        if (box.disabled)
            return 0;
    }
    return ask(FieldMsgProc, object, StoreMessage::FocusChange, first, second);
}

}
