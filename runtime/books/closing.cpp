// Takes books out of viewers, one or, at the reader's end, all. The way out is always the same:
//
// 1. Changes are settled: saved, or given up by the user's "No". Here he can call everything off.
// 2. The scripts are told. They keep nobody who ends the reader, unless one has asked him (mayLeave).
//    They may show a last window, and wait until he has closed it.
// 3. What they have changed is saved with the rest. A save that nobody was asked about and that
//    fails brings the question: he can say "No" to anything that holds him up.

#include "runtime/books/books.h"

#include "base/store/files.h"
#include "common/guards.h"
#include "generated/scriptmessage.h"
#include "pcode/property.h"
#include "runtime/books/clipcommands.h"
#include "runtime/books/inner/books.h"
#include "runtime/books/saving.h"
#include "runtime/books/systembooks.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/references.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/inplaceframe.h"
#include "runtime/viewers/leaving.h"
#include "runtime/viewers/needs.h"
#include "runtime/viewers/viewerprops.h"
#include "runtime/viewers/viewerwindows.h"
#include "util/break.h"
#include "util/config.h"

namespace runtime {
namespace {

constexpr int instanceStays = 4030;

// The user has decided about the main book; viewers that close with it don't ask again.
bool mainBookSettled = false;

// False: the user has cancelled, or a book that he wants saved could not be.
bool settleBooks(MultiSave which)
{
    if (mainBookUntitled && settleChanges(mainViewer()) == SaveAnswer::Cancel)
        return false;
    return ZaCdbQueryMultiSave(which) && ZaCdbMultiSave(which);
}

// Neither saved nor given up, the book's changes outlast its last window, and the user is asked about them at the end.
class StaysLoaded {
public:
    explicit StaysLoaded(VALUE book) : book_(CdbRefVALUE(book)) { CdbLockVALUE(*book_, 1); }
    ~StaysLoaded() { CdbLockVALUE(*book_, 0); }
    StaysLoaded(const StaysLoaded&) = delete;
    StaysLoaded& operator=(const StaysLoaded&) = delete;

private:
    const Reference book_;
};

// His "No" to the book of one window holds until he works in it again, and no longer than the window takes to close.
class GivenUp {
public:
    explicit GivenUp(VALUE book) : book_(CdbRefVALUE(book))
    {
        if (BookEntry* const entry = bookEntryOf(*book_))
            before_ = std::exchange(entry->saveAnswer, SaveAnswer::Discard);
    }
    ~GivenUp()
    {
        if (BookEntry* const entry = bookEntryOf(*book_); entry && entry->saveAnswer == SaveAnswer::Discard)
            entry->saveAnswer = before_;
    }
    GivenUp(const GivenUp&) = delete;
    GivenUp& operator=(const GivenUp&) = delete;

private:
    const Reference book_;
    SaveAnswer before_ = SaveAnswer::NotAsked;
};

// While scripts said goodbye to the user, the session has ended, and with it all that was to be closed.
bool hasEndedMeanwhile() { return !mainViewer().instance; }

CloseOutcome closeFile(VIEWER& viewer)
{
    PageMouseDispatch(viewer, MouseLeaveAll);
    const WaitCursor hourglass;
    const bool closed = succeeded(detachBook(viewer));
    if (!viewer.closing)
        PageMouseDispatch(viewer, MouseStart);
    return closed ? CloseOutcome::Closed : CloseOutcome::Failed;
}

// What scripts open when they hear that their book closes goes with it. They have had their say.
template<class Close> void closeUntold(Close close)
{
    const Replaced untold(environment.noScripts, true);
    close();
}

CloseOutcome closeMainBook()
{
    VIEWER& viewer = mainViewer();
    if (!settleBooks(MultiSave::OfOwner))
        return CloseOutcome::Cancelled;
    const Replaced settled(mainBookSettled, true);
    CloseBookViewers(viewer.bookRef, viewer);
    if (!sendLeaveSeries(Reach::Book, viewer) || hasEndedMeanwhile())
        return CloseOutcome::Cancelled;
    closeUntold([&] { CloseBookViewers(viewer.bookRef, viewer); });
    if (!ZaCdbMultiSave(MultiSave::OfOwner) || !settleLateChanges(viewer))
        return CloseOutcome::Cancelled;
    viewer.windowOpened = false;
    return closeFile(viewer);
}

bool isSettledWithMainBook(const VIEWER& viewer) { return mainBookSettled && viewer.bookRef == mainViewer().bookRef; }

// A viewer whose window is being destroyed goes whatever anybody says.
CloseOutcome closeOtherBook(VIEWER& viewer, TellWindow tell)
{
    SaveAnswer answer =
        viewer.changesGivenUp || isSettledWithMainBook(viewer) ? SaveAnswer::Discard : settleChanges(viewer);
    const GivenUp untilClosed(answer == SaveAnswer::Discard && !isSettledWithMainBook(viewer) ? viewer.bookRef
                                                                                              : noValue);
    const bool wasGivenUp = saveAnswerIn(fileStatusOf(viewer)) == SaveAnswer::Discard;
    if (!viewer.closing && (answer == SaveAnswer::Cancel || !sendLeaveSeries(Reach::Book, viewer)))
        return CloseOutcome::Cancelled;
    if (viewer.closing)
        sendLeaveSeries(Reach::Book, viewer);
    if (tell == TellWindow::Yes && viewer.windowOpened)
        tellObject(viewer, viewer.viewerRef, ScriptMessage::CloseWindow);

    // His "No" said nothing of what he has typed since.
    if (wasGivenUp && needsSaving(viewer))
        answer = settleChanges(viewer);

    // Nobody needs to hear that a read-only book can't keep what it notes now, unless it always saves.
    const std::optional<SaveAnswer> standing = standingAnswer(viewer.bookRef);
    const bool wanted = (answer == SaveAnswer::Save || answer == SaveAnswer::Unchanged)
        && (standing ? *standing == SaveAnswer::Save : answer == SaveAnswer::Save && canBeSaved(viewer));
    const bool unsaved = needsSaving(viewer) || (mainBookSettled && standing == SaveAnswer::Save && isKeptLate(viewer));
    if (wanted && unsaved && viewer.bookRef != mainViewer().bookRef && !saveViewerBook(viewer))
        answer = SaveAnswer::Cancel;
    const StaysLoaded unsettled(answer == SaveAnswer::Cancel ? viewer.bookRef : noValue);
    const CloseOutcome outcome = closeFile(viewer);
    // Else what the main window shows next brings the system books up to date, and they hear of it.
    if (viewer.closing && !environment.noScripts)
        followOtherBook();
    return outcome;
}

void destroyOtherViewers()
{
    const VIEWER& main = mainViewer();
    if (const HWND parent = GetParent(main.hwndFrame); parent && parent != state.hostWindow)
        ViewerSetProp(nullptr, main.viewerRef, Property::ParentHandle, 0);
    destroyViewers([](const VIEWER&) { return true; });
}

bool otherViewersAgree()
{
    for (const VIEWER& viewer : Viewers(ViewersButMain))
        if (!SendMessage(viewer.hwndFrame, WM_QUERYENDSESSION, 0, 0))
            return false;
    return true;
}

bool leaveSystem()
{
    unlinkSystemBooks();
    return mayLeave(mainViewer().pageRef, ScriptMessage::LeaveSystem, mainViewer());
}

void destroyModelessDialog()
{
    if (state.modelessDialog)
        DestroyWindow(std::exchange(state.modelessDialog, 0));
}

// Books that nobody shows may still have changes to ask about.
void releaseStore()
{
    VIEWER& viewer = mainViewer();
    state.quitting = true;
    MediaShutdown();
    destroyModelessDialog();
    {
        const OnBehalf whose(OnBehalf::OfUser);  // a script would leave him his own
        SetSystemBooks(emptyValue);
    }
    // Those that the user has decided about already aren't asked about again.
    ZaCdbMultiSave(MultiSave::Close);
    // What scripts have written at the last moment, and he wants saved: he can't stay for it any more.
    if (!ZaCdbClearBookRefs())
        keepWhatIsUnsaved();
    DestroyInPlaceFrame(viewer.instance);
    if (!ask(ZaCdbDestroyInstance, std::exchange(viewer.instance, uint16_t{0})))
        VellumiaFatal("books", instanceStays, 1);
    SetCurrentViewer(&viewer);
    ResetScriptError();
}

bool closeAll()
{
    VIEWER& viewer = mainViewer();
    AtExit forget(forgetAnswers);
    // He may have answered already, in a modal viewer.
    if (!otherViewersAgree() || !settleBooks(MultiSave::All))
        return false;
    const Replaced settled(mainBookSettled, true);
    const ReaderLeaving leaving;
    // It is being granted: a last window may wait until it is asked to go again.
    state.exitRequested = false;
    // Twice: a script that hears of the first round may open another.
    for (int round = 0; round < 2; ++round)
        (void)ClipCommandByType("all", ClipClose);
    destroyOtherViewers();
    const bool mayGo = sendLeaveSeries(Reach::Book, viewer) && leaveSystem();
    if (hasEndedMeanwhile())
        return true;
    if (!mayGo)
        return false;
    closeUntold(destroyOtherViewers);
    if (!ZaCdbMultiSave(MultiSave::OfModule) || !settleLateChanges(viewer))
        return false;
    if (closeFile(viewer) == CloseOutcome::Closed) {
        forget.cancel();
        return true;
    }
    startOverInMainViewer();
    return false;
}

}

bool mayCloseViewer(VIEWER& viewer)
{
    const SaveAnswer answer = isSettledWithMainBook(viewer) ? SaveAnswer::Unchanged : settleChanges(viewer);
    viewer.changesGivenUp = answer == SaveAnswer::Discard;
    return answer != SaveAnswer::Cancel;
}

CloseOutcome ViewerCloseBook(VIEWER& viewer, TellWindow tell)
{
    if (viewer.bookRef == noValue)
        return CloseOutcome::Closed;
    return isMainViewer(viewer) ? closeMainBook() : closeOtherBook(viewer, tell);
}

bool queryEndSession()
{
    // A script may have been stopped for it. Those that hear of the end are not.
    forgetBreak();
    const OnBehalf user(OnBehalf::OfUser);  // a script may be reading these messages
    if (!settleBooks(MultiSave::All)) {
        ResetScriptError();
        return false;
    }
    destroyModelessDialog();
    return true;
}

bool closeBooksAtExit()
{
    if (!mainViewer().instance)
        return true;
    if (closeAll()) {
        if (!hasEndedMeanwhile())
            releaseStore();
        return true;
    }
    if (environment.severity > SeverityAbort)
        ReportPendingScriptError();
    ResetScriptError();
    relinkSystemBooks();
    showMainViewerAgain();
    noteUserStays();
    return false;
}

void closeBooksForced()
{
    VIEWER& viewer = mainViewer();
    if (!viewer.instance)
        return;
    const Replaced settled(mainBookSettled, true);
    const ReaderLeaving leaving;
    // Scripts may be waiting for an answer in here.
    const Farewell farewell;
    limitWork();
    destroyOtherViewers();
    sendLeaveSeries(Reach::Book, viewer);
    leaveSystem();
    closeUntold(destroyOtherViewers);
    // A "Cancel" can't keep him here any more.
    if (!ZaCdbMultiSave(MultiSave::OfModule) || !settleLateChanges(viewer))
        keepWhatIsUnsaved();
    dropMainBook();
}

void dropMainBook()
{
    if (!mainViewer().instance)
        return;
    closeFile(mainViewer());
    releaseStore();
}

}
