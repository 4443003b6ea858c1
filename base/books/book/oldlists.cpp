// The first form of the lists of pages and backgrounds: entries of 12 bytes, without the
// flag of a skipped page. Such a book gets new lists when it is opened.

#include "base/books/inner/pagelist.h"

#include "base/model/blocks.h"
#include "base/model/layer.h"
#include "common/guards.h"

namespace base {
namespace {

// Turns lists whose chunks hold 12-byte entries into lists of the present form. For each of the
// two lists, the head of the first chunk decides whether it is old; if so, its entries are copied
// to memory, put one by one into a new list under a new directory, and the old chunks are freed
// last. Until then the old directory's offset is kept aside, so that a failure can put it back.
struct OldListEntry {
    Stored<uint32_t> background, number;
    Stored<OH> layer;
};
static_assert(liesInPlace<OldListEntry>(12));

Result<bool> isOld(OP book, LayerList which)
{
    TRY_SET(const PageList list, PageList::of(book, which));
    // A list without chunks has no head to judge by and needs no rebuilding.
    if (list.directory().empty())
        return false;
    TRY_SET(const RecordLock chunk, lockRecord(fileOfRecord(book), list.directory()[0].chunk, ObjectClass::PageList));
    TRY_SET(const ChunkHead* const head, chunk.as<ChunkHead>());
    return !head->isChunk;
}

Result<std::vector<ListEntry>> readEntries(OP book, LayerList which)
{
    std::vector<ListEntry> entries;
    TRY_SET(const PageList list, PageList::of(book, which));
    for (const DirectoryEntry& listed : list.directory()) {
        TRY_SET(const RecordLock chunk, lockRecord(fileOfRecord(book), listed.chunk, ObjectClass::PageList));
        TRY_SET(ChunkHead* const head, chunk.as<ChunkHead>());
        TRY_SET(const auto old, storedBehind<OldListEntry>(head, head->count));
        // Checked before the chunk is copied: with a count of 10 and 8 entries read, a chunk of 3
        // is refused.
        if (entries.size() + old.size() > bookOf(book).list(which).count)
            return Status::Damaged;
        for (const OldListEntry& entry : old)
            entries.push_back({entry.background, entry.number, entry.layer});
    }
    return entries;
}

void freeList(OP book, uint16_t directory)
{
    const auto head = storedNear<DirectoryHead>(book, directory);
    if (!head)
        return;
    STATUS ignored;
    for (const DirectoryEntry& listed : std::span(reinterpret_cast<DirectoryEntry*>(*head + 1), (*head)->count))
        ObjFreeSeg(&ignored, fileOfRecord(book), listed.chunk);
    (void)freeNearBlock(book, directory);
}

// The bit had another meaning then.
Status clearSkipFlag(ObjFile file, OH page)
{
    TRY_SET(const RecordLock lock, lockRecord(file, page, ObjectClass::Page));
    TRY_SET(PageRecord* const record, lock.as<PageRecord>());
    record->skipNavigation = false;
    touchQuietly(record);
    return Status::Ok;
}

// The old list goes when the new one is complete.
Status rebuild(OP book, LayerList which)
{
    TRY_SET(const std::vector<ListEntry> entries, readEntries(book, which));
    Stored<uint16_t>& directory = bookOf(book).list(which).directory;
    // The book's field is emptied for the new directory, while the old offset lives on in this
    // variable. On failure the undo puts it back and frees what the new list had got so far.
    const uint16_t old = std::exchange(directory, uint16_t{0});
    AtExit undo([&] { freeList(book, std::exchange(directory, old)); });
    TRY(PageList::make(book, which));
    TRY_SET(PageList list, PageList::of(book, which));
    for (const ListEntry& entry : entries) {
        if (which == LayerList::Pages)
            TRY(clearSkipFlag(fileOfRecord(book), entry.layer));
        // Inserting at the current size appends, which keeps the old order.
        TRY(list.insert(list.size(), entry));
    }
    undo.cancel();
    freeList(book, old);
    touchQuietly(book);
    return Status::Ok;
}

}

Result<void> upgradeBookLists(OP book)
{
    // Each list is judged by itself, so pages already rebuilt stay so when the backgrounds fail.
    for (const LayerList which : {LayerList::Pages, LayerList::Backgrounds}) {
        TRY_SET(const bool mustRebuild, isOld(book, which));
        if (mustRebuild)
            TRY(rebuild(book, which));
    }
    return {};
}

}
