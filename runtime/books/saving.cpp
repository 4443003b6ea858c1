// Save and Save As.
//
// The store only writes a copy under the new name. All that scripts and the runtime remember
// of the book then means that copy, and the viewers move over to it, each to the page it showed.
// No script hears of it.
//
// In a guest's reader they stay where they are, as in a browser: the user's copy is a book of his own.

#include "runtime/books/saving.h"

#include "base/model/book.h"
#include "base/model/extension.h"
#include "base/model/stage.h"
#include "base/objfile/objfile.h"
#include "base/tables/objectclass.h"
#include "base/value/value.h"
#include "common/guards.h"
#include "pcode/property.h"
#include "platform/desktoppath.h"
#include "platform/file.h"
#include "platform/settings.h"
#include "runtime/books/books.h"
#include "runtime/books/history.h"
#include "runtime/books/inner/books.h"
#include "runtime/books/inner/clips.h"
#include "runtime/books/lastbook.h"
#include "runtime/books/navigation.h"
#include "runtime/books/passwords.h"
#include "runtime/machine/routines.h"
#include "runtime/shared/filenames.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/references.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/filedialogs.h"
#include "runtime/viewers/leaving.h"
#include "runtime/viewers/viewerwindows.h"

namespace runtime {
namespace {

// Of the book on a guest's main window.
struct UsersCopy {
    std::string path;
    FILETIME written;
} usersCopy;

FILETIME timeOfChange(const std::string& path)
{
    FindData facts;
    GetFileFacts(path, &facts);
    return facts.lastWrite;
}

// What a viewer had of the old book, by the ids that the copy has too.
struct Moving {
    VIEWER* viewer;
    bool showsBook, onPage, bookEntered;
    uint32_t page;
    std::optional<uint32_t> viewerObject;
    FocusInfo focus;
    Result<ARG> caretAndAnchor;
    std::vector<MPMEDIA> clipsOnStages;
};

// A book that is saved over one that scripts or the history know has two numbers.
bool shows(const VIEWER& viewer, VALUE book) { return CdbSameVALUEP(viewer.bookRef, book, Same::Book); }

// The main viewer is the first.
std::vector<Moving> viewersOf(VALUE book)
{
    std::vector<Moving> moving;
    for (VIEWER& viewer : Viewers()) {
        Moving one{&viewer,
                   shows(viewer, book),
                   viewer.onPage,
                   viewer.bookEntered,
                   viewer.pageQuery,
                   std::nullopt,
                   viewer.focus,
                   ask(CdbGetFocusProp, viewer.instance, Property::CaretAndAnchor, ARG{0}, ARG{0}),
                   clipsOnStagesIn(viewer.hwndClient)};
        if (ObjectFacts query; !isMainViewer(viewer) && CdbSameVALUEP(viewer.viewerRef, book, Same::Book)
            && ask(CdbQueryVALUE, viewer.viewerRef, &query))
            one.viewerObject = query.objectId;
        moving.insert(isMainViewer(viewer) ? moving.begin() : moving.end(), one);
    }
    return moving;
}

// Whoever types goes on where he was.
void giveFocusBack(const Moving& moving)
{
    const FocusInfo& focus = moving.focus;
    const CDBID instance = moving.viewer->instance;
    const FocusMode where = focus.layerClass == ObjectClass::Background ? FocusMode::OnBackground : FocusMode::OnPage;
    if (focus.objectClass != ObjectClass::MemoryBlock
        && ask(CdbSetFocus, instance, where, ARG{focus.id}, uint16_t(focus.level)) && moving.caretAndAnchor
        && !focus.selectsLines)
        (void)ask(CdbSetFocusProp, instance, Property::CaretAndAnchor, *moving.caretAndAnchor, ARG{0});
}

bool showPageAgain(const Moving& moving)
{
    VIEWER& viewer = *moving.viewer;
    VALUE found;
    const bool lost = !MakeLayerRefVALUE(&found, viewer.bookRef, ObjectClass::Page, PageBy::Id, moving.page);
    ResetScriptError();
    if (lost && !MakeLayerRefVALUE(&found, viewer.bookRef, ObjectClass::Page, PageBy::Index, 0))
        return false;
    const Reference page(found);
    if (!ask(CdbViewPageVALUE, viewer.instance, *page, Repaint::Yes) || !setViewerLayer(*page, viewer))
        return false;
    viewer.noPageYet = false;
    viewer.bookEntered = moving.bookEntered;
    if (lost)
        RuntimeMessageBox(RuntimeText::MovedToFirstPage, MB_ICONEXCLAMATION);
    if (!lost && !moving.onPage && !ViewerSwitchLayer(true, false, viewer))
        return false;
    if (!lost)
        giveFocusBack(moving);
    return true;
}

bool moveTo(const std::string& path, const Moving& moving)
{
    VIEWER& viewer = *moving.viewer;
    if (moving.showsBook) {
        if (!ask(ZaCdbFileOpen, viewer.instance, path.c_str()) || !adoptBook(viewer))
            return false;
        mainBookUntitled = mainBookUntitled && !isMainViewer(viewer);
        updateViewerTitle(viewer);
    }
    if (VALUE book, object; moving.viewerObject) {
        if (!ZaCdbCreateBookRef(&book, viewer.instance, path.c_str())
            || !MakeGraphicRefVALUE(&object, *Reference(book), ObjectClass::Viewer, ObjectBy::Id, *moving.viewerObject)
            || !ask(CdbRegisterInstWindow, viewer.instance, viewer.hwndClient, object))
            return false;
        CdbDerefVALUE(std::exchange(viewer.viewerRef, object));
    }
    return !moving.showsBook || showPageAgain(moving);
}

bool moveViewers(VALUE book, const std::string& before, const std::string& path)
{
    const bool ofMainViewer = shows(mainViewer(), book);
    const std::vector<Moving> viewers = viewersOf(book);
    const Replaced filmsGoOn(mediaOutlastStages, true);
    for (const Moving& moving : viewers)
        if (moving.showsBook)
            detachBook(*moving.viewer);
    bool well = true;
    for (const Moving& moving : viewers) {
        const bool hasMoved = moveTo(path, moving);
        putOnStagesOf(moving.viewer->instance, moving.clipsOnStages);
        if (hasMoved)
            continue;
        well = false;
        if (isMainViewer(*moving.viewer))
            startOverInMainViewer();
        else
            destroyViewer(*moving.viewer);
    }
    if (ofMainViewer && well) {
        PageHistoryRefreshBookPath(before);
        keepSystemBooks();
    }
    SetCurrentViewer(&currentViewer());
    return well;
}

// What has changed is in the copy now, and the user needn't be asked about it.
bool stayWithOriginal(const std::string& copy, const VIEWER& viewer)
{
    if (CdbSameVALUEP(viewer.bookRef, mainViewer().bookRef, Same::Book))
        usersCopy = {copy, timeOfChange(copy)};
    return storeSet(viewer.bookRef, Property::ClearChanged, 0).has_value();
}

// A book says it to all who read it together: none is warned that changes can't be saved, none has to wait for another.
// In the copy that one of them saves it would cost him what he writes there, so that is made without it.
class WordsToAllReaders {
public:
    explicit WordsToAllReaders(const VIEWER& viewer)
        : book_(viewer.bookRef), wasChanged_(fileStatusOf(viewer) & OBJ_DIRTY)
    {
        leaveOut(Property::SaveOnClose, ARG(SaveOnClose::No), ARG(SaveOnClose::System));
        leaveOut(Property::OpenReadOnly, true, false);
    }
    ~WordsToAllReaders()
    {
        for (const auto& [property, value] : said_)
            storeSet(book_, property, value);
        if (!wasChanged_)
            storeSet(book_, Property::ClearChanged, 0);
    }
    WordsToAllReaders(const WordsToAllReaders&) = delete;
    WordsToAllReaders& operator=(const WordsToAllReaders&) = delete;

private:
    void leaveOut(Property property, ARG said, ARG usual)
    {
        if (quietlyGet(book_, property) == said && storeSet(book_, property, usual))
            said_.emplace_back(property, said);
    }

