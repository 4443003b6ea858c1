// How long the user bears scripts that he doesn't trust.

#include "runtime/shared/patience.h"

#include "base/model/viewer.h"
#include "platform/attention.h"
#include "platform/endrequest.h"
#include "runtime/shared/endingscripts.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/state.h"
#include "runtime/shared/visit.h"

namespace runtime {
namespace {

bool hasClosedSeveral()
{
    constexpr int patience = 3;
    return WindowsClosedInARow() >= patience;
}

}

bool mayHoldUp()
{
    const bool isLoggingOut = state.sessionEnds || HasLogoutWaited(std::chrono::seconds(0));
    if (!(hasClosedSeveral() || isLoggingOut) || !isForUntrustedScript())
        return true;
    CountClosedWindow();  // as long as it goes on trying
    endUnwantedScripts();
    return false;
}

void noteClosedByUser(bool hasComeSoon)
{
    CountClosedWindow(hasComeSoon);
    if (hasClosedSeveral())
        endUnwantedScripts();
}

bool mayChangeState(ViewerState wanted)
{
    // A window that goes as soon as the user has brought it back can't be closed. One that fills the screen now and
    // then takes what he types in other programs, or in his own book.
    return !mayUntrustedScriptsRun()
        || (!IsUserElsewhere() && !isUserWithOthers() && (wanted == ViewerState::Normal || MayIntrude()));
}

}
