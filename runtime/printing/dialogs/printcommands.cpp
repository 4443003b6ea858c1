// The commands "Print Setup", "Print Pages" and "Print Report". After a preview the dialog comes back.

#include "runtime/dialogs/commanddialogs.h"

#include "common/guards.h"
#include "runtime/printing/inner/printdialogs.h"
#include "runtime/printing/inner/printjob.h"
#include "runtime/shared/state.h"
#include "runtime/shared/viewer.h"

namespace runtime {

void runPrintSetupCommand(HWND owner) { PrintSetupDialog(owner); }

bool PrintCommand(VIEWER& viewer, PrintKind kind)
{
    if (state.previewing || jobIsActive())
        return false;
    const SettingsInUse inUse;
    const AtExit save(saveChangedSettings);
    std::optional<MouseSetAside> mouse;
    std::vector<HWND> hidden;
    const AtExit showAgain([&] {
        for (const HWND frame : hidden)
            ShowWindow(frame, SW_SHOWNA);
    });

    for (HWND owner = viewer.hwndFrame;; owner = mainViewer().hwndFrame) {
        const PrintChoice choice = (kind == PrintKind::Pages ? runPrintPagesDialog : runPrintReportDialog)(owner);
        if (choice == PrintChoice::Cancel || viewer.closed)
            return false;
        if (!mouse)
            mouse.emplace(viewer);
        if (choice == PrintChoice::Print) {
            const WaitCursor wait;
            UpdateWindow(viewer.hwndClient);
            PrintJob(owner);
            return true;
        }
        for (const VIEWER& other : Viewers(ViewersVisible | ViewersButMain))
            ShowWindow(hidden.emplace_back(other.hwndFrame), SW_HIDE);
        RunPreview();
    }
}

}
