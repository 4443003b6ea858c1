// Imports pages of one open book into another. All layers are copied before the first enters
// a list, and nobody is told before the last has. A failure takes them all out again.

#include "base/store/files.h"

#include "base/authoring/inner/import.h"
#include "base/model/book.h"
#include "base/model/classes.h"
#include "base/model/containers.h"
#include "base/model/instance.h"
#include "base/store/core.h"
#include "base/store/sources.h"
#include "base/tables/notice.h"
#include "platform/text.h"
#include "util/config.h"

#include <map>
#include <ranges>

namespace base {
namespace {

using Pages = MergeRequest::Pages;

// Counts from zero, unlike the page numbers of a request. One entry that can't be read fails the
// whole list.
Result<std::vector<ListEntry>> entriesOf(OP book, LayerList list, uint32_t first, uint32_t count)
{
    std::vector<ListEntry> entries(count);
    for (uint32_t i = 0; i < count; i++)
        TRY(BookListEntryAt(book, list, &entries[i], uint16_t(first + i)));
    return entries;
}

// Beyond these the book's own check calls it damaged.
Status checkRoom(const BookRecord& book, size_t pages, size_t backgrounds)
{
    constexpr size_t mostBackgrounds = 32766, mostLayers = 0xFFFE, highestNumber = 0xFFFF0000;
    const size_t allBackgrounds = book.backgrounds.count + backgrounds;
    // The limit on backgrounds is asked only if some are added. The limit on layers takes both
    // kinds together: 65000 pages and 500 backgrounds have no room for 40 more pages, as 65540 is
    // above 65534. Numbers are checked apart from counts.
    const bool fits = (backgrounds == 0 || allBackgrounds <= mostBackgrounds)
        && book.pages.count + pages + allBackgrounds <= mostLayers && book.pages.nextNumber + pages <= highestNumber
        && book.backgrounds.nextNumber + backgrounds <= highestNumber;
    return fits ? Status::Ok : Status::TooLarge;
}

struct NamedField {
    uint32_t id;
    std::string name;  // in small letters
};

// From the back to the front.
Status listRecordFields(OP container, std::vector<NamedField>& fields)
{
    const GroupNesting nesting;
    TRY(nesting.status());
    TRY_SET(const std::vector<OP> members, objectsOfContainer(container));
    for (const OP member : members) {
        if (isGroup(member))
            TRY(listRecordFields(member, fields));
        if (classOf(member) != ObjectClass::RecordField)
            continue;
        // The name is copied in small letters, so that matching doesn't depend on case and needs
        // no lock on the text.
        TRY_SET(const std::string_view name, storedText(ObjNearHandleToOP(member, scriptedOf(member).name)));
        fields.push_back({scriptedOf(member).id, CharLower(name)});
    }
    return Status::Ok;
}

// Which record field of the one background stands for which of the other: that of the same name, and for those without
// one what is left then, in order.
Result<std::map<uint32_t, uint32_t>> matchRecordFields(OP from, OP to)
{
    std::vector<NamedField> own, free, unmatched;
    TRY(listRecordFields(from, own));
    TRY(listRecordFields(to, free));
    std::map<uint32_t, uint32_t> newIds;
    for (const NamedField& field : own) {
        // The first field of that name is taken and then removed from free, so no field of the new
        // background stands for two of the old, and two of the same name pair off in order.
        const auto namesake = std::ranges::find(free, field.name, &NamedField::name);
        // Fields without a name would find each other here; they are left to the pairing by order
        // instead.
        if (field.name.empty() || namesake == free.end()) {
            unmatched.push_back(field);
        } else {
            newIds[field.id] = namesake->id;
            free.erase(namesake);
        }
    }
    // If the old fields are "name", "" and "city" and the new ones "city", "zip" and "name", the
    // two names find each other and the nameless one gets "zip". Old fields beyond what is left
    // get no entry.
    for (size_t i = 0; i < std::min(unmatched.size(), free.size()); i++)
        newIds[unmatched[i].id] = free[i].id;
    return newIds;
}

// A text that finds no record field goes when the page is first shown.
Status attachRecordTexts(OP page, OP oldBackground, OP background)
{
    TRY_SET(const auto newIds, matchRecordFields(oldBackground, background));
    std::vector<std::pair<uint32_t, uint16_t>> texts;
    for (const uint16_t offset : recordTextsOfPage(page)) {
        TRY_SET(RecordTextBlock* const text, storedNear<RecordTextBlock>(page, offset));
        const auto found = newIds.find(text->recordFieldId);
        text->recordFieldId = found != newIds.end() ? found->second : noObjectId;
        texts.emplace_back(text->recordFieldId, offset);
    }
    // The new ids may stand in another order than the old, so the page's table is put in order of
    // id again, and of offset where ids are equal. The number of entries stays the same.
    std::ranges::sort(texts);
    std::ranges::copy(texts | std::views::values, recordTextsOfPage(page).begin());
    // One less than the background's count, so that the two differ and the page is seen to be
    // behind its background.
    layerOf(page).recordFieldChanges = layerOf(background).recordFieldChanges - 1;
    return Status::Ok;
}

// Works in passes over all layers: copy, enter in the lists, settle references. Each step leaves
// its undoing with import_, so a return before keep() has them all undone when this object goes.
class PageImport {
public:
    PageImport(BookEntry& source, BookEntry& target) : import_(source, target), book_(target.record) {}

