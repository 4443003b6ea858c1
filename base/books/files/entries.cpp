// The entries of loaded books, and the opening and closing of their files.
//
// Between calls:
// - No two entries stand for one file.
// - An entry goes when it is closed and has neither locks nor references.
// - Opening a book doesn't change it, unless the user gives up a file that it is linked to and that has gone.

#include "base/store/books.h"

#include "base/books/inner/saving.h"
#include "base/display/embeddedfonts.h"
#include "base/display/view.h"
#include "base/model/book.h"
#include "base/model/fieldviews.h"
#include "base/model/handlercache.h"
#include "base/model/prepare.h"
#include "base/model/resources.h"
#include "base/model/viewer.h"
#include "base/objfile/format.h"
#include "base/objfile/streams.h"
#include "base/store/classtable.h"
#include "base/store/core.h"
#include "base/store/files.h"
#include "base/store/references.h"
#include "base/store/trust.h"
#include "base/value/pathnames.h"
#include "common/guards.h"
#include "platform/download.h"
#include "platform/file.h"
#include "platform/input.h"
#include "util/config.h"

#include <malloc.h>

namespace base {
namespace {

// The classes convert the records of these when they are loaded.
constexpr uint32_t olderTypes[] = {0x02000003, 0x03000001, 0x04000001, 0x04100001, 0x05000001, 0x07000001,
                                   0x07000071, 0x07000072, 0x08000001, 0x08500001, 0x08900001};
// Known just so that the user hears that the book is too old, not that it isn't one.
constexpr uint32_t tooOldTypes[] = {0x02000001, 0x02000002, 0x1C421371, 0x1C421372};

// Finds an entry by its own number and by those that passNumber has handed to it; the list below
// holds each entry once.
Numbered<BookEntry> bookOfNumber;
// Like the entries, it outlives the end of the process.
std::vector<BookEntry*>& books = *new std::vector<BookEntry*>;

void freeWhenUnused(BookEntry& book)
{
    // Past this check the entry is gone when the call returns, so callers must not touch it
    // afterwards.
    if (book.references != 0 || book.locks != 0 || book.file != 0)
        return;
    std::erase(books, &book);
    // These are read from the entry itself, so they go before its own number does.
    for (const uint16_t number : book.furtherNumbers)
        bookOfNumber.eraseFurther(number);
    bookOfNumber.erase(book.number);
}

Result<HeldBook> makeEntry(const CDBINSTANCE& asker)
{
    static uint32_t nextSerial;
    // Room is made first, so that no entry can get a number and then fail to enter the list.
    books.reserve(books.size() + 1);
    TRY_SET(const auto made, bookOfNumber.make());
    BookEntry& book = *books.emplace_back(made.first);
    book.number = made.second;
    book.serial = nextSerial++;
    book.isSystemBook = asker.opensSystemBooks;
    // The caller's hold is the only reference, so if the opening fails, letting go of it removes
    // the entry.
    return holdBook(&book);
}

bool carriesFonts(const BookEntry& book)
{
    STATUS ignored;
    return ObjGetHdrLong(&ignored, book.file, HDR_ROOTS + sizeof(OH) * uint16_t(ResourceType::Font)) != 0;
}

// All that an entry holds of its file, however far the opening has come.
void releaseFile(BookEntry& book)
{
    // Each pointer may still be null, as after an opening that broke off early, and is null
    // afterwards.
    if (book.viewers)
        releaseLoadedObjects(book.viewers, RELEASE_ALL);
    forgetBook(book);
    // Both locks last until the end of the function, so the records are let go after the class
    // table is deleted.
    const RecordLock viewers(std::exchange(book.viewers, nullptr)), record(std::exchange(book.record, nullptr));
    ClassTblDelete(std::exchange(book.classes, nullptr));
}

// What thousands of pages have left would stay with the program. But who closes a book mostly opens another, which takes
// it again, and fresh memory is dear.
void giveMemoryBackLater()
{
    static uintptr_t timer;
    // Starts the five seconds anew, so several books closed in a row lead to one clean-up after
    // the last.
    KillTimer(0, timer);
    timer = SetTimer(0, 0, 5000, [](HWND, uint32_t, uintptr_t, uint32_t) {
        KillTimer(0, std::exchange(timer, 0));
        constexpr size_t much = size_t{4} << 20;
        // Below 4 MiB of free memory in the heap the trimming isn't worth its time.
        if (mallinfo2().fordblks > much)
            malloc_trim(0);
    });
}

void closeFile(BookEntry& book)
{
    dropUnsavedCopy(book.file);
    // The records lie in the file, so they must be let go while it is still open.
    releaseFile(book);
    forgetFieldViews(book);
    STATUS ignored;  // nothing is written
    ObjFileClose(&ignored, std::exchange(book.file, 0), 1);
    // Whoever needs the book again fetches it again.
    if (PathIsURL(book.source.c_str()))
        DropDownloadedCopy(book.path);
    giveMemoryBackLater();
}

Result<void> openFile(BookEntry& book)
{
    uint32_t type = currentBookType;
    auto file = ask(ObjFileOpen, type, book.path.c_str(), book.address.c_str());
    // The current type is tried first, so the usual book needs no second look. Otherwise the file
    // is asked for its type, and is opened again only if that is one of the older types that can
    // be converted.
    if (file.status() == Status::WrongFileType) {
        TRY_SET(type, ask(ObjFileType, book.path.c_str()));
        if (std::ranges::count(tooOldTypes, type))
            return Status::BookTooOld;
        if (!std::ranges::count(olderTypes, type))
            return Status::NotABook;
        file = ask(ObjFileOpen, type, book.path.c_str(), book.address.c_str());
    }
    TRY_SET(book.file, file);
    book.fileType = type;
    return {};
}

Result<void> loadClasses(BookEntry& book)
{
    TRY_SET(book.classes, ClassTblLoad(book.file, book.isSystemBook ? Extensions::Refused : Extensions::Allowed));
    // The records locked next are handled by these classes, so the table has to be current before
    // lockRecords.
    setContextBook(book);
    return {};
}

Result<void> lockRecords(BookEntry& book)
{
    TRY_SET(book.handle, ask(ObjGetHdrLong, book.file, HDR_BOOK));
    if (book.handle == 0)
        return Status::NotABook;
    TRY_SET(RecordLock record, lockRecord(book.file, book.handle, ObjectClass::Book));
    TRY(record.as<BookRecord>());
    // The entry owns the record from here on, so if a later step fails, releaseFile lets go of it.
    book.record = record.release();
    setContextBook(book);
    TRY_SET(RecordLock viewers, lockRecord(book.file, bookOf(book.record).windowSegment, ObjectClass::WindowSegment));
    TRY(viewers.as<WindowSegmentRecord>());
    TRY(ObjUpgradeLoaded(nullptr, viewers.op(), PREPARE_FIRST_LOAD));
    book.viewers = viewers.release();
    // Comes after the upgrade, so whatever numbers that has used count as having been there at the
    // opening.
    takeStamps(book);
    return {};
}

// Nothing of another book is current while this one's records are at work.
Result<void> withOwnContext(auto work)
{
    const SavedContext saved;
    // The instance alone is carried over. SavedContext puts the rest back when the work is done or
    // has failed.
    storeContext = {.instance = storeContext.instance};
    return work();
}

// Whoever may write in the folder of a book that isn't trusted can put a link to another in the place of one that was
// looked at before, or is opened again.
Result<void> checkPlace(BookEntry& book)
{
    if (bookTrust.allowsLibraries() || book.isRemote)
        return {};
    // Asks the open file, not the path, since the path could lead elsewhere by the next look.
    TRY_SET(const std::string place, realPathOfBook(book.file));
    // The first opening needs a place where books may lie; each later one needs the very place
    // found then.
    if (!place.empty() && (book.place.empty() ? !mayBookLieAt(place) : place != book.place))
        return Status::BadArgument;
    book.place = place;
    return {};
}

Result<void> open(BookEntry& book)
{
    // Records at work during the opening may ask for this book again; BookEnsureOpen sees the mark
    // and fails instead of opening it twice.
    const Replaced opening(book.opening, true);
    TRY(openFile(book));
    // From here on each failure closes the file again, until cancel at the end.
    AtExit close([&] { closeFile(book); });
    TRY(checkPlace(book));
    TRY(withOwnContext([&]() -> Result<void> {
        // Loading classes and upgrading records touch the file, which must not make the book look
        // changed.
        const KeepUnchanged unchanged(book.file);
        TRY(loadClasses(book));
        TRY(lockRecords(book));
        TRY(upgradeBookLists(book.record));
        TRY(BookFontLockAll(&book, book.record));
        if (carriesFonts(book))
            (void)InstallBookFonts(book.number);  // else texts are shown in other fonts
        return {};
    }));
    // Stands after KeepUnchanged has ended, so this mark stays: the list of sources really has
    // changed and should be saved.
    if (std::exchange(book.classes->hasLostSources, false))
        touchQuietly(book.classes->record);
    close.cancel();
    return {};
}

// What was made since the last save is not in the file. The rest may lie elsewhere in its list.
void revertLayers(BookEntry& book)
{
    for (const HeldLayer& layer : holdLayers(&book)) {
        // Numbers from the stamp on were given out since the last save. With a page stamp of 5,
        // page 5 goes and page 3 stays, wherever they stand in the list. A book without a path was
        // never saved, so all its layers go.
        const uint32_t firstNew = layer->isPage() ? book.stamps.page : book.stamps.background;
        if (book.path.empty() || (layer->id >= firstNew && layer->id != noLayerNumber))
            killLayer(*layer);
        discardObjectsFrom(book, layer.get(), layer->stamp);
        // takeStamps falls back on this for a layer whose record isn't loaded.
        layer->unloadStamp = layer->stamp;
        layer->mustAskIndex = true;
    }
    discardObjectsFrom(book, nullptr, book.path.empty() ? 0 : book.stamps.viewer);
    unresolveObjects(book, nullptr, 0);
}

}

HeldBook holdBook(BookEntry* book)
{
    // The reference counted here is the one that the HeldBook gives back.
    BookAddRef(book);
    return HeldBook(book);
}

std::vector<HeldBook> holdAllBooks()
{
    // Held one by one, the entries outlast whatever the caller does to the list meanwhile.
    std::vector<HeldBook> held;
    for (BookEntry* const book : books)
        held.push_back(holdBook(book));
    return held;
}

BookEntry* findBook(uint16_t number) { return bookOfNumber.find(number); }

void releaseNamed(BookEntry& book)
{
    // Named references are part of all references, so both counts go down; the second step may
    // free the entry.
    book.named -= book.named != 0;
    BookReleaseRef(&book);
}

Result<void> passNumber(BookEntry& from, BookEntry& to)
{
    // Room for all numbers is made before the first one moves, so the entries can't be left half
    // changed.
    to.furtherNumbers.reserve(to.furtherNumbers.size() + from.furtherNumbers.size() + 1);
    // If no value names the target, the two just swap numbers. Otherwise values hold its number,
    // so it keeps that and takes the other as a further one.
    if (to.named == 0) {
        bookOfNumber.exchange(from, to);
    } else {
        TRY_SET(const uint16_t number, bookOfNumber.passOn(from, to));
        to.furtherNumbers.push_back(number);
    }
    for (const uint16_t number : std::exchange(from.furtherNumbers, {})) {
        bookOfNumber.passFurther(number, to);
        to.furtherNumbers.push_back(number);
    }
    // Values go on naming the same number, so their references move with it. If from has 5
    // references, 3 of them named, and to has 2 and none, they end with 2 and none, and 5 and 3.
    for (const auto count : {&BookEntry::references, &BookEntry::named})
        to.*count += from.named;
    from.references -= std::exchange(from.named, 0);
    // The same for the users that came through such values: each holds a lock as well, so both
    // counts move.
    for (const auto count : {&BookEntry::locks, &BookEntry::users, &BookEntry::namedUsers})
        to.*count = uint16_t(to.*count + from.namedUsers);
    for (const auto count : {&BookEntry::locks, &BookEntry::users})
        from.*count = uint16_t(from.*count - from.namedUsers);
    from.namedUsers = 0;
    to.isNamedByValues |= std::exchange(from.isNamedByValues, false);
    return {};
}

BookEntry* findBookByPath(const std::string& path)
{
    // A new book has none.
    if (path.empty())
        return nullptr;
    // Equal text is found without asking the disk; SameFile then finds a file that is loaded under
    // another spelling.
    auto found = std::ranges::find(books, path, &BookEntry::path);
    if (found == books.end())
        found = std::ranges::find_if(
            books, [&](const BookEntry* book) { return !book->path.empty() && SameFile(book->path, path); });
    return found == books.end() ? nullptr : *found;
}

Result<HeldBook> loadBook(const CDBINSTANCE& asker, const char* name)
{
    TRY(ObjNetComReady());
    TRY_SET(const Location location, locateBook(name));
    if (BookEntry* const loaded = findBookByPath(location.path)) {
        // An entry is a system book or not for good, and that decides whether its classes may have
        // extensions, so it can't serve both kinds of asker.
        if (loaded->isSystemBook != asker.opensSystemBooks)
            return Status::AlreadyOpen;
        // Held before it is opened again, as that may run scripts that let go of the book.
        HeldBook book = holdBook(loaded);
        TRY(BookEnsureOpen(loaded));
        return book;
    }
    TRY_SET(HeldBook book, makeEntry(asker));
    book->isRemote = location.isRemote;
    book->source = location.url.empty() ? name : location.url;
    setLocation(*book, location);
    TRY(open(*book));
    return book;
}

Result<HeldBook> makeBook(const CDBINSTANCE& asker, const BookDefaults* defaults)
{
    TRY_SET(HeldBook book, makeEntry(asker));
    TRY_SET(book->file, ObjFileNewTemp(currentBookType));
    book->fileType = currentBookType;
    const Replaced opening(book->opening, true);
    AtExit close([&] { closeFile(*book); });
    TRY(withOwnContext([&]() -> Result<void> {
        const KeepUnchanged unchanged(book->file);
        TRY(loadClasses(*book));
        // Needs the classes just loaded, and makes the records that lockRecords then looks for.
        // The path stays empty, which marks the book as not saved yet.
        TRY(BookNewRecord(book->file, defaults));
        return lockRecords(*book);
    }));
    close.cancel();
    return book;
}

void closeBook(BookEntry& book)
{
    // Closing runs code that may ask for it again; the second call has nothing to do.
    if (!book.file || book.closing)
        return;
    // Declared first and so destroyed last: the marks set below are put back while the entry still
    // exists. After that it may be gone, and the caller with only a plain reference must not use
    // it.
    const HeldBook held = holdBook(&book);
    const Replaced closing(book.closing, true);
    leaveObjects(book, nullptr);
    // closeWhenIdle has cleared the file's own mark of change, so what it remembered counts as
    // well.
    if (std::exchange(book.changesDropped, false) || isChanged(book))
        HCacheBookReverted(book.file);
    HCachePurge();
    const Replaced lettingGo(book.lettingGo, true);
    for (const HeldLayer& layer : holdLayers(&book)) {
        ViewsMarkListsStale(book.file, layer->handle);
        unloadLayer(*layer);
    }
    // The layers are unloaded by now, so what is thrown away here is no longer on show.
    revertLayers(book);
    (void)withOwnContext([&]() -> Result<void> {
        setContextBook(book);
        BookFontUnlockAll(book.record);
        return carriesFonts(book) ? RemoveBookFonts(book.number).status() : Status::Ok;
    });
    closeFile(book);
    book.saveAnswer = SaveAnswer::NotAsked;
}

// A closed book, or one whose state can't be asked, counts as unchanged.
bool isChanged(const BookEntry& book) { return book.file && ObjGetFileState(book.file).valueOr(0) & OBJ_DIRTY; }

void takeStamps(BookEntry& book)
{
    const BookRecord& record = bookOf(book.record);
    book.changesDropped = false;
    book.hasWorkOfUser = false;
    // These are the next free numbers, so whatever gets one from now on is new since the save,
    // which is how revertLayers tells it.
    book.stamps = {record.pages.nextNumber, record.backgrounds.nextNumber, windowSegmentOf(book.viewers).nextId};
    for (const HeldLayer& layer : holdLayers(&book))
        layer->stamp = layer->record ? nextObjectId(layer->record) : layer->unloadStamp;
}

void addUser(BookEntry& book)
{
    BookIncLock(&book);
    book.users++;
    book.closesAfterCall = false;
    // He will see them, so they count again.
    if (std::exchange(book.changesDropped, false))
        touchQuietly(book.record);
}

void removeUser(BookEntry& book)
{
    // Comes before the lock goes, as that may close the book and free the entry.
    book.users -= book.users != 0;
    BookDecLock(&book);
}

void closeWhenIdle(BookEntry& book)
{
    if (book.locks == 0)
        return closeBook(book);
    book.closesAfterCall = true;
    // Must be read before the next line clears it. From then on isChanged tells only of changes
    // made later, which is what BookDecLock asks.
    book.changesDropped = isChanged(book);
    (void)ObjClearFileDirty(book.file);
}

void attachBook(THREADREC& thread, BookEntry& book, Attached how)
{
    addUser(book);
    thread.book = &book;
    thread.attached = how;
}

// A view of the live list: making or freeing an entry spoils it. holdAllBooks is for work that may
// do so.
std::span<BookEntry* const> loadedBooks() { return books; }

BookEntry* BookFindByNumber(ObjFile file)
{
    const auto found = std::ranges::find(books, file, &BookEntry::file);
    // Closed entries have 0 for their file, so 0 would find one of those.
    return file == 0 || found == books.end() ? nullptr : *found;
}

OP BookRecordOfFile(ObjFile file)
{
    const BookEntry* const book = BookFindByNumber(file);
    return book ? book->record : nullptr;
}

Result<void> BookEnsureOpen(BookEntry* book)
{
    if (book->record && book->classes)
        return {};
    // A book that is halfway open or closed can't be opened from within that work.
    if (book->opening || book->closing || book->file)
        return Status::Failed;
    if (book->path.empty())
        return Status::NotFound;
    // Keeps the entry from going while the fetch lets scripts run.
    const BookLock lock(book);
    if (PathIsURL(book->source.c_str())) {
        TRY_SET(const Location copy, fetchBook(book->source));
        // A script that ran meanwhile may have needed it too.
        if (book->file)
            return BookEnsureOpen(book);
        setLocation(*book, copy);
    }
    return open(*book);
}

void BookIncLock(BookEntry* book)
{
    // The counter has 16 bits; one more lock would bring it back to 0, and the book would seem
    // idle.
    if (book && ++book->locks == 0xFFFF)
        internalError(3145);
}

void BookDecLock(BookEntry* book)
{
    if (!book)
        return;
    if (book->locks == 0)
        return internalError(3163);
    // Closing may drop the last reference, and the entry must last until this function is done
    // with it.
    const HeldBook held = holdBook(book);
    // What the call has changed since waits for CdbClearBookRefs and its question.
    if (--book->locks == 0 && std::exchange(book->closesAfterCall, false) && !isChanged(*book))
        closeBook(*book);
}

void BookAddRef(BookEntry* book)
{
    if (book)
        book->references++;
}

void BookReleaseRef(BookEntry* book)
{
    if (!book || book->references == 0)
        return;
    book->references--;
    freeWhenUnused(*book);
}

VALUE BookNewRefVALUE(BookEntry* book)
{
    if (!book)
        return noValue;
    // A value holds the book by its number, so it counts both as a reference and as a named one;
    // releaseNamed takes back both.
    BookAddRef(book);
    book->named++;
    return makeReference(KindCdbBook, ObjectClass::Book, book->number);
}

// The value itself isn't needed, only the two counts that it adds.
void TesselRefBook(uint16_t entry) { BookNewRefVALUE(findBook(entry)); }

void TesselDerefBook(uint16_t entry)
{
    if (BookEntry* const book = findBook(entry))
        releaseNamed(*book);
}

}
