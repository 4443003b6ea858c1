// "restore system": what scripts have set in the runtime becomes as it was at the start.

#include "base/display/view.h"
#include "generated/scriptmessage.h"
#include "pcode/routinecalls.h"
#include "platform/window.h"
#include "runtime/interp/bridge.h"
#include "runtime/interp/environment.h"
#include "runtime/interp/reach.h"
#include "runtime/interp/variables.h"
#include "runtime/services/saving.h"
#include "runtime/services/systembooks.h"
#include "runtime/shell/dde.h"
#include "runtime/shell/geometry.h"
#include "runtime/shell/needs.h"
#include "runtime/shell/state.h"
#include "runtime/shell/storecalls.h"
#include "runtime/shell/translation.h"
#include "runtime/shell/viewerwindows.h"

using shell::state;

namespace interp {

namespace {

// Puts settings, windows, variables, conversations and libraries back in one go when a script asks
// for it. restoreSystem first resets and clears, then reads the startup settings, so that these
// are not wiped again. Only afterwards does it repaint, if hotwords or scrolling changed the page,
// and tell the page.
void restoreSettings()
{
    state.newObjectDefaults = {};
    // Must follow the line above, which empties the font along with the other defaults.
    state.newObjectDefaults.font = shell::startFont();
    state.centered = state.busy = false;
    state.changesDb = offersToSaveFromAfar = state.historyRecord = true;
    state.passwords = {};
}

// These two answer whether the page looks different for it.

bool showHotwords()
{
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

void restoreSystem()
{
    restoreSettings();
    // Both calls are made in any case; joining them with || would skip the scrolling once hotwords
    // had come.
    const bool hotwordsCame = showHotwords(), wasScrolled = scrollHome(mainViewer());
    RemoveAllTranslations(0);
    DdeCloseConversations({}, DdeClose::All);
    UnloadScriptDlls();
    SetSystemBooks(emptyValue);
    if (environment.systemVariables)
        NamedValueClear(environment.systemVariables);
    {
        // While this object lives, the reading counts as the user's, even if a book from afar
        // asked for the restore.
        const OnBehalf whose(OnBehalf::OfUser);
        ReadStartupSettings(SettingsToRead::AfterReset);
    }
    if (hotwordsCame || wasScrolled) {
        InvalidateRect(mainViewer().hwndClient, nullptr, false);
        UpdateWindow(mainViewer().hwndClient);
    }
    SetAllViewersCursor(CursorCode::Default);
    // The page is not told while an error is pending.
    if (!environment.severity)
        tellObject(currentViewer(), currentViewer().pageRef, ScriptMessage::SystemRestored);
}

}

BUILTIN(RestoreSystem, restoreSystem)

}
