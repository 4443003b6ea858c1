// A print job: one document of the printer. The program's windows are disabled while it lasts,
// and a dialog lets the user cancel it. There is one at a time.
#pragma once

#include "runtime/printing/inner/printsheet.h"
#include "runtime/shared/mouse.h"

namespace runtime {

// A whole job, for dialogs and the preview.
void PrintJob(HWND owner);

// False: it could not be started.
bool PrintJobStart(std::unique_ptr<PrinterDevice> printer, HWND owner);
// What the settings select, on sheets that count from 1. NotFound: that is nothing.
Status PrintJobPages(const ClonedView& view, int mostPages = PageSelection::noLimit);
Status ejectSheet();
// The document is kept unless it was cancelled or a sheet has failed.
void PrintJobEnd();

// In a box. A script that wants none asks for the number: where it prints lists at night, nobody would close one.
void tellPrintFailure(ErrorCode code);

bool jobIsActive();
// Between two cells or rows. On the printer's sheet it reads the program's messages, so scripts may run.
bool userCancels(const Sheet& sheet);

// The viewer ignores the mouse for as long as this lives.
class [[nodiscard]] MouseSetAside {
public:
    explicit MouseSetAside(VIEWER& viewer);
    ~MouseSetAside();
    MouseSetAside(const MouseSetAside&) = delete;
    MouseSetAside& operator=(const MouseSetAside&) = delete;

private:
    VIEWER* viewer_;
    ViewerMode before_;
};

}
