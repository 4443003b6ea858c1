// Whether a book that closes is saved: by its own saveOnClose, by the runtime's switches,
// or by the user. A book that says "yes" and can't be saved is asked about like the others,
// so that he can say "No".
//
// The store asks for several books at once, a viewer for its own. A launched or secure reader saves none but a viewer's
// that says "yes", as hosted books keep their scores so.

#include "runtime/books/saving.h"

#include "base/model/book.h"
#include "base/model/loaded.h"
#include "base/objfile/objfile.h"
#include "common/guards.h"
#include "pcode/property.h"
#include "platform/endrequest.h"
#include "platform/file.h"
#include "runtime/books/books.h"
#include "runtime/books/history.h"
#include "runtime/books/inner/books.h"
#include "runtime/books/passwords.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/references.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/needs.h"
#include "runtime/viewers/pathtext.h"
#include "runtime/viewers/viewerwindows.h"
#include "util/config.h"

namespace runtime {
namespace {

constexpr size_t longestName = 40;

bool isAsked = false;

RuntimeText questionAbout(SaveKind kind)
{
    switch (kind) {
    case SaveKind::Writable:
        return RuntimeText::SaveChanges;
    case SaveKind::OldVersion:
        return RuntimeText::ConvertAndSaveChanges;
    case SaveKind::Remote:
        return RuntimeText::RemoteNotSaved;
    case SaveKind::ReadOnly:
        break;
    }
    return RuntimeText::ReadOnlyNotSaved;
}

SaveAnswer askUser(const std::string& path, RuntimeText text, bool mayCancel)
{
    // A question that nobody sees must not cost him his changes.
    if (isMessageBoxOpen())
        return SaveAnswer::Cancel;
    const bool writable = text == RuntimeText::SaveChanges || text == RuntimeText::ConvertAndSaveChanges;
    // A Return without a thought must not cost him his text: he can still save it under another name, or copy it.
    const uint32_t buttons = writable ? (mayCancel ? MB_YESNOCANCEL : MB_YESNO) | MB_ICONQUESTION
                                      : MB_OKCANCEL | MB_ICONEXCLAMATION | MB_DEFBUTTON2;
    const Replaced asked(isAsked, true);
    const int button = RuntimeMessageBox(text, buttons, {nameForUser(path)});
    if (button == IDYES)
        return SaveAnswer::Save;
    if (button != IDNO && button != IDOK) {
        ForgetClosing();
        return SaveAnswer::Cancel;
    }
    return SaveAnswer::Discard;
}

// He has saved a book from afar, and may save it there again. Its saveOnClose has no say in that. What its scripts
// change after his answer isn't saved: a page that clears itself when it is left would take what he has written.
SaveAnswer settleCopy(const std::string& copy, bool mayCancel)
{
    const SaveAnswer answer = askUser(copy, RuntimeText::SaveChanges, mayCancel);
    return answer == SaveAnswer::Save && !saveViewerBook(mainViewer()) ? SaveAnswer::Cancel : answer;
}

bool saveNow(VALUE book) { return CheckPassword(book, PasswordCheck::Save) && SaveBookByValue(book); }

SaveAnswer carryOut(std::optional<SaveAnswer> answer, VIEWER& viewer, bool mayCancel)
{
    if (const std::string copy = copyOfUser(viewer.bookRef); !copy.empty())
        return settleCopy(copy, mayCancel);
    const SaveKind kind = CdbIsBookRemote(viewer.bookRef) ? SaveKind::Remote
        : canBeSaved(viewer)                              ? SaveKind::Writable
                                                          : SaveKind::ReadOnly;
    if (answer && (answer != SaveAnswer::Save || (kind == SaveKind::Writable && saveViewerBook(viewer))))
        return *answer;
    answer = askUser(bookPathOf(viewer.bookRef), questionAbout(kind), mayCancel);
    return answer == SaveAnswer::Save && !saveViewerBook(viewer) ? SaveAnswer::Cancel : *answer;
}

// Nothing else is saved by a launched or secure reader, and none that the main window shows.
VIEWER* viewerWithScores(VALUE book)
{
    if (book == mainViewer().bookRef || standingAnswer(book) != SaveAnswer::Save)
        return nullptr;
    for (VIEWER& viewer : Viewers())
        if (viewer.bookRef == book)
            return &viewer;
    return nullptr;
}

// In secure mode what he has written goes with the book, unless that keeps its scores, as none does in the main window.
// He hears so while he can still copy it. A book that never asks has nothing of his.
bool isWorkLost(VALUE book)
{
    const BookEntry* const entry = bookEntryOf(book);
    const SaveOnClose wish{uint8_t(quietlyGet(book, Property::SaveOnClose).value_or(0))};
    const bool isKept = standingAnswer(book) == SaveAnswer::Save && book != mainViewer().bookRef;
    return environment.secureMode && entry && entry->hasWorkOfUser && !isKept && wish != SaveOnClose::No
        && (wish != SaveOnClose::System || state.changesDb);
}

// He has chosen to read it beside others, who alone keep it from being saved here. What scripts note by themselves is
// none of his work.
bool isOnlyReadAlong(VALUE book)
{
    const BookEntry* const entry = bookEntryOf(book);
    return entry && !entry->hasWorkOfUser && stateToSave(entry->file).valueOr(0) & OBJ_READ_ONLY
        && !(GetFileAttributes(entry->path) & FILE_ATTRIBUTE_READONLY);
}

SaveAnswer giveUpWork(VALUE book) { return askUser(bookPathOf(book), RuntimeText::SecureNotSaved, true); }

SaveAnswer answerForStore(const std::string& path, VALUE book, SaveKind kind)
{
    if (!mayWriteBooks()) {
        if (VIEWER* const viewer = viewerWithScores(book))
            return carryOut(SaveAnswer::Save, *viewer, true);
        if (isWorkLost(book))
            return giveUpWork(book);
        // In secure mode he may have closed the window with his scores, and played on.
        if (!environment.secureMode || book == mainViewer().bookRef)
            return SaveAnswer::Discard;
    }
    if (const std::string copy = copyOfUser(book); !copy.empty())
        return settleCopy(copy, true);
    const bool writable = kind == SaveKind::Writable || kind == SaveKind::OldVersion;
    std::optional<SaveAnswer> answer = standingAnswer(book);
    if (answer == SaveAnswer::Save && writable && saveNow(book))
        return SaveAnswer::Save;
    if (answer == SaveAnswer::Discard)
        return *answer;
    answer = askUser(path, questionAbout(kind), true);
    return answer == SaveAnswer::Save && !CheckPassword(book, PasswordCheck::Save) ? SaveAnswer::Cancel : *answer;
}

// What the store holds are his answers to the question whether the session may end.
bool isSettledForSession = false;

}

std::string nameForUser(const std::string& path)
{
    const std::string longPath = path.empty() ? "" : GetLongPathName(path);
    const std::string name = path.empty() ? GetViewerTitleText(mainViewer(), longestName)
                                          : ShortenPathText(longPath.empty() ? path : longPath, longestName, false);
    return !name.empty() ? name : path.empty() ? mainViewer().title : path;
}

bool isAskedAboutChanges() { return isAsked; }

// A book that can't tell counts as changed: the user is asked, and hears why it can't be saved.
uint16_t fileStatusOf(const VIEWER& viewer)
{
    const Result<uint16_t> bits = ask(CdbFileStatus, viewer.instance);
    const bool hasBook = bits.status() != Status::WrongState && bits.status() != Status::WrongHandle;
    return hasBook ? bits.valueOr(OBJ_DIRTY) : 0;
}

bool canBeSaved(const VIEWER& viewer)
{
    return !(fileStatusOf(viewer) & OBJ_READ_ONLY) && !CdbIsBookRemote(viewer.bookRef);
}

bool needsSaving(const VIEWER& viewer)
{
    const uint16_t bits = fileStatusOf(viewer);
    // A book that another viewer shows too stays open, unless it has no file to stay in.
    const bool untitled = mainBookUntitled && viewer.bookRef == mainViewer().bookRef;
    const SaveAnswer said = saveAnswerIn(bits);
    return bits & OBJ_DIRTY && said != SaveAnswer::Discard && said != SaveAnswer::Unchanged
        && (!(bits & FILE_LOCKED_TWICE) || untitled);
}

std::optional<SaveAnswer> standingAnswer(VALUE book)
{
    const SaveOnClose wish{uint8_t(quietlyGet(book, Property::SaveOnClose).value_or(0))};
    // A guest's script could write into any book otherwise: it shows it, changes it and has it say "yes".
    if (wish == SaveOnClose::Yes && (!environment.isGuests || mayKeepScores(book)))
        return isOnlyReadAlong(book) ? SaveAnswer::Discard : SaveAnswer::Save;
    // As a system book of his. A new one has no file yet.
    const bool isUsers = environment.isGuests && !CdbIsBookRemote(book) && !bookPathOf(book).empty();
    const bool isDiscarded = environment.secureMode || isUsers || wish == SaveOnClose::No
        || (wish == SaveOnClose::System && !offersToSave());
    return isDiscarded ? std::optional(SaveAnswer::Discard) : std::nullopt;
}

bool isKeptLate(const VIEWER& viewer)
{
    const VALUE book = viewer.bookRef;
    const uint16_t bits = fileStatusOf(viewer);
    const SaveAnswer said = saveAnswerIn(bits);
    const std::optional<SaveAnswer> standing = standingAnswer(book);
    const bool isMeant = standing ? *standing == SaveAnswer::Save : said == SaveAnswer::NotAsked;
    return (mayWriteBooks() ? isMeant : viewerWithScores(book) != nullptr) && bits & OBJ_DIRTY
        && said != SaveAnswer::Discard && canBeSaved(viewer) && !bookPathOf(book).empty();
}

SaveAnswer settleChanges(VIEWER& viewer)
{
    const bool isAgreed = saveAnswerIn(fileStatusOf(viewer)) == SaveAnswer::Save;
    const SaveAnswer answer = !needsSaving(viewer) ? SaveAnswer::Unchanged
        : isWorkLost(viewer.bookRef)
        ? giveUpWork(viewer.bookRef)
        : carryOut(isAgreed ? SaveAnswer::Save : standingAnswer(viewer.bookRef), viewer, isMainViewer(viewer));
    if ((answer == SaveAnswer::Unchanged || answer == SaveAnswer::Discard) && isMainViewer(viewer))
        PageHistoryDropBook();
    return answer;
}

bool settleLateChanges(VIEWER& viewer)
{
    return !isKeptLate(viewer)
        || carryOut(standingAnswer(viewer.bookRef), viewer, isMainViewer(viewer)) != SaveAnswer::Cancel;
}

bool mayWriteBooks() { return !state.launched && !environment.secureMode; }

int BookQuerySave(const char* path, VALUE book, SaveKind kind)
{
    const SaveAnswer answer = answerForStore(path ? path : "", book, kind);
    if (answer == SaveAnswer::Cancel && book == mainViewer().bookRef)
        showMainViewerAgain();
    return answer == SaveAnswer::Save ? IDYES : answer == SaveAnswer::Discard ? IDNO : IDCANCEL;
}

void noteUserStays()
{
    state.nextBook.clear();
    UserStaysAfterFatal();
}

bool ZaCdbQueryMultiSave(MultiSave which)
{
    isSettledForSession = false;
    STATUS status = 0;
    const int agreed = ZaCdbCallRetry(&status, CdbQueryMultiSave, CallClass::General, BookQuerySave, which,
                                      state.module, mainViewer().bookRef);
    const bool goesOn = succeeded(status) && agreed;
    if (!goesOn)
        noteUserStays();
    return goesOn;
}

bool ZaCdbMultiSave(MultiSave which)
{
    STATUS status = 0;
    ZaCdbCallRetry(&status, CdbMultiSave, CallClass::General, true, which, 0, {});
    // His answers hold for each Retry. Until he is asked again he goes on working, also in books that had no changes.
    if (!succeeded(status))
        forgetAnswers();
    return succeeded(status);
}

void forgetAnswers()
{
    STATUS status = 0;
    CdbMultiSave(&status, false, MultiSave::OfModule, 0, {});
}

bool settleForSession() { return isSettledForSession = queryEndSession(); }

void sessionGoesOn()
{
    if (std::exchange(isSettledForSession, false))
        forgetAnswers();
}

}
