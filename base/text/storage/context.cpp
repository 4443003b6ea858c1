// Which text is current, and which have been put aside.
//
// Between calls:
// - Nothing here points at a block that can move: those are looked up at each use.
// - A record field's top line belongs to the page. It stands in the record only while
//   that is the current text, and in the page's text block otherwise.

#include "base/text/engine.h"

#include "base/classes/layer.h"
#include "base/store/blocks.h"
#include "base/store/context.h"
#include "base/text/inner/blocks.h"
#include "base/text/inner/linetable.h"

namespace text {

namespace {

TEXTCONTEXT current;
std::vector<TEXTCONTEXT> putAside;

bool isRecordField() { return current.record && classOf(current.record) == ObjectClass::RecordField; }
bool hasPage() { return classOf(current.holder) == ObjectClass::Page; }

OP holderOf(OP record)
{
    const OP layer = principalOf(record);
    const bool ofPage = classOf(record) == ObjectClass::RecordField && layer == storeContext.background
        && !storeContext.onBackground && storeContext.page;
    return ofPage ? storeContext.page : layer;
}

// Another view may have had the background hold its own page.
RecordTextBlock* findPageText()
{
    if (!hasPage())
        return nullptr;
    const OP background = principalOf(current.record);
    const uint16_t segment = HIWORD(handleOfRecord(current.holder));
    if (backgroundOf(background).heldPage != segment)
        (void)ask(BackgroundSyncRecordFields, background, current.holder, segment, 0);
    const auto block = storedNear<RecordTextBlock>(current.holder, current.record->text);
    return block ? *block : nullptr;
}

void takeUp(const TEXTCONTEXT& context)
{
    current = context;
    if (isRecordField()) {
        const RecordTextBlock* const block = findPageText();
        current.record->topLine = block && !current.record->singleLine ? block->topLine.get() : 0;
    }
    refreshLineTables();
}

void putDown()
{
    if (RecordTextBlock* const block = isRecordField() ? findPageText() : nullptr)
        block->topLine = current.record->topLine;
}

Stored<uint16_t>& blockOffset()
{
    return current.addressesItems ? comboBoxOf(current.record).items : current.record->text;
}

}

const TEXTCONTEXT& wwContext() { return current; }

void refreshLineTables()
{
    current.lines =
        current.record && !current.addressesItems ? findLineTable(*current.record, current.holder) : nullptr;
}

bool DropDownItems::wwUseDropDownItems(bool on)
{
    const bool before = current.addressesItems;
    current.addressesItems = on && classOf(current.record) == ObjectClass::ComboBox;
    refreshLineTables();
    return before;
}

TEXTBLOCK* wwTextBlock()
{
    if (!current.record)
        return nullptr;
    if (isRecordField())
        return findPageText();
    const auto block = storedNear<TEXTBLOCK>(current.holder, blockOffset());
    return block ? *block : nullptr;
}

Result<TEXTBLOCK*> wwNewTextBlock()
{
    if (TEXTBLOCK* const block = wwTextBlock())
        return block;
    if (isRecordField() && !hasPage())
        return Status::NoSuchLayer;
    if (blockOffset() != 0)
        return Status::Damaged;

    const uint32_t size = isRecordField() ? sizeof(RecordTextBlock) : sizeof(TEXTBLOCK);
    TRY_SET(const uint16_t offset, ask(ObjNewNear, current.holder, plainBlock, size));
    auto* const block = static_cast<TEXTBLOCK*>(ObjNearToOP(current.holder, offset));
    *block = {noNearHandle, noNearHandle};
    if (const auto listed = isRecordField() ? ask(PageAddRecordText, current.record->id, current.holder, offset) : 1;
        !listed) {
        (void)ask(FreeNearBlock, current.holder, offset);
        return listed.status();
    }
    blockOffset() = offset;
    return block;
}

}

using namespace text;

int wwLockText(STATUS* status, OP record, int relayout)
{
    const bool isText = record && storedAt<FieldRecord>(record) && classOf(record) != ObjectClass::MemoryBlock;
    putDown();
    putAside.push_back(current);
    takeUp(isText ? TEXTCONTEXT{.record = &fieldOf(record), .holder = holderOf(record)} : TEXTCONTEXT{});
    *status = STATUS(isText && relayout ? wwEnsureLayout() : Status::Ok);
    if (*status)
        wwUnlockText();
    return *status == 0;
}

void wwUnlockText()
{
    assert(!putAside.empty());
    putDown();
    takeUp(putAside.back());
    putAside.pop_back();
}
