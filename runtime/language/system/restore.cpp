// "restore system": what scripts have set in the runtime becomes as it was at the start.

#include "base/display/view.h"
#include "common/guards.h"
#include "generated/scriptmessage.h"
#include "pcode/routinecalls.h"
#include "platform/window.h"
#include "runtime/books/books.h"
#include "runtime/books/clipcommands.h"
#include "runtime/books/saving.h"
#include "runtime/books/systembooks.h"
#include "runtime/language/inner/timers.h"
#include "runtime/machine/bridge.h"
#include "runtime/machine/variables.h"
#include "runtime/programs/dde.h"
#include "runtime/programs/translation.h"
#include "runtime/shared/endingscripts.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/geometry.h"
#include "runtime/viewers/needs.h"
#include "runtime/viewers/viewerwindows.h"

namespace runtime {
namespace {

// Both ways of clearing up in this file share this part: the script command and the end of what
// scripts have started.
void restoreSettings()
{
    // Emptying the defaults also wipes their font, so the starting font has to be set afterwards.
    state.newObjectDefaults = {};
    state.newObjectDefaults.font = startFont();
    state.centered = state.busy = false;
    state.changesDb = state.historyRecord = true;
    state.passwords = {};
    SetAllViewersCursor(CursorCode::Default);
}

// These two answer whether the page looks different for it.

bool showHotwords()
{
    // The exchange sets the flag and tells its old value in one step. If hotwords were shown
    // already, the viewers are left alone and no redraw is asked for.
    if (std::exchange(state.hotwordsShown, true))
        return false;
    SetAllViewersDisplayState(DISPLAY_SET | DISPLAY_HOTWORDS_SHOWN, 1);
    return true;
}

bool scrollHome(VIEWER& viewer)
{
    const bool wasScrolled = viewer.scrollX != 0 || viewer.scrollY != 0;
    if (wasScrolled)
        CentreViewerOn(viewer, {});
    return wasScrolled;
}

// The store of system variables may not exist yet; then there is nothing to clear. The store
// itself stays and only its contents go.
void dropVariables()
{
    if (environment.systemVariables)
        NamedValueClear(environment.systemVariables);
}

// First everything is reset, then the user's startup settings are read over it. The other way
// round the reset would wipe them.
void restoreSystem()
{
    restoreSettings();
    // Both calls stand on their own and not in one || expression, which would skip the scrolling
    // whenever the hotwords had come back.
    const bool hotwordsCame = showHotwords(), wasScrolled = scrollHome(mainViewer());
    RemoveAllTranslations(0);
    DdeCloseConversations({}, DdeClose::All);
    UnloadScriptDlls();
    SetSystemBooks(emptyValue);
    dropVariables();
    {
        // The block limits how long the code acts for the user: just while the settings are read,
        // not for the message to the page below.
        const OnBehalf whose(OnBehalf::OfUser);
        ReadStartupSettings(SettingsToRead::AfterReset);
    }
    // The redraw waits until all settings are in place, so the page is painted once. UpdateWindow
    // paints it now, before the page hears of the reset.
    if (hotwordsCame || wasScrolled) {
        InvalidateRect(mainViewer().hwndClient, nullptr, false);
        UpdateWindow(mainViewer().hwndClient);
    }
    // The page is told last, when its handlers find the system already restored, and not at all if
    // a step above raised an error.
    if (!environment.severity)
        tellObject(currentViewer(), currentViewer().pageRef, ScriptMessage::SystemRestored);
}

}

BUILTIN(RestoreSystem, restoreSystem)

void endWhatScriptsHaveStarted()
{
    // Nor do those that hear of it start anything anew.
    const Replaced untold(environment.noScripts, true);
    // The guard above covers all the steps that follow, and ends with the function.
    dropSystemBooksOfScripts();
    stopTimersOfScripts();
    FreeDeferredCalls();
    RemoveAllTranslations(0);
    dropVariables();
    closeClips();
    restoreSettings();
    environment.suspendMessages = 0;  // else no button would answer any more
}

}
