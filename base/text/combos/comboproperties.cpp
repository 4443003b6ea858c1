// The properties of a combo box: its own, those of a field that it lacks, and those that change its height.

#include "base/model/controls.h"

#include "base/display/view.h"
#include "base/model/builtins.h"
#include "base/model/handlers.h"
#include "base/model/instance.h"
#include "base/model/stored.h"
#include "base/model/stylemaps.h"
#include "base/tables/notice.h"
#include "base/tables/objectclass.h"
#include "base/text/inner/caret.h"
#include "base/text/inner/combo.h"
#include "base/text/inner/ranges.h"
#include "base/value/value.h"
#include "pcode/property.h"
#include "platform/input.h"

#include <algorithm>

namespace base {
namespace {

using P = Property;

// Refuses the properties in the first list outright, and beyond them whatever is standard for a
// field but not for a combo box. The harmless ones are excepted from the second rule only. Scroll
// thus passes here and can be set, while getOwn refuses to read it.
bool isOnlyOfFields(Property property)
{
    using enum Property;
    constexpr Property inner[] = {SingleLine,      Graphic,     RangeFontFace,  RangeFontSize, RangeFontStyle,
                                  RangeColor,      FirstIndent, LeftIndent,     RightIndent,   ParagraphFormat,
                                  ScrollsSideways, MakeHotword, SelectedHotword};
    // Scripts may use these all the same: nothing lies in a combo box, scrolls or is cut off.
    constexpr Property harmless[] = {Objects, Scroll, TextRightOverflow};
    const bool isLacked =
        hasStandardProperty(ObjectClass::Field, property) && !hasStandardProperty(ObjectClass::ComboBox, property);
    return std::ranges::count(inner, property) || (isLacked && !std::ranges::count(harmless, property));
}

// While the box is being edited even a line that readers can only choose from has a caret.
bool hasCaret(OP box) { return !isListOnly(box) || isInEditState(); }

// True for a box that can only be chosen from, unless the view that has the focus is on this box
// and in author mode.
bool takesWholePress(OP box)
{
    const CDBINSTANCE* const view = InstFindByViewer(GetFocus(), fileOfRecord(box), box);
    return isListOnly(box) && !(view && view->view->authorMode);
}

Result<ARG> getItems(OP box, ENVPACKET* packet)
{
    // Without a block there is no text to read, so the empty value is returned directly.
    if (!comboBoxOf(box).items)
        return toArg(emptyValue);
    const StoredText items(box, WhichText::Items);
    TRY_SET(const VALUE value, textValue(items, packet, wholeText(items)));
    return toArg(value);
}

// Nothing for a property that is read as a field's.
std::optional<Result<ARG>> getOwn(OP object, Property property, ARG first, ARG second)
{
    const ComboBoxRecord& box = comboBoxOf(object);
    // Refused here rather than left to the field, which would otherwise be asked for them.
    if (isOnlyOfFields(property) || property == P::Scroll || property == P::SelectionHotwords
        || (property == P::CaretAndAnchor && !hasCaret(object)))
        return Status::NotSupported;
    switch (property) {
    case P::BorderStyle:
        return StyleMapReverseLookup(comboBoxStyles, box.border);
    case P::BorderStyleChoices:
        return answerStyleChoices(comboBoxStyles, box.border, first, second);
    case P::IsOutsideText:
        // Answers only if the whole box takes the press; otherwise the field decides by the point.
        return takesWholePress(object) ? std::optional(Result<ARG>(1)) : std::nullopt;
    case P::Editable:
        return !isListOnly(object);
    case P::SelectedItem:
        // Counted from 1 for scripts and from 0 in the record: a stored 2 is read as 3. A negative
        // number, for no selection, is read as 1 like the first item.
        return std::max<int>(box.selectedItem, 0) + 1;
    case P::Scrollable:
        return box.scrollable != 0;
    case P::SortItems:
        return box.sortItems != 0;
    case P::DropDownItems:
        return getItems(object, pointerIn<ENVPACKET>(first));
    case P::LineCount:
        return box.lineCount.get();
    case P::CaretFormat:
        // The line has no caret format of its own to read, so its stroke colour is given.
        return ask(GraphicGetProp, object, P::StrokeColor, first, second);
    default:
        return std::nullopt;
    }
}

// Whatever height was asked for is put back to one line by fitToLine; then the text is laid out
// for the new width.
Result<ARG> setBounds(OP box, Property property, ARG first, ARG second)
{
    TRY_SET(const ARG done, ask(GraphicSetProp, box, property, first, second));
    fitToLine(box);
    TRY(layOutAgain(box));
    return done;
}

// The line is neither raised nor lowered.
Result<ARG> setFont(OP box, Property property, ARG first, ARG second)
{
    // Stands outside of the block that fills it because first may point to it until the field has
    // been asked.
    FDESC level;
    // A style that raises or lowers is an error, while a full descriptor just loses those bits
    // below, in a copy, so that the caller's stays as it was.
    if (property == P::FontStyle && pointerIn<const FDESC>(first)->style & FDESC::ScriptPosition)
        return Status::BadValue;
    if (property == P::FontDescriptor && first) {
        level = *pointerIn<const FDESC>(first);
        level.style &= uint8_t(~FDESC::ScriptPosition);
        first = toArg(&level);
    }
    if (graphicOf(box).visible)
        InstNotifyCurBookViewers(Notice::ObjectLayoutChanged);
    TRY_SET(const ARG done, ask(FieldSetProp, box, property, first, second));
    // Another font can mean another height, so the box is fitted before its text is laid out.
    fitToLine(box);
    TRY(layOutAgain(box));
    return done;
}

// A null descriptor means that second names a single change of style. The range test relies on
// StyleChange having ScriptPosition to Subscript in one run.
bool movesScript(Property property, ARG first, ARG second)
{
    const StyleChange change{LOWORD(second)};
    return property == P::FontDescriptor && !first && change >= StyleChange::ScriptPosition
        && change <= StyleChange::Subscript;
}

Status setEditable(OP box, bool editable)
{
    // The two are opposites, so being unequal means nothing is to change: with editable true and
    // isListOnly false the box can be typed in already.
    if (editable != isListOnly(box))
        return Status::Ok;
    fieldOf(box).selectsLines = !editable;
    // A box that has the focus while it becomes one to choose from must show it by its line; one
    // that becomes editable loses the highlight.
    highlightLine(box, !editable && FocusIsObject(box));
    // The text ends further from the button when it can be typed.
    return layOutAgain(box);
}

// Takes a number counted from 1: 3 shows items[2] and stores 2. The number is checked before it
// becomes an index, but a box without items accepts any number and stays as it is.
Status selectItem(OP box, ARG number)
{
    if (!comboBoxOf(box).items)
        return Status::Ok;
    const std::vector<std::string> items = itemsOf(box);
    if (number < 1 || number > std::ssize(items))
        return Status::OutOfRange;
    TRY(showInLine(box, items[size_t(number - 1)]));
    // Stored only once the line shows the item, so a failure leaves the old selection.
    comboBoxOf(box).selectedItem = int16_t(number - 1);
    return Status::Ok;
}

Status setSorted(OP object, bool sorted)
{
    ComboBoxRecord& box = comboBoxOf(object);
    if (sorted == box.sortItems)
        return Status::Ok;
    // An open list would still show the old order.
    closeList(object, TellFocus::Yes);
    box.sortItems = sorted;
    if (sorted && box.items) {
        // The same items are stored again with the flag already set. Their places may change, so
        // the selection is then looked up from the line. Turning sorting off leaves the order as
        // it is.
        TRY(storeItems(object, itemTextOf(object)));
        selectItemOfLine(object);
    }
    return Status::Ok;
}

Result<ARG> change(OP object, Property property, ARG first, ARG second)
{
    ComboBoxRecord& box = comboBoxOf(object);
    const auto asField = [&] { return ask(FieldSetProp, object, property, first, second); };
    switch (property) {
    case P::BorderStyle:
        // A style without a match among those of combo boxes is refused before the field sees it.
        return StyleMapLookup(comboBoxStyles, LOWORD(first)) == noStyle ? Status::BadValue : asField();
    case P::Bounds:
    case P::PlainBounds:
    case P::Position:
    case P::Size:
        return setBounds(object, property, first, second);
    case P::FontFace:
    case P::FontSize:
    case P::FontStyle:
    case P::FontDescriptor:
        return setFont(object, property, first, second);
    case P::Text:
    case P::TextRange: {
        TRY_SET(const ARG done, asField());
        // The new text may be that of another item, or of none, so the selection is found anew.
        selectItemOfLine(object);
        return done;
    }
    case P::Editable:
        TRY(setEditable(object, first != 0));
        return 1;
    case P::SelectedItem:
        TRY(selectItem(object, first));
        return 1;
    case P::Scrollable:
        // Setting the value that it already has doesn't close the list.
        if ((first != 0) != box.scrollable)
            closeList(object, TellFocus::Yes);
        box.scrollable = first != 0;
        return 1;
    case P::SortItems:
        TRY(setSorted(object, first != 0));
        return 1;
    case P::DropDownItems:
        // Closed before its items are replaced. A null text stores an empty list.
        closeList(object, TellFocus::Yes);
        TRY(storeItems(object, first ? pointerIn<const char>(first) : ""));
        followLine(object);
        return 1;
    case P::LineCount:
        // The same upper limit that walkComboBox checks; 0 is refused here.
        if (first < 1 || first > mostListLines)
            return Status::BadValue;
        box.lineCount = uint16_t(first);
        return 1;
    case P::CaretFormat:
        // Accepted without effect, so that a script that sets it goes on.
        return 1;
    default:
        return asField();
    }
}

}

ARG ComboBoxGetProp(STATUS* status, OP record, Property property, ARG first, ARG second)
{
    // An own answer is final even if it is an error; only an empty optional passes the question on
    // to the field.
    if (const std::optional<Result<ARG>> own = getOwn(record, property, first, second))
        return answer(status, [&] { return *own; });
    return FieldGetProp(status, record, property, first, second);
}

ARG ComboBoxSetProp(STATUS* status, OP record, Property given, ARG first, ARG second)
{
    // The line has one format.
    const Property property = given == P::SelectionFormat ? P::FontDescriptor : given;
    return answer(status, [&]() -> Result<ARG> {
        if (isOnlyOfFields(property) || (property == P::CaretAndAnchor && !hasCaret(record)))
            return Status::NotSupported;
        // Answered with 0 and no error, before anything is prepared or marked as changed.
        if (movesScript(property, first, second))
            return 0;
        TRY(ObjPrepareChange(record, property));
        // Lives until the change and the touch are done. A change that fails returns before touch.
        const ChangeRecorded recorded;
        TRY_SET(const ARG done, change(record, property, first, second));
        touch(record);
        return done;
    });
}

}
