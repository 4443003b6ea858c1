// The entries of pages and backgrounds: loaded when they are needed, unloaded when
// memory is short or their book closes, dead when the layer is deleted.
//
// Between calls:
// - The background of a loaded page is loaded.
// - An entry goes with its last count; a page has one of its background.
// - A record that is loaded again is the layer that the entry stands for, or the entry dies.

#include "base/store/books.h"

#include "base/model/classes.h"
#include "base/model/layer.h"
#include "base/model/pagerequests.h"
#include "base/model/prepare.h"
#include "base/objfile/changes.h"
#include "base/store/core.h"
#include "base/store/references.h"
#include "base/tables/storemessage.h"
#include "common/guards.h"

#include <map>

namespace base {

// Turns handles of pages and backgrounds into counted entries and keeps their records loaded while
// they are in use. A first open runs from openAs through lockLayer and makeEntry to takeRecord; a
// later load runs from LayerEnsureLoaded through ensureLoaded and findAgain to the same
// takeRecord. Loading takes the background before its page, while unloading and killing take the
// pages first. All of it shares one table by number and two sorted maps: a killed entry leaves the
// maps at once, but keeps its number until its last count is given back.
LayerLookup lastLookup;

namespace {

// A script may hold all pages of a large book, so those that live are kept sorted: by book, then by
// the number of their segment, and by class and id.
using Index = std::map<std::pair<uint32_t, uint64_t>, LAYERENTRY*>;

// References to layers carry this number in their low word, so an entry stays here, even when
// dead, until LayerReleaseRef erases it.
Numbered<LAYERENTRY> layerOfNumber;
// Both maps are allocated and never deleted, so no destructor empties them at exit and a late
// release can still search them.
Index& bySegment = *new Index;
Index& byId = *new Index;

// The serial of the book comes first in the key, so the entries of one book lie side by side and
// holdLayers can walk them as a range.
Index::key_type keyOf(const BookEntry& book, uint64_t within) { return {book.serial, within}; }

Index::key_type idKeyOf(const BookEntry& book, ObjectClass layerClass, uint32_t id)
{
    // The class fills the upper 32 bits, so a page and a background with the same id get different
    // keys: class value 1 with id 5 gives 0x100000005.
    return keyOf(book, uint64_t(layerClass) << 32 | id);
}

LAYERENTRY* findIn(const Index& index, Index::key_type key)
{
    const auto found = index.find(key);
    return found == index.end() ? nullptr : found->second;
}

// Must run before killLayer clears the handle, since the segment key is made from it. The release
// of an entry that was killed earlier comes here again and has nothing left to remove.
void leaveIndexes(const LAYERENTRY& layer)
{
    if (layer.isDead())
        return;
    bySegment.erase(keyOf(*layer.book, HIWORD(layer.handle)));
    // makeEntry overwrites the place of an id that is already taken, so the place may belong to
    // another entry by now and must then stay.
    if (findLayerById(*layer.book, layer.layerClass(), layer.id) == &layer)
        byId.erase(idKeyOf(*layer.book, layer.layerClass(), layer.id));
}

void forPagesOf(const LAYERENTRY& layer, void (*change)(LAYERENTRY&))
{
    // Each page has one count of its background. The caller is expected to hold a count too, so a
    // background with a single count has no pages and the search is spared.
    if (layer.isPage() || layer.references < 2)
        return;
    // The list holds a count of each entry, so none of them disappears while the change unloads or
    // kills it.
    for (const HeldLayer& page : holdLayers(layer.book))
        if (page->background == &layer)
            change(*page);
}

Result<RecordLock> lockLayer(ObjFile file, OH handle)
{
    const KeepUnchanged unchanged(file);
    TRY_SET(RecordLock record, lockRecord(file, handle));
    const ObjectClass layerClass = classOf(record.op());
    // The record must be its own principal, which an object on a layer is not, and must read as a
    // page or a background. A record of another class is refused as damaged.
    const bool isSound = principalOf(record.op()) == record.op()
        && (layerClass == ObjectClass::Page ? bool(record.as<PageRecord>())
                                            : layerClass == ObjectClass::Background && record.as<BackgroundRecord>());
    if (!isSound)
        return Status::Damaged;
    return record;
}

Result<void> askIndex(LAYERENTRY& layer)
{
    // A layer without a number keeps the unknown index and counts as asked. If the message fails,
    // mustAskIndex stays set and the next load asks again.
    layer.index = unknownIndex;
    if (layer.id != noLayerNumber) {
        const Replaced before(lastLookup, lastLookup);
        TRY_SET(const ARG index,
                sendMessage(layer.book->record, StoreMessage::FindLayerPosition, layer.isPage(), layer.handle));
        layer.index = uint16_t(index);
    }
    layer.mustAskIndex = false;
    return {};
}

Result<void> takeRecord(LAYERENTRY& layer, RecordLock record, ForDisplay display)
{
    layer.record = record.op();
    // The entry points to the record while it is upgraded. On failure the pointer is cleared and
    // the lock ends with its guard.
    AtExit undo([&] { layer.record = nullptr; });
    TRY(LayerUpgradeLoaded(layer.record, &layer,
                           PREPARE_FIRST_LOAD | (display == ForDisplay::Yes ? PREPARE_DISPLAY : 0)));
    undo.cancel();
    // The lock now belongs to the entry. It is the one that unloadLayer takes over and ends.
    record.release();
    return {};
}

// The file may have been reverted or replaced since the entry was last loaded.
Result<RecordLock> findAgain(LAYERENTRY& layer)
{
    // Remembered here because askIndex clears the flag, and the stamp further down depends on it.
    const bool wasClosed = layer.mustAskIndex;
    if (wasClosed)
        TRY(askIndex(layer));
    TRY_SET(RecordLock record, lockLayer(layer.book->file, layer.handle));
    // The same handle may hold a different layer by now. Class, id and, for a page, the background
    // must all agree with the entry; NotFound makes ensureLoaded kill it.
    if (classOf(record.op()) != layer.layerClass() || layerOf(record.op()).id != layer.id
        || (layer.isPage() && pageOf(record.op()).background != layer.background->handle))
        return Status::NotFound;
    if (wasClosed) {
        // An entry that was made after the layer had changed has counted unsaved objects as saved.
        layer.stamp = nextObjectId(record.op());
        discardObjectsFrom(*layer.book, &layer, layer.stamp);
    }
    return record;
}

Result<void> ensureLoaded(LAYERENTRY& layer, ForDisplay display)
{
    if (layer.isDead())
        return Status::NotFound;
    if (layer.book->lettingGo)
        return Status::Failed;
    // Killing the layer below drops no count, but giving back others may; this one keeps the entry
    // valid to the end.
    const HeldLayer held = holdLayer(&layer);
    TRY(BookEnsureOpen(layer.book));
    RecordLock background;  // so that it stays loaded while the page needs memory
    if (layer.isPage()) {
        // If the background turns out to be gone, it is killed and takes this page with it through
        // forPagesOf. The page then returns here with the failure of its background.
        TRY(LayerEnsureLoaded(layer.background, display));
        TRY_SET(background, lockNear(layer.background->record, nearOffsetOf(layer.background->record)));
    }
    if (layer.record)
        return display == ForDisplay::No || layer.prepared
            ? Status::Ok
            : LayerUpgradeLoaded(layer.record, &layer, PREPARE_DISPLAY).status();
    auto record = findAgain(layer);
    // Only these two results prove that the layer is gone. After another failure the entry stays
    // alive, so that a later call can try again.
    if (record.status() == Status::NotFound || record.status() == Status::SegmentMissing) {
        killLayer(layer);
        return Status::NotFound;
    }
    TRY(record);
    return takeRecord(layer, std::move(*record), display);
}

// The single count belongs to the returned holder, so a caller that fails afterwards removes the
// entry just by returning. The count of the background moves into the entry, and LayerReleaseRef
// gives it back together with that of the book.
Result<HeldLayer> makeEntry(BookEntry& book, OH handle, OP record, HeldLayer background)
{
    TRY_SET(const auto made, layerOfNumber.make());
    HeldLayer layer(made.first);
    *layer = {.number = made.second,
              .book = &book,
              .background = background.release(),
              .handle = handle,
              .id = layerOf(record).id,
              .mustAskIndex = true,
              .references = 1};
    BookAddRef(&book);
    bySegment[keyOf(book, HIWORD(handle))] = layer.get();
    byId[idKeyOf(book, layer->layerClass(), layer->id)] = layer.get();
    return layer;
}

Result<HeldLayer> openAs(std::optional<ObjectClass> expected, BookEntry& book, OH handle, std::optional<uint16_t> index,
                         ForDisplay display)
{
    // A known entry that loads is returned, and the index passed in is not used. If it fails but
    // lives, the failure is passed on. If it died while loading, the handle may stand for a new
    // layer, so the code goes on to make a fresh entry.
    if (HeldLayer known = holdLayer(findLayer(book, handle))) {
        if (expected && known->layerClass() != expected)
            return Status::Damaged;
        const auto loaded = LayerEnsureLoaded(known.get(), display);
        if (loaded)
            return known;
        if (!known->isDead())
            return loaded.status();
    }
    TRY_SET(RecordLock record, lockLayer(book.file, handle));
    if (expected && classOf(record.op()) != expected)
        return Status::Damaged;
    HeldLayer background;
    RecordLock backgroundStays;
    if (classOf(record.op()) == ObjectClass::Page) {
        // This goes one level deep only, because a background is asked for and a page in its place
        // is refused as damaged.
        TRY_SET(background, openAs(ObjectClass::Background, book, pageOf(record.op()).background, {}, display));
        TRY_SET(backgroundStays, lockRecord(book.file, background->handle));
    }
    TRY_SET(HeldLayer layer, makeEntry(book, handle, record.op(), std::move(background)));
    if (index) {
        layer->index = *index;
        layer->mustAskIndex = false;
    } else {
        TRY(askIndex(*layer));
    }
    // Read before the lock is moved into takeRecord, as record no longer owns it afterwards.
    layer->stamp = nextObjectId(record.op());
    TRY(takeRecord(*layer, std::move(record), display));
    return layer;
}

bool isShown(const LAYERENTRY& layer)
{
    return std::ranges::any_of(
        allThreads(), [&](const THREADREC* thread) { return thread->page == &layer || thread->background == &layer; });
}

}

ObjectClass LAYERENTRY::layerClass() const { return isPage() ? ObjectClass::Page : ObjectClass::Background; }

// Makes an entry without loading it: the lock ends on return and the index is not asked. Because
// mustAskIndex stays set, the first real load goes through the check for a closed book in
// findAgain.
Result<HeldLayer> nameLayer(BookEntry& book, OH handle)
{
    if (LAYERENTRY* const known = findLayer(book, handle))
        return holdLayer(known);
    TRY_SET(const RecordLock record, lockLayer(book.file, handle));
    HeldLayer background;
    if (classOf(record.op()) == ObjectClass::Page) {
        TRY_SET(background, nameLayer(book, pageOf(record.op()).background));
    }
    TRY_SET(HeldLayer layer, makeEntry(book, handle, record.op(), std::move(background)));
    layer->stamp = layer->unloadStamp = nextObjectId(record.op());
    return layer;
}

Result<HeldLayer> openPage(BookEntry& book, OH handle, uint16_t index, ForDisplay display)
{
    return openAs(ObjectClass::Page, book, handle, index, display);
}

// Only the high word counts, so every handle within the segment of a layer finds it: 0x00120001
// and 0x00120040 both lead to segment 0x12.
LAYERENTRY* findLayer(const BookEntry& book, OH handle) { return findIn(bySegment, keyOf(book, HIWORD(handle))); }

LAYERENTRY* findLayerById(const BookEntry& book, ObjectClass layerClass, uint32_t id)
{
    return findIn(byId, idKeyOf(book, layerClass, id));
}

// Returns a counted snapshot, of all books if book is null, so callers may unload or kill entries
// while they walk it.
std::vector<HeldLayer> holdLayers(const BookEntry* book)
{
    std::vector<HeldLayer> layers;
    auto place = book ? bySegment.lower_bound(keyOf(*book, 0)) : bySegment.begin();
    for (; place != bySegment.end() && (!book || place->second->book == book); ++place)
        layers.push_back(holdLayer(place->second));
    // Backgrounds come first, pages after them; within each part the order is not kept.
    std::ranges::partition(layers, [](const HeldLayer& layer) { return !layer->isPage(); });
    return layers;
}

void unloadLayer(LAYERENTRY& layer)
{
    if (!layer.record)
        return;
    countChangeOfStructure();
    // Pages go first, as a loaded page needs its background loaded.
    forPagesOf(layer, unloadLayer);
    // Has to be read while the record is still there.
    layer.unloadStamp = nextObjectId(layer.record);
    LayerPurge(layer.record, &layer);
    forgetRecord(layer);
    // Nothing keeps its records from moving now.
    unresolveObjects(*layer.book, &layer, 0);
    // Takes over the lock that takeRecord left with the entry and ends it on return, when the
    // entry no longer points to the record.
    const RecordLock record(std::exchange(layer.record, nullptr));
}

void killLayer(LAYERENTRY& layer)
{
    // A page cannot load without its background, so it dies with it. The entries themselves remain
    // until their counts are gone.
    forPagesOf(layer, killLayer);
    unloadLayer(layer);
    GraphicRefMarkStaleOfLayer(&layer);
    leaveIndexes(layer);
    layer.handle = 0;
    layer.index = unknownIndex;
}

uint32_t nextObjectId(OP layer)
{
    const OBJTABLE* const table = objectTableOfLayer(layer);
    return table ? table->nextId.get() : 0;
}

void releaseNamed(LAYERENTRY& layer)
{
    // Stops at zero instead of wrapping. It comes before the release, which may erase the entry.
    layer.named -= layer.named != 0;
    LayerReleaseRef(&layer);
}

void passNumber(LAYERENTRY& from, LAYERENTRY& to)
{
    layerOfNumber.exchange(from, to);
    // In a damaged book two layers may have one copy, which is named already when the second comes.
    to.references += from.named - to.named;
    from.references += to.named - from.named;
    std::swap(from.named, to.named);
}

LAYERENTRY* layerEntryOf(VALUE reference)
{
    if (kindOf(reference) == KindCdbLayer)
        return layerOfNumber.find(LOWORD(reference.word));
    const ObjectEntry* const object = findObject(reference);
    return object ? object->layer : nullptr;
}

// The record may be any in the segment of the layer, since findLayer ignores the low word.
LAYERENTRY* layerEntryOfRecord(const void* record)
{
    const BookEntry* const book = BookFindByNumber(fileOfRecord(record));
    const OH handle = handleOfRecord(record);
    return book && handle ? findLayer(*book, handle) : nullptr;
}

Result<LAYERENTRY*> openLayer(BookEntry* book, OH layer, ForDisplay display)
{
    TRY_SET(HeldLayer open, openAs({}, *book, layer, {}, display));
    // The caller receives the count and has to give it back with LayerReleaseRef.
    return open.release();
}

Result<void> LayerEnsureLoaded(LAYERENTRY* layer, ForDisplay display)
{
    // For display, a page is ready only when its background is prepared as well.
    if (layer->record
        && (display == ForDisplay::No || (layer->prepared && (!layer->isPage() || layer->background->prepared))))
        return {};
    return ensureLoaded(*layer, display);
}

void LayerAddRef(LAYERENTRY* layer)
{
    if (layer)
        layer->references++;
}

void LayerReleaseRef(LAYERENTRY* layer)
{
    if (!layer)
        return;
    // Still counted while its objects give back what they hold.
    if (layer->references == 1)
        unloadLayer(*layer);
    if (--layer->references != 0)
        return;
    // This pointer has no count of its own, so it would be left dangling.
    if (storeContext.layer == layer)
        storeContext.layer = nullptr;
    leaveIndexes(*layer);
    // The two holders take over the counts of the entry before it is erased. They end in reverse
    // order, so the background is released while its book is still held.
    const HeldBook book(layer->book);
    const HeldLayer background(layer->background);
    layerOfNumber.erase(layer->number);
}

VALUE LayerNewRefVALUE(LAYERENTRY* layer)
{
    if (!layer)
        return noValue;
    LayerAddRef(layer);
    // Counted twice on purpose: named tells how many of the references belong to values, which
    // passNumber needs to move them.
    layer->named++;
    return makeReference(KindCdbLayer, layer->layerClass(), layer->number);
}

void enumerateLayers(const BookEntry* book, const std::function<bool(LAYERENTRY&)>& visit)
{
    for (const HeldLayer& layer : holdLayers(book))
        if (!layer->isDead() && !visit(*layer))
            break;
}

void LayerPurgeAll()
{
    const auto layers = holdLayers(nullptr);
    std::vector<const LAYERENTRY*> underLoadedPages;
    // Backwards, so pages are settled before the backgrounds under them.
    for (auto place = layers.rbegin(); place != layers.rend(); ++place) {
        LAYERENTRY& layer = **place;
        if (!layer.record)
            continue;
        // One lock is that of the entry itself; a second means that the record is in use
        // elsewhere. A background under a page that stays is kept too, since unloading it would
        // unload the page.
        const bool isNeeded = ObjGetSegLockCount(layer.record) > 1 || isInContext(layer) || isShown(layer)
            || (!layer.isPage() && std::ranges::count(underLoadedPages, &layer));
        if (!isNeeded)
            unloadLayer(layer);
        else if (layer.isPage())
            underLoadedPages.push_back(layer.background);
    }
}

}
