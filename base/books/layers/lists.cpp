// Between the entries of layers and the book's lists of them: how a page is looked
// for, and how entries follow when the lists change.

#include "base/store/books.h"

#include "base/display/view.h"
#include "base/model/book.h"
#include "base/model/classes.h"
#include "base/model/handlercache.h"
#include "base/model/layer.h"
#include "base/store/core.h"
#include "base/tables/objectclass.h"
#include "base/tables/storemessage.h"
#include "util/config.h"

namespace base {
namespace {

// The position from which a relative search sets out: the page that key refers to or, without a
// key, the page shown. Backgrounds, dead entries and pages of another book are refused.
Result<uint16_t> startIndex(const BookEntry& book, ARG key, LAYERENTRY* shown)
{
    LAYERENTRY* const start = key ? layerEntryOf(valueIn(key)) : shown;
    if (!start || !start->isPage() || start->book != &book || start->isDead())
        return Status::NotFound;
    // While mustAskIndex is set the entry's index can't be relied on, and loading the layer
    // settles it.
    if (start->mustAskIndex)
        TRY(LayerEnsureLoaded(start, ForDisplay::No));
    return start->index;
}

// The answer is the page's handle; its index is in lastLookup.
Result<ARG> askBook(const BookEntry& book, PageBy by, ARG key, LAYERENTRY* shown)
{
    using enum PageBy;
    // These range tests rely on the order of PageBy: the kinds that pass over skipped pages must
    // stay together, and so must First to Last. Everything outside both ranges goes to the book
    // with its key unchanged.
    const bool skips = by >= FirstUnskipped && by <= PreviousUnskipped;
    if (!skips && (by < First || by > Last))
        return sendMessage(book.record, StoreMessage::FindPage, by, key);

    const int count = bookOf(book.record).pages.count;
    const bool goesOn = by == Next || by == NextUnskipped, goesBack = by == Previous || by == PreviousUnskipped;
    // For plain First and Last the key is ignored. A missing start page is an error only for the
    // kinds that move from it.
    const auto start = startIndex(book, skips || goesOn || goesBack ? key : 0, shown);
    if (goesOn || goesBack)
        TRY(start);
    // From the hidden page, which has no index, the way leads to an end of the list.
    const bool isListed = start && *start < count;
    // The end of the list to begin at: the front for First and Next, the back for Last and
    // Previous. It stands unless a listed start page replaces it below.
    int index = by == First || by == FirstUnskipped || goesOn ? 0 : count - 1;
    // Wraps round at both ends. Of 5 pages, next from 4 is (4 + 1) % 5 = 0, and previous from 0 is
    // (0 + 4) % 5 = 4. Adding count - 1 instead of subtracting 1 keeps the sum from going
    // negative.
    if (isListed && (goesOn || goesBack))
        index = (*start + (goesOn ? 1 : count - 1)) % count;
    if (!skips)
        return sendMessage(book.record, StoreMessage::FindPage, Index, index);
    // The low word says how to move and the high word where the start page is, with 0 standing in
    // for one that isn't listed.
    return sendMessage(book.record, StoreMessage::NavigatePages, MAKELONG(uint16_t(by), isListed ? *start : 0), index);
}

void changeIndexes(ObjFile file, ObjectClass list, auto newIndex)
{
    const BookEntry* const book = BookFindByNumber(file);
    if (!book)
        return;
    // Unknown indexes are left alone, since arithmetic on one would turn it into what looks like a
    // real position.
    for (const HeldLayer& layer : holdLayers(book))
        if (layer->layerClass() == list && layer->index != unknownIndex)
            layer->index = uint16_t(newIndex(layer->index));
}

// Reaches only layers whose record is loaded and loads none for the purpose. The first failure
// ends the round, so later layers may not have been told.
Result<void> tellLoadedLayers(BookEntry* book, StoreMessage message, ARG argument)
{
    const BookLock lock(book);
    // The loop makes each layer the context in turn; this keeps the caller's context to be put
    // back.
    const SavedContext saved;
    for (const HeldLayer& layer : holdLayers(book))
        if (layer->record) {
            setContextLayer(*layer);
            TRY(sendMessage(book->file, layer->handle, message, argument));
        }
    return Status::Ok;
}

}

Result<HeldLayer> findPage(BookEntry& book, PageBy by, ARG key, LAYERENTRY* shown, ForDisplay display)
{
    // Ids and handles are tried among the entries first, which spares the book a search.
    OH handle = by == PageBy::Id || by == PageBy::Handle
        ? LayerTableLookup(book.file, ObjectClass::Page, by, uint32_t(key))
        : 0;
    // An id that no usable entry has is still put to the book. A handle isn't, and ends as
    // NotFound.
    if (!handle && by != PageBy::Handle) {
        TRY_SET(const ARG found, askBook(book, by, key, shown));
        handle = OH(found);
    }
    if (!handle)
        return Status::NotFound;
    // lastLookup was filled by whichever lookup found the handle, so no other lookup may come
    // between.
    return openPage(book, handle, by == PageBy::Hidden ? unknownIndex : lastLookup.index, display);
}

OH LayerTableLookup(ObjFile file, ObjectClass list, PageBy by, uint32_t key)
{
    if (by != PageBy::Index && by != PageBy::Id && by != PageBy::Handle)
        internalError(2732);
    // The book finds a position in its lists sooner than we could among many entries.
    const BookEntry* const book = by == PageBy::Id || by == PageBy::Handle ? BookFindByNumber(file) : nullptr;
    const LAYERENTRY* const layer = !book ? nullptr
        : by == PageBy::Id                ? findLayerById(*book, list, key)
                                          : findLayer(*book, key);
    // An entry that isn't loaded, is of the other class or is unsure of its index counts as not
    // found; 0 tells the caller to ask elsewhere.
    if (!layer || !layer->record || layer->layerClass() != list || layer->mustAskIndex)
        return 0;
    // Leaves the same trace as a lookup by the book, because findPage takes the index from here.
    // The background's number is 0 for a layer that isn't a page.
    lastLookup = {layer->handle, layer->id, layer->index, layer->isPage() ? layer->background->id : 0,
                  bool(layerOf(layer->record).skipNavigation)};
    return layer->handle;
}

void LayerTableShiftPositions(ObjFile file, ObjectClass list, uint16_t first, int delta)
{
    // With first 3 and delta 1, index 3 becomes 4 and 2 stays, which makes room for an insertion.
    // A delta of -1 closes a gap.
    changeIndexes(file, list, [&](int index) { return index >= first ? index + delta : index; });
}

void movePageInTable(ObjFile file, uint16_t from, uint16_t to)
{
    // Positions are counted as if the page were taken out and then put back. Moving 1 to 3 turns 2
    // into 1 and 3 into 2, while 4 drops to 3 and is pushed back to 4.
    changeIndexes(file, ObjectClass::Page, [&](int index) {
        const int without = index - (index > from);
        return index == from ? to : without + (without >= to);
    });
}

void reorderPagesInTable(ObjFile file, std::span<const uint16_t> positions, std::span<const uint16_t> order)
{
    // order[i] names the entry of positions whose page goes to positions[i]. With positions 2, 5,
    // 7 and order 2, 0, 1, the page at 7 goes to 2, the one at 2 to 5 and the one at 5 to 7.
    std::vector<uint16_t> newPositions(positions.size());
    for (size_t i = 0; i < order.size(); i++)
        newPositions[order[i]] = positions[i];
    changeIndexes(file, ObjectClass::Page, [&](uint16_t index) {
        // The binary search needs positions in ascending order. Pages at other positions keep
        // their index.
        const auto place = std::ranges::lower_bound(positions, index);
        return place != positions.end() && *place == index ? newPositions[size_t(place - positions.begin())] : index;
    });
}

void BookPurgeLayers(ObjFile file, ObjectClass list, uint16_t index)
{
    const BookEntry* const book = BookFindByNumber(file);
    if (!book)
        return;
    HCachePurge();
    for (const HeldLayer& layer : holdLayers(book)) {
        // An entry unsure of its index is passed over, since its number may belong to another
        // layer by now.
        if (layer->layerClass() != list || layer->mustAskIndex || layer->index != index)
            continue;
        // Objects and views let go of the layer before its entry is killed.
        leaveObjects(*book, layer.get());
        ViewsForgetObject(file, layer->handle);
        killLayer(*layer);
    }
    // Only after the purge, or the next layer would move into the index being purged and be killed
    // too.
    LayerTableShiftPositions(file, list, uint16_t(index + 1), -1);
}

Result<void> tellLayersAboutToSave(BookEntry* book, ARG toOtherFile)
{
    return tellLoadedLayers(book, StoreMessage::AboutToSave, toOtherFile);
}

Result<void> checkWidgetListsOfLayers(BookEntry* book, ARG stamp)
{
    return tellLoadedLayers(book, StoreMessage::CheckWidgetLists, stamp);
}

VALUE CdbCreatePageRef(STATUS* status, VALUE book, PageBy by, ARG key)
{
    return answerOr(status, noValue, [&]() -> Result<VALUE> {
        BookEntry* const entry = bookEntryOf(book);
        if (!entry)
            return Status::NotFound;
        // Locked before it is opened, and held until the reference has been made.
        const BookLock lock(entry);
        TRY(BookEnsureOpen(entry));
        // Read before the context is switched to the book. A running thread's page takes
        // precedence over the context's layer.
        LAYERENTRY* const shown = storeContext.thread ? storeContext.thread->page : storeContext.layer;
        setContextBook(*entry);
        TRY_SET(const HeldLayer page, findPage(*entry, by, key, shown, ForDisplay::No));
        return LayerNewRefVALUE(page.get());
    });
}

VALUE CdbCreateBkgndRef(STATUS* status, VALUE page)
{
    return answerOr(status, noValue, [&]() -> Result<VALUE> {
        LAYERENTRY* const layer = layerEntryOf(page);
        if (!layer || layer->isDead())
            return Status::NotFound;
        // A reference to a background is accepted too and gives a new reference to that same
        // background.
        return LayerNewRefVALUE(layer->isPage() ? layer->background : layer);
    });
}

}
