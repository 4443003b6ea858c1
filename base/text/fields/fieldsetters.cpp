// Setting the properties of a field: how it shows its text, and what the text holds.

#include "base/model/controls.h"

#include "base/display/damage.h"
#include "base/model/focus.h"
#include "base/model/handlers.h"
#include "base/model/stored.h"
#include "base/model/stylemaps.h"
#include "base/text/inner/editing.h"
#include "base/text/inner/field.h"
#include "base/text/inner/formats.h"
#include "base/text/inner/hotwords.h"
#include "base/text/inner/inlinegraphics.h"
#include "base/text/inner/richtext.h"
#include "base/text/selection.h"
#include "base/value/chunks.h"
#include "common/guards.h"
#include "pcode/property.h"
#include "util/units.h"

#include <algorithm>

namespace base {
namespace {

using P = Property;

// Results that most setters share. They answer 1 alike and differ in what else they report:
// nothing to show, a text area to repaint, or text that has changed.
constexpr Outcome unseen{.answer = 1};
constexpr Outcome repainted{.answer = 1, .repaint = Outcome::TextArea};
constexpr Outcome newText{.answer = 1, .textChanged = true};

// For setters that move line breaks: the layout is marked stale before the outcome is handed on,
// by default with a repaint of the text area.
Outcome withNewLines(StoredText& text, Outcome outcome = repainted)
{
    text.markLayoutStale();
    return outcome;
}

// A failed status takes the place of the outcome, so a setter that failed reports neither a
// repaint nor changed text.
Result<Outcome> unlessFailed(Status status, const Outcome& outcome)
{
    return status == Status::Ok ? Result(outcome) : status;
}

// A zero argument reads as empty text, so setting the text to zero empties the field instead of
// reading through a null pointer.
std::string_view textIn(ARG argument) { return argument ? pointerIn<const char>(argument) : ""; }

// A single line that has scrolled sideways remembers that in its lines.
void startOver(CurrentText& text)
{
    text.scrollToStart();
    // Selection state is touched for the focus field alone. Pulling the anchor to the caret leaves
    // nothing selected.
    if (text.isFocusField())
        text.selection().anchor = text.selection().caret;
    // With the line table gone, no line keeps the sideways offset or the breaks of the former
    // type.
    freeLineTable(&text.field());
}

// Turning this off also leaves a plain wrapping field: noWrap and the list flags are cleared
// either way.
void setSingleLine(CurrentText& text, bool on)
{
    FieldRecord& field = text.field();
    startOver(text);
    field.singleLine = field.scrollsSideways = on;
    // Has to come before the next statement clears selectsLines. A list with activated 0 and
    // selectsLines 1 becomes a field with activated 1, while a field that was no list keeps its
    // value.
    field.activated |= field.selectsLines;
    field.noWrap = field.selectsLines = field.selectsSeveral = false;
}

// The style given by the caller is translated through fieldStyles. One that the table lacks is
// refused before the field is touched.
Result<Outcome> setBorderStyle(StoredText& text, uint16_t style)
{
    const uint16_t border = StyleMapLookup(fieldStyles, style);
    if (border == noStyle)
        return Status::BadValue;
    // Stores the new border and compares the old one in a single step. Setting the border that is
    // already there costs neither layout nor repaint.
    if (std::exchange(text.field().border, uint8_t(border)) == border)
        return unseen;
    // The border lies around the text, so the text area alone wouldn't be enough to repaint.
    return withNewLines(text, {.answer = 1, .repaint = Outcome::WholeField, .damageOptions = DAMAGE_OVERLAPS});
}

Outcome setEnabled(TextLines& text, bool enabled)
{
    // The field stores the opposite of the argument, so unequal values mean that nothing changes:
    // disabled 0 with enabled true is a field that is enabled already.
    if (text.field().disabled != enabled)
        return unseen;
    text.field().disabled = !enabled;
    // Chosen lines are dropped on a real change in either direction, on enabling as well as on
    // disabling.
    text.clearSelectedLines();
    return {.answer = 1, .repaint = Outcome::WholeField};
}

// A description with a colour, or without one a change of style.
Status applyDescriptor(CurrentText& text, ARG first, ARG second, FormatScope scope)
{
    // Without a description, second isn't a pointer but two packed words: the kind of style change
    // below and its value above.
    if (!first)
        return changeCharStyle(text, StyleChange(LOWORD(second)), HIWORD(second), scope);
    // Here second is a pointer that may be null, and then the colours of the characters aren't
    // part of the change.
    const COLORREF* const color = pointerIn<const COLORREF>(second);
    return applyCharFormat(text, pointerIn<const FDESC>(first), color ? std::optional(*color) : std::nullopt, scope);
}

// Starts from the present default font and replaces one aspect of it, so that face, size and style
// can be set one after another without undoing each other.
Status setDefaultFont(CurrentText& text, Property property, ARG first)
{
    FDESC font = text.getFontDesc(defaultFont);
    if (property == P::FontFace) {
        // The lookup fills in the font itself. A face that isn't found leaves the field as it was
        // and still counts as success.
        TRY_SET(const int found, ask(wwFontFaceLookup, &font, textIn(first).data(), 0));
        if (!found)
            return Status::Ok;
    } else if (property == P::FontSize) {
        // The size is kept negated, and is clamped because the converted value may not fit 16
        // bits.
        font.size = clamp16(-FmCYTtoPYT(TYTtoCYT(LOWORD(first))));
    } else {
        constexpr uint8_t taken = FDESC::Emphasis | FDESC::ScriptPosition;
        // Bits outside emphasis and script position belong to the face and are kept from the
        // present font.
        font.style = (font.style & ~taken) | (pointerIn<const FDESC>(first)->style & taken);
    }
    return applyCharFormat(text, &font, std::nullopt, FormatScope::WholeField);
}

// Changes one paragraph setting, then checks the distances as a whole and takes the change back if
// they no longer fit together.
Result<Outcome> setParagraphs(StoredText& text, Property property, ARG first, ARG second)
{
    FieldRecord& field = text.field();
    const uint16_t number = LOWORD(first);
    // The largest value for settings that are a choice, or -1 for distances, which are checked
    // later. A spacing of 2 passes and 3 is refused. As number is unsigned, a negative choice
    // arrives as a large one and is refused too.
    const int largest = property == P::TextAlignment ? 3 : property == P::Spacing ? 2 : property == P::TabType ? 1 : -1;
    if (largest >= 0 && number > largest)
        return Status::BadValue;

    // Both are taken before the switch: the old format to go back to, and whether its distances
    // were sound at all.
    const PARAGRAPHFORMAT before = getParaFormat(text);
    const bool wasSound = hasSoundDistances(field);
    switch (property) {
    case P::TextAlignment:
        // Lines that don't wrap stay aligned left. Another alignment is passed over without an
        // error, and setFieldType keeps the same rule when it turns wrapping off.
        if (!field.noWrap || number == ALIGN_LEFT)
            field.alignment = uint8_t(number);
        break;
    case P::Spacing:
        field.spacing = uint8_t(number);
        break;
    case P::TabType:
        field.tabType = number & 1;
        break;
    case P::TabSpacing:
        field.tabSpacing = int16_t(number);
        break;
    case P::FirstIndent:
        // The cast brings back the sign: the word 0xFFFF becomes -1, so a first line may hang to
        // the left.
        field.firstIndent = int16_t(number);
        break;
    case P::LeftIndent:
        field.leftIndent = int16_t(number);
        break;
    case P::RightIndent:
        field.rightIndent = int16_t(number);
        break;
    case P::Indents:
        // Several indents come in one value from the script's stack. If they can't be read, this
        // leaves before the check of distances below.
        if (!indentsFromStack(text, pointerIn<ENVPACKET>(second), valueIn(first)))
            return Status::Failed;
        break;
    case P::ParagraphFormat:
        setParaFormat(text, *pointerIn<const PARAGRAPHFORMAT>(first));
        break;
    default:
        // Tells setFieldProperty that the property isn't one of a field's own, and it then asks
        // the general setter for graphics.
        return Status::NotSupported;
    }
    // Only a change from sound to unsound is undone. A field that was unsound before may still be
    // changed, or it could never be mended one setting at a time.
    if (wasSound && !hasSoundDistances(field)) {
        setParaFormat(text, before);
        return Status::BadValue;
    }
    return withNewLines(text);
}

// Settings of how the field shows its text. What isn't named here goes on to setParagraphs, whose
// NotSupported ends the search among the field's own properties.
Result<Outcome> setLooks(CurrentText& text, Property property, ARG first, ARG second)
{
    FieldRecord& field = text.field();
    const bool on = first != 0;
    switch (property) {
    case P::Activated:
        // A list keeps its activated flag whatever is asked, and the caller still gets the answer
        // 1.
        field.activated = field.selectsLines ? field.activated : on;
        return unseen;
    case P::Baselines:
        field.baselines = on;
        return repainted;
    case P::BorderStyle:
    case P::BorderStyleTwin:
        return setBorderStyle(text, LOWORD(first));
    case P::DrawTextDirect:
        field.drawTextDirect = on;
        return Outcome{.answer = 1, .repaint = Outcome::WholeField, .damageOptions = DAMAGE_IN_IMAGE};
    case P::Enabled:
        return setEnabled(text, on);
    case P::FieldType:
        setFieldType(text, FieldType(LOWORD(first)));
        return newText;
    case P::SingleLine:
        setSingleLine(text, on);
        return newText;
    case P::ScrollsSideways:
        // Changes this flag alone, unlike SingleLine, which sets it together with the wrapping and
        // list flags.
        field.scrollsSideways = on;
        return withNewLines(text);
    case P::FontFace:
    case P::FontSize:
    case P::FontStyle:
        return unlessFailed(setDefaultFont(text, property, first), repainted);
    case P::FontDescriptor:
        // The colour of the text is that of the border too.
        return unlessFailed(applyDescriptor(text, first, second, FormatScope::WholeField),
                            {.answer = 1, .repaint = Outcome::WholeField});
    default:
        return setParagraphs(text, property, first, second);
    }
}

// Making or removing a hotword answers with its id, where other setters answer 1.
Result<Outcome> answeringId(Result<uint32_t> id)
{
    return id ? Result(Outcome{.answer = *id, .repaint = Outcome::TextArea}) : id.status();
}

// A switch in the literal sense: a selection that is one hotword loses it, and one without gets a
// new one.
Result<Outcome> switchHotword(CurrentText& text)
{
    if (!text.isFocusField())
        return Outcome();
    const HotwordState state = selectionHotwordState(text);
    // Part hotword and part plain text, or several hotwords, leaves no clear direction to switch
    // in, so it is refused.
    if (state == HotwordState::Mixed)
        return Status::NothingSelected;
    return answeringId(state == HotwordState::One ? removeHotword(text) : makeHotword(text, selectionRange(text)));
}

Status select(CurrentText& text, uint32_t caretAndAnchor)
{
    // Without the focus there is no selection to set. That is no error, so scripts may ask it of
    // any field.
    if (!text.isFocusField())
        return Status::Ok;
    if (text.actsAsList()) {
        // A match of a search: its line shows, and nothing is chosen by that.
        const auto [from, to] = std::minmax<int>({LOWORD(caretAndAnchor), HIWORD(caretAndAnchor)});
        // The focus line moves only if the match ends by the start of the next line. A range that
        // spans several lines leaves it where it is.
        if (const int line = text.lineOfChar(from); to <= text.nextLineStart(line))
            text.moveFocusLine(line);
        return Status::Ok;
    }
    // Typing in progress is closed while the selection is still where the typing took place.
    endTyping(text);
    return text.setSelection(caretAndAnchor);
}

// Turns a line and an offset in it into a position in the text, and hands this to select as an
// empty selection.
Status setCaretLocation(CurrentText& text, uint16_t line, uint16_t offset)
{
    constexpr uint16_t theEnd = 0xFFFF;
    if (text.textLength() == 0)
        return Status::Ok;
    int caret = text.textLength();
    if (line != theEnd) {
        FoundChunk found;
        CdbCHUNKfind(ChunkLine, line, 0, text.text().data(), uint16_t(text.textLength()), &found);
        // One past the end of the line is let through and then pulled back. In a line of 10 bytes,
        // offset 11 puts the caret after the tenth, and 12 is out of range.
        if (offset > found.length + 1)
            return Status::OutOfRange;
        caret = found.start + std::min(offset, found.length);
        // The second byte of a double-byte character is no place for a caret, so it steps back to
        // the first.
        caret -= text.isTrailByte(caret);
    }
    return select(text, MAKELONG(caret, caret));
}

Result<Outcome> setContents(CurrentText& text, Property property, ARG first, ARG second)
{
    // Has a meaning just for the properties that take a range. For the others first is a pointer
    // or a number, and the result isn't used.
    const TextRange range = unpackRange(text, uint32_t(first));
    switch (property) {
    case P::Text:
        return unlessFailed(replaceRange(text, wholeText(text), textIn(first)), newText);
    case P::RichText:
        return unlessFailed(rtfToField(text, wholeText(text), textIn(first)).status(), newText);
    case P::TextRange:
        // The replacement runs inside keepChosenLines, because a list would otherwise have its
        // choice tied to lines that have moved.
        TRY(keepChosenLines(text, [&] { return replaceRange(text, range, textIn(second)); }));
        // Read after the replacement, so the answer is the new length of the text.
        return Outcome{.answer = text.textLength(), .textChanged = true};
    case P::RangeFontFace:
    case P::RangeFontSize:
    case P::RangeFontStyle:
        return unlessFailed(setRangeFormat(text, range, *pointerIn<const RangeFormat>(second)), repainted);
    case P::RangeColor: {
        // Colouring may leave neighbouring runs that look alike. They are merged on the way out,
        // also when colouring stopped with an error. setRangeFormat does this for itself.
        const AtExit merge([&] { text.mergeRuns(); });
        return unlessFailed(setRangeColor(text, COLORREF(second), range.from, range.length()), repainted);
    }
    case P::Graphic:
        return unlessFailed(setCharGraphic(text, *pointerIn<const RESREF>(first), LOWORD(second)), repainted);
    case P::MakeHotword:
        // A start at or past the end of the text makes nothing and gives an empty outcome, not an
        // error.
        return LOWORD(first) < text.textLength() ? answeringId(makeHotword(text, range)) : Outcome();

    case P::Scroll:
        text.setTopLine(LOWORD(first));
        return unseen;
    case P::SelectedTextlines:
        if (!text.field().selectsLines)
            return unseen;
        // A null pointer gives a count of zero whatever second says, so no line numbers are read
        // through it.
        return Outcome{.answer =
                           text.selectLines({pointerIn<const uint32_t>(first), first ? LOWORD(second) : size_t{0}})};
    case P::SelectedHotword:
        return switchHotword(text);
    case P::CaretAndAnchor:
        return unlessFailed(select(text, uint32_t(first)), unseen);
    case P::CaretLine:
        // The line is in the high word and the offset in the low word.
        return unlessFailed(setCaretLocation(text, HIWORD(first), LOWORD(first)), unseen);
    case P::SelectionFormat:
        return unlessFailed(applyDescriptor(text, first, second, FormatScope::Selection), repainted);
    case P::CaretFormat:
        return unlessFailed(applyCharFormat(text, pointerIn<const FDESC>(first),
                                            second ? std::optional(*pointerIn<const COLORREF>(second)) : std::nullopt,
                                            FormatScope::Selection),
                            selectionRange(text).isEmpty() ? unseen : repainted);
    default:
        return Status::NotSupported;
    }
}

// These properties need finished lines, so setFieldProperty asks for a layout before them. A new
// property that reads or moves the selection or the scroll position has to be added here.
bool setsSelection(Property property)
{
    using enum Property;
    constexpr Property ofLines[] = {Scroll,    SelectedTextlines, SelectedHotword, CaretAndAnchor,
                                    CaretLine, SelectionFormat,   CaretFormat};
    return std::ranges::count(ofLines, property) != 0;
}

// The order matters: refusal first, then preparing the object, then the field's own setters, and
// the general setter for graphics last.
Result<ARG> setFieldProperty(OP field, Property property, ARG first, ARG second)
{
    const bool ofContents = setsContents(property);
    // Text in the middle of a change can't have its characters or selection changed under it.
    // Looks may still be set.
    if (ofContents && isTextInMidChange(field))
        return Status::Protected;
    TRY(ObjPrepareChange(field, property));
    const ChangeRecorded recorded;

    const WithLayout layout = setsSelection(property) ? WithLayout::Yes : WithLayout::No;
    const Result<ARG> own = workOnText(field, layout, uint16_t(property), [&](CurrentText& text) -> Result<Outcome> {
        // The engine touches the holder of what it changes.
        if (ofContents)
            return setContents(text, property, first, second);
        // Leaves at once on failure, so the field is touched only after a setter succeeded, and
        // not for a property that it doesn't know.
        TRY_SET(const Outcome outcome, setLooks(text, property, first, second));
        touch(field);
        return outcome;
    });
    // Success and real errors end here. Only NotSupported goes on to the properties that a field
    // shares with other graphics.
    if (own.status() != Status::NotSupported)
        return own;
    return ask(followingBounds, field,
               [&](STATUS* status) { return GraphicSetProp(status, field, property, first, second); });
}

}

// Decides between setContents and setLooks. A property handled in setContents but not listed here
// would end in the general setter instead.
bool setsContents(Property property)
{
    using enum Property;
    constexpr Property ofCharacters[] = {Text,           RichText,   TextRange, RangeFontFace, RangeFontSize,
                                         RangeFontStyle, RangeColor, Graphic,   MakeHotword};
    return std::ranges::count(ofCharacters, property) || setsSelection(property);
}

void setFieldType(CurrentText& text, FieldType type)
{
    FieldRecord& field = text.field();
    const bool toList = type == FieldType::SingleSelect || type == FieldType::MultiSelect;
    // field.singleLine still tells the old type here, so a field starts over on leaving the single
    // line as well as on entering it or a list.
    if (toList || type == FieldType::SingleLineWrap || field.singleLine)
        startOver(text);
    // An unknown type leaves the flags alone, though the chosen lines are still cleared and the
    // layout is redone.
    if (type >= FieldType::WordWrap && type <= FieldType::MultiSelect) {
        // Reads the old selectsLines, so it must stay above the line that overwrites it. A list
        // turned into WordWrap ends up activated, and any list starts with the flag off.
        field.activated = !toList && (field.activated || field.selectsLines);
        field.singleLine = field.scrollsSideways = type == FieldType::SingleLineWrap;
        field.noWrap = toList || type == FieldType::NoWrap;
        field.selectsLines = toList;
        field.selectsSeveral = type == FieldType::MultiSelect;
        // Keeps the rule that unwrapped lines are aligned left, also for an alignment set earlier.
        if (field.noWrap)
            field.alignment = ALIGN_LEFT;
    }
    text.clearSelectedLines();
    text.markLayoutStale();
}

ARG FieldSetProp(STATUS* status, OP record, Property property, ARG first, ARG second)
{
    // Turns the result into the old calling form: the value is returned and the error goes to
    // status, which is read just below.
    const ARG result = answer(status, [&] { return setFieldProperty(record, property, first, second); });
    // What is disabled loses the focus.
    if (*status == 0 && property == P::Enabled)
        FocusRefreshForObject(record, property);
    return result;
}

}
