// What clients do with the book of an instance: make, open, share, merge and close it.

#include "base/store/files.h"

#include "base/books/inner/bookparts.h"
#include "base/books/inner/saving.h"
#include "base/model/book.h"
#include "base/model/classes.h"
#include "base/model/resources.h"
#include "base/model/viewer.h"
#include "base/objfile/streams.h"
#include "base/store/books.h"
#include "base/store/core.h"
#include "base/store/sources.h"
#include "base/store/trust.h"
#include "base/tables/notice.h"
#include "base/tables/storemessage.h"
#include "common/guards.h"
#include "platform/file.h"

namespace base {
namespace {

// The entry points run their work in a lambda given to answer or one of its siblings, where a
// failing TRY ends the work at that step. A thread record holds its book in book and the way it
// came by it in attached. New, open and clone want a thread without a book, get the book ready
// first and attach it last through attachAndEnter. Closing goes the other way: it saves if this
// was the last user, detaches the book and closes it once no users are left. enterBook, which
// takes an instance or a reference, also makes the book the context book.
Result<THREADREC*> enterWithoutBook(CDBID handle)
{
    TRY_SET(THREADREC* const thread, enterThread(handle));
    if (thread->book)
        return Status::WrongState;
    return thread;
}

// Opening a book may show boxes, during which anything can happen to the thread.
Result<void> attachAndEnter(CDBID handle, BookEntry& book, Attached how)
{
    // The thread is looked up by its handle again, since the record that the caller checked before
    // loading may have a book by now.
    TRY_SET(THREADREC* const thread, enterWithoutBook(handle));
    attachBook(*thread, book, how);
    setContextBook(book);
    return {};
}

// One of the system's menu bars becomes a resource of the new book, and its main viewer's. Nobody is told.
Status giveMenuBar(const BookEntry& book, uint16_t stockNumber)
{
    RESREF bar;
    TRY(ask(ResMgrAddResource, &bar, book.number, ResourceType::Menu, nullptr, ResourceSource::Stock, stockNumber));
    // The lock lasts to the end of the function, as viewer refers straight into the locked record.
    TRY_SET(const RecordLock lock, lockMainViewer(book.record));
    ViewerRecord& viewer = viewerOf(lock.op());
    TRY_SET(viewer.menuBar, ViewerSetResourceRef(&viewer, ResourceType::Menu, uint16_t{0}, &bar, 0));
    touch(&viewer);
    return Status::Ok;
}

// Compares the size of the file, and a little more, with what is free in the temporary folder: a
// file of 1000 bytes needs 1256. A negative answer of ObjDiskFree counts as room enough.
bool hasRoomFor(const std::string& path)
{
    constexpr int64_t spareBytes = 256;
    const HANDLE file = CreateFile(path, GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE, OPEN_EXISTING);
    if (file == INVALID_HANDLE_VALUE)
        return true;  // opening it will tell why
    const AtExit close([&] { CloseHandle(file); });
    const int32_t room = ObjDiskFree(GetTempPath().c_str());
    return room < 0 || GetFileSize(file) + spareBytes <= room;
}

Result<void> merge(CDBID handle, const MergeRequest& request)
{
    TRY_SET(BookEntry* const book, enterBook(handle));
    const BookLock lock(book);
    // Room is asked for only when all pages are to come and a path is given.
    if (request.pages == MergeRequest::Pages::All && request.path && !hasRoomFor(request.path))
        return Status::NoRoomToMerge;
    TRY_SET(const HeldBook source, loadBook(*storeContext.instance, request.path));
    // Loading can answer a book that is already open, so entries are compared and not paths.
    if (source.get() == book)
        return Status::MergeWithItself;
    // A script may have changed it: then it waits for CdbClearBookRefs and its question.
    const AtExit close([&] {
        if (source->locks == 0 && !isChanged(*source))
            closeBook(*source);
    });
    // Made after close and so released before it runs: close looks for a lock count of 0, which
    // this lock would spoil.
    const BookLock sourceLock(source.get());
    // Loading the source came in between, so the context is entered again for the book that
    // receives the pages.
    TRY(enterContext(handle));
    TRY(sendMessage(book->record, StoreMessage::ImportPages, source->record, &request));
    InstNotifyCurBookViewers(Notice::ViewChanged);
    return {};
}

}

Result<BookEntry*> enterBook(WhichBook which)
{
    BookEntry* book = bookEntryOf(which.reference);
    // Without a reference the book of the instance is meant, and whatever bookEntryOf gave is
    // replaced by it.
    if (which.reference == noValue) {
        TRY_SET(const THREADREC* const thread, enterThread(which.instance));
        if (!(book = thread->book))
            return Status::WrongState;
    } else if (lockHolder) {
        // While lockHolder is set no reference is followed, be it known or not. The way by
        // instance stays open.
        return Status::Failed;
    } else if (!book) {
        return Status::NotFound;
    }
    // Comes before the context changes, so a book that can't be opened doesn't become the context
    // book.
    TRY(BookEnsureOpen(book));
    setContextBook(*book);
    return book;
}

void CdbFileNew(STATUS* status, CDBID handle, const BookDefaults* defaults, uint16_t menuBar)
{
    answer(status, [&]() -> Result<void> {
        TRY_SET(const THREADREC* const thread, enterWithoutBook(handle));
        TRY_SET(const HeldBook book, makeBook(*thread->owner, defaults));
        // Any failure from here on closes the new book again. Only when the thread has it is this
        // cancelled.
        AtExit close([&] { closeBook(*book); });
        setContextBook(*book);
        // 0 asks for no menu bar.
        TRY(menuBar ? giveMenuBar(*book, menuBar) : Status::Ok);
        TRY(attachAndEnter(handle, *book, Attached::NewBook));
        close.cancel();
        return {};
    });
}

uint16_t CdbFileOpen(STATUS* status, CDBID handle, const char* path)
{
    return answer(status, [&]() -> Result<uint16_t> {
        TRY_SET(const THREADREC* const thread, enterWithoutBook(handle));
        TRY_SET(const HeldBook book, loadBook(*thread->owner, path));
        // As a system book it is open only to be read. Who changes it here isn't to find others doing so at the end.
        (void)stateToSave(book->file);
        TRY(attachAndEnter(handle, *book, Attached::OpenedBook));
        return book->number;
    });
}

void CdbFileClone(STATUS* status, CDBID handle, CDBID source)
{
    answer(status, [&]() -> Result<void> {
        TRY_SET(BookEntry* const book, enterBook(source));
        // The argument is read before attachAndEnter enters the other thread, so it is still that
        // of the source. A clone of a new book therefore counts as new too, and CdbFileClose wants
        // discard for it as well.
        return attachAndEnter(handle, *book, storeContext.thread->attached);
    });
}

void CdbFileClose(STATUS* status, CDBID handle, int discard)
{
    answer(status, [&]() -> Result<void> {
        // Needed twice, before and after saving. A thread that shows something or is editing can't
        // give up its book.
        const auto enterIdle = [&]() -> Result<THREADREC*> {
            TRY_SET(THREADREC* const thread, enterThread(handle));
            if (!thread->book || thread->shown != Shown::Nothing || thread->editing)
                return Status::WrongState;
            return thread;
        };
        TRY_SET(THREADREC * thread, enterIdle());
        if (thread->attached == Attached::NewBook && !discard)
            return Status::BadValue;
        const HeldBook book = holdBook(thread->book);
        // Only the last user saves. With two users the first close just takes one off, and the
        // changes wait for the second.
        if (book->users == 1 && !discard && isChanged(*book)) {
            TRY(saveBook(*book, 0, {}));
            TRY_SET(thread, enterIdle());
        }
        // The thread has let go of the book before removeUser runs. The entry is still good for
        // the lines below because book holds it.
        removeUser(*std::exchange(thread->book, nullptr));
        thread->attached = Attached::NoBook;
        if (book->users == 0)
            closeWhenIdle(*book);
        return {};
    });
}

int CdbFilePath(STATUS* status, WhichBook which, char* buffer, int size)
{
    return answer(status, [&]() -> Result<int> {
        TRY_SET(const BookEntry* const book, enterBook(which));
        return ObjGetFileName(book->file, buffer, size);
    });
}

int CdbFileMerge(STATUS* status, CDBID handle, const MergeRequest* request)
{
    return answerDone(status, [&] { return merge(handle, *request); });
}

VALUE CdbCreateBookRef(STATUS* status, CDBID handle, const char* path)
{
    return answerOr(status, noValue, [&]() -> Result<VALUE> {
        TRY_SET(const THREADREC* const thread, checkHandle(handle, HandleKind::Either));
        // Without a path the reference is to the thread's own book, and no context is entered.
        if (!path)
            return thread->book ? Result<VALUE>(BookNewRefVALUE(thread->book)) : Status::WrongState;
        // The caller's context comes back at the end, whatever thread and book loading has
        // entered.
        const SavedContext saved;
        TRY(enterThread(handle));
        TRY_SET(const HeldBook book, loadBook(*thread->owner, path));
        return BookNewRefVALUE(book.get());
    });
}

int CdbAddBoundSysBooks(ENVPACKET* packet, VALUE* list, CLASSTABLE* table)
{
    const auto add = [&](const CLASSTABLE* from) { return !from || addLoadedSources(packet, list, from); };
    // Not those of a book that is open only because a call or a reference has opened it, or as a system book.
    const auto addOf = [&](const BookEntry* book) {
        // A book that is passed over counts as done, so the search goes on; the first table that
        // can't be added ends it, and the answer is 0.
        return book->users == book->namedUsers || isStranger(*book) || add(book->classes);
    };
    return add(table) && std::ranges::all_of(loadedBooks(), addOf);
}

}
