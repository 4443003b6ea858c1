// A print job: one document of the printer. The program's windows are disabled while it lasts,
// and a dialog lets the user cancel it. There is one at a time.
#pragma once

#include "runtime/services/inner/printsheet.h"
#include "runtime/shell/mouse.h"

namespace printing {

class PrintJob {
public:
    // Null: it could not be started.
    static std::unique_ptr<PrintJob> start(std::unique_ptr<Printer> printer, HWND owner);
    static bool isActive();
    // The document is kept unless it was cancelled or a sheet has failed.
    ~PrintJob();
    PrintJob(const PrintJob&) = delete;
    PrintJob& operator=(const PrintJob&) = delete;

    // What the settings select, on sheets that count from 1. NotFound: that is nothing.
    Status printSelection(int mostPages = PageSelection::noLimit);
    Status ejectSheet();

private:
    explicit PrintJob(std::unique_ptr<Printer> printer) : printer_(std::move(printer)) {}
    Status printSheets(Printout& printout, CDBID view);
    Status checked(int spoolerAnswer);

    std::unique_ptr<Printer> printer_;
    bool failed_ = false;
};

// The viewer ignores the mouse for as long as this lives.
class [[nodiscard]] MouseSetAside {
public:
    explicit MouseSetAside(VIEWER& viewer);
    ~MouseSetAside();
    MouseSetAside(const MouseSetAside&) = delete;
    MouseSetAside& operator=(const MouseSetAside&) = delete;

    // False: a script of the page has refused.
    explicit operator bool() const { return !refused_; }

private:
    VIEWER* viewer_;
    ViewerMode before_;
    bool refused_;
};

// Whether the user has cancelled the job that runs.
bool jobIsCancelled();
// A whole job, for dialogs and the preview.
void printNow(HWND owner);

}
