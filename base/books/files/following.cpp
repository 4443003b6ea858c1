// After Save As: references that lead into a book lead into the copy from then on, where everything has
// the same ids.
//
// References name entries by numbers, which go over to the entries of the copy. Whatever holds an entry by
// its pointer stays with the old file: calls that are still at work in it, as that of a button whose script
// saves the book, and the views that show it.

#include "base/store/files.h"

#include "base/books/inner/saving.h"
#include "base/model/classes.h"
#include "base/model/handlercache.h"
#include "base/model/pagerequests.h"
#include "base/store/books.h"
#include "base/store/core.h"
#include "base/store/references.h"
#include "base/store/sources.h"
#include "base/tables/storemessage.h"
#include "platform/file.h"

#include <map>

namespace base {
namespace {

using Layers = std::map<LAYERENTRY*, HeldLayer, std::less<>>;

// The copy is the current book.
HeldLayer findCopy(BookEntry& copy, const LAYERENTRY& layer)
{
    const PageBy by = !layer.isPage() ? PageBy::BackgroundId : layer.id == noLayerNumber ? PageBy::Hidden : PageBy::Id;
    const auto handle = sendMessage(copy.record, StoreMessage::FindPage, by, ARG{layer.id});
    auto page = handle && *handle ? nameLayer(copy, OH(*handle)) : Status::NotFound;
    if (!page)
        return nullptr;
    return layer.isPage() ? std::move(*page) : holdLayer((*page)->background);
}

Result<void> follow(BookEntry& book, BookEntry& copy)
{
    const BookLock open(&copy);
    setContextBook(copy);
    Layers copies;
    const auto layers = holdLayers(&book);  // to the end: some are known by their numbers only
    for (const HeldLayer& layer : layers)
        if (HeldLayer found = findCopy(copy, *layer))
            copies.emplace(layer.get(), std::move(found));

    TRY(passNumber(book, copy));
    for (const auto& [layer, found] : copies)
        passNumber(*layer, *found);
    moveObjects(book, copy, [&](const LAYERENTRY& layer) {
        const auto found = copies.find(&layer);
        return found == copies.end() ? nullptr : found->second.get();
    });
    HCachePurge();
    return {};
}

}

Result<void> followCopy(CDBID handle, const char* path)
{
    TRY_SET(BookEntry* const book, enterBook(handle));
    const HeldBook held = holdBook(book);
    const SavedContext saved;
    keepPlacesForCopy(*book->classes, GetFullPathName(path));
    TRY_SET(const HeldBook copy, loadBook(*storeContext.instance, path));
    return copy.get() == book ? Result<void>() : follow(*book, *copy);
}

}
