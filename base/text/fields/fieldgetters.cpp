// Reading the properties of a field: those that stand in its record, and those of its text.

#include "base/model/controls.h"

#include "base/model/focus.h"
#include "base/model/handlers.h"
#include "base/model/requests.h"
#include "base/model/stored.h"
#include "base/model/stylemaps.h"
#include "base/text/inner/editing.h"
#include "base/text/inner/field.h"
#include "base/text/inner/formats.h"
#include "base/text/inner/hotwords.h"
#include "base/text/inner/inlinegraphics.h"
#include "base/text/inner/lines.h"
#include "base/text/inner/richtext.h"
#include "base/text/inner/scrolling.h"
#include "base/text/selection.h"
#include "base/value/value.h"
#include "pcode/property.h"

#include <algorithm>

namespace base {
namespace {

using P = Property;

// A failure keeps its status, and only a value that was really made goes through toArg.
Result<ARG> asArg(Result<VALUE> value) { return value ? Result<ARG>(toArg(*value)) : value.status(); }

// The flags are tested in order of precedence, as several may be set at once. Selecting lines
// outweighs the wrapping flags, and noWrap outweighs singleLine: a field with both of the latter
// is reported as NoWrap.
FieldType typeOf(const FieldRecord& field)
{
    if (field.selectsLines)
        return field.selectsSeveral ? FieldType::MultiSelect : FieldType::SingleSelect;
    return field.noWrap ? FieldType::NoWrap : field.singleLine ? FieldType::SingleLineWrap : FieldType::WordWrap;
}

FDESC fontOf(const FieldRecord& field)
{
    FDESC font;
    BookFontGetDesc(field.font, &font);
    return font;
}

// What the engine reads from the record alone.
Result<ARG> getOfFrame(OP field, Property property, ARG first)
{
    // Only the test against the scroll bar asks for stale lines to be broken again. Indents and
    // paragraph format are read without that work.
    const CurrentText text(field, property == P::IsOutsideText ? WithLayout::Yes : WithLayout::No);
    if (!text)
        return text.status();
    if (property == P::Indents)
        return asArg(indentsToStack(text, pointerIn<ENVPACKET>(first)));
    // A disabled field counts as outside its text at every point, and the scroll bar isn't even
    // tested. Otherwise only a point on some part of the bar is outside.
    if (property == P::IsOutsideText)
        return fieldOf(field).disabled
            || scrollBarHitTest(text, unpackPoint(first).x, unpackPoint(first).y) != BarPart::None;
    *pointerIn<PARAGRAPHFORMAT>(first) = getParaFormat(text);
    return 1;
}

// Both ends are narrowed to 16 bits and each is given with its line. For an empty selection the
// two offsets are equal, and so are the two lines.
ARG describeSelection(const CurrentText& text, TextSelection& out)
{
    const TextRange range = selectionRange(text);
    out = {uint16_t(range.from), uint16_t(range.to), uint16_t(textLineOf(text, range.from).line),
           uint16_t(textLineOf(text, range.to).line), selectionHotwordState(text) != HotwordState::None};
    return 1;
}

// An offset at which no hotword is found is passed over, so the answer counts the ids really put
// in the list, which is emptied first.
ARG listSelectedHotwords(const CurrentText& text, std::vector<uint32_t>& ids)
{
    ids.clear();
    for (const uint16_t offset : hotwordsIn(text, selectionRange(text)))
        if (const HotwordRecord* const hotword = hotwordAt(text.holder(), offset))
            ids.push_back(hotword->id);
    return std::ssize(ids);
}

// Either pointer may be null when the caller wants only the other half. The results go out through
// the pointers, and the answer itself is 0 in either case.
ARG getSelectionFormat(const CurrentText& text, FDESC* font, COLORREF* color)
{
    const TextRange range = selectionRange(text);
    if (font)
        getCharFormat(text, *font, range.from, range.to);
    if (color)
        *color = rangeColor(text, range.from, range.length());
    return 0;
}

ARG caretLocation(const CurrentText& text)
{
    const int caret = HIWORD(text.getSelection());
    const TextLinePlace place = textLineOf(text, caret);
    return MAKELONG(caret - place.start, place.line);
}

// The meaning of first and second changes with the property: a packet, a packed range, a point or
// a place for the result. A caller who mixes them up has the wrong thing read as a pointer, since
// nothing here can check it.
Result<ARG> getOfText(const CurrentText& text, Property property, ARG first, ARG second)
{
    ENVPACKET* const packet = pointerIn<ENVPACKET>(first);
    switch (property) {
    case P::Text:
        return asArg(textValue(text, packet, wholeText(text)));
    case P::RichText:
        return asArg(getRichText(text, packet));
    case P::TextLength:
        return text.textLength();
    case P::TextRange:
        return asArg(textValue(text, packet, unpackRange(text, uint32_t(second))));
    case P::ChunkCount:
        return chunkCount(text, LOWORD(first), unpackRange(text, uint32_t(second)));
    case P::ChunkPlace:
        return chunkFind(text, uint32_t(first), *pointerIn<FoundChunk>(second), wholeText(text));
    case P::RangeFontFace:
    case P::RangeFontSize:
    case P::RangeFontStyle: {
        const TextRange range = unpackRange(text, uint32_t(first));
        RangeFormat& format = *pointerIn<RangeFormat>(second);
        // The caller fills in given beforehand as a mask. The answer is 1 when the merge reports
        // at least one of those bits, so with an empty mask it is 0 whatever the range holds.
        return (mergeCharFormat(text, range.from, range.to, format.font) & format.given) != 0;
    }
    case P::RangeColor: {
        const TextRange range = unpackRange(text, uint32_t(first));
        return rangeColor(text, range.from, range.length());
    }
    case P::Graphic: {
        TRY_SET(*pointerIn<RESREF>(first), charInfoAt(text, LOWORD(second)));
        return 1;
    }
    case P::TextFragments:
        return asArg(lineStartsToStack(text, packet));

    case P::Scroll:
        return text.topLine();
    case P::SelectedTextlines:
        // A field that doesn't select lines answers the empty value, not a failure.
        return text.field().selectsLines ? asArg(selectedLinesToStack(text, packet)) : toArg(emptyValue);
    case P::TextOverflow:
        return textOverflow(text);
    case P::TextUnderflow:
        return textUnderflow(text);
    case P::TextRightOverflow:
        return asArg(textRightOverflow(text, packet));
    case P::LineAtPoint:
        return textLineAtPoint(text, {int(first), int(second)});
    case P::HotwordRectangle:
        return hotwordRect(text, LOWORD(first), *pointerIn<RECT>(second));

    case P::SelectedHotword: {
        TRY_SET(const uint32_t id, selectionHotwordId(text));
        return id;
    }
    case P::CaretAndAnchor:
        return text.getSelection();
    case P::CaretLine:
        return caretLocation(text);
    case P::SelectionFormat:
    case P::CaretFormat:
        return getSelectionFormat(text, pointerIn<FDESC>(first), pointerIn<COLORREF>(second));
    case P::SelectionRange:
    case P::SelectionState:
        return describeSelection(text, *pointerIn<TextSelection>(first));
    case P::SelectionHotwords:
        return listSelectedHotwords(text, *pointerIn<std::vector<uint32_t>>(first));
    default:
        // A property has to stand both in textNeededFor and in this switch. One that is only
        // listed there ends here as not supported, and one that only has a case here is never
        // brought to this method.
        return Status::NotSupported;
    }
}

// Nothing for a property that isn't read from the text.
std::optional<WithLayout> textNeededFor(Property property)
{
    using enum Property;
    // For these, FieldGetProp makes the text current with relayout, so that stale lines are broken
    // again before scrolling, overflow or a point is worked out from them.
    constexpr Property ofLines[] = {Scroll,      SelectedTextlines, TextOverflow,    TextUnderflow,
                                    LineAtPoint, TextRightOverflow, HotwordRectangle};
    constexpr Property ofCharacters[] = {Text,           RichText,       TextLength,      TextRange,
                                         ChunkCount,     ChunkPlace,     RangeFontFace,   RangeFontSize,
                                         RangeFontStyle, RangeColor,     Graphic,         TextFragments,
                                         CaretAndAnchor, CaretLine,      SelectionFormat, CaretFormat,
                                         SelectionRange, SelectionState, SelectedHotword, SelectionHotwords};
    if (std::ranges::count(ofLines, property))
        return WithLayout::Yes;
    // Nothing sends the property on to the record and then to the graphic base.
    return std::ranges::count(ofCharacters, property) ? std::optional(WithLayout::No) : std::nullopt;
}

// BufferTooSmall answers the count too.
ARG getHotwords(STATUS* status, OP field, std::span<ListedObject> room)
{
    const CurrentText text(field);
    // When the text can't be made current the list is empty, so the answer is 0 and the status is
    // that of the failed lock.
    const std::vector<HotwordRecord*> hotwords = text ? listHotwords(text) : std::vector<HotwordRecord*>();
    // Only as many entries as fit are written, while the answer is the full number. With 5
    // hotwords and room for 3, three are written, the status is BufferTooSmall and the answer 5,
    // from which the caller can size his next try.
    for (size_t i = 0; i < std::min(room.size(), hotwords.size()); i++)
        room[i] = {classOf(hotwords[i]), hotwords[i]->id};
    *status = STATUS(hotwords.size() > room.size() ? Status::BufferTooSmall : text.status());
    return std::ssize(hotwords);
}

}

std::optional<Result<ARG>> getFieldSetting(OP object, Property property, ARG first, ARG second)
{
    const FieldRecord& field = fieldOf(object);
    switch (property) {
    case P::Activated:
        // A field that selects lines reads as activated whatever its own flag says.
        return field.selectsLines || field.activated;
    case P::Baselines:
        return field.baselines != 0;
    case P::BorderStyle:
    case P::BorderStyleTwin:
        return StyleMapReverseLookup(fieldStyles, field.border);
    case P::BorderStyleChoices:
        return answerStyleChoices(fieldStyles, field.border, first, second);
    case P::DrawTextDirect:
        return field.drawTextDirect != 0;
    case P::Enabled:
        return !field.disabled;
    case P::FieldType:
        return toArg(typeOf(field));
    case P::SingleLine:
        return field.singleLine != 0;
    case P::ScrollsSideways:
        return field.scrollsSideways != 0;

    case P::FontFace: {
        VALUE face;
        // The face is made as a string through the caller's packet, which can fail. Then the
        // property fails, rather than being passed on to the graphic base.
        return newString(pointerIn<ENVPACKET>(first), &face, fontOf(field).face()) ? Result(toArg(face))
                                                                                   : Status::Failed;
    }
    case P::FontSize:
        return uint16_t(fontOf(field).size);
    case P::FontDescriptor:
        // The color is optional and is written only when asked for. The font descriptor then
        // follows through the case below, which doesn't look at second.
        if (second)
            *pointerIn<COLORREF>(second) = field.stroke();
        [[fallthrough]];
    case P::FontStyle:
        *pointerIn<FDESC>(first) = fontOf(field);
        return 1;

    case P::TextAlignment:
        return field.alignment;
    case P::Spacing:
        return field.spacing;
    case P::TabSpacing:
        return field.tabSpacing.get();
    case P::TabType:
        return int(field.tabType);
    case P::FirstIndent:
        return field.firstIndent.get();
    case P::LeftIndent:
        return field.leftIndent.get();
    case P::RightIndent:
        return field.rightIndent.get();
    case P::Indents:
    case P::ParagraphFormat:
    case P::IsOutsideText:
        return getOfFrame(object, property, first);
    default:
        return std::nullopt;
    }
}

ARG FieldGetProp(STATUS* status, OP record, Property property, ARG first, ARG second)
{
    // Asked for before the other groups, as it sets the status itself. Without a buffer the room
    // is 0 whatever second says: the call then only counts, and reports BufferTooSmall if there is
    // any hotword.
    if (property == P::Objects)
        return getHotwords(status, record, {pointerIn<ListedObject>(first), first ? LOWORD(second) : size_t{0}});
    if (const std::optional<WithLayout> layout = textNeededFor(property)) {
        return answer(status, [&] {
            // The text is current only inside this lambda, so it is let go before the caller gets
            // his answer.
            const CurrentText text(record, *layout);
            return text ? getOfText(text, property, first, second) : text.status();
        });
    }
    // An optional that holds a failed result still counts as an answer. Only an empty one leads on
    // to the graphic base.
    if (const std::optional<Result<ARG>> setting = getFieldSetting(record, property, first, second))
        return answer(status, [&] { return *setting; });
    return GraphicGetProp(status, record, property, first, second);
}

}
