// The book record from its beginning: a new one, and bringing one of an older version up to date.

#include "base/books/inner/bookparts.h"

#include "base/books/inner/pagelist.h"
#include "base/model/blocks.h"
#include "base/model/classes.h"
#include "base/model/context.h"
#include "base/model/instance.h"
#include "base/model/loaded.h"
#include "base/model/requests.h"
#include "base/model/root.h"
#include "base/model/userproperties.h"
#include "base/model/viewer.h"
#include "base/objfile/format.h"
#include "base/tables/storemessage.h"
#include "common/guards.h"
#include "pcode/property.h"

namespace base {
namespace {

// Builds the record of a new book and brings a segment without a handle table up to date.
// BookNewRecord makes and locks the segment; fillNewBook has it initialised, where initialiseBook
// makes the lists, name indexes, main viewer and fonts, and then adds the first page. Both stages
// fall back on freeParts when a step fails. After upgradeBook the extra block is reached by a
// handle instead of an offset, and BookExtraEnsure lengthens it when it is needed.
constexpr LayerList bothLists[] = {LayerList::Pages, LayerList::Backgrounds};

// Of version 1 and the following: each is the one before with more at its end.
constexpr uint32_t extraSizes[] = {4, 8, 10, 18, sizeof(BookExtra)};
// BookExtraSize uses the version less one as index, so a new version without its size here stops
// the build.
static_assert(std::size(extraSizes) == BookExtra::currentVersion);

Status makeMainViewer(OP book, ObjFile file)
{
    TRY_SET(bookOf(book).windowSegment, WindowSegNew(file, book));
    TRY_SET(const ARG id, sendMessage(file, bookOf(book).windowSegment, StoreMessage::AddObject, ObjectClass::Viewer));
    // Stored before lockMainViewer is called, which finds the viewer by this field.
    bookOf(book).mainViewer = uint32_t(id);
    // In all else it is like any new viewer.
    TRY_SET(const RecordLock viewer, lockMainViewer(book));
    viewerOf(viewer.op()).imageBuffers = 2;
    viewerOf(viewer.op()).defaultState = ViewerState::None;
    return Status::Ok;
}

// The other segments of a book that could not be finished. It has no names yet.
void freeParts(OP book)
{
    const ObjFile file = fileOfRecord(book);
    for (const LayerList which : bothLists) {
        if (const auto list = PageList::of(book, which)) {
            // The layers go before the chunks, because their handles are read from the chunks.
            for (uint32_t position = 0; position < list->size(); position++)
                if (const auto place = list->at(position))
                    (void)ask(ObjFreeSeg, file, place->entry().layer);
            for (const DirectoryEntry& entry : list->directory())
                (void)ask(ObjFreeSeg, file, entry.chunk);
        }
        bookOf(book).list(which).directory = 0;
    }
    if (const OH viewers = std::exchange(bookOf(book).windowSegment, 0))
        (void)ask(ObjFreeSeg, file, viewers);
    BookFontUnlockAll(book);
    // BookNewRecord frees the record's segment next, and the context must not go on pointing to
    // it.
    if (storeContext.book == book)
        storeContext.book = nullptr;
}

Status fillNewBook(OP record, const BookCreation& creation)
{
    constexpr uint8_t colouredHotwords = 3;
    constexpr COLORREF red = 0x0000FF;

    TRY(sendMessage(record, StoreMessage::Initialise, &creation));
    // Set up after Initialise, because initialiseBook frees its own parts when it fails.
    AtExit undo([&] { freeParts(record); });
    TRY(sendMessage(record, StoreMessage::NewPage, 0, 0));
    BookRecord& book = bookOf(record);
    book.width = creation.defaults->width;
    book.height = creation.defaults->height;
    book.hotwordStyle = colouredHotwords;
    book.hotwordColor = red;
    TRY(BookSetDefaultMediaPath(record));
    // The last step that can fail, so the header doesn't name a book whose earlier steps went
    // wrong.
    TRY(ObjSetHdrLong(creation.file, HDR_BOOK, creation.book));
    undo.cancel();
    return Status::Ok;
}

// What can't be read is dropped, as it is when it is used.
Result<uint16_t> copyOldExtra(OP book, uint16_t nearOffset)
{
    const OP old = ObjNearToOP(book, nearOffset);
    // The length follows from the version, and a block that ends before it counts as unreadable:
    // version 3 needs 10 bytes, so with 8 left the answer is noNearHandle.
    const auto size = BookExtraSize(old);
    if (!size || storedBytesFrom(old) < *size)
        return noNearHandle;
    ObjSetNearTag(old, uint16_t(ObjectClass::MemoryBlock));
    return ObjCopyNearToHandle(book, nearOffset, *size);
}

}

Status initialiseBook(OP record, const BookCreation& creation)
{
    // Zero marks a part not made yet, which freeParts relies on. The user properties and the extra
    // block have noNearHandle for that.
    BookRecord& book = bookOf(record) = {};
    book.userProperties = book.extra = noNearHandle;
    AtExit undo([&] { freeParts(record); });
    for (const LayerList list : bothLists) {
        TRY(PageList::make(record, list));
        TRY(makeNameIndex(record, list));
    }
    TRY_SET(book.customColors, newNearBlock(record, sizeof(CustomColors)));
    TRY(makeMainViewer(record, creation.file));

    // Fonts are added to the current book.
    storeContext.file = creation.file;
    storeContext.book = record;
    TRY_SET(const FontId font, ask(BookFontAddRef, &creation.defaults->font));
    // Fetched after the font is added, so the pointer isn't held across that call.
    TRY_SET(BookExtra* const extra, BookExtraEnsure(record));
    extra->defaultFont = font;
    extra->defaultStrokeColor = creation.defaults->strokeColor;
    extra->defaultFillColor = creation.defaults->fillColor;
    TRY(RootAddClassUse(record));
    undo.cancel();
    return Status::Ok;
}

Status upgradeBook(OP record)
{
    if (hasHandleTable(record))
        return Status::Ok;
    BookRecord& book = bookOf(record);
    // Still an offset here, a handle later. The old value is kept to free the block once the copy
    // has taken its place.
    const uint16_t oldExtra = book.extra;
    // Comes first, because the copies that follow are made as handle blocks.
    TRY(giveHandleTable(record));
    TRY_SET(const uint16_t extra, copyOldExtra(record, oldExtra));
    TRY(upgradeUserProperties(record, book.userProperties));
    book.extra = extra;
    if (extra != noNearHandle)
        TRY(freeNearBlock(record, oldExtra));
    return Status::Ok;
}

Status giveHandleTable(OP anyOfSegment)
{
    // The block is freed again at once. What stays is the table that came with it, by which
    // hasHandleTable knows the segment.
    TRY_SET(const uint16_t handle, newHandleBlock(anyOfSegment, 1));
    return ObjFreeNearHandle(anyOfSegment, handle).status();
}

bool hasHandleTable(OP anyOfSegment) { return ObjSegSize(anyOfSegment) != 0; }

Status upgradeUserProperties(OP owner, Stored<uint16_t>& list)
{
    const uint16_t old = list;
    if (old == noNearHandle)
        return Status::Ok;
    // list is the owner's own field, so the new handle lands in the record before the old list is
    // freed.
    TRY_SET(list, UserPropListToHandle(owner, old));
    UserPropListFree(owner, old);
    touchQuietly(owner);
    return Status::Ok;
}

Result<RecordLock> lockMainViewer(OP book)
{
    TRY_SET(const RecordLock segment,
            lockRecord(fileOfRecord(book), bookOf(book).windowSegment, ObjectClass::WindowSegment));
    // The low word of the answer is the viewer's offset in the window segment, 0 if the id isn't
    // there.
    TRY_SET(const ARG viewer, sendMessage(segment.op(), StoreMessage::FindMember, FindBy::Id, bookOf(book).mainViewer));
    if (LOWORD(viewer) == 0)
        return Status::Damaged;
    return lockNear(segment.op(), LOWORD(viewer));
}

void tellClients(OP book, Notice notice, Argument first, Argument second)
{
    // Nobody shows a book that is still being made.
    if (const BookEntry* const entry = BookFindByNumber(fileOfRecord(book))) {
        const SavedContext saved;
        setContextBook(*entry);
        InstNotifyCurBookViewers(notice, first, second);
    }
}

Result<OH> BookNewRecord(ObjFile file, const BookDefaults* defaults)
{
    TRY_SET(const OH book, ask(ObjNewSeg, file, uint16_t(ObjectClass::Book), sizeof(BookRecord)));
    // Declared before lock, so on a failure the lock is given up first and the segment freed after
    // it.
    AtExit undo([&] { (void)ask(ObjFreeSeg, file, book); });
    TRY_SET(const RecordLock lock, lockRecord(file, book));
    TRY(fillNewBook(lock.op(), {file, book, defaults}));
    undo.cancel();
    TRY(ObjClearFileDirty(file));
    return book;
}

Result<uint32_t> BookExtraSize(const void* extra)
{
    // The smallest size must be there before the version can be read. Version 1 gives 4 bytes and
    // version 4 gives 18; 0 or a number above currentVersion is Damaged.
    if (storedBytesFrom(extra) < extraSizes[0])
        return Status::Damaged;
    const uint16_t version = loadNumber<uint16_t>(extra);
    if (version < 1 || version > BookExtra::currentVersion)
        return Status::Damaged;
    return extraSizes[version - 1];
}

Result<BookExtra*> BookExtraEnsure(OP record)
{
    BookRecord& book = bookOf(record);
    const OP old = ObjNearHandleToOP(record, book.extra);
    const auto oldSize = BookExtraSize(old);
    if (oldSize && storedBytesFrom(old) < *oldSize)
        return Status::Damaged;
    if (oldSize && *oldSize == sizeof(BookExtra))
        return static_cast<BookExtra*>(old);

    const KeepUnchanged keep(fileOfRecord(record));
    BookExtra extra;
    // What the old block lacks keeps the defaults of a new BookExtra: from version 2 just the
    // first 8 bytes are copied. The version number comes along, so it is set afterwards.
    if (oldSize)
        std::memcpy(static_cast<void*>(&extra), old, *oldSize);
    extra.version = BookExtra::currentVersion;
    const auto handle =
        oldSize ? ObjReallocNearHandle(record, book.extra, sizeof extra) : newHandleBlock(record, sizeof extra);
    if (!handle)
        return Status::Damaged;
    book.extra = *handle;
    touchQuietly(record);
    // The block may have moved, so its address is worked out anew and old is no longer used.
    return &(*static_cast<BookExtra*>(ObjNearHandleToOP(record, book.extra)) = extra);
}

Result<void> BookBumpCounter(OP book)
{
    TRY_SET(const ARG stamp, getProperty(book, Property::WidgetStamp));
    // Cut to 32 bits, so 0xFFFFFFFF is followed by 0.
    const auto next = uint32_t(stamp + 1);
    TRY(setProperty(book, Property::WidgetStamp, next));
    if (BookEntry* const entry = BookFindByNumber(fileOfRecord(book)))
        TRY(checkWidgetListsOfLayers(entry, next));
    return {};
}

}
