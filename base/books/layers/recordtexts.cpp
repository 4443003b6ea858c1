// A background's record fields show another text on each page. The texts belong to
// the pages; a record field only points at that of the page which its background holds.
//
// Between calls:
// - A page's list ascends by the ids of the record fields.
// - A record field points into the segment of the held page, or nowhere.
// - A page may keep texts of record fields that are gone, until it is held again and undo can't bring them back.

#include "base/books/inner/layers.h"

#include "base/model/blocks.h"
#include "base/model/textrecords.h"
#include "base/model/undo.h"

#include <algorithm>

namespace base {
namespace {

using TextOffset = Stored<uint16_t>;

// The near offsets of the texts follow.
struct TextList {
    static constexpr uint16_t presentFormat = 0x8000;

    Stored<uint16_t> countWord = presentFormat;

    uint16_t count() const { return countWord & ~presentFormat; }
};

RecordTextBlock* textAt(OP page, uint16_t offset)
{
    const auto text = storedNear<RecordTextBlock>(page, offset);
    return text ? *text : nullptr;
}

std::vector<uint16_t> textsOf(OP page)
{
    const auto texts = recordTextsOfPage(page);
    return {texts.begin(), texts.end()};
}

Status setTexts(OP page, const std::vector<uint16_t>& texts)
{
    PageRecord& record = pageOf(page);
    const auto size = uint32_t(sizeof(TextList) + texts.size() * sizeof(TextOffset));
    TRY_SET(record.recordTexts, resizeNearBlock(page, record.recordTexts, size));
    auto* const list = static_cast<TextList*>(ObjNearToOP(page, record.recordTexts));
    list->countWord = uint16_t(TextList::presentFormat | texts.size());
    std::ranges::copy(texts, reinterpret_cast<TextOffset*>(list + 1));
    touchQuietly(page);
    return Status::Ok;
}

// A held page that keeps such texts for undo differs from its background, and is not to be gone through at each call.
struct KeptForUndo {
    ObjFile file = 0;
    uint16_t page = 0;
    uint32_t changes = 0;  // of the background's record fields
    friend bool operator==(const KeptForUndo&, const KeptForUndo&) = default;
} keptForUndo;

OP findRecordField(OP background, uint32_t id)
{
    const OP object = findObjectOfLayer(background, id);
    return object && classOf(object) == ObjectClass::RecordField ? object : nullptr;
}

void takeTextsAway(OP background)
{
    backgroundOf(background).heldPage = BackgroundRecord::noPage;
    if (backgroundOf(background).recordFieldCount == 0)
        return;
    for (const IdEntry& entry : idTableEntries(idTableOfLayer(background))) {
        if (const OP object = objectAt(background, entry.object);
            object && classOf(object) == ObjectClass::RecordField) {
            fieldOf(object).text = 0;
            fieldOf(object).layoutStale = true;
        }
    }
}

// The hotwords lie with the text, and name the record field by where it lies now.
void giveText(OP recordField, RecordTextBlock& text)
{
    fieldOf(recordField).text = nearOffsetOf(&text);
    const auto head = storedByHandle<TEXTRUNS>(&text, text.runs);
    const auto runs = head ? storedBehind<TextRun>(*head, (*head)->count) : head.status();
    if (!runs)
        return;
    for (const TextRun& run : *runs)
        if (const OP hotword = scriptedObjectAt(&text, run.hotword); hotword && !objectAt(&text, run.hotword))
            scriptedOf(hotword).owner = nearOffsetOf(recordField);
}

// Whoever only looks at the page hasn't changed the book: unless it is saved, this is done again.
Status dropOrphanedTexts(OP background, OP page)
{
    const KeepUnchanged unchanged(fileOfRecord(page));
    std::vector<uint16_t> kept, orphans;
    for (const uint16_t offset : textsOf(page)) {
        const RecordTextBlock* const text = textAt(page, offset);
        if (!text)
            return Status::Damaged;
        (findRecordField(background, text->recordFieldId) ? kept : orphans).push_back(offset);
    }
    if (!orphans.empty()) {
        TRY(setTexts(page, kept));
        for (const uint16_t offset : orphans)
            (void)wwFreeTextBlock(page, offset);
    }
    // Without a text to drop there is nothing to save.
    layerOf(page).recordFieldChanges = layerOf(background).recordFieldChanges;
    return Status::Ok;
}

}

Result<uint16_t> newRecordTextList(OP page)
{
    TRY_SET(const uint16_t offset, newNearBlock(page, sizeof(TextList)));
    *static_cast<TextList*>(ObjNearToOP(page, offset)) = {};
    return offset;
}

void freeRecordTexts(OP page)
{
    if (const auto background = lockBackgroundOf(page))
        if (backgroundOf(background->op()).heldPage == HIWORD(handleOfRecord(page)))
            takeTextsAway(background->op());
    for (const uint16_t offset : textsOf(page))
        (void)wwFreeTextBlock(page, offset);
    if (const auto list = lockNear(page, pageOf(page).recordTexts);
        list && classOf(list->op()) == ObjectClass::MemoryBlock)
        (void)freeNearBlock(page, pageOf(page).recordTexts);
    pageOf(page).recordTexts = 0;
}

Status recordTextsToHandle(OP page)
{
    std::vector<OP> converted;
    for (const uint16_t offset : textsOf(page)) {
        const OP text = textAt(page, offset);
        if (const Status status = text ? wwTextBlockToHandle(text).status() : Status::Damaged; status != Status::Ok) {
            for (const OP earlier : converted)
                (void)wwTextBlockToNear(earlier);
            return status;
        }
        converted.push_back(text);
    }
    return Status::Ok;
}

Status walkRecordTexts(const Walk& walk)
{
    const OP page = walk.op();
    TRY_SET(const TextList* list, walk.near<TextList>(pageOf(page).recordTexts));
    const size_t size = sizeof(TextList) + list->count() * sizeof(TextOffset);
    TRY(walk.require(size < UINT16_MAX));
    TRY(walk.block(list, size));
    for (const uint16_t offset : textsOf(page))
        TRY(wwWalkTextBlock(page, offset, 1, walk.mode(), &walk.context()));
    return Status::Ok;
}

std::span<TextOffset> recordTextsOfPage(OP page)
{
    const auto list = storedNear<TextList>(page, pageOf(page).recordTexts);
    const auto texts = list ? storedBehind<TextOffset>(*list, (*list)->count()) : list.status();
    return texts ? *texts : std::span<TextOffset>();
}

Result<void> BackgroundSyncRecordFields(OP background, OP page, uint16_t pageSegment, int loadOnly)
{
    if (loadOnly || !page) {
        takeTextsAway(background);
        return {};
    }
    BackgroundRecord& record = backgroundOf(background);
    const bool isHeld = record.heldPage == pageSegment;
    const bool sameFields = layerOf(page).recordFieldChanges == record.recordFieldChanges;
    const KeptForUndo now = {fileOfRecord(page), pageSegment, record.recordFieldChanges};
    if (sameFields ? isHeld || record.recordFieldCount == 0 : isHeld && keptForUndo == now)
        return {};

    takeTextsAway(background);
    if (!sameFields && mayUndoBringBack(background))
        keptForUndo = now;
    else if (!sameFields)
        TRY(dropOrphanedTexts(background, page));
    for (const uint16_t offset : recordTextsOfPage(page))
        if (RecordTextBlock* const text = textAt(page, offset))
            if (const OP recordField = findRecordField(background, text->recordFieldId))
                giveText(recordField, *text);
    record.heldPage = pageSegment;
    return {};
}

Result<int> PageAddRecordText(uint32_t recordFieldId, OP page, uint16_t textBlock)
{
    TRY_SET(RecordTextBlock * added, storedNear<RecordTextBlock>(page, textBlock));
    added->recordFieldId = recordFieldId;
    auto texts = textsOf(page);
    const auto higher = std::ranges::find_if(texts, [&](uint16_t offset) {
        const RecordTextBlock* const text = textAt(page, offset);
        return text && text->recordFieldId > recordFieldId;
    });
    texts.insert(higher, textBlock);
    TRY(setTexts(page, texts));
    return 1;
}

}
