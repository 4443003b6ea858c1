// The handlers of hotwords, in fields and in record fields. What concerns a hotword's
// characters is its field's business, with ranges counted from the field's start.

#include "base/model/controls.h"

#include "base/display/damage.h"
#include "base/model/classes.h"
#include "base/model/handlers.h"
#include "base/model/scripthandlers.h"
#include "base/model/walk.h"
#include "base/tables/storemessage.h"
#include "base/text/inner/field.h"
#include "base/text/inner/hotwords.h"
#include "base/text/inner/inlinegraphics.h"
#include "base/value/chunks.h"
#include "pcode/property.h"

#include <algorithm>

namespace base {
namespace {

using P = Property;

// The record's, by HotwordStyle.
constexpr uint8_t styleBits[] = {0, 1, 4, 2, 8, 16};

// The work gets the text of its owner, and the hotword's range in that. Without them the answer is 0.
Result<ARG> inOwnersText(OP hotword, auto work)
{
    // No owner, or no run that names the hotword, answers 0 without a failure. Only a text that
    // can't be opened passes its status on.
    const OP owner = findHotwordOwner(hotword);
    if (!owner)
        return 0;
    const CurrentText text(owner);
    if (!text)
        return text.status();
    const Result<TextRange> range = hotwordRange(text, nearOffsetOf(hotword));
    return range ? Result<ARG>(work(text, *range)) : 0;
}

// Turns the argument that is a range or a position of the hotword into one of its owner.
void translate(Property property, TextRange within, ARG& first, ARG& second)
{
    // When these three are asked for, the first argument is something else and the range comes
    // second; the other properties have it first.
    const bool isSecond = property == P::Graphic || property == P::ChunkCount || property == P::TextRange;
    ARG& range = isSecond ? second : first;
    // Written back through the reference, so that the caller can pass on its own two arguments to
    // the owner.
    range = unpackRange(uint32_t(range), within).packed();
}

// ChunkCount isn't among them although translate() knows it: HotwordGetProp names it in a case of
// its own.
bool isOfRange(Property property)
{
    using enum Property;
    constexpr Property all[] = {TextRange, RangeFontFace, RangeFontSize, RangeFontStyle, RangeColor, Graphic};
    return std::ranges::count(all, property) != 0;
}

// Answers from the hotword's range where that is enough. For the rest the argument is translated
// and the owner's own handler is asked.
Result<ARG> getOfText(OP hotword, Property property, ARG first, ARG second)
{
    return inOwnersText(hotword, [&](const CurrentText& text, TextRange range) -> Result<ARG> {
        const OP owner = &text.field();
        switch (property) {
        case P::Text: {
            const Result<VALUE> value = textValue(text, pointerIn<ENVPACKET>(first), range);
            return value ? Result(toArg(*value)) : Status::Failed;
        }
        case P::TextLength:
            return range.length();
        case P::TextOffset:
            // One-based and in characters: with three characters of the field before the hotword,
            // chunkCount gives 3 and the answer is 4.
            return chunkCount(text, ChunkCharacter, {0, range.from}) + 1;
        case P::ChunkPlace:
            return chunkFind(text, uint32_t(first), *pointerIn<FoundChunk>(second), range);
        case P::Bounds:
            // The owner's property takes the hotword's offset first and the rectangle to fill
            // second, so the caller's first argument moves to second place.
            return getProperty(owner, P::HotwordRectangle, nearOffsetOf(hotword), first);
        default:
            translate(property, range, first, second);
            return getProperty(owner, property, first, second);
        }
    });
}

// What comes in the place of a part, or of all, is the hotword's at its edges too. With the last of its characters it
// goes. The work gets that range, and the near offset.
Result<ARG> replacePart(OP hotword, std::optional<ARG> packed, auto work)
{
    const OP owner = findHotwordOwner(hotword);
    if (!owner)
        return 0;
    // Scripts are just hearing of the end of a hotword in this field, and its runs and lines must
    // hold still until they are done. See announceHotwordEnd.
    if (isTextInMidChange(owner))
        return Status::Protected;
    // The offset, not the record, goes into the work: the runs name a hotword by it, and the new
    // characters are given it to stay in the hotword.
    const uint16_t offset = nearOffsetOf(hotword);
    return workOnText(owner, WithLayout::No, uint16_t(P::TextRange), [&](CurrentText& text) -> Result<Outcome> {
        const Result<TextRange> whole = hotwordRange(text, offset);
        // A hotword that no run names has no characters to replace. That is no failure, and the
        // work isn't called.
        if (!whole)
            return Outcome();
        // Without a packed range the whole hotword is meant; otherwise the range is read as one
        // within it.
        const TextRange part = packed ? unpackRange(uint32_t(*packed), *whole) : *whole;
        TRY(keepChosenLines(text, [&] { return work(text, part, offset); }));
        return Outcome{.answer = 1, .textChanged = true};
    });
}

Result<ARG> replaceText(OP hotword, std::optional<ARG> packed, ARG bytes)
{
    return replacePart(hotword, packed, [&](CurrentText& text, TextRange part, uint16_t offset) {
        // The bytes may be 0, as deleteChunk passes them, and are then not taken for a pointer.
        return replaceRange(text, part, bytes ? pointerIn<const char>(bytes) : "", offset);
    });
}

Result<ARG> insertGraphic(OP hotword, ARG resource, ARG packed)
{
    return replacePart(hotword, packed, [&](CurrentText& text, TextRange part, uint16_t offset) {
        return insertGraphicAt(text, part, *pointerIn<const RESREF>(resource), offset);
    });
}

Result<ARG> setOfText(OP hotword, Property property, ARG first, ARG second)
{
    // When set, TextRange has its range first and the bytes second, the other way round from
    // getting it. Text has the bytes first and no range. replacePart works out the range in both
    // cases, so translate() isn't needed.
    if (property == P::Text || property == P::TextRange)
        return property == P::Text ? replaceText(hotword, {}, first) : replaceText(hotword, first, second);
    // This only translates the arguments, in place through the captured references. The owner is
    // set afterwards, when the text opened for reading is closed again.
    TRY_SET(const ARG found, inOwnersText(hotword, [&](const CurrentText&, TextRange range) {
                translate(property, range, first, second);
                return 1;
            }));
    return found ? setProperty(findHotwordOwner(hotword), property, first, second) : 0;
}

// The separator that goes with the chunk is one of the hotword's own.
Result<ARG> deleteChunk(OP hotword, uint32_t packed, uint16_t kind)
{
    // The chunks are counted in the hotword's own characters, since nothing else is handed over.
    // The answer is a packed range within the hotword, just what replaceText takes.
    TRY_SET(const ARG removed, inOwnersText(hotword, [&](const CurrentText& text, TextRange range) {
                return CdbCHUNKremove(kind, textOf(text, range).data(), uint16_t(range.length()), LOWORD(packed),
                                      HIWORD(packed));
            }));
    // A high word of 0 means that there is nothing to remove; the text isn't opened for work then.
    return HIWORD(removed) ? replaceText(hotword, removed, 0) : 0;
}

Result<ARG> setHotwordProperty(OP object, Property property, ARG first, ARG second)
{
    // Comes before all changes, so that a refusal leaves record and text as they were.
    TRY(ObjPrepareChange(object, property));
    // Held until the method returns, so it also spans the calls to the owner and to the other
    // handlers.
    const ChangeRecorded recorded;
    if (property == P::Text || isOfRange(property))
        return setOfText(object, property, first, second);

    // Cases that break change the record here and go on to the touch and the damage below. Those
    // that return leave both to the handler they ask.
    HotwordRecord& hotword = hotwordOf(object);
    switch (property) {
    case P::Highlight:
        hotword.highlight = first != 0;
        break;
    case P::Enabled:
        hotword.disabled = first == 0;
        break;
    // Both set the same flag. They differ only further down, where Pressed doesn't touch the
    // record.
    case P::Invert:
    case P::Pressed:
        hotword.pressed = first != 0;
        break;
    case P::HotwordStyle:
        // The style is an index into the table: 3 is stored as 2, and 6 or more, being past its
        // end, as 0, which styleOf reads as the book's default.
        hotword.style = LOWORD(first) < std::size(styleBits) ? styleBits[LOWORD(first)] & 31 : 0;
        break;
    case P::Name:
    case P::UserProperty:
        return ask(GraphicSetProp, object, property, first, second);
    default:
        return ask(ScriptedObjSetProp, object, property, first, second);
    }
    // A press by the mouse is no change to the book.
    if (property != P::Pressed)
        touch(object);
    // There may be no owner, as for a record hotword whose page isn't the current one; then
    // nothing is damaged. Highlight and Enabled don't ask for a repaint either.
    const OP owner = findHotwordOwner(object);
    if (property != P::Highlight && property != P::Enabled && owner && fieldOf(owner).visible)
        DamageObject(nullptr, ViewLayer::OfObject, Plane::OfObject, 0, owner);
    return 1;
}

Status walkHotword(const Walk& walk)
{
    // The record comes first; if that fails, its references aren't walked.
    TRY(walk.record<HotwordRecord>());
    return walkScriptedReferences(walk);
}

}

HotwordStyle styleOf(const HotwordRecord& hotword)
{
    // The reverse of the table: a stored 4 is found at index 2. Entry 0 has no bit and so never
    // matches, and if several bits were set, the first in the table's order would win.
    const auto found = std::ranges::find_if(styleBits, [&](uint8_t bit) { return hotword.style & bit; });
    return found == std::end(styleBits) ? HotwordStyle::BookDefault : HotwordStyle(found - styleBits);
}

ARG HotwordMsgProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second)
{
    // Cases that return are answered here in full. Free only lets go of the scripted parts, then
    // goes on to ScriptedObjMsgProc like all that isn't listed.
    switch (message) {
    case StoreMessage::Free:
        freeScriptedParts(record);
        break;
    case StoreMessage::InsertGraphic:
        return answer(status, [&] { return insertGraphic(record, first, second); });
    case StoreMessage::DeleteRange:
        return answer(status, [&] { return deleteChunk(record, uint32_t(first), LOWORD(second)); });
    case StoreMessage::WalkReferences:
        return answerWalk(status, record, first, second, walkHotword);
    case StoreMessage::ScanHandlers:
        return answer(status, [&] { return CdbScanObjHandlers(record, pointerIn<const HandlerVisitor>(first)); });
    case StoreMessage::EnumHandlers:
        return answer(status, [&] { return CdbEnumObjHandlers(record, pointerIn<const HandlerVisitor>(first)); });
    default:
        break;
    }
    return ScriptedObjMsgProc(status, record, message, first, second);
}

