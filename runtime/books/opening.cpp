// Puts books into viewers.
//
// The book that is asked for is loaded before the old one goes, so that the usual failures
// (no such file, no book, the wrong password) leave the viewer as it was.

#include "runtime/books/books.h"

#include "base/display/view.h"
#include "base/model/book.h"
#include "base/objfile/format.h"
#include "base/store/files.h"
#include "base/store/trust.h"
#include "base/tables/objectclass.h"
#include "base/tables/storemessage.h"
#include "common/guards.h"
#include "common/urls.h"
#include "generated/scriptmessage.h"
#include "pcode/property.h"
#include "platform/desktoppath.h"
#include "platform/download.h"
#include "platform/file.h"
#include "platform/place.h"
#include "runtime/books/history.h"
#include "runtime/books/inner/books.h"
#include "runtime/books/lastbook.h"
#include "runtime/books/navigation.h"
#include "runtime/books/passwords.h"
#include "runtime/books/saving.h"
#include "runtime/shared/filenames.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/references.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/leaving.h"
#include "runtime/viewers/menubar.h"
#include "runtime/viewers/menus.h"
#include "runtime/viewers/needs.h"
#include "runtime/viewers/statusbar.h"
#include "runtime/viewers/viewerprops.h"
#include "runtime/viewers/viewerwindows.h"
#include "util/config.h"

