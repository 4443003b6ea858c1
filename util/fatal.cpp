// The report of internal errors that every library uses.

#include "util/config.h"

#include "platform/choose.h"
#include "platform/control.h"
#include "platform/process.h"
#include "platform/text.h"
#include "platform/window.h"
#include "util/runtimewindow.h"

namespace {

bool isLeaving = false;

}

void VellumiaFatal(const char* source, int line, int mayContinue)
{
    // He knows, and more boxes would only keep him.
    if (mayContinue && isLeaving)
        return;
    const std::string text = Format(mayContinue ? "A internal error has occurred in File '%s' line %d.\n"
                                                  "Please report this error.\n"
                                                  "Press OK to continue; Cancel to Exit Vellumia."
                                                : "A fatal error has occurred in File '%s' line %d.\n"
                                                  "Please restart Windows and try again.\n"
                                                  "Do not save other books before quitting.\n"
                                                  "A fatal error is usually an isolated incident and will not recur.",
                                    source ? source : "Unknown", line);
    const int answer =
        MessageBox(0, text.c_str(), "Vellumia", MB_SYSTEMMODAL | MB_ICONHAND | (mayContinue ? MB_OKCANCEL : MB_OK));
    if (mayContinue && answer != IDCANCEL)
        return;
    if (!mayContinue || !findRuntimeWindows().main)
        FatalAppExit("Vellumia:  Application Fatal Exit");
    isLeaving = true;
    PostQuitMessage(0);
}

void UserStaysAfterFatal() { isLeaving = false; }
