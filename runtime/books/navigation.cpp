// Takes a viewer to a page.
//
// A viewer whose book is new to it (noPageYet) has nothing to leave, and hears of the
// book before it hears of the page. While the reader starts, nobody hears of anything.

#include "runtime/books/navigation.h"

#include "base/store/files.h"
#include "base/tables/objectclass.h"
#include "base/tables/storemessage.h"
#include "common/guards.h"
#include "pcode/property.h"
#include "pcode/routinecalls.h"
#include "runtime/books/books.h"
#include "runtime/books/history.h"
#include "runtime/books/inner/books.h"
#include "runtime/books/nextreader.h"
#include "runtime/books/transitions.h"
#include "runtime/machine/leftpages.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/home.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/references.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/geometry.h"
#include "runtime/viewers/needs.h"
#include "runtime/viewers/statusbar.h"
#include "runtime/viewers/viewerprops.h"
#include "runtime/viewers/viewerwindows.h"

namespace runtime {
namespace {

// The page to which "Back" goes, until the viewer gets to one.
VALUE goingBackTo = noValue;

// Only the main viewer's ordinary visits go into the history. In another viewer such a visit
// counts as success unrecorded, while the page that "Back" waits for is noted as a return in
// whichever viewer it appears.
bool noteVisit(VALUE page, const VIEWER& viewer)
{
    const bool isBack = page == goingBackTo;
    // Another viewer that gets to some other page meanwhile doesn't end the wait. The main viewer
    // ends it with whatever page it reaches.
    if (isBack || isMainViewer(viewer))
        goingBackTo = noValue;
    return isBack ? noteReturnInHistory(page) : !isMainViewer(viewer) || PageHistoryNoteVisit(page);
}

// False for the caller to return, with a silent abort in place of a script error.
bool abortSilently() { return succeeded(Status::Failed); }

void leaveEnteredGroup(const VIEWER& viewer)
{
    // Entering group 0 leaves the one that is entered. The status is dropped, so a failure here
    // doesn't keep the viewer from moving on.
    STATUS ignored = 0;
    CdbSendSelect(&ignored, viewer.instance, SelectCommand::EnterGroup, 0, 0);
}

// Objects with windows of their own cover the background, which must be drawn again when they go.
Repaint repaintAfterLeaving(const VIEWER& viewer)
{
    // Has to be asked while pageRef is still the page to be left. A viewer without a page has none
    // to ask, and a failed query counts as no windows.
    const bool hadWindows =
        !viewer.noPageYet && LOWORD(quietlyGet(viewer.pageRef, Property::WindowedLevels).value_or(0));
    return hadWindows ? Repaint::WithBackground : Repaint::Yes;
}

// The store changes first, then the viewer's fields. noPageYet is cleared here, so whoever needs
// its old value must read it before.
bool showInStore(VALUE page, Repaint repaint, VIEWER& viewer)
{
    const Status status = ask(CdbViewPageVALUE, viewer.instance, page, repaint).status();
    if (status == Status::NotFound || status == Status::NoSuchLayer)
        return raiseError(SeverityNumber, ScriptError::BadObjectReference), false;
    if (!succeeded(status) || !setViewerLayer(page, viewer))
        return false;
    ViewerSetBkgndMode(viewer, true);
    viewer.noPageYet = false;
    viewer.firstIdleSent = false;
    noteLeftPage();
    return true;
}

void fitFrameToPage(VIEWER& viewer)
{
    if (quietlyGet(viewer.viewerRef, Property::AutoSize).value_or(0))
        ViewerSizeChanged(viewer, true, viewer.centred);
}

// The page is held by a reference of its own, so that the comparison still means something after
// scripts have run. If the opening series has led the viewer elsewhere, the enter series for this
// page is left out, and that counts as success.
bool announce(Reach reach, Made made, VIEWER& viewer)
{
    const Reference page(CdbRefVALUE(viewer.pageRef));
    if (reach == Reach::Book && !sendOpeningSeries(viewer))
        return false;
    return viewer.pageRef != *page || sendEnterSeries(reach, made, viewer);
}

bool goToPage(VALUE page, Made made, VIEWER& viewer)
{
    const Result<Reference> background = askReference(CdbParentVALUE, page);
    if (!background)
        return raiseError(SeverityNumber, ScriptError::BadObjectReference), false;
    // Read now, because showInStore clears the flag, and both the display hold and the reach of
    // the enter messages depend on it.
    const bool newBook = viewer.noPageYet;
    const Repaint repaint = repaintAfterLeaving(viewer);
    // A script that hears of the leaving may close the viewer, even when the series itself
    // succeeds.
    if (!sendLeaveSeries(**background == viewer.bkgndRef ? Reach::Page : Reach::Background, viewer) || viewer.closed)
        return abortSilently();

    // Compared afresh: scripts of the leave series may have taken the viewer to another background
    // since the first comparison.
    const bool newBackground = **background != viewer.bkgndRef;
    const ShownByTransition shown(viewer.hwndClient);
    const DisplayHold hold(viewer, newBook && !state.starting);
    if (!showInStore(page, repaint, viewer))
        return false;
    viewer.leads++;
    closeNoteOf(viewer);
    if (state.starting)
        return true;
    if (!noteVisit(page, viewer))
        return false;
    if (newBackground)
        fitFrameToPage(viewer);

    // A page to which "EnterBook" goes is the first to be entered, and so is its background.
    const Reach reach = newBook ? Reach::Book : newBackground || viewer.opening ? Reach::Background : Reach::Page;
    if (announce(reach, made, viewer))
        return true;
    RequestMouseSync();
    return abortSilently();
}

// The second test is a range, so it relies on the order of the values in PageBy.
bool countsFromPageOnShow(PageBy by)
{
    return by == PageBy::Next || by == PageBy::Previous
        || (by >= PageBy::FirstUnskipped && by <= PageBy::PreviousUnskipped);
}

// For steps relative to the page on show, key is ignored and may be 0. The temporary reference
// keeps the new page alive until goToPage has returned.
bool navigate(PageBy by, Argument key, Made made, VIEWER& viewer)
{
    VALUE page;
    return MakeLayerRefVALUE(&page, viewer.bookRef, ObjectClass::Page, by,
                             countsFromPageOnShow(by) ? viewer.pageRef : key)
        && goToPage(*Reference(page), made, viewer);
}

void go(VALUE bookOrPage) { ViewerGoToObject(bookOrPage, currentViewer()); }

}

BUILTIN(Go, go)

bool ViewerNavigate(PageBy by, Argument key, VIEWER& viewer)
{
    leaveEnteredGroup(viewer);
    return navigate(by, key, Made::Nothing, viewer);
}

bool ViewerGoToObject(VALUE object, VIEWER& viewer, const std::string& folder)
{
    const Reference target(CdbRefVALUE(referenceToName(object)));
    if (!target)
        return raiseError(SeverityNumber, ScriptError::BadObjectReference), false;
    const ObjectClass targetClass = classOfReference(*target);
    if (targetClass != ObjectClass::Book && targetClass != ObjectClass::Page)
        return raiseError(SeverityValue, ScriptError::NotABookOrPage, object), false;

    // Run at once if the book is already in the viewer, otherwise by changeBook after it has put
    // the new book in. A book as target means its page at index 0.
    const auto showPage = [&] {
        leaveEnteredGroup(viewer);
        return targetClass == ObjectClass::Book ? navigate(PageBy::Index, 0, Made::Nothing, viewer)
                                                : goToPage(*target, Made::Nothing, viewer);
    };
    if (viewer.bookRef != noValue && CdbSameVALUEP(*target, viewer.bookRef, Same::Book))
        return showPage();
    // A target of another home never shows in this viewer, so the answer is false even when the
    // other reader has started.
    if (!isAtHome(*target))
        return openBeside(*target);
    const Result<Reference> book = askReference(CdbBookOfVALUE, *target);
    return succeeded(book.status()) && changeBook(bookPathOf(**book).c_str(), **book, viewer, showPage, folder);
}

bool goBackInViewer(VIEWER& viewer)
{
    VALUE found;
    std::string folder;
    const bool well = PageHistoryGoBack(&found, &folder);
    const Reference page(found);
    if (!well || !page)
        return false;
    // Must be declared before the exit handler: that is destroyed first and so still sees whether
    // noteVisit has cleared goingBackTo, before the old value returns.
    const Replaced going(goingBackTo, *page);
    // He has cancelled the question about his changes, say, or an error of "leavePage" has ended all this.
    const AtExit stays([] {
        if (goingBackTo != noValue)
            stayInHistory();
    });
    return ViewerGoToObject(*page, viewer, folder);
}

bool newPageInViewer(NewPageOn where, VIEWER& viewer)
{
    leaveEnteredGroup(viewer);
    // 0 asks for a new background. If the handle of the present one can't be read, the optional is
    // empty and no page is made.
    const std::optional<ARG> background =
        where == NewPageOn::SameBackground ? storeGet(viewer.pageRef, Property::BackgroundHandle) : 0;
    // The new page goes directly behind the one on show: with pageIndex 2 it gets index 3, which
    // is where the step to the next page in ShowNewPage then leads.
    return background && storeSend(viewer.bookRef, StoreMessage::NewPage, *background, viewer.pageIndex + 1)
        && ShowNewPage(where, viewer);
}

bool ShowNewPage(NewPageOn where, VIEWER& viewer)
{
    return navigate(PageBy::Next, 0, where == NewPageOn::NewBackground ? Made::PageAndBackground : Made::Page, viewer);
}

// Whatever can fail comes before the first assignment, so on failure the viewer keeps its old
// page, background and numbers together.
bool setViewerLayer(VALUE page, VIEWER& viewer)
{
    ObjectFacts ofPage, ofBackground;
    VALUE made;
    if (!succeeded(ask(CdbQueryVALUE, page, &ofPage).status()) || !ZaCdbCreateBkgndRef(&made, page))
        return false;
    Reference background(made);
    if (!succeeded(ask(CdbQueryVALUE, *background, &ofBackground).status()))
        return false;
    // The new reference is taken before the old one is dropped, so this also works when the page
    // is the one that the viewer has already.
    CdbDerefVALUE(std::exchange(viewer.pageRef, CdbRefVALUE(page)));
    CdbDerefVALUE(std::exchange(viewer.bkgndRef, background.release()));
    viewer.pageIndex = ofPage.layerIndex;
    viewer.pageQuery = ofPage.layerId;
    viewer.bkgndQuery = ofBackground.layerId;
    if (&viewer == &currentViewer())
        SetCurrentViewer(&viewer);
    return true;
}

}
