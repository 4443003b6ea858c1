// Finding a book's pages. Whatever finds one leaves its position and numbers in lastLookup.

#include "base/books/inner/pagelist.h"

#include "base/books/inner/bookparts.h"
#include "base/model/layer.h"
#include "base/model/loaded.h"
#include "platform/text.h"
#include "util/config.h"

namespace base {
namespace {

Result<OH> noted(const Result<ListPlace>& place)
{
    TRY(place);
    return noteLookup(place->entry(), place->position);
}

auto hasBackground(uint32_t number)
{
    return [number](const ListEntry& entry) { return entry.background == number; };
}

Result<ListPlace> pageAt(OP book, const PageList& pages, uint32_t position)
{
    if (position >= bookOf(book).pages.count)
        return Status::NotFound;
    auto place = pages.at(position);
    if (place.status() == Status::NotFound)
        return Status::Damaged;
    return place;
}

Result<ListPlace> neighbourOfBackground(OP book, const PageList& pages, uint32_t position, Direction direction)
{
    TRY_SET(const ListPlace start, pageAt(book, pages, position));
    const uint32_t next = direction == Direction::Forward ? position + 1 : position - 1;
    return pages.find(hasBackground(start.entry().background), next, direction);
}

Result<ListPlace> namedInBackground(OP book, const PageList& pages, const PageOfBackground& wanted)
{
    for (uint32_t from = 0;;) {
        TRY_SET(ListPlace place, pages.find(hasBackground(wanted.background), from));
        TRY_SET(const RecordLock lock, lockRecord(fileOfRecord(book), place.entry().layer, ObjectClass::Page));
        TRY_SET(const auto* const page, lock.as<LAYERREC>());
        if (lstrcmpi(page->name(), wanted.name ? wanted.name : "") == 0)
            return place;
        from = place.position + 1u;
    }
}

Result<ListPlace> findInList(OP book, PageBy by, ARG key)
{
    TRY_SET(const PageList pages, PageList::of(book, LayerList::Pages));
    switch (by) {
    case PageBy::Index:
        return pageAt(book, pages, uint32_t(key));
    case PageBy::Id:
        return pages.findNumber(uint32_t(key));
    case PageBy::BackgroundId:
        return pages.find(hasBackground(uint32_t(key)));
    case PageBy::NextOfBackground:
        return neighbourOfBackground(book, pages, uint32_t(key), Direction::Forward);
    case PageBy::PreviousOfBackground:
        return neighbourOfBackground(book, pages, uint32_t(key), Direction::Backward);
    case PageBy::IndexInBackground: {
        PageOfBackground wanted = *pointerIn<const PageOfBackground>(key);
        return pages.find(
            [&](const ListEntry& entry) { return entry.background == wanted.background && wanted.index-- == 0; });
    }
    case PageBy::NameInBackground:
        return namedInBackground(book, pages, *pointerIn<const PageOfBackground>(key));
    default:
        internalError(288);
        return Status::BadValue;
    }
}

Result<OH> findPage(OP book, PageBy by, ARG key)
{
    if (by == PageBy::Index || by == PageBy::Id)
        if (const OH loaded = LayerTableLookup(fileOfRecord(book), ObjectClass::Page, by, uint32_t(key)))
            return loaded;
    return noted(findInList(book, by, key));
}

// A background stands for its first page.
Result<OH> findByName(OP book, LayerList which, const char* name)
{
    TRY_SET(const OH handle, NameTableFind(book, which, name));
    if (which == LayerList::Pages) {
        // Its list knows all about it: the page need not be read.
        TRY_SET(const PageList pages, PageList::of(book, which));
        if (const auto place = pages.findLayer(handle))
            return noted(place);
    }
    TRY_SET(const RecordLock lock, lockRecord(fileOfRecord(book), handle, shapeOf(which).layerClass));
    TRY_SET(const auto* const layer, lock.as<LAYERREC>());
    return findPage(book, which == LayerList::Pages ? PageBy::Id : PageBy::BackgroundId, layer->id.get());
}

}

Result<OH> BookPageLookup(OP book, PageBy by, ARG key)
{
    if (by == PageBy::Hidden) {
        TRY_SET(const OH hidden, ensureHiddenPage(book));
        return noteLookup({noLayerNumber, noLayerNumber, hidden}, noPosition);
    }
    if (by == PageBy::Name || by == PageBy::BackgroundName)
        return findByName(book, by == PageBy::Name ? LayerList::Pages : LayerList::Backgrounds,
                          pointerIn<const char>(key));
    return findPage(book, by, key);
}

Result<OH> BookPageNavigate(OP book, PageBy by, uint16_t start, uint16_t fallback)
{
    if (by < PageBy::FirstUnskipped || by > PageBy::PreviousUnskipped) {
        internalError(427);
        return Status::BadValue;
    }
    if (start >= bookOf(book).pages.count)
        return Status::NotFound;
    TRY_SET(const PageList pages, PageList::of(book, LayerList::Pages));
    const bool forward = by == PageBy::FirstUnskipped || by == PageBy::NextUnskipped;
    const auto isShown = [](const ListEntry& entry) { return !entry.skipped; };
    for (const uint32_t from : {uint32_t{start}, forward ? 0 : pages.size() - 1}) {
        const auto place = pages.find(isShown, from, forward ? Direction::Forward : Direction::Backward);
        if (place.status() != Status::NotFound)
            return noted(place);
    }
    return findPage(book, PageBy::Index, fallback);
}

Result<uint16_t> findLayerPosition(OP book, LayerList which, OH layer)
{
    if (LayerTableLookup(fileOfRecord(book), shapeOf(which).layerClass, PageBy::Handle, layer))
        return lastLookup.index;
    TRY_SET(const PageList list, PageList::of(book, which));
    TRY_SET(const ListPlace place, list.findLayer(layer));
    return place.position;
}

Result<int> setPageSkipped(OP book, uint32_t number, bool skipped)
{
    TRY_SET(const PageList pages, PageList::of(book, LayerList::Pages));
    TRY_SET(const ListPlace place, pages.findNumber(number));
    ListEntry entry = place.entry();
    entry.skipped = skipped;
    place.chunk.write(place.index, entry);
    return 1;
}

}