    // Without backgrounds of their own, the pages get that one.
    Status run(std::span<const ListEntry> backgrounds, std::span<const ListEntry> pages, OH onBackground,
               uint16_t position, bool withViewers)
    {
        // Copying doesn't raise the book's nextNumber, so the numbers are counted here. Enlisting
        // in the same order raises it later: from 12, three layers get 12, 13 and 14, and the book
        // ends at 15.
        uint32_t number = bookOf(book_).backgrounds.nextNumber;
        for (const ListEntry& background : backgrounds)
            TRY(copyBackground(background.layer, number++));
        number = bookOf(book_).pages.nextNumber;
        for (const ListEntry& page : pages)
            TRY(copyPage(page, number++, onBackground));
        // Backgrounds go to the end of their list; the count is read anew for each, as enlist
        // raises it.
        for (const LayerCreation& background : newBackgrounds_)
            TRY(enlist(background, LayerList::Backgrounds, bookOf(book_).backgrounds.count));
        for (const LayerCreation& page : newPages_)
            TRY(enlist(page, LayerList::Pages, position++));
        if (withViewers)
            TRY(import_.copyViewers());
        // Only now are the numbers of all copies known. A reference in the first layer may name
        // one that was copied last.
        for (const LayerCreation& background : newBackgrounds_)
            TRY(settleReferences(background.background));
        for (const LayerCreation& page : newPages_)
            TRY(settleReferences(page.page));
        import_.keep();
        return Status::Ok;
    }

private:
    ObjFile file() const { return import_.target.file; }

    Status settleReferences(OH layer)
    {
        TRY_SET(const RecordLock lock, lockRecord(file(), layer));
        import_.settleReferences(lock.op());
        return Status::Ok;
    }

    Status copyBackground(OH original, uint32_t number)
    {
        TRY_SET(const OH copy, import_.copyLayer(original));
        TRY_SET(const RecordLock lock, lockRecord(file(), copy));
        // The copy still has the number it had in the source, which is what references name, so it
        // must be noted before it is overwritten.
        import_.noteCopy(ObjectClass::Background, layerOf(lock.op()).id, number);
        layerOf(lock.op()).id = number;
        // The copied count is that of the source, whose pages may not all come. copyPage counts
        // each one that does.
        backgroundOf(lock.op()).pageCount = 0;
        touchQuietly(lock.op());
        copyOfBackground_[original] = copy;
        newBackgrounds_.push_back({file(), import_.target.handle, copy, 0, number});
        return Status::Ok;
    }

    Status copyPage(const ListEntry& original, uint32_t number, OH onBackground)
    {
        const ObjFile sourceFile = import_.source.file;
        TRY_SET(const RecordLock oldPage, lockRecord(sourceFile, original.layer, ObjectClass::Page));
        const OH oldBackground = pageOf(oldPage.op()).background;
        // run copies the backgrounds before the pages, so the copy of this page's background is
        // already in the map.
        const OH under = onBackground ? onBackground : copyOfBackground_[oldBackground];
        TRY_SET(const RecordLock background, lockRecord(file(), under, ObjectClass::Background));
        TRY_SET(const OH copy, import_.copyLayer(original.layer, under));
        TRY_SET(const RecordLock page, lockRecord(file(), copy));
        import_.noteCopy(ObjectClass::Page, layerOf(page.op()).id, number);
        layerOf(page.op()).id = number;
        // Only a page that changes its background needs this; with a copied background the ids of
        // the record fields are the same as before.
        if (onBackground) {
            TRY_SET(const RecordLock old, lockRecord(sourceFile, oldBackground, ObjectClass::Background));
            TRY(attachRecordTexts(page.op(), old.op(), background.op()));
        }
        touchQuietly(page.op());
        ++backgroundOf(background.op()).pageCount;
        touchQuietly(background.op());
        // Keeps the file and the handle by value and locks anew, since the locks of this method
        // are gone when it runs. Undoing goes backwards, so the count is lowered before a copied
        // background is freed.
        import_.onFailure([book = file(), under] {
            if (const auto lock = lockRecord(book, under)) {
                --backgroundOf(lock->op()).pageCount;
                touchQuietly(lock->op());
            }
        });
        newPages_.push_back(
            {file(), import_.target.handle, under, copy, layerOf(background.op()).id, number, bool(original.skipped)});
        return Status::Ok;
    }

