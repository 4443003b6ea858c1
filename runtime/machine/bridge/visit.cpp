#include "runtime/shared/visit.h"

#include "runtime/shared/endingscripts.h"

#include <utility>
#include <vector>

namespace runtime {
namespace {

std::vector<void (*)()>& allEnds()
{
    static std::vector<void (*)()> ends;
    return ends;
}

bool hasActed = false;        // the user, and no script has printed or led him elsewhere since
bool areAllUnwanted = false;  // he has stopped the scripts

}

EndOfVisit::EndOfVisit(void (*end)()) { allEnds().push_back(end); }

void endVisit()
{
    for (const auto end : allEnds())
        end();
}

void endAllWithNextMessage() { areAllUnwanted = environment.isGuests; }

void noticeLeaving()
{
    if (std::exchange(areAllUnwanted, false))
        endWhatScriptsHaveStarted();
}

void noticeArrival()
{
    noticeLeaving();
    letRunningScriptFinish();
}

void noteActOnVisit() { hasActed = true; }
bool takeActOnVisit() { return std::exchange(hasActed, false); }

}
