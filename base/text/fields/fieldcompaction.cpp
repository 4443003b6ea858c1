// The near offsets in fields and their texts, for the compaction of a layer.

#include "base/model/compaction.h"

#include "base/books/packing.h"
#include "base/model/containers.h"
#include "base/text/inner/hotwords.h"

namespace base {
namespace {

// A null block is no error. The place then leads to no text, and there are no records behind it to
// copy.
Status followText(Packing& packing, Stored<uint16_t>& place)
{
    TRY_SET(const OP block, packing.follow(place));
    return block ? copyTextRecords(packing, block) : Status::Ok;
}

Status followHotword(Packing& packing, Stored<uint16_t>& place)
{
    if (place == 0)
        return Status::Ok;
    // The hotword is found before the place is handed to follow, which takes it by reference and
    // may change it.
    const OP hotword = scriptedObjectAt(packing.principal(), place);
    if (!hotword || objectAt(hotword, place))
        return Status::Damaged;
    TRY(copyObjectRecords(packing, hotword));
    return packing.follow(place).status();
}

}

Status copyFieldRecords(Packing& packing, OP object)
{
    FieldRecord& field = fieldOf(object);
    // The text that it has last shown lies in a page's segment.
    if (classOf(object) == ObjectClass::RecordField)
        return packing.set(field.text, 0);
    TRY(followText(packing, field.text));
    // A combo box has a second text, its items, beside the one that every field copied here has.
    if (classOf(object) == ObjectClass::ComboBox)
        TRY(followText(packing, comboBoxOf(object).items));
    if (field.hotwordCount == 0)
        return Status::Ok;
    TRY(packing.follow(field.hotwordList));
    const auto hotwords = hotwordListOf(object);
    for (HotwordListEntry& entry : hotwords)
        TRY(followHotword(packing, entry.hotword));
    // The count isn't 0 at this point, so an empty list contradicts it and the record is taken as
    // damaged.
    return hotwords.empty() ? Status::Damaged : Status::Ok;
}

Status copyTextRecords(Packing& packing, OP block)
{
    TRY_SET(const TEXTBLOCK* const text, storedAt<TEXTBLOCK>(block));
    // Without runs there are neither hotwords nor graphics to follow, so the block is done.
    if (text->runs == noNearHandle)
        return Status::Ok;
    TRY_SET(TEXTRUNS* const head, storedByHandle<TEXTRUNS>(block, text->runs));
    TRY_SET(const std::span runs, storedBehind<TextRun>(head, head->count));
    for (TextRun& run : runs) {
        // Plain runs pass through here too: their hotword place is 0, which followHotword answers
        // with Ok.
        TRY(followHotword(packing, run.hotword));
        // The lower half of the word.
        if (run.isGraphic)
            TRY(packing.follow(reinterpret_cast<Stored<uint16_t>&>(run.colorOrGraphic)));
    }
    return Status::Ok;
}

}
