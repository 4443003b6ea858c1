// Reading the properties of a field: those that stand in its record, and those of its text.

#include "base/text/controls.h"

#include "base/classes/requests.h"
#include "base/graphics/handlers.h"
#include "base/store/focus.h"
#include "base/store/stored.h"
#include "base/text/inner/editing.h"
#include "base/text/inner/field.h"
#include "base/text/inner/formats.h"
#include "base/text/inner/hotwords.h"
#include "base/text/inner/inlinegraphics.h"
#include "base/text/inner/lines.h"
#include "base/text/inner/richtext.h"
#include "base/text/inner/scrolling.h"
#include "base/text/selection.h"
#include "base/text/stylemaps.h"
#include "base/value/value.h"
#include "pcode/property.h"

#include <algorithm>

using namespace text;

namespace {

using P = Property;

Result<ARG> asArg(Result<VALUE> value) { return value ? Result<ARG>(toArg(*value)) : value.status(); }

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
    const CurrentText current(field, property == P::IsOutsideText ? WithLayout::Yes : WithLayout::No);
    if (!current)
        return current.status();
    if (property == P::Indents)
        return asArg(ask(wwIndentsToStack, pointerIn<ENVPACKET>(first)));
    if (property == P::IsOutsideText)
        return fieldOf(field).disabled
            || wwScrollBarHitTest(unpackPoint(first).x, unpackPoint(first).y) != BarPart::None;
    *pointerIn<PARAGRAPHFORMAT>(first) = wwGetParaFormat();
    return 1;
}

ARG describeSelection(TEXTSELECTION& out)
{
    const TextRange range = wwSelectedRange();
    out = {uint16_t(range.from), uint16_t(range.to), uint16_t(wwTextLineOf(range.from).line),
           uint16_t(wwTextLineOf(range.to).line), wwSelectionHotwordState() != HotwordState::None};
    return 1;
}

ARG listSelectedHotwords(std::vector<uint32_t>& ids)
{
    ids.clear();
    for (const uint16_t offset : wwHotwordsIn(wwSelectedRange()))
        if (const HotwordRecord* const hotword = hotwordAt(wwHolder(), offset))
            ids.push_back(hotword->id);
    return std::ssize(ids);
}

ARG getSelectionFormat(FDESC* font, COLORREF* color)
{
    const TextRange range = wwSelectedRange();
    if (font)
        wwGetCharFormat(*font, range.from, range.to);
    if (color)
        *color = wwRangeColor(range.from, range.length());
    return 0;
}

ARG caretLocation()
{
    const int caret = HIWORD(wwGetSelection());
    const TextLinePlace place = wwTextLineOf(caret);
    return MAKELONG(caret - place.start, place.line);
}

Result<ARG> getOfText(Property property, ARG first, ARG second)
{
    ENVPACKET* const packet = pointerIn<ENVPACKET>(first);
    switch (property) {
    case P::Text:
        return asArg(wwTextValue(packet, wwWholeText()));
    case P::RichText:
        return asArg(wwGetRichText(packet));
    case P::TextLength:
        return wwTextLength();
    case P::TextRange:
        return asArg(wwTextValue(packet, wwUnpackRange(uint32_t(second))));
    case P::ChunkCount:
        return wwChunkCount(LOWORD(first), wwUnpackRange(uint32_t(second)));
    case P::ChunkPlace:
        return wwChunkFind(uint32_t(first), *pointerIn<CHUNKFOUND>(second));
    case P::RangeFontFace:
    case P::RangeFontSize:
    case P::RangeFontStyle: {
        const TextRange range = wwUnpackRange(uint32_t(first));
        RANGEFORMAT& format = *pointerIn<RANGEFORMAT>(second);
        return wwMergeCharFormat(range.from, range.to, format.font, format.given);
    }
    case P::RangeColor: {
        const TextRange range = wwUnpackRange(uint32_t(first));
        return wwRangeColor(range.from, range.length());
    }
    case P::Graphic: {
        TRY_SET(*pointerIn<RESREF>(first), wwCharInfoAt(LOWORD(second)));
        return 1;
    }
    case P::TextFragments:
        return asArg(ask(wwLineStartsToStack, packet));

    case P::Scroll:
        return wwField().topLine.get();
    case P::SelectedTextlines:
        return wwField().selectsLines ? asArg(ask(wwSelectedLinesToStack, packet)) : toArg(emptyValue);
    case P::TextOverflow:
        return wwTextOverflow();
    case P::TextUnderflow:
        return wwTextUnderflow();
    case P::TextRightOverflow:
        return asArg(wwTextRightOverflow(packet));
    case P::LineAtPoint:
        return wwTextLineAtPoint({int(first), int(second)});
    case P::HotwordRectangle:
        return wwHotwordRect(LOWORD(first), *pointerIn<RECT>(second));

    case P::SelectedHotword: {
        TRY_SET(const uint32_t id, wwSelectionHotwordId());
        return id;
    }
    case P::CaretAndAnchor:
        return wwGetSelection();
    case P::CaretLine:
        return caretLocation();
    case P::SelectionFormat:
    case P::CaretFormat:
        return getSelectionFormat(pointerIn<FDESC>(first), pointerIn<COLORREF>(second));
    case P::SelectionRange:
    case P::SelectionState:
        return describeSelection(*pointerIn<TEXTSELECTION>(first));
    case P::SelectionHotwords:
        return listSelectedHotwords(*pointerIn<std::vector<uint32_t>>(first));
    default:
        return Status::NotSupported;
    }
}

