// Pages come, go and change their order. Each operation first takes all that can be refused
// (records, room in the lists, locks) and only then changes counts and tells the store and
// the clients, so that a failure leaves the book as it was.

#include "base/books/inner/bookparts.h"

#include "base/books/inner/pagelist.h"
#include "base/display/view.h"
#include "base/model/classes.h"
#include "base/model/layer.h"
#include "base/model/loaded.h"
#include "base/model/transfer.h"
#include "base/model/undo.h"
#include "base/tables/notice.h"
#include "base/tables/storemessage.h"
#include "common/guards.h"
#include "util/config.h"

#include <algorithm>
#include <vector>

namespace base {
namespace {

// Beyond these the book's own check calls it damaged.
Status checkRoom(const BookRecord& book, bool withBackground)
{
    // Pages and backgrounds share the first limit of 65534. With 65000 pages and 533 backgrounds,
    // one more page on an existing background just fits (65001 + 533), but a page with its own
    // background makes 65535 and is refused.
    constexpr uint32_t layerLimit = 0xFFFE, backgroundLimit = 0x7FFF, numberLimit = 0xFFFF0000;
    const uint32_t backgrounds = book.backgrounds.count + withBackground;
    const bool fits = book.pages.count + 1 + backgrounds <= layerLimit && backgrounds <= backgroundLimit
        && book.pages.nextNumber < numberLimit && (!withBackground || book.backgrounds.nextNumber < numberLimit);
    return fits ? Status::Ok : Status::TooLarge;
}

// The numbers are only proposed here. countIn moves the counters on once the layers are in their
// lists, so a failed attempt uses up no number.
LayerCreation nextLayers(OP book)
{
    return {.file = fileOfRecord(book),
            .book = handleOfRecord(book),
            .backgroundNumber = bookOf(book).backgrounds.nextNumber,
            .pageNumber = bookOf(book).pages.nextNumber};
}

// The segment goes even when the layer could not free all that it holds outside of it.
Status freeLayer(ObjFile file, OH layer)
{
    // Sent while the segment still exists. Its status is answered only after the segment has gone;
    // a failure to free the segment itself takes precedence.
    const Status freed = sendMessage(file, layer, StoreMessage::Free).status();
    TRY(ask(ObjFreeSeg, file, layer));
    return freed;
}

void dropPageUse(OP background)
{
    // A count that is already 0 stays there instead of going below.
    if (backgroundOf(background).pageCount > 0)
        --backgroundOf(background).pageCount;
    touch(background);
}

// Of layers that are in no list.
void discard(const LayerCreation& made, bool withBackground)
{
    // Works from the handles in made, so it also serves when only some of the layers came into
    // being. A background that was there before is kept, and only the use by the discarded page is
    // taken off its count.
    if (made.page)
        freeLayer(made.file, made.page);
    if (withBackground && made.background)
        freeLayer(made.file, made.background);
    else if (made.page)
        if (const auto background = lockRecord(made.file, made.background))
            dropPageUse(background->op());
}

Status makeLayers(LayerCreation& made)
{
    // The background comes first because the page is made to refer to it. If the page then fails,
    // the new background's handle is still in made, where the caller's discard finds it.
    if (made.background == 0) {
        TRY_SET(made.background, newBackgroundRecord(made));
    }
    TRY_SET(made.page, newPageRecord(made));
    return Status::Ok;
}

// A layer that is in its list and its name index, or about to leave them, with all that
// it takes to get it out held in memory.
struct ListedLayer {
    static Result<ListedLayer> at(OP book, LayerList which, ListPlace place)
    {
        // The entry is read here, before place is moved into the result.
        TRY_SET(RecordLock record, lockRecord(fileOfRecord(book), place.entry().layer, shapeOf(which).layerClass));
        // Makes sure that the record is long enough for its class before its name is read from it.
        TRY(storedArray<std::byte>(record.op(),
                                   which == LayerList::Pages ? sizeof(PageRecord) : sizeof(BackgroundRecord)));
        // Held so that taking the name out later finds its bucket in memory. The lock is empty for
        // a layer without a name, or when the index has no bucket for it.
        TRY_SET(RecordLock bucket, holdNameBucket(book, which, layerOf(record.op()).name()));
        return ListedLayer{which, std::move(place), std::move(record), std::move(bucket)};
    }