    // Enters the name first, if there is one, then the layer in the list. The book's count and
    // next number rise only after the insertion has succeeded, and the undoing lowers them again.
    Status enlist(const LayerCreation& layer, LayerList list, uint16_t position)
    {
        const bool isPage = list == LayerList::Pages;
        const OH handle = isPage ? layer.page : layer.background;
        TRY_SET(const RecordLock lock, lockRecord(file(), handle));
        if (const std::string name(layerOf(lock.op()).name()); !name.empty()) {
            TRY(NameTableAdd(book_, list, lock.op(), name.c_str()));
            // Renaming to nothing takes the name out of the table. It needs the layer's record,
            // which is still there because copies are freed later in the undoing.
            import_.onFailure([book = book_, list, handle, isPage] {
                const auto named = lockRecord(fileOfRecord(book), handle);
                if (!named || !NameTableRename(book, list, named->op(), ""))
                    internalError(isPage ? 984 : 717);
            });
        }
        TRY(BookListInsert(book_, &layer, list, position));
        ++bookOf(book_).list(list).count;
        ++bookOf(book_).list(list).nextNumber;
        touch(book_);
        // The position holds because undoing goes backwards: pages put in at 5, 6 and 7 are
        // removed at 7, 6 and 5.
        import_.onFailure([book = book_, list, position] {
            (void)BookListRemove(book, list, position);
            --bookOf(book).list(list).count;
            --bookOf(book).list(list).nextNumber;
        });
        return Status::Ok;
    }

    Import import_;
    const OP book_;
    std::map<OH, OH> copyOfBackground_;
    std::vector<LayerCreation> newBackgrounds_, newPages_;
};

Status importPages(BookEntry& target, BookEntry& source, const MergeRequest& request)
{
    const BookRecord& offered = bookOf(source.record);
    const bool isAll = request.pages == Pages::All, keepsBackgrounds = request.pages != Pages::RangeWithoutBackground;
    // Both ends count from 1 and belong to the range: 3 to 5 is three pages, read from entry 2 on.
    // All pages of an empty book give 1 to 0, which is OutOfRange.
    const uint32_t first = isAll ? 1 : request.firstPage, last = isAll ? offered.pages.count.get() : request.lastPage;
    if (first < 1 || first > last || last > offered.pages.count)
        return Status::OutOfRange;
    const uint32_t count = last - first + 1;
    const uint16_t backgroundCount = keepsBackgrounds ? offered.backgrounds.count.get() : 0;
    // Counts all backgrounds of the source, even those dropped below because no page of the range
    // uses them, so the check may refuse a little early.
    TRY(checkRoom(bookOf(target.record), count, backgroundCount));
    // Pages without their backgrounds go onto the one the context has at the moment, which must
    // belong to the target.
    const bool showsTarget = storeContext.background && fileOfRecord(storeContext.background) == target.file;
    if (!keepsBackgrounds && !showsTarget)
        return Status::NoSuchLayer;
    const OH onBackground = keepsBackgrounds ? 0 : handleOfRecord(storeContext.background);

    const SavedContext saved;
    TRY(LinkAllSourcesFrom(source.record, target.record));
    setContextBook(target);
    TRY_SET(const auto pages, entriesOf(source.record, LayerList::Pages, first - 1, count));
    TRY_SET(auto backgrounds, entriesOf(source.record, LayerList::Backgrounds, 0, backgroundCount));
    // Of a range, only the backgrounds its pages stand on come along. When all pages are imported,
    // those without a page come too.
    if (!isAll)
        std::erase_if(backgrounds, [&](const ListEntry& background) {
            return std::ranges::none_of(pages,
                                        [&](const ListEntry& page) { return page.background == background.number; });
        });
    // A place beyond the last page means the end of the list.
    const uint16_t position = std::min<uint16_t>(request.insertAt, bookOf(target.record).pages.count);
    // The PageImport lives only for this statement. So after a failure everything is undone before
    // the return, and the table and the viewers below are never told of it.
    TRY(PageImport(source, target).run(backgrounds, pages, onBackground, position, isAll));

    // Pages from the insertion point on have moved back by count, and the positions kept in the
    // table must follow before the viewers hear of it.
    LayerTableShiftPositions(target.file, ObjectClass::Page, position, int(count));
    InstNotifyCurBookViewers(Notice::PageListChanged, MAKELONG(position, count), PageListChange::SeveralInserted);
    return Status::Ok;
}

}

// Both books must be open and must differ; they are locked for the whole import.
int CdbImportPages(STATUS* status, OP book, OP sourceBook, const MergeRequest* request)
{
    return answerDone(status, [&] {
        BookEntry* const target = BookFindByNumber(fileOfRecord(book));
        BookEntry* const source = BookFindByNumber(fileOfRecord(sourceBook));
        if (!target || !source)
            return Status::NotAnOpenFile;
        if (target == source)
            return Status::MergeWithItself;
        const BookLock targetStays(target), sourceStays(source);
        return importPages(*target, *source, *request);
    });
}

}
