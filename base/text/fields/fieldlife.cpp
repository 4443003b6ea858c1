// A field's record from its making to its end: loading, unloading, and the walk through the book.

#include "base/text/inner/field.h"

#include "base/model/attributes.h"
#include "base/model/context.h"
#include "base/model/handlers.h"
#include "base/model/layer.h"
#include "base/model/prepare.h"
#include "base/model/stored.h"
#include "base/model/stylemaps.h"
#include "base/model/walk.h"
#include "base/tables/storemessage.h"
#include "base/text/inner/hotwords.h"
#include "base/text/inner/inlinegraphics.h"
#include "base/text/inner/linetable.h"

namespace base {
namespace {

// That of a record field is the page's to convert, load and free.
OP ownTextBlock(OP field)
{
    if (classOf(field) == ObjectClass::RecordField)
        return nullptr;
    // A block that can't be reached is treated like a missing one, so callers need only test for
    // null.
    const Result<TEXTBLOCK*> block = storedNear<TEXTBLOCK>(field, fieldOf(field).text);
    return block ? *block : nullptr;
}

Status takeTypeAndText(OP field, const OBJATTRS& attributes)
{
    // A border value without a style leaves the border as it is.
    if (const uint16_t border = StyleMapLookup(fieldStyles, attributes.borderValue); border != noStyle)
        fieldOf(field).border = uint8_t(border);
    CurrentText text(field);
    if (!text)
        return text.status();
    setFieldType(text, FieldType(attributes.fieldType));
    // Only a field without a border and of creation kind 1 takes over the text of the attributes.
    // For others that text is left aside.
    const bool startsWithText = fieldOf(field).border == BORDER_NONE && attributes.creationKind == 1;
    return startsWithText ? replaceRange(text, {}, attributes.text) : Status::Ok;
}

Status checkHotwordList(const Walk& walk, const FieldRecord& field)
{
    // The count is limited first, for it sets the size of the block tested below and the length of
    // the span that is then read.
    TRY(walk.require(field.hotwordCount <= mostHotwords));
    if (field.hotwordCount == 0)
        return Status::Ok;
    TRY_SET(const HotwordListEntry* const first, walk.near<HotwordListEntry>(field.hotwordList));
    TRY(walk.block(first, field.hotwordCount * sizeof(HotwordListEntry)));
    for (const HotwordListEntry& entry : std::span(first, field.hotwordCount)) {
        TRY_SET(const HotwordRecord* const hotword, walk.near<HotwordRecord>(entry.hotword));
        // The id is kept twice, in the list and in the hotword. The two have to agree, so whoever
        // changes one must change the other.
        TRY(walk.require(hotword->id == entry.id));
    }
    return Status::Ok;
}

Status checkSettings(const Walk& walk, const FieldRecord& field)
{
    // The flag has to match the class in both directions: set for a combo box and clear for the
    // other fields.
    TRY(walk.require(field.dropDown == (classOf(&field) == ObjectClass::ComboBox)));
    TRY(BookFontCheckRef(walk.op(), field.font, walk.mode(), &walk.context()));
    TRY(walk.require(field.alignment <= 4 && field.spacing <= 2 && hasSoundDistances(field)));
    return checkHotwordList(walk, field);
}

}

bool hasSoundDistances(const FieldRecord& field)
{
    // The smallest and the largest indent stand for all three. With 0, 200 and -5 the least is -5,
    // and the record is refused although the other two may be in range.
    const auto [least, most] = std::minmax<int16_t>({field.firstIndent, field.leftIndent, field.rightIndent});
    return least >= 0 && most <= longestDistance && field.tabSpacing <= longestDistance;
}

Result<ARG> initialiseField(OP object, const OBJATTRS& attributes, const POINT* corners)
{
    // First, for a field that fails below is freed like any other.
    TRY(ask(GraphicMsgProc, object, StoreMessage::Initialise, toArg(&attributes), toArg(corners)));

    FieldRecord& field = fieldOf(object);
    if (corners)
        field.bounds = boundsBetween(corners);
    // The field holds a reference to its font from here on, which freeField gives back.
    TRY_SET(field.font, ask(BookFontAddRef, &attributes.font));
    // On a background the attribute doesn't count: a field made there starts activated.
    field.activated = storeContext.onBackground || attributes.activated;
    field.leftIndent = attributes.leftIndent;
    field.rightIndent = attributes.rightIndent;
    field.firstIndent = attributes.firstIndent;
    field.alignment = attributes.alignment & 3;
    field.spacing = attributes.spacing & 3;
    field.tabType = attributes.decimalTabs;
    field.tabSpacing = attributes.tabSpacing;
    fitDistances(object);
    field.baselines = field.dropDown = false;
    // No lines have been broken yet. The flags are set before takeTypeAndText makes the text
    // current for the first time.
    field.layoutStale = field.overlapUnknown = true;
    if (classOf(object) == ObjectClass::Field)
        TRY(takeTypeAndText(object, attributes));
    return 0;
}

void freeField(OP object)
{
    FieldRecord& field = fieldOf(object);
    freeLineTable(object);
    // Asked while the offset still stands in the record. The next step sets it to 0, after which
    // no block would be found and the field's own text would never be freed.
    const bool ownsText = ownTextBlock(object);
    if (const uint16_t block = std::exchange(field.text, 0); ownsText)
        (void)wwFreeTextBlock(principalOf(object), block);
    releaseFont(std::exchange(field.font, 0));
    GraphicFreeParts(object);
}

Status upgradeFieldText(OP field)
{
    // A record field only forgets where the text it last showed lies. If that was set and the
    // field stands on a background, the background must forget the page it held as well, or it
    // would still name a page whose text the field no longer refers to.
    if (classOf(field) == ObjectClass::RecordField && std::exchange(fieldOf(field).text, 0))
        if (const OP layer = principalOf(field); classOf(layer) == ObjectClass::Background)
            backgroundOf(layer).heldPage = BackgroundRecord::noPage;
    const OP block = ownTextBlock(field);
    // Without a text of its own there is nothing to convert, and that is success.
    return block ? wwTextBlockToHandle(block).status() : Status::Ok;
}

Status prepareField(OP object, uint16_t options)
{
    TRY(GraphicUpgradeParts(object));
    TRY(upgradeFieldText(object));

    FieldRecord& field = fieldOf(object);
    const OP block = ownTextBlock(object);
    // On the first load the pictures noted in the block are cleared before any are loaded below,
    // and the lines are loaded even when the field has no block of its own.
    if (options & PREPARE_FIRST_LOAD) {
        loadLines(object);
        if (block)
            wwClearInlinePictures(block);
    }
    if (!block)
        return Status::Ok;
    if (options & PREPARE_FREE_PICTURES) {
        wwFreeInlineGraphics(block);
        // They may come back in other sizes.
        field.layoutStale = true;
    }
    // A picture that can't be had leaves a gap in its text.
    wwLoadInlineGraphics(block, fileOfRecord(object), options & (PREPARE_FREE_PICTURES | PREPARE_DISPLAY));
    return Status::Ok;
}

Status releaseField(OP field)
{
    // Found before the record is downgraded, and used again after it for the step back to a near
    // offset. The pictures go first, while the block is still in its loaded form.
    const OP block = ownTextBlock(field);
    if (block)
        wwFreeInlineGraphics(block);
    freeLineTable(field);
    // The line table is gone, so a top line kept from it would have nothing to refer to.
    fieldOf(field).topLine = 0;

    TRY(ScriptedObjDowngrade(field));
    return block ? wwTextBlockToNear(block).status() : Status::Ok;
}

Status walkField(const Walk& whole)
{
    TRY_SET(const FieldRecord* const field, whole.record<FieldRecord>());
    // The field's own settings and text are walked under its id, but the graphic base gets the
    // walk as it came.
    const Walk walk = whole.about(field->id);
    TRY(GraphicWalkRefs(whole));
    // Settings are tested only by a walk that checks. Other walks go straight on to the text.
    if (walk.checks())
        TRY(checkSettings(walk, *field));
    // The text of a record field belongs to the page and is left out here.
    if (!field->text || classOf(field) == ObjectClass::RecordField)
        return Status::Ok;
    return wwWalkTextBlock(principalOf(field), field->text, 0, walk.mode(), &walk.context()).status();
}

// Brings the distances into the range that hasSoundDistances tests: an indent of -5 becomes 0, and
// one above longestDistance becomes longestDistance. Tab spacing is only limited from above.
void fitDistances(OP object)
{
    FieldRecord& field = fieldOf(object);
    for (Stored<int16_t>* const indent : {&field.firstIndent, &field.leftIndent, &field.rightIndent})
        *indent = std::clamp<int16_t>(*indent, 0, longestDistance);
    field.tabSpacing = std::min<int16_t>(field.tabSpacing, longestDistance);
}

}