    Status unlist(OP book) const
    {
        TRY_SET(const PageList list, PageList::of(book, which));
        // Renaming to nothing only takes the old name out of the index. It comes before the
        // removal from the list because it can fail, and then the list still has its entry.
        TRY(NameTableRename(book, which, record.op(), ""));
        list.remove(place);
        return Status::Ok;
    }

    LayerList which;
    ListPlace place;
    RecordLock record, bucket;
};

// Answers the position that it has got.
Result<uint16_t> enlist(OP book, const LayerCreation& made, LayerList which, uint16_t position)
{
    // Enters the layer in the name index and the list, but leaves the book's counts to countIn.
    const ListEntry entry = listEntryOf(made, which);
    TRY_SET(const RecordLock layer, lockRecord(made.file, entry.layer));
    TRY_SET(PageList list, PageList::of(book, which));
    // A position past the end means the end: with 5 entries, 0xFFFF becomes 5. Callers must go on
    // with the answered position, not the one they asked for.
    position = uint16_t(std::min<uint32_t>(position, list.size()));
    if (const std::string name(layerOf(layer.op()).name()); !name.empty())
        TRY(NameTableAdd(book, which, layer.op(), name.c_str()));
    // The name went in first, so a refused entry must take it out again, or the index would name a
    // layer that is in no list.
    if (const Status inserted = list.insert(position, entry); inserted != Status::Ok) {
        (void)NameTableRename(book, which, layer.op(), "");
        return inserted;
    }
    return position;
}

// Reverses enlist, given the position that enlist answered. It is for layers not yet counted, so
// it leaves the counts alone.
Status takeBack(OP book, LayerList which, uint16_t position)
{
    TRY_SET(const PageList list, PageList::of(book, which));
    TRY_SET(ListPlace place, list.at(position));
    TRY_SET(const ListedLayer layer, ListedLayer::at(book, which, std::move(place)));
    return layer.unlist(book);
}

// Reports no failure, so it belongs after everything that can be refused. Deleting lowers count
// but not nextNumber, so the number of a deleted page isn't given to a later one.
void countIn(OP book, LayerList which, uint16_t position)
{
    LayerTableShiftPositions(fileOfRecord(book), shapeOf(which).layerClass, position, 1);
    ++bookOf(book).list(which).count;
    ++bookOf(book).list(which).nextNumber;
    touch(book);
}

// The place tells where they are to go, and then where they are.
Status enlistPage(OP book, const LayerCreation& made, bool withBackground, PagePlace& place)
{
    TRY(checkRoom(bookOf(book), withBackground));
    if (withBackground) {
        // The background goes in first and isn't counted yet. Should the page be refused, taking
        // this one entry back restores the lists.
        TRY_SET(place.backgroundPosition, enlist(book, made, LayerList::Backgrounds, place.backgroundPosition));
        place.background = listEntryOf(made, LayerList::Backgrounds);
    }
    const auto position = enlist(book, made, LayerList::Pages, place.pagePosition);
    if (!position) {
        // If even this fails, the background remains listed without being counted, a state from
        // which there is no orderly return.
        if (withBackground && takeBack(book, LayerList::Backgrounds, place.backgroundPosition) != Status::Ok)
            internalError(6314);
        return position.status();
    }
    place.pagePosition = *position;
    place.page = listEntryOf(made, LayerList::Pages);
    countIn(book, LayerList::Pages, place.pagePosition);
    if (withBackground)
        countIn(book, LayerList::Backgrounds, place.backgroundPosition);
    return Status::Ok;
}

// What can't be freed, since it is damaged, stays in the file until that is compacted.
Status destroy(OP book, const ListedLayer& layer)
{
    const ObjFile file = fileOfRecord(book);
    const OH handle = handleOfRecord(layer.record.op());
    // The only step that can stop the deletion. Once the layer is off its list, the rest is
    // carried through whatever happens.
    TRY(layer.unlist(book));
    --bookOf(book).list(layer.which).count;
    // Views and the table of loaded layers are told while the segment still exists; it is freed
    // last.
    ViewsForgetObject(file, handle);
    BookPurgeLayers(file, shapeOf(layer.which).layerClass, layer.place.position);
    (void)freeLayer(file, handle);
    return Status::Ok;
}

Result<ListedLayer> findBackgroundOf(OP book, OP page)
{
    const OH handle = pageOf(page).background;
    TRY_SET(const PageList list, PageList::of(book, LayerList::Backgrounds));
    auto place = list.find([&](const ListEntry& entry) { return entry.layer == handle; });
    // A page must have a listed background, so a search without result means a damaged book, not a
    // wrong request.
    if (place.status() == Status::NotFound)
        return Status::Damaged;
    TRY(place);
    return ListedLayer::at(book, LayerList::Backgrounds, std::move(*place));
}

// With n values, each below n and none twice, every index must occur. {2, 0, 1} passes; {0, 0, 1}
// fails at the repeated 0 and {0, 3, 1} at the 3.
bool isPermutation(std::span<const uint16_t> order)
{
    std::vector<bool> seen(order.size());
    for (const uint16_t index : order) {
        if (index >= order.size() || seen[index])
            return false;
        seen[index] = true;
    }
    return true;
}

}

Result<OH> addPage(OP book, OH background, uint16_t position)
{
    LayerCreation made = nextLayers(book);
    if (background) {
        TRY_SET(const RecordLock lock, lockRecord(made.file, background, ObjectClass::Background));
        TRY_SET(const auto* const record, lock.as<BackgroundRecord>());
        made.background = background;
        // Replaces the proposed next number, since the page goes onto a background that already
        // has one.
        made.backgroundNumber = record->id;
    }
    PagePlace place{.pagePosition = position};
    // Set up before the layers are made, so that a background whose page fails is freed too.
    AtExit undo([&] { discard(made, background == 0); });
    TRY(makeLayers(made));
    TRY(enlistPage(book, made, background == 0, place));
    undo.cancel();
    // Clients get the position that the page really has, which can be lower than the one asked
    // for.
    tellClients(book, Notice::PageListChanged, place.pagePosition, PageListChange::Inserted);
    return made.page;
}

Result<int> insertTransferredPage(OP book, XFERSTREAM* stream, PagePlace& place)
{
    LayerCreation made = nextLayers(book);
    // The background is new if its number is still the next free one after the header is read.
    // With 12 next, 12 means new and 5 an existing one. This holds only until countIn raises the
    // counter: the argument below is evaluated before that, and the undo runs only if it was never
    // reached.
    const auto withBackground = [&] { return made.backgroundNumber == bookOf(book).backgrounds.nextNumber; };
    AtExit undo([&] { discard(made, withBackground()); });
    TRY(XferReadPageHeader(stream, &made, place.paste));
    TRY(enlistPage(book, made, withBackground(), place));
    undo.cancel();
    tellClients(book, Notice::PageListChanged, place.pagePosition, PageListChange::Inserted);
    return 1;
}

Result<int> deletePage(OP book, uint32_t number, PagePlace& place)
{
    // A book keeps at least one page.
    if (bookOf(book).pages.count <= 1)
        return Status::OnlyPage;
    bool withBackground = false;
    {
        TRY_SET(const PageList pages, PageList::of(book, LayerList::Pages));
        TRY_SET(ListPlace found, pages.findNumber(number));
        TRY_SET(const ListedLayer page, ListedLayer::at(book, LayerList::Pages, std::move(found)));
        TRY_SET(const ListedLayer background, findBackgroundOf(book, page.record.op()));
        // Filled in before anything is removed, since the entries are gone afterwards and the
        // caller still gets them through place.
        place = {page.place.position, page.place.entry(), background.place.position, background.place.entry()};

        // Asked of the list when it seems to be the last: a count that is too low must not cost other pages their
        // background.
        if (backgroundOf(background.record.op()).pageCount <= 1) {
            // Counted while the page is still listed, so a result of 1 is this page itself and the
            // background goes with it.
            TRY_SET(const uint32_t users, countPagesOf(book, place.page.background));
            withBackground = users == 1;
        }
        TRY(BackgroundSyncRecordFields(background.record.op(), page.record.op(), HIWORD(place.page.layer), 1));
        TRY(destroy(book, page));
        // Only after the page has gone; had that failed, the background would still be in use by
        // it.
        dropPageUse(background.record.op());
        if (withBackground)
            TRY(destroy(book, background));
    }
    tellClients(book, Notice::PageListChanged, place.pagePosition, PageListChange::Deleted);
    // Answers 1 if the background was deleted too, else 0.
    return withBackground;
}

Status movePage(OP book, uint16_t from, uint16_t to)
{
    const auto last = uint16_t(bookOf(book).pages.count - 1);
    from = std::min(from, last);
    to = std::min(to, last);
    if (from == to)
        return Status::Ok;
    {
        TRY_SET(PageList pages, PageList::of(book, LayerList::Pages));
        // Held, so that the chunk is still in memory when the old entry is to go.
        TRY_SET(const ListPlace before, pages.at(from));
        // Inserting comes first because it can be refused. Moving 2 to 5 inserts at 6, and
        // removing the old entry at 2 brings the page to 5. Moving 5 to 2 inserts at 2, which
        // pushes the old entry to 6, where it is removed. The page count doesn't change.
        TRY(pages.insert(to > from ? to + 1 : to, ListEntry(before.entry())));
        TRY_SET(const ListPlace old, pages.at(to < from ? from + 1 : from));
        pages.remove(old);
    }
    movePageInTable(fileOfRecord(book), from, to);
    // Recorded with the positions swapped: a move from 2 to 5 is undone by one from 5 to 2.
    const auto recorded = UndoRecordChange(nullptr, nullptr, UndoType::MovePage, to, from);
    tellClients(book, Notice::PageListChanged, MAKELONG(from, to), PageListChange::Moved);
    return recorded.status();
}

Status reorderPages(OP book, const PageOrder& request)
{
    // Place k of positions gets the entry that stood at place order[k]. With positions {2, 4, 7}
    // and order {2, 0, 1}, position 2 gets the page from 7, 4 the one from 2, and 7 the one from
    // 4. Positions must rise strictly, which also rules out duplicates.
    const auto& [positions, order] = request;
    if (order.size() != positions.size() || !isPermutation(order)
        || std::ranges::adjacent_find(positions, std::greater_equal()) != positions.end())
        return Status::BadValue;
    // A permutation in rising order leaves each page where it is; an empty request ends here too.
    if (std::ranges::is_sorted(order))
        return Status::Ok;
    {
        // With all their chunks locked before the first is written, nothing can fail half way.
        TRY_SET(const PageList pages, PageList::of(book, LayerList::Pages));
        std::vector<RecordLock> locks;
        std::vector<std::pair<Chunk, uint16_t>> places;
        std::vector<ListEntry> entries;
        for (const uint16_t position : positions) {
            TRY_SET(ListPlace place, pages.at(position));
            places.emplace_back(place.chunk, place.index);
            entries.push_back(place.entry());
            // Since positions rise, those in one chunk follow each other, and comparing with the
            // last lock is enough to keep one lock for each chunk.
            if (locks.empty() || locks.back().op() != place.lock.op())
                locks.push_back(std::move(place.lock));
        }
        // Reads from the copies in entries, so a place already overwritten doesn't spoil a later
        // one.
        for (size_t k = 0; k < places.size(); k++)
            places[k].first.write(places[k].second, entries[order[k]]);
    }
    touch(book);
    reorderPagesInTable(fileOfRecord(book), positions, order);
    tellClients(book, Notice::PageListChanged, MAKELONG(0, bookOf(book).pages.count - 1), PageListChange::Reordered);
    return Status::Ok;
}

Result<OH> ensureHiddenPage(OP book)
{
    // Made at the first request and then reused. It enters no list and no count.
    if (bookOf(book).hiddenPage == 0) {
        LayerCreation made = nextLayers(book);
        // Set in place of the proposed numbers, so the book's counters need not move on.
        made.pageNumber = made.backgroundNumber = noLayerNumber;
        AtExit undo([&] { discard(made, true); });
        TRY(makeLayers(made));
        undo.cancel();
        bookOf(book).hiddenPage = made.page;
        touch(book);
    }
    return bookOf(book).hiddenPage.get();
}

}
