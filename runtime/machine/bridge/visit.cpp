// When a visit ends, and what the user has done during it.

#include "runtime/shared/visit.h"

#include "base/model/store.h"
#include "runtime/machine/variables.h"
#include "runtime/shared/endingscripts.h"
#include "runtime/shared/references.h"
#include "runtime/shared/viewer.h"
#include "runtime/shared/visitsettings.h"

#include <set>
#include <vector>

namespace runtime {
namespace {

std::vector<void (*)()>& allEnds()
{
    static std::vector<void (*)()> ends;
    return ends;
}

bool hasActed = false;  // the user, and no script has printed since
std::set<std::string> booksUsedEver;
// The user has stopped the scripts, and what they have started is to end, too.
bool areAllUnwanted = false;
// As noteGoingOn says, and nobody has noticed since.
bool isElsewhere = false;

// What is hidden only while the user works elsewhere, or has minimised the book, he hasn't left.
bool isOnShow(const VIEWER& viewer)
{
    const HWND frame = viewer.hwndFrame;
    const auto style = GetWindowLong(frame, GWL_STYLE);
    const VIEWER* const around = style & WS_CHILD ? ViewerFromWindow(GetParent(frame)) : nullptr;
    return (style & WS_VISIBLE || viewer.hiddenByDeactivate || IsGoneWithOwner(frame))
        && (!around || isOnShow(*around));
}

bool isAnyOnShow()
{
    if (CdbIsBookRemote(mainViewer().bookRef))
        return true;
    for (const VIEWER& viewer : Viewers())
        if (CdbIsBookRemote(viewer.bookRef) && isOnShow(viewer))
            return true;
    return false;
}

}

unsigned visitsLeft = 0;

EndOfVisit::EndOfVisit(void (*end)()) { allEnds().push_back(end); }

void noteGoingOn() { isElsewhere = true; }

void noticeLeaving()
{
    // While books change it has none.
    if (mainViewer().bookRef == noValue)
        return;
    const bool isUnwanted = std::exchange(areAllUnwanted, false);
    if (isUnwanted && environment.secureMode)
        endWhatScriptsHaveStarted();
    const bool hasLeft = std::exchange(isElsewhere, false) || isUnwanted;
    const bool isOver = hasLeft || (hasVisitBegun && !isAnyOnShow());
    // In secure mode he trusts no book, and what he has done there still counts.
    if (hasLeft || (isOver && !environment.secureMode))
        hasActed = false;
    if (!hasVisitBegun || !isOver)
        return;
    endScriptsFromAfar();
    visitsLeft++;
    endVisit();
    giveTurnTo(CdbIsBookRemote(environment.currentPage));
}

void noticeArrival()
{
    noticeLeaving();
    letRunningScriptFinish();
}

void endVisit()
{
    dropSettingsOfVisit();
    dropVariablesFromAfar();
    for (const auto end : allEnds())
        end();
}

bool mayUntrustedScriptsRun() { return environment.secureMode || hasVisitBegun; }

void endAllWithNextMessage() { areAllUnwanted = true; }

void noteActOnVisit(VALUE book)
{
    hasActed = true;
    booksUsedEver.insert(bookPathOf(book));
}
bool takeActOnVisit() { return std::exchange(hasActed, false); }
bool hasUserActedIn(const std::string& path) { return booksUsedEver.contains(path); }

}
