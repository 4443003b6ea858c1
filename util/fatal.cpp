// The report of internal errors that every library uses.

#include "util/config.h"

#include <cstdio>
#include <cstdlib>

void VellumiaFatal(const char* source, int line, int mayContinue)
{
    if (!source)
        source = "Unknown";
    if (mayContinue) {
        std::fprintf(stderr, "Vellumia: A internal error has occurred in File '%s' line %d.\n", source, line);
        return;
    }
    std::fprintf(stderr, "Vellumia: A fatal error has occurred in File '%s' line %d.\n", source, line);
    std::_Exit(3);
}