namespace runtime {
namespace {

constexpr SIZE smallestNewPage{4320, 720};
constexpr int noBookAtAll = 4490;

// Where the store's own text would not help, the user is told which file it was.
bool reportOpenError(ErrorCode reason, const std::string& given)
{
    // What he has chosen himself is named as he has seen it, and what a script names as it stands there.
    const std::string path = withoutLogin(scriptRuns() ? given : DesktopPath(given));
    const auto named = [](RuntimeText text) { return ErrorCode(uint16_t(text)); };
    // The store says the same of a file that isn't there as of a name that is none.
    if (reason == ScriptError::NotABook && GetFileAttributes(given) == INVALID_FILE_ATTRIBUTES
        && GetLastError() != ERROR_INVALID_NAME)
        reason = Status::BadPath;
    ErrorCode told = named(RuntimeText::CannotFindFile);
    if (reason == Status::BadArgument || reason == ScriptError::NotABook)
        told = path.empty() ? named(RuntimeText::BadFileName) : ScriptError::BadFileName;
    else if (reason == Status::Failed || reason == ScriptError::None)
        return succeeded(Status::Failed);
    else if (reason != Status::BadPath)
        return raiseError(SeverityText, reason, path.c_str()), false;
    ResetScriptError();
    raiseError(SeverityText, told, path.c_str());
    ReportPendingScriptError();
    return succeeded(Status::Failed);
}

// What comes back when the next book fails.
struct Former {
    std::string book;  // its path; "": none, or one without a file
    std::string folder;
};

Former formerOf(const VIEWER& viewer)
{
    return {viewer.bookRef == noValue ? "" : bookPathOf(viewer.bookRef), GetCurrentDirectory()};
}

void release(VALUE& reference) { CdbDerefVALUE(std::exchange(reference, noValue)); }

// An empty path starts a new book.
Status attachBook(const std::string& path, VALUE book, const VIEWER& viewer, SIZE newPage)
{
    STATUS status = 0;
    if (!isMainViewer(viewer) && book == mainViewer().bookRef)
        ZaCdbFileClone(&status, viewer.instance, mainViewer().instance);
    else if (!path.empty())
        ZaCdbFileOpen(&status, viewer.instance, path.c_str());
    else if (isMainViewer(viewer))
        ZaCdbCallRetry(&status, startNewBook, CallClass::NewBook, viewer.instance, newPage);
    else
        return Status::BadArgument;
    if (status == Status::Ok && isMainViewer(viewer))
        mainBookUntitled = path.empty();
    return Status(status);
}

// New objects look as the book says.
void applyBookDefaults(VALUE book)
{
    OBJATTRS& defaults = state.newObjectDefaults;
    if (storeSend(book, StoreMessage::GetDefaultFont, &defaults.font) == 0)
        defaults.font = startFont();
    storeSend(book, StoreMessage::GetDefaultStrokeColor, &defaults.strokeColor);
    storeSend(book, StoreMessage::GetDefaultFillColor, &defaults.fillColor);
}

// The book is attached, and no page of it shows yet. In the main viewer its names count from that folder; "": from
// where those of the last did.
bool setUpForBook(VIEWER& viewer, bool keepMenu, const std::string& folder)
{
    VALUE first;
    if (!adoptBook(viewer) || !MakeLayerRefVALUE(&first, viewer.bookRef, ObjectClass::Page, PageBy::Index, 0))
        return false;
    CdbDerefVALUE(std::exchange(viewer.pageRef, first));
    if (&viewer == &currentViewer())
        SetCurrentViewer(&viewer);
    if (isMainViewer(viewer)) {
        const std::string left = folder.empty() ? "" : GetCurrentDirectory();
        if (!folder.empty())
            SetCurrentDirectory(folder);
        applyBookDefaults(viewer.bookRef);
        SetUpMainViewer(keepMenu);
        if (mainBookUntitled)
            storeSet(viewer.bookRef, Property::ClearChanged, 0);
        if (!state.starting)
            followMainBook(left);
    } else {
        followOtherBook();
    }
    updateViewerTitle(viewer);
    return true;
}

// The book before again; else the main viewer's, or for that one a new book.
void recover(VIEWER& viewer, Status reason, const Former& before)
{
    detachBook(viewer);
    const bool shortOfRoom = reason == Status::NoMemory || reason == Status::BadArgument || reason == Status::Protected;
    const bool attached = (!before.book.empty() && attachBook(before.book, noValue, viewer, {}) == Status::Ok)
        || attachBook("", mainViewer().bookRef, viewer, shortOfRoom ? smallestNewPage : state.newPageSize)
            == Status::Ok;
    if (!attached || !setUpForBook(viewer, false, before.folder)) {
        // What he has changed in other books isn't lost with it.
        (void)(ZaCdbQueryMultiSave(MultiSave::All) && ZaCdbMultiSave(MultiSave::All));
        VellumiaFatal("books", noBookAtAll, 0);
    }
    if (viewer.hwndFrame && !state.starting)
        ViewerNavigate(PageBy::Index, 0, viewer);
}

// The failure that is pending has left the viewer without a page.
bool fallBackTo(const Former& before, VIEWER& viewer)
{
    complainOfScriptError();
    recover(viewer, Status::Ok, before);
    return succeeded(Status::Failed);
}

// Whether there is room for one, while the old book can still stay. One that is on show already is closed before it is
// read again.
void tryNewBook(STATUS* status)
{
    if (const ObjFile file = answer(status, [&] { return ObjFileNewTemp(currentBookType); }))
        (void)ask(ObjFileClose, file, 1);
}

CloseOutcome takeOldBookOut(VALUE newBook, VIEWER& viewer)
{
    // Unless it is the same: then it is to be read again, without the changes that the user drops.
    const VALUE keptOpen = newBook == viewer.bookRef ? noValue : newBook;
    CdbLockVALUE(keptOpen, 1);
    const AtExit unlock([&] { CdbLockVALUE(keptOpen, 0); });
    return ViewerCloseBook(viewer, TellWindow::No);
}

}

bool mainBookUntitled = false;

Status detachBook(VIEWER& viewer)
{
    TRY_SET(const uint16_t client, ask(ZaCdbClientStatus, viewer.instance));
    TRY(ask(ZaCdbViewNone, viewer.instance));
    viewer.noPageYet = true;
    viewer.bookEntered = false;
    // A script that closes its own viewer still knows its page.
    if (!viewer.closing) {
        for (VALUE* reference : {&viewer.focusRef, &viewer.pageRef, &viewer.bkgndRef, &viewer.bookRef})
            release(*reference);
        viewer.focusCached = false;
    }
    if (isMainViewer(viewer)) {
        forgetCopyOfUser();
        TRY(ask(CdbRegisterInstWindow, viewer.instance, viewer.hwndClient, noValue));
        release(viewer.viewerRef);
    }
    if (&viewer == &currentViewer())
        SetCurrentViewer(&viewer);
    return (client & CLIENT_BOOK) == CLIENT_NO_BOOK ? Status::Ok : ask(ZaCdbFileClose, viewer.instance, 1).status();
}

bool adoptBook(VIEWER& viewer)
{
    if (!ZaCdbCreateBookRef(&viewer.bookRef, viewer.instance, nullptr))
        return false;
    ViewerSetBkgndMode(viewer, true);
    if (!isMainViewer(viewer))
        return true;
    // The names that a remote book uses count from its URL.
    if (!ask(ZaCdbSetTaskDownloadContext, viewer.instance))
        return false;
    const std::optional<ARG> id = storeGet(viewer.bookRef, Property::MainViewerId);
    return id && MakeGraphicRefVALUE(&viewer.viewerRef, viewer.bookRef, ObjectClass::Viewer, ObjectBy::Id, *id)
        && succeeded(ask(CdbRegisterInstWindow, viewer.instance, viewer.hwndClient, viewer.viewerRef).status());
}

bool changeBook(const char* path, VALUE book, VIEWER& viewer, const std::function<bool()>& showPage,
                const std::string& folder)
{
    const bool hadBook = viewer.bookRef != noValue;
    const Former before = formerOf(viewer);
    if (!putBookIntoViewer(path, book, viewer, folder))
        return false;
    // A library that has come with it may have gone on from there.
    return !viewer.noPageYet || showPage()
        || (hadBook && viewer.noPageYet && !viewer.closed && fallBackTo(before, viewer));
}

void startOverInMainViewer()
{
    ResetScriptError();
    recover(mainViewer(), Status::Ok, {});
    RuntimeMessageBox(RuntimeText::NewFileStarted, MB_ICONHAND);
}

bool putBookIntoViewer(const char* name, VALUE book, VIEWER& viewer, std::string folder)
{
    const std::string path = name ? name : "";
    Reference wanted(CdbRefVALUE(book));
    if (VALUE made; !wanted && !path.empty()) {
        if (!ZaCdbCreateBookRef(&made, viewer.instance, path.c_str()))
            return reportOpenError(ErrorCode(environment.code), path);
        wanted = Reference(made);
        // The user has chosen it, and the desktop may have started the reader anywhere.
        if (!CdbIsBookRemote(made))
            folder = SplitPath(bookPathOf(made)).folder;
    }
    if (wanted && *wanted != viewer.bookRef && *wanted != mainViewer().bookRef
        && !CheckPassword(*wanted, PasswordCheck::Open))
        return succeeded(Status::Failed);

    const bool hadBook = viewer.bookRef != noValue;
    STATUS room = 0;
    if (hadBook && (!wanted || *wanted == viewer.bookRef))
        ZaCdbCallRetry(&room, tryNewBook, CallClass::NewBook);
    if (room != Status::Ok)
        return succeeded(Status::Failed);
    const Former before = formerOf(viewer);
    const bool keepMenu = hadBook && quietlyGet(viewer.bookRef, Property::KeepMenuBar).value_or(0);
    // What the user has answered holds until the windows have closed that go with the old book.
    const AtExit forget([&] {
        if (isMainViewer(viewer))
            forgetAnswers();
    });
    const CloseOutcome outcome = [&] {
        // No book keeps him from one that he has chosen himself. Those of scripts come as references.
        const ReaderLeaving leaving(book == noValue);
        return takeOldBookOut(*wanted, viewer);
    }();
    if (outcome != CloseOutcome::Closed)
        return outcome == CloseOutcome::Failed ? fallBackTo(before, viewer) : succeeded(Status::Failed);

    const WaitCursor hourglass;
    const Status status = attachBook(path, *wanted, viewer, state.newPageSize);
    if (status == Status::Ok && setUpForBook(viewer, keepMenu, folder)) {
        ZaCdbClearBookRefs();
        return true;
    }
    const ErrorCode reason = status == Status::Ok ? ErrorCode(environment.code) : status;
    ResetScriptError();
    if (hadBook)
        recover(viewer, status, before);
    else
        detachBook(viewer);
    return reportOpenError(reason, path);
}

bool canBeFirstBook(const std::string& path, HandedBook* fetched)
{
    *fetched = {};
    const bool isUrl = path.find("://") != path.npos;
    if (isUrl && AreServersCutOff())
        return true;  // the next reader finds out
    const Replaced likeFirst(
        bookTrust.mayBeSaved, +[](const std::string&) { return true; });
    VALUE book;
    if (ZaCdbCreateBookRef(&book, mainViewer().instance, FileBehindLink(path).c_str())) {
        *fetched = bookForNext(book);
        CdbDerefVALUE(book);
        return true;
    }
    reportOpenError(ErrorCode(environment.code), path);
    if (environment.severity > SeverityAbort)
        ReportPendingScriptError();
    return false;
}

bool OpenBookInMainViewer(const char* path)
{
    VIEWER& viewer = mainViewer();
    const auto showFirstPage = [&] { return ViewerNavigate(PageBy::Index, 0, viewer); };
    if (!changeBook(path ? FileBehindLink(path).c_str() : path, noValue, viewer, showFirstPage)) {
        // A silent abort ends the script that asked for the book, once this command is over.
        if (environment.severity > SeverityAbort)
            ReportPendingScriptError();
        return false;
    }
    RegisterOpenBookEnum();
    noteLastBook();
    return true;
}

void startNewBook(STATUS* status, uint16_t instance, SIZE page)
{
    const BookDefaults defaults{.width = int16_t(page.cx), .height = int16_t(page.cy), .font = startFont()};
    CdbFileNew(status, instance, &defaults, readersMenuBar);
}

void updateViewerTitle(VIEWER& viewer)
{
    const std::string path = bookPathOf(viewer.bookRef);
    viewer.title = path.empty() ? runtimeText(RuntimeText::Untitled) : CharUpper(path);
    const VALUE titled = isMainViewer(viewer) ? viewer.bookRef : viewer.viewerRef;
    if (!viewer.hwndFrame || titled == noValue)
        return;
    char caption[bookPathSize] = "";
    quietlyGet(titled, Property::CaptionText, caption, sizeof caption);
    SetViewerTitle(viewer, caption);
}

bool isMainBookUntitled() { return mainBookUntitled; }

bool finishOpening()
{
    VIEWER& viewer = mainViewer();
    state.starting = false;
    SetUpMainViewer(false);
    state.pendingShow.reset();
    updateViewerTitle(viewer);
    SetGlobalMode(ViewerMode::Reader, false);
    PageHistoryNoteVisit(viewer.pageRef);

    // Without a window he couldn't close what never lets it come.
    if (environment.isGuests)
        showMainViewerAgain();
    const Reference page(CdbRefVALUE(viewer.pageRef));
    bool well = sendViewerMessage(ScriptMessage::EnterSystem, viewer) && !state.exitRequested;
    if (well)
        relinkSystemBooks();
    // Unless a script has put another book in, which has heard all this.
    well = well && !viewer.bookEntered && sendOpeningSeries(viewer);
    if (!state.exitRequested)
        showMainViewerAgain();
    if (well && viewer.pageRef == *page)
        sendEnterSeries(Reach::Background, Made::Nothing, viewer);
    ResetScriptError();
    return bool(ask(ZaCdbSendUndo, viewer.instance, UndoCommand::Discard));
}

}
