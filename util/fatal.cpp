// The report of internal errors that every library uses.

#include "util/config.h"

#include "platform/process.h"
#include "platform/text.h"

#include <cstdio>

void VellumiaFatal(const char* source, int line, int mayContinue)
{
    const std::string text = Format(mayContinue ? "A internal error has occurred in File '%s' line %d.\n"
                                                  "Please report this error.\n"
                                                  "Press OK to continue; Cancel to Exit Vellumia."
                                                : "A fatal error has occurred in File '%s' line %d.\n"
                                                  "Please restart Windows and try again.\n"
                                                  "Do not save other books before quitting.\n"
                                                  "A fatal error is usually an isolated incident and will not recur.",
                                    source ? source : "Unknown", line);
    std::fprintf(stderr, "%s\n", text.c_str());
    if (!mayContinue)
        FatalAppExit("Vellumia:  Application Fatal Exit");
}
