// Where the book has a text. Nothing here points at a block that can move: those are looked up at each use.

#include "base/text/inner/blocks.h"

#include "base/model/blocks.h"
#include "base/model/context.h"
#include "base/model/instance.h"
#include "base/model/layer.h"

namespace base {
namespace {

// Finds the block that holds a text, be it that of a plain field, of a record field or the items
// of a combo box. The constructor settles the record and its holder: the current page for a record
// field of the background seen through a page, otherwise the record's own layer. Reading, creating
// and the top line then go through findPageText for record fields, and through the record itself
// for others.
OP holderOf(OP record)
{
    const OP layer = principalOf(record);
    const bool ofPage = classOf(record) == ObjectClass::RecordField && layer == storeContext.background
        && !storeContext.onBackground && storeContext.page;
    return ofPage ? storeContext.page : layer;
}

}

StoredText::StoredText(OP record, WhichText which)
{
    if (!record || !storedAt<FieldRecord>(record) || classOf(record) == ObjectClass::MemoryBlock)
        return;
    record_ = &fieldOf(record);
    holder_ = holderOf(record);
    addressesItems_ = which == WhichText::Items && classOf(record) == ObjectClass::ComboBox;
}

int StoredText::topLine() const
{
    // A record field has one record but a text for each page, so its top line is kept with the
    // page's text.
    if (!isRecordField())
        return record_->topLine;
    const RecordTextBlock* const block = findPageText();
    return block ? block->topLine.get() : 0;
}

void StoredText::storeTopLine(int line)
{
    if (!isRecordField())
        record_->topLine = uint16_t(line);
    else if (RecordTextBlock* const block = findPageText())
        block->topLine = uint16_t(line);
}

bool StoredText::isRecordField() const { return record_ && classOf(record_) == ObjectClass::RecordField; }

bool StoredText::hasPage() const { return classOf(holder_) == ObjectClass::Page; }

// Another view may have had the background hold its own page.
RecordTextBlock* StoredText::findPageText() const
{
    if (!hasPage())
        return nullptr;
    const OP background = principalOf(record_);
    const uint16_t segment = HIWORD(handleOfRecord(holder_));
    // The offset in the record holds for the page that the background holds at the moment, so the
    // two must agree before it is read.
    if (backgroundOf(background).heldPage != segment)
        (void)BackgroundSyncRecordFields(background, holder_, segment, 0);
    const auto block = storedNear<RecordTextBlock>(holder_, record_->text);
    return block ? *block : nullptr;
}

Stored<uint16_t>& StoredText::blockOffset() const
{
    return addressesItems_ ? comboBoxOf(record_).items : record_->text;
}

bool StoredText::isFocusField() const { return record_ && !addressesItems_ && FocusIsObject(record_); }

// There is one selection for the whole instance, so callers ask isFocusField before they use it
// for a field.
TEXTSELSTATE& StoredText::selection() const { return storeContext.instance->text; }

uint32_t StoredText::getSelection() const
{
    // 0 can mean no focus as well as a caret at the start with nothing selected.
    return isFocusField() ? MAKELONG(selection().anchor, selection().caret) : 0;
}

TEXTBLOCK* StoredText::textBlock() const
{
    if (!record_)
        return nullptr;
    if (isRecordField())
        return findPageText();
    const auto block = storedNear<TEXTBLOCK>(holder_, blockOffset());
    return block ? *block : nullptr;
}

Result<TEXTBLOCK*> StoredText::newTextBlock()
{
    if (TEXTBLOCK* const block = textBlock())
        return block;
    if (isRecordField() && !hasPage())
        return Status::NoSuchLayer;
    // An offset is there, yet textBlock found no block by it. A new block would overwrite that
    // offset.
    if (blockOffset() != 0)
        return Status::Damaged;

    const uint32_t size = isRecordField() ? sizeof(RecordTextBlock) : sizeof(TEXTBLOCK);
    TRY_SET(const uint16_t offset, newNearBlock(holder_, size));
    auto* const block = static_cast<TEXTBLOCK*>(ObjNearToOP(holder_, offset));
    *block = {noNearHandle, noNearHandle};
    // The page must list the block of a record field. If that fails the block is freed, and as the
    // offset is stored last, the record never names a freed block.
    if (const auto listed = isRecordField() ? PageAddRecordText(record_->id, holder_, offset) : 1; !listed) {
        (void)freeNearBlock(holder_, offset);
        return listed.status();
    }
    blockOffset() = offset;
    return block;
}

}
