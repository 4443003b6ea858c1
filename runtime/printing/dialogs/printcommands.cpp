// The commands "Print Setup", "Print Pages" and "Print Report". After a preview the dialog comes back.

#include "runtime/dialogs/commanddialogs.h"

#include "common/guards.h"
#include "platform/input.h"
#include "platform/window.h"
#include "runtime/printing/inner/printdialogs.h"
#include "runtime/printing/inner/printjob.h"
#include "runtime/shared/state.h"
#include "runtime/shared/viewer.h"

#include <utility>

namespace runtime {

void runPrintSetupCommand(HWND owner) { PrintSetupDialog(owner); }

bool PrintCommand(VIEWER& viewer, PrintKind kind)
{
    if (state.previewed || jobIsActive())
        return false;
    const SettingsInUse inUse;
    const AtExit save(saveChangedSettings);
    std::optional<MouseSetAside> mouse;
    bool isPreviewed = false;
    std::vector<HWND> hidden;
    const HWND typesIn = GetFocus(), main = mainViewer().hwndFrame;
    const bool isMainShown = IsWindowVisible(main);  // not by a book that shows others in its place
    const auto showAgain = [&] {
        if (!std::exchange(isPreviewed, false))
            return;
        for (const HWND frame : std::exchange(hidden, {}))
            ShowWindow(frame, SW_SHOWNA);
        // The main window has the keys since the one that had them was hidden.
        if (IsWindow(typesIn) && GetActiveWindow() == main)
            SetFocus(typesIn);
        if (!isMainShown)
            ShowWindow(main, SW_HIDE);
    };
    const AtExit atLast(showAgain);

    for (HWND owner = viewer.hwndFrame; !viewer.closed; owner = mainViewer().hwndFrame) {
        const PrintChoice choice = (kind == PrintKind::Pages ? runPrintPagesDialog : runPrintReportDialog)(owner);
        if (choice == PrintChoice::Cancel || viewer.closed)
            return false;
        if (!mouse)
            mouse.emplace(viewer);
        if (choice == PrintChoice::Print) {
            showAgain();
            const WaitCursor wait;
            UpdateWindow(viewer.hwndClient);
            PrintJob(viewer.hwndFrame);
            return true;
        }
        for (const VIEWER& other : Viewers(ViewersVisible | ViewersButMain))
            ShowWindow(hidden.emplace_back(other.hwndFrame), SW_HIDE);
        isPreviewed = true;
        SetCurrentViewer(&viewer);  // hiding its window has brought up the main one
        RunPreview();
    }
    return false;
}

}