// Nothing for a property that isn't read from the text.
std::optional<WithLayout> textNeededFor(Property property)
{
    using enum Property;
    constexpr Property ofLines[] = {Scroll,      SelectedTextlines, TextOverflow,    TextUnderflow,
                                    LineAtPoint, TextRightOverflow, HotwordRectangle};
    constexpr Property ofCharacters[] = {Text,           RichText,       TextLength,      TextRange,
                                         ChunkCount,     ChunkPlace,     RangeFontFace,   RangeFontSize,
                                         RangeFontStyle, RangeColor,     Graphic,         TextFragments,
                                         CaretAndAnchor, CaretLine,      SelectionFormat, CaretFormat,
                                         SelectionRange, SelectionState, SelectedHotword, SelectionHotwords};
    if (std::ranges::count(ofLines, property))
        return WithLayout::Yes;
    return std::ranges::count(ofCharacters, property) ? std::optional(WithLayout::No) : std::nullopt;
}

// BufferTooSmall answers the count too.
ARG getHotwords(STATUS* status, OP field, std::span<ListedObject> room)
{
    const CurrentText current(field);
    const std::vector<HotwordRecord*> hotwords = current ? wwListHotwords() : std::vector<HotwordRecord*>();
    for (size_t i = 0; i < std::min(room.size(), hotwords.size()); i++)
        room[i] = {classOf(hotwords[i]), hotwords[i]->id};
    *status = STATUS(hotwords.size() > room.size() ? Status::BufferTooSmall : current.status());
    return std::ssize(hotwords);
}

}

std::optional<Result<ARG>> text::getFieldSetting(OP object, Property property, ARG first, ARG second)
{
    const FieldRecord& field = fieldOf(object);
    switch (property) {
    case P::Activated:
        return field.selectsLines || field.activated;
    case P::Baselines:
        return field.baselines != 0;
    case P::BorderStyle:
    case P::BorderStyleTwin:
        return StyleMapReverseLookup(fieldStyles, field.border);
    case P::BorderStyleChoices:
        return StyleMapAnswerChoices(fieldStyles, field.border, first, second);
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
        return newString(pointerIn<ENVPACKET>(first), &face, fontOf(field).face()) ? Result(toArg(face))
                                                                                   : Status::Failed;
    }
    case P::FontSize:
        return uint16_t(fontOf(field).size);
    case P::FontDescriptor:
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
    if (property == P::Objects)
        return getHotwords(status, record, {pointerIn<ListedObject>(first), first ? LOWORD(second) : size_t{0}});
    if (const std::optional<WithLayout> layout = textNeededFor(property)) {
        return answer(status, [&] {
            const CurrentText current(record, *layout);
            return current ? getOfText(property, first, second) : current.status();
        });
    }
    if (const std::optional<Result<ARG>> setting = getFieldSetting(record, property, first, second))
        return answer(status, [&] { return *setting; });
    return GraphicGetProp(status, record, property, first, second);
}
