// How long the user bears scripts that he doesn't trust.

#include "runtime/shared/patience.h"

#include "platform/attention.h"
#include "platform/endrequest.h"
#include "runtime/shared/endingscripts.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/state.h"

namespace runtime {

bool mayHoldUp()
{
    constexpr int patience = 5;
    static bool wantsNoMore = false;  // until the reader ends: else he would be asked again and again
    if (!isForUntrustedScript())
        return true;
    const bool isLoggingOut = state.sessionEnds || HasLogoutWaited(std::chrono::seconds(0));
    if (!wantsNoMore && !isLoggingOut) {
        if (WindowsClosedInARow() < patience)
            return true;
        ForgetClosedWindows();
        const OnBehalf user(OnBehalf::OfUser);
        wantsNoMore = RuntimeMessageBox(RuntimeText::StopWindows, MB_YESNO | MB_ICONQUESTION) == IDYES;
        if (!wantsNoMore)
            return true;
    }
    stopUntrustedScripts();
    return false;
}

bool mayChangeState() { return !environment.isGuests || !IsUserElsewhere(); }

}