ARG HotwordGetProp(STATUS* status, OP record, Property property, ARG first, ARG second)
{
    const HotwordRecord& hotword = hotwordOf(record);
    switch (property) {
    case P::Highlight:
        return hotword.highlight;
    case P::Invert:
        return hotword.pressed;
    case P::Enabled:
        return !hotword.disabled;
    case P::HotwordStyle:
        return toArg(styleOf(hotword));
    case P::Objects:
        return 0;
    // These are about what every scripted object has.
    case P::IdNumber:
    case P::ClassNumber:
    case P::Name:
    case P::UserProperties:
    case P::UserProperty:
    case P::UserPropertyTwin:
    case P::UserPropertySize:
    case P::NotifyBeforeMessages:
    case P::NotifyAfterMessages:
    case P::HandlerNames:
        return GraphicGetProp(status, record, property, first, second);
    // Emptied beforehand, because getOfText answers 0 without writing to it when the hotword has
    // no owner or no range.
    case P::Bounds:
        *pointerIn<RECT>(first) = {};
        [[fallthrough]];
    case P::Text:
    case P::TextLength:
    case P::TextOffset:
    case P::ChunkCount:
    case P::ChunkPlace:
        break;
    default:
        // The range properties share the way of the cases above; anything else is left to what
        // scripted objects have in common.
        if (!isOfRange(property))
            return ScriptedObjGetProp(status, record, property, first, second);
    }
    const ARG got = answer(status, [&] { return getOfText(record, property, first, second); });
    // Whoever asks for text expects a VALUE, so a 0 from a missing owner, a missing range or a
    // failure becomes the empty one.
    return !got && (property == P::Text || property == P::TextRange) ? toArg(emptyValue) : got;
}

ARG HotwordSetProp(STATUS* status, OP record, Property property, ARG first, ARG second)
{
    return answer(status, [&] { return setHotwordProperty(record, property, first, second); });
}

}
