// When a visit ends, and what the user has done during it.

#include "runtime/shared/visit.h"

#include "base/model/store.h"
#include "base/store/files.h"
#include "platform/attention.h"
#include "runtime/machine/variables.h"
#include "runtime/shared/endingscripts.h"
#include "runtime/shared/references.h"
#include "runtime/shared/viewer.h"
#include "runtime/shared/visitsettings.h"

#include <optional>
#include <set>
#include <vector>

namespace runtime {
namespace {

std::vector<void (*)()>& allEnds()
{
    static std::vector<void (*)()> ends;
    return ends;
}

bool isUsed = false;  // by the user
std::set<std::string> booksUsedEver;
// The user has stopped the scripts, and what they have started is to end, too.
bool areAllUnwanted = false;
// Whose book the main window showed when somebody last looked; "": the user's own. Nothing: nobody has looked yet, and a first
// book from a URL has run.
std::optional<std::string> serverOnMain;

bool isAnyOnShow()
{
    if (CdbIsBookRemote(mainViewer().bookRef))
        return true;
    for (const VIEWER& viewer : Viewers(ViewersVisible))
        if (CdbIsBookRemote(viewer.bookRef))
            return true;
    return false;
}

}

unsigned visitsLeft = 0;

EndOfVisit::EndOfVisit(void (*end)()) { allEnds().push_back(end); }

void noticeLeaving()
{
    const VALUE main = mainViewer().bookRef;
    // While books change it has none.
    if (main == noValue)
        return;
    const std::string server = serverOfBook(main);
    const bool isElsewhere = std::exchange(serverOnMain, server).value_or(server) != server;
    if (isElsewhere)
        LetUserLook(mainViewer().hwndClient);
    for (VIEWER& viewer : Viewers(ViewersVisible | ViewersButMain))
        if (std::exchange(viewer.serverSeen, viewer.server) != viewer.server)
            LetUserLook(viewer.hwndClient);
    const bool isUnwanted = std::exchange(areAllUnwanted, false);
    if (isUnwanted && environment.secureMode)
        endWhatScriptsHaveStarted();
    const bool isOver = isElsewhere || isUnwanted || !isAnyOnShow();
    // In secure mode he trusts no book, and what he has used stays so until he opens another.
    if (isElsewhere || isUnwanted || (isOver && !environment.secureMode))
        isUsed = false;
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
    NamedValueClear(environment.variablesFromAfar);
    for (const auto end : allEnds())
        end();
}

bool mayUntrustedScriptsRun() { return environment.secureMode || hasVisitBegun; }

void endAllWithNextMessage() { areAllUnwanted = true; }

void noteActOnVisit(VALUE book)
{
    isUsed = true;
    booksUsedEver.insert(bookPathOf(book));
}
bool isVisitUsed() { return isUsed; }
void forgetActsOnVisit() { isUsed = false; }
bool hasUserActedIn(const std::string& path) { return booksUsedEver.contains(path); }

}
