// What becomes of changed books when several close at once, or when nobody shows one
// any more. A change is dropped only when the user, the book or its opener has said so.

#include "base/books/inner/saving.h"

#include "base/model/book.h"
#include "base/model/classes.h"
#include "base/model/hostedcontrol.h"
#include "base/objfile/objfile.h"
#include "base/store/books.h"
#include "base/store/core.h"
#include "base/store/trust.h"
#include "base/tables/notice.h"
#include "common/guards.h"
#include "pcode/property.h"
#include "platform/control.h"
#include "platform/window.h"

namespace base {
namespace {

bool wasQueried;

SaveKind saveKindOf(const BookEntry& book)
{
    return book.isRemote                                    ? SaveKind::Remote
        : stateToSave(book.file).valueOr(0) & OBJ_READ_ONLY ? SaveKind::ReadOnly
                                                            : SaveKind::Writable;
}

bool isMeant(const BookEntry& book, MultiSave mode, HMODULE module, VALUE ownerBook)
{
    if (mode != MultiSave::OfModule && mode != MultiSave::OfOwner)
        return true;
    // Changed by scripts alone: when their reader ends, nobody else would ask.
    if (mode == MultiSave::OfModule && book.users == 0)
        return true;
    // Somebody keeps it open, as the book that is to be shown next.
    if (mode == MultiSave::OfOwner && book.namedUsers != 0)
        return false;
    return std::ranges::any_of(allInstances(), [&](const CDBINSTANCE* instance) {
        return instance->thread->book == &book && HMODULE(GetWindowLong(instance->window, GWL_HINSTANCE)) == module
            && (mode == MultiSave::OfModule || CdbSameVALUEP(instance->object, ownerBook, Same::Book));
    });
}

// None: the user has cancelled.
std::optional<SaveAnswer> askAbout(BookEntry& book, QuerySaveCallback query)
{
    (void)askShownControls(book, SaveOccasion::InPassing);
    if (!isChanged(book) || book.path.empty())
        return SaveAnswer::NotAsked;
    const BookLock lock(&book);
    const Reference reference(BookNewRefVALUE(&book));
    const SavedContext saved;
    const int button = query(book.path.c_str(), *reference, saveKindOf(book));
    // Whoever was asked may have saved it already.
    if (button == IDYES)
        return isChanged(book) ? SaveAnswer::Save : SaveAnswer::NotAsked;
    if (button != IDNO)
        return {};
    setContextBook(book);
    InstNotifyCurBookViewers(Notice::ChangesDiscarded);
    return SaveAnswer::Discard;
}

void forgetAnswers()
{
    wasQueried = false;
    for (BookEntry* const book : loadedBooks())
        book->saveAnswer = SaveAnswer::NotAsked;
}

std::string savePasswordOf(const BookEntry& book)
{
    char password[256] = "";
    (void)getProperty(book.record, Property::Password, MAKELONG(uint16_t(PasswordKind::Save), sizeof password),
                      password);
    return password;
}

// NotAsked: it isn't the time to settle changes.
SaveAnswer decide(BookEntry& book, SaveBookCallback query)
{
    const SaveOnClose setting = bookOf(book.record).saveOnClose;
    if (!isChanged(book))
        return SaveAnswer::Discard;
    if (!query)
        return SaveAnswer::NotAsked;
    if (book.isSystemBook || book.path.empty() || setting == SaveOnClose::No)
        return SaveAnswer::Discard;
    const SaveKind kind = saveKindOf(book);
    if (setting == SaveOnClose::Yes && kind == SaveKind::Writable)
        return SaveAnswer::Save;
    const BookLock lock(&book);
    return query(book.path.c_str(), kind, savePasswordOf(book).c_str()) ? SaveAnswer::Save : SaveAnswer::Discard;
}

Result<void> letGo(BookEntry& book, SaveBookCallback query)
{
    if (!book.record || book.locks != 0 || book.opening || book.closing)
        return {};
    const SavedContext saved;
    const SaveAnswer decision = decide(book, query);
    if (decision == SaveAnswer::Save)
        TRY(saveBook(book, 0, {}));
    if (decision != SaveAnswer::NotAsked && book.locks == 0)
        closeBook(book);
    return {};
}

}

// What he has agreed to save is saved once more with the rest.
void noteWorkOfUser(const void* record)
{
    BookEntry* const book = BookFindByNumber(fileOfRecord(record));
    if (!book)
        return;
    if (!std::exchange(book->hasWorkOfUser, true))
        bookTrust.userBeginsWork();
    if (book->saveAnswer != SaveAnswer::Save)
        book->saveAnswer = SaveAnswer::NotAsked;
}

int CdbQueryMultiSave(STATUS* status, QuerySaveCallback query, MultiSave mode, HMODULE module, VALUE ownerBook)
{
    return answer(status, [&]() -> Result<int> {
        // Each window passes on the question whether the session may end; the user hears it once.
        if (mode == MultiSave::All ? !wasQueried : mode != MultiSave::Unsettled)
            forgetAnswers();
        for (const HeldBook& book : holdAllBooks()) {
            if (book->saveAnswer == SaveAnswer::Discard
                || (book->saveAnswer == SaveAnswer::Save && mode != MultiSave::Unsettled))
                continue;
            const auto given =
                isMeant(*book, mode, module, ownerBook) ? askAbout(*book, query) : SaveAnswer::OthersBook;
            if (!given) {
                forgetAnswers();
                return 0;
            }
            book->saveAnswer = *given;
        }
        wasQueried = mode == MultiSave::All;
        return 1;
    });
}

int CdbMultiSave(STATUS* status, int carryOut, MultiSave mode, HWND progress, SaveOptions options)
{
    return answer(status, [&]() -> Result<int> {
        if (mode == MultiSave::All && !wasQueried)
            return 0;
        if (!carryOut) {
            forgetAnswers();
            return 1;
        }
        const bool closes = mode != MultiSave::All && mode < MultiSave::OfModule;
        const SavedContext saved;
        for (const HeldBook& book : holdAllBooks()) {
            if (!book->file || book->path.empty())
                continue;
            // It is being left now. Nobody is asked about what its scripts note then, but about all until then.
            SaveAnswer& given = book->saveAnswer;
            if (given == SaveAnswer::NotAsked && !isChanged(*book))
                given = SaveAnswer::Unchanged;
            const bool isSettled = given == SaveAnswer::Save || given == SaveAnswer::Discard
                || (given == SaveAnswer::Unchanged && !isChanged(*book));
            if (!isSettled)
                continue;
            if (given == SaveAnswer::Save)
                TRY(saveBook(*book, progress, options));
            if (closes)
                closeBook(*book);
        }
        wasQueried = false;
        return 1;
    });
}

int CdbClearBookRefs(STATUS* status, SaveBookCallback query)
{
    static bool runs;
    *status = 0;
    if (runs)
        return 1;
    const Replaced running(runs, true);
    return answerDone(status, [&] {
        // A book that can't be saved stays open, and doesn't keep the others so.
        Status firstFailure = Status::Ok;
        for (const HeldBook& book : holdAllBooks())
            if (const Status outcome = letGo(*book, query).status(); firstFailure == Status::Ok)
                firstFailure = outcome;
        return firstFailure;
    });
}

}