    const VALUE book_;
    const bool wasChanged_;
    std::vector<std::pair<Property, ARG>> said_;
};

Status writeCopy(const std::string& path, const SaveAsOptions& options, const VIEWER& viewer)
{
    const WaitCursor hourglass;
    std::optional<WordsToAllReaders> leftOut;
    if (!options.fromScript && !canBeSaved(viewer))
        leftOut.emplace(viewer);
    STATUS status = 0;
    CdbSendUndo(&status, viewer.instance, UndoCommand::Discard);
    SaveAsRequest request{.path = path.c_str(),
                          .overwrite = options.replace,
                          .compact = options.compact,
                          .stubKind = options.kind == BookFileKind::Program,
                          .checkLevel = state.safeSave};
    ZaCdbFileSaveAs(&status, viewer.instance, request);
    if (status != Status::TargetExists || options.fromScript || request.overwrite)
        return Status(status);
    if (RuntimeMessageBox(RuntimeText::ReplaceFile, MB_YESNO | MB_DEFBUTTON2 | MB_ICONQUESTION, {DesktopPath(path)})
        != IDYES)
        return Status::Cancelled;
    request.overwrite = true;
    return ask(ZaCdbFileSaveAs, viewer.instance, request).status();
}

void reportFailure(Status status, bool fromScript)
{
    if (status == Status::Cancelled || status == Status::Failed) {
        if (status == Status::Cancelled)
            reportOutcome(Outcome::Cancel);
        succeeded(Status::Failed);
    } else if (fromScript) {
        ResetScriptError();
        succeeded(status);
    } else {
        RuntimeMessageBox(status == Status::BadArgument ? TextNumber(RuntimeText::BadFileName) : status, MB_ICONHAND);
    }
}

std::string withoutOuterBlanks(const std::string& text)
{
    const size_t first = text.find_first_not_of(" \t");
    return first == text.npos ? "" : text.substr(first, text.find_last_not_of(" \t") + 1 - first);
}

}

std::string copyOfUser(VALUE book)
{
    return CdbSameVALUEP(book, mainViewer().bookRef, Same::Book) ? usersCopy.path : "";
}

void forgetCopyOfUser() { usersCopy = {}; }

bool saveViewerBook(VIEWER& viewer)
{
    if (const std::string copy = copyOfUser(viewer.bookRef); !copy.empty())
        // What has come into it since is his own work, which he may want to keep.
        return SaveBookCommand(timeOfChange(copy) == usersCopy.written ? SaveAsOptions{.path = copy, .replace = true}
                                                                       : SaveAsOptions{},
                               viewer);
    if (mainBookUntitled && viewer.bookRef == mainViewer().bookRef)
        return SaveBookCommand({}, mainViewer());
    Status status = Status::ReadOnly;
    if (canBeSaved(viewer)) {
        if (!CheckPassword(viewer.bookRef, PasswordCheck::Save))
            return false;
        status = SaveBookByValue(viewer.bookRef).status();
    }
    if (status != Status::Ok && status != Status::Failed)
        RuntimeMessageBox(status, MB_ICONHAND);
    return status == Status::Ok;
}

Result<void> SaveBookByValue(VALUE book)
{
    const WaitCursor hourglass;
    return ask(ZaCdbFileSave, storeReference(book), 0, SaveOptions());
}

bool SaveBookCommand(const SaveAsOptions& options, VIEWER& viewer)
{
    // The folder that he chooses is the current one once the book lies there.
    AtExit goBack([before = GetCurrentDirectory()] { SetCurrentDirectory(before); });
    const Reference chosenFor(CdbRefVALUE(viewer.bookRef));
    const std::optional<std::string> name = options.path ? options.path : SaveBookAsDialog(options.kind, viewer);
    if (!name)
        return false;
    // A script that takes window messages may have gone on meanwhile.
    if (!shows(viewer, *chosenFor)) {
        reportFailure(Status::NotFound, options.fromScript);
        return false;
    }
    const std::string path = withoutOuterBlanks(*name), own = bookPathOf(viewer.bookRef);
    const bool overItself = !own.empty() && SameFile(path, own);
    if (overItself && !CheckPassword(viewer.bookRef, PasswordCheck::Save))
        return false;
    if (const Status status = writeCopy(path, options, viewer); status != Status::Ok) {
        reportFailure(status, options.fromScript);
        return false;
    }
    if (overItself)
        return true;
    if (environment.isGuests)
        return stayWithOriginal(path, viewer);
    // A control that couldn't save itself has left an error, which must outlast the move.
    const uint16_t code = environment.severity ? environment.code : uint16_t{0};
    const std::string text(code ? textOf(&environment, environment.text) : "");
    ResetScriptError();
    if (const auto followed = followCopy(viewer.instance, path.c_str()); !followed) {
        reportFailure(followed.status(), options.fromScript);
        return false;
    }
    const bool hasMoved = moveViewers(*Reference(CdbRefVALUE(viewer.bookRef)), own, path);
    if (hasMoved) {
        goBack.cancel();
        noteLastBook();
    }
    if (hasMoved && code)
        LinkSetEnvironmentPacketError(&environment, code, text.c_str());
    return hasMoved;
}

}
