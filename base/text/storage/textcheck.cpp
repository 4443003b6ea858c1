// A text block's part in the walk through a book.

#include "base/text/inner/blocks.h"

#include "base/model/layer.h"
#include "base/model/walk.h"

#include <algorithm>

namespace base {
namespace {

// Does one of two things with a text block, as the walk's mode demands: it reports the graphics of
// the runs, or checks the whole block. The check goes from the outside in: the record field that
// owns the text, the block itself, the memory of runs and characters, and last the single runs,
// which need the length of the text. Each head is checked before its capacity is used, and each
// capacity before the memory it measures. The first failure ends the check.
Status collectGraphics(const Walk& walk, uint16_t offset)
{
    const auto block = storedNear<TEXTBLOCK>(walk.op(), offset);
    const auto runs = runsOf(block ? *block : nullptr);
    if (!runs || runs->empty())
        return Status::Ok;
    TRY(walk.block(runs->data(), runs->size_bytes()));
    for (const TextRun& run : *runs)
        if (const auto graphic = storedNear<RESSLOT>(walk.op(), formatOf(run).graphic))
            TRY(walk.resource((*graphic)->type, (*graphic)->storedId));
    return Status::Ok;
}

Status checkRecordField(const Walk& walk, uint32_t id)
{
    // Only a page can hold text of a record field; any other holder ends as a missing owner.
    const auto background = classOf(walk.op()) == ObjectClass::Page
        ? lockRecord(walk.context().file, pageOf(walk.op()).background, ObjectClass::Background)
        : Status::Damaged;
    if (!background || !background->as<BackgroundRecord>())
        return walk.fail(WalkFinding::NoOwner);
    const OP object = findObjectOfLayer(background->op(), id);
    // The text of a record field that has gone stays until its page is shown again.
    if (!object && layerOf(walk.op()).recordFieldChanges != layerOf(background->op()).recordFieldChanges)
        return Status::Ok;
    // With equal counts the page already knows of all changes to its background's record fields,
    // so a missing one is an error.
    if (!object)
        return walk.fail(WalkFinding::Unreadable);
    return classOf(object) == ObjectClass::RecordField ? Status::Ok : walk.fail(WalkFinding::NoOwner);
}

Status checkGraphic(const Walk& walk, uint16_t offset)
{
    const auto graphic = storedNear<RESSLOT>(walk.op(), offset);
    return walk.require(graphic && (*graphic)->storedId != 0 && (*graphic)->type <= ResourceType::Icon
                        && walk.context().hasResource((*graphic)->type, (*graphic)->storedId));
}

Status checkRuns(const Walk& all, std::span<const TextRun> runs, int length, ObjectClass hotwordClass)
{
    std::vector<uint16_t> hotwords;
    for (size_t i = 0; i < runs.size(); i++) {
        const Walk walk = all.in("FragArray").about(uint32_t(i));
        const TextRun& run = runs[i];
        // Starts must ascend strictly, and an empty text may have no runs. The last may start at
        // the very end: with length 10, starts 0, 4, 10 pass, but 0, 4, 4 do not.
        TRY(walk.require(length > 0 && (i + 1 < runs.size() ? run.start < runs[i + 1].start : run.start <= length)));
        // Numbers up to the default font are not looked up.
        if (run.font > defaultFont && !BookFontCheckRef(walk.op(), run.font, walk.mode(), &walk.context()))
            return walk.fail(WalkFinding::BadOffset);
        TRY(walk.require(!run.isGraphic || (!run.hasColor && !run.specialKind)));
        if (run.isGraphic)
            TRY(checkGraphic(walk, formatOf(run).graphic));

        // Neighbouring runs of one hotword are checked once. For 3, 3, 5, 3 the second is skipped
        // and the last gives a warning; for 3, 0, 3 there is none, since 0 is not noted.
        if (run.hotword == 0 || (!hotwords.empty() && run.hotword == hotwords.back()))
            continue;
        TRY(walk.require(storedBytesFrom(ObjNearToOP(walk.op(), run.hotword)) > 0));
        TRY_SET(const HotwordRecord* hotword, walk.near<HotwordRecord>(run.hotword));
        if (classOf(hotword) != hotwordClass)
            return walk.fail(WalkFinding::Unreadable);
        // Pasting one hotword into another does that, and the book is none the worse.
        if (std::ranges::count(hotwords, run.hotword.get()) > 0)
            walk.warn("FragArray", uint32_t(i));
        hotwords.push_back(run.hotword);
    }
    return Status::Ok;
}

Status wwCheckTextBlock(const Walk& walk, uint16_t offset, bool ofRecordField)
{
    const RecordTextBlock* pageText = nullptr;
    if (ofRecordField) {
        TRY_SET(pageText, walk.near<RecordTextBlock>(offset));
        TRY(checkRecordField(walk, pageText->recordFieldId));
    }
    // The same offset is read again as a plain text block, with which the record of a page's text
    // begins.
    TRY_SET(const TEXTBLOCK* const block, walk.near<TEXTBLOCK>(offset));
    const char* const name = ofRecordField ? "TextBlock for RF" : "TextBlock";
    const uint32_t id = pageText ? pageText->recordFieldId.get() : 0;
    const Walk named = walk.in(name).about(id);
    // Without characters there must be no runs either.
    if (block->characters == noNearHandle)
        return block->runs == noNearHandle ? Status::Ok : walk.fail(WalkFinding::Unreadable, offset);

    std::span<const TextRun> runs;
    if (block->runs != noNearHandle) {
        const auto* const head = static_cast<const TEXTRUNS*>(ObjNearHandleToOP(walk.op(), block->runs));
        // At first only the head and one run are checked, enough to read the capacity.
        TRY(walk.about(block->runs).block(head, sizeof(TEXTRUNS) + sizeof(TextRun)));
        // The limit on the capacity must hold before the size of the block is computed from it.
        TRY(named.require(head->capacity != 0 && head->count <= head->capacity && head->capacity <= mostRuns));
        TRY(walk.block(head, runBlockSize(head->capacity) - 1));
        runs = {reinterpret_cast<const TextRun*>(head + 1), head->count};
    }

    const auto* const data = static_cast<const TEXTDATA*>(ObjNearHandleToOP(walk.op(), block->characters));
    TRY(walk.about(block->characters).block(data, sizeof(TEXTDATA) + 1));
    TRY(named.require(data->capacity != 0 && data->length <= data->capacity && data->capacity <= longestText + 1));
    TRY(named.block(data, textBlockSize(data->capacity) - 1));
    TRY(named.require(!pageText || pageText->topLine <= data->length));

    // The hotwords of a record field's text have a class of their own.
    const Status status =
        checkRuns(walk, runs, data->length, ofRecordField ? ObjectClass::RecordHotword : ObjectClass::Hotword);
    // Names the text block as well, since a failure among the runs names only the run.
    if (status != Status::Ok)
        walk.warn(name, id);
    return status;
}

}

Result<void> wwWalkTextBlock(OP holder, uint16_t block, int forRecordField, uint32_t mode, WALKCTX* context)
{
    const Walk walk(holder, mode, *context);
    if (block == 0)
        return {};
    // Collecting goes first; a walk that neither collects nor checks passes over the text.
    if (walk.collects())
        return collectGraphics(walk, block);
    return walk.checks() ? wwCheckTextBlock(walk, block, forRecordField) : Status::Ok;
}

}
