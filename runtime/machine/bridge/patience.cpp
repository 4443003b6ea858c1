// How long the user bears scripts that he doesn't trust.

#include "runtime/shared/patience.h"

#include "platform/attention.h"
#include "platform/endrequest.h"
#include "platform/window.h"
#include "runtime/shared/endingscripts.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/state.h"

namespace runtime {

bool mayHoldUp()
{
    constexpr int patience = 5;
    const bool isLoggingOut = state.sessionEnds || HasLogoutWaited(std::chrono::seconds(0));
    if (!(WindowsClosedInARow() >= patience || isLoggingOut) || !isForUntrustedScript())
        return true;
    const auto wantsNoMore = [] {
        ForgetClosedWindows();
        const OnBehalf user(OnBehalf::OfUser);
        return RuntimeMessageBox(RuntimeText::StopWindows, MB_YESNO | MB_ICONQUESTION) == IDYES;
    };
    if (!isLoggingOut && !wantsNoMore())
        return true;
    stopUntrustedScripts();
    return false;
}

void noteClosedByUser(bool hasComeSoon) { CountClosedWindow(hasComeSoon); }

bool mayChangeState() { return !environment.isGuests || !IsUserElsewhere(); }

}
