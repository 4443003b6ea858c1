// The messages by which books, backgrounds and pages hear that a viewer comes or goes.
// All go to the page on show and find their way up from there. After each of them the
// viewer may show something else, or be gone.

#include "base/display/view.h"
#include "common/guards.h"
#include "generated/scriptmessage.h"
#include "runtime/books/books.h"
#include "runtime/books/inner/books.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/errorbox.h"
#include "runtime/shared/servers.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/leaving.h"
#include "runtime/viewers/viewerprops.h"
#include "runtime/viewers/viewerwindows.h"

namespace runtime {
namespace {

bool isGoing(const VIEWER& viewer) { return viewer.closing || viewer.closed; }

// A text that is being edited may refuse to lose the focus. When a viewer goes, or another's script turns its page,
// those of the others keep theirs: the user types on in one of them.
bool endEditing(VIEWER& viewer)
{
    // With the active one gone, the user may have typed in any.
    if (!viewer.closing && (!lastActiveViewer() || &viewer == lastActiveViewer())) {
        const Result<ARG> answer = ask(CdbSendEditLeaveToAllFileViewers, viewer.instance);
        return answer && *answer != refusesToLeave;
    }
    const uint32_t before = movesGivenUp;
    PageMouseDispatch(viewer, MouseDropFocus);
    return viewer.closing || movesGivenUp == before;
}

bool leaveBook(VIEWER& viewer)
{
    if (!OtherViewerShowsBook(viewer) && !mayLeave(viewer.bookRef, ScriptMessage::LeaveBook, viewer))
        return false;
    if (!isMainViewer(viewer))
        return true;
    tellObject(viewer, viewer.viewerRef, ScriptMessage::CloseWindow);
    return mayLeave(viewer.pageRef, ScriptMessage::LeaveApplication, viewer);
}

// The book has had its say; what it drew so far may show.
void releaseDisplay(VIEWER& viewer)
{
    if (!IsWindowVisible(viewer.hwndFrame) || isScreenLocked(viewer))
        return;
    if (viewer.wasShown)
        ViewerUnlockScreen(viewer);
    else
        ZaCdbDisplayState(viewer.instance, DISPLAY_CLEAR | DISPLAY_PAINTING_HELD);
    viewer.upToDate = true;
}

}

bool sendViewerMessage(ScriptMessage message, VIEWER& viewer)
{
    if (viewer.closed || viewer.pageRef == noValue)
        return true;
    const HeapSection kept(environment.heap);
    const Reference page(CdbRefVALUE(viewer.pageRef));
    if (VALUE commandLine; message == ScriptMessage::EnterSystem && !isMainBookUntitled()
        && newString(&environment, &commandLine, commandLineForScripts()))
        return tellObject(viewer, *page, message, {commandLine});
    return tellObject(viewer, *page, message);
}

bool mayLeave(VALUE left, ScriptMessage message, VIEWER& viewer)
{
    const auto countErrors = [] { return errorBoxesShown + errorsUntold; };
    const uint32_t questions = questionsAsked, errors = countErrors(), moves = movesGivenUp;
    if (tellLeaving(left, message, [&] { return sendViewerMessage(message, viewer); }) || viewer.closing)
        return true;
    const bool hasSaidNo = questionsAsked != questions && countErrors() == errors && movesGivenUp == moves;
    return readerLeavesSince && !hasSaidNo;
}

bool sendLeaveSeries(Reach reach, VIEWER& viewer)
{
    if (viewer.noPageYet)
        return true;
    if (!endEditing(viewer) && !readerLeavesSince)
        return false;
    return mayLeave(viewer.pageRef, ScriptMessage::LeavePage, viewer)
        && (reach == Reach::Page || mayLeave(viewer.bkgndRef, ScriptMessage::LeaveBackground, viewer))
        && (reach != Reach::Book || leaveBook(viewer));
}

bool sendOpeningSeries(VIEWER& viewer)
{
    viewer.bookEntered = false;
    const Replaced opening(viewer.opening, true);
    bool well = !isMainViewer(viewer) || sendViewerMessage(ScriptMessage::EnterApplication, viewer);
    if (!state.exitRequested && !viewer.windowOpened) {
        tellObject(viewer, viewer.viewerRef, ScriptMessage::OpenWindow);
        viewer.windowOpened = true;
    }
    if (isGoing(viewer))
        return false;
    viewer.bookEntered = true;
    if (well && !state.exitRequested && !OtherViewerShowsBook(viewer))
        well = sendViewerMessage(ScriptMessage::EnterBook, viewer);
    if (isGoing(viewer))
        return false;
    releaseDisplay(viewer);
    return well && !state.exitRequested;
}

bool sendEnterSeries(Reach reach, Made made, VIEWER& viewer)
{
    viewer.opening = false;
    // Counted, so that no other page can come to have this word.
    const Reference page(CdbRefVALUE(viewer.pageRef));
    const struct {
        bool due;
        ScriptMessage message;
        VALUE to;
    } steps[] = {
        {made == Made::PageAndBackground, ScriptMessage::Make, viewer.bkgndRef},
        {made != Made::Nothing, ScriptMessage::Make, *page},
        {reach != Reach::Page, ScriptMessage::EnterBackground, *page},
        {true, ScriptMessage::EnterPage, *page},
    };
    for (const auto& step : steps) {
        if (step.due && !tellObject(viewer, step.to, step.message))
            return false;
        if (viewer.pageRef != *page || isGoing(viewer))
            return true;
    }
    PageMouseDispatch(viewer, MouseRefreshFocus);
    RequestMouseSync();
    return true;
}

void showMainViewerAgain()
{
    VIEWER& viewer = mainViewer();
    if (viewer.closing || !viewer.hwndFrame)
        return;
    if (!isScreenLocked(viewer))
        ViewerUnlockScreen(viewer);
    if (!IsWindowVisible(viewer.hwndFrame))
        ViewerShowActivate(viewer, ShowFrame::ShowAndActivate);
}

}
