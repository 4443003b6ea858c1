// What the system does for the messages of the File and Go menus, when no script answers them.

#include "runtime/machine/commands.h"

#include "base/objfile/codepage.h"
#include "base/store/inplace.h"
#include "common/guards.h"
#include "generated/scriptmessage.h"
#include "platform/file.h"
#include "runtime/books/books.h"
#include "runtime/books/inner/books.h"
#include "runtime/books/lastbook.h"
#include "runtime/books/navigation.h"
#include "runtime/books/nextreader.h"
#include "runtime/books/saving.h"
#include "runtime/shared/filenames.h"
#include "runtime/shared/home.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/references.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/filedialogs.h"
#include "runtime/viewers/needs.h"
#include "runtime/viewers/viewerwindows.h"

namespace runtime {
namespace {

std::string droppedFile;

uint32_t newBook(const CommandCall&)
{
    PrepareViewersForCommand();
    OpenBookInMainViewer(nullptr);
    ZaCdbClearBookRefs();
    return 1;
}

// All texts of a reader are in the letters of its first book, or of the user's language.
bool needsNextReader(const std::string& book)
{
    return environment.isGuests || isGuestsBook(book) || (!state.launched && !hasOurLetters(book.c_str()));
}

std::optional<std::string> askForBook()
{
    // The book on show still has to be left, and writes its scores beside itself. It may also stay.
    const AtExit goBack([before = GetCurrentDirectory()] { SetCurrentDirectory(before); });
    // Who has none yet looks where he had the last one.
    if (const std::string last = isMainBookUntitled() ? lastBook() : ""; !last.empty())
        SetCurrentDirectory(SplitPath(last).folder);
    return runOpenBookDialog();
}

void openChosenBook(const std::string& path)
{
    const OnBehalf whose(OnBehalf::OfUser, path);
    const bool isOpen = needsNextReader(path) ? openInItsPlace(path) : OpenBookInMainViewer(path.c_str());
    // An error tells scripts what he has chosen.
    if (!isOpen && environment.isGuests)
        setSystemError(emptyValue, 0);
}

uint32_t open(const CommandCall&)
{
    PrepareViewersForCommand();
    if (const std::optional<std::string> path = askForBook())
        openChosenBook(*path);
    ZaCdbClearBookRefs();
    return 0;
}

bool isRemoteCopyWanted()
{
    const bool goOn = ScriptMessageBox(ScriptError::RemoteBookQuestion, MB_YESNO, InScript::Show) == IDYES;
    ResetScriptError();
    return goOn;
}

enum class RemoteBook { Refused, Asked, Open };

// Whether a command may save the main book now. If not, a script error says why.
bool beginSaving(RemoteBook remote)
{
    if (environment.secureMode && !scriptRuns()) {
        RuntimeMessageBox(RuntimeText::SecureNotSaved, MB_ICONEXCLAMATION,
                          {nameForUser(bookPathOf(mainViewer().bookRef))});
        return false;
    }
    if (!mayWriteBooks()) {
        raiseError(SeverityNumber, ScriptError::NotInPluginMode);
        return false;
    }
    const bool isRemote = !isMainBookUntitled() && CdbIsBookRemote(mainViewer().bookRef);
    if (isRemote && (remote == RemoteBook::Refused || (remote == RemoteBook::Asked && !isRemoteCopyWanted()))) {
        raiseError(SeverityNumber, ScriptError::NotForRemoteBook);
        return false;
    }
    PrepareViewersForCommand();
    return true;
}

uint32_t save(const CommandCall& call)
{
    const bool goesToCopy = !copyOfUser(mainViewer().bookRef).empty();
    // Nobody else writes into the copy that the user has.
    if (goesToCopy && !mayReachByMessage(pcode::Reach::ByUser, call.arguments))
        return 0;
    if (beginSaving(goesToCopy ? RemoteBook::Open : RemoteBook::Refused))
        saveViewerBook(mainViewer());
    return 0;
}

uint32_t saveAs(const CommandCall&)
{
    if (beginSaving(RemoteBook::Asked) && !SaveBookCommand({}, mainViewer()))
        ResetScriptError();
    return 0;
}

uint32_t saveOptimized(const CommandCall&)
{
    if (beginSaving(RemoteBook::Refused))
        SaveBookCommand({.path = std::nullopt, .compact = true}, mainViewer());
    return 0;
}

uint32_t exitReader(const CommandCall&)
{
    if (!mayDialogOpen())
        return 0;
    state.exitRequested = true;
    // The main loop may be waiting for a message while this one was sent.
    PostMessage(state.mainFrame, WM_NULL, 0, 0);
    return 1;
}

template<PageBy by> uint32_t turnPage(const CommandCall&)
{
    PrepareViewersForCommand();
    // Who was kept on the page knows why. Any other error is told as that of a script is.
    if (!ViewerNavigate(by, 0, currentViewer()) && environment.severity == SeverityAbort)
        ResetScriptError();
    return 0;
}

uint32_t back(const CommandCall&)
{
    PrepareViewersForCommand();
    return goBackInViewer(currentViewer());
}

template<NewPageOn where> uint32_t newPage(const CommandCall&) { return newPageInViewer(where, currentViewer()); }

template<bool toBackground> uint32_t switchLayer(const CommandCall&)
{
    return ViewerSwitchLayer(toBackground, true, currentViewer());
}

}

void PrepareViewersForCommand()
{
    for (const VIEWER& viewer : Viewers()) {
        STATUS ignored = 0;
        CdbDeactivateOLEServer(&ignored, viewer.instance);
    }
}

void fileWasDropped(const char* path)
{
    droppedFile = path;
    PostMessage(state.mainFrame, WM_COMMAND, WPARAM(ScriptMessage::FileDropped), 0);
}

bool openDroppedBook()
{
    const std::string path = std::exchange(droppedFile, "");
    if (path.empty())
        return false;
    PrepareViewersForCommand();
    openChosenBook(path);
    return true;
}

COMMAND(NewBackground, newPage<NewPageOn::NewBackground>)
COMMAND(NewPage, newPage<NewPageOn::SameBackground>)
COMMAND(Exit, exitReader)
COMMAND(New, newBook)
COMMAND(Open, open)
COMMAND(Save, save)
COMMAND(SaveAs, saveAs)
COMMAND(Back, back)
COMMAND(Background, switchLayer<true>)
COMMAND(First, turnPage<PageBy::FirstUnskipped>)
COMMAND(Foreground, switchLayer<false>)
COMMAND(Last, turnPage<PageBy::LastUnskipped>)
COMMAND(Next, turnPage<PageBy::NextUnskipped>)
COMMAND(Previous, turnPage<PageBy::PreviousUnskipped>)
COMMAND(SaveOptimize, saveOptimized)

}
