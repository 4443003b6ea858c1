// Writes the compiler's trace.

#include "compiler/inner/trace.h"

#include "platform/process.h"
#include "platform/settings.h"

#include <cstdarg>
#include <cstdio>

using namespace platform;

namespace compiler {

void compAnnotate(uint16_t mask, const char* format, ...)
{
    if (!(mask & debugMask))
        return;
    char text[256];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);

    // Any other number would be a file that the system has opened for itself.
    static const int sink = GetProfileInt("Vellumia", "DebugAUX", 0);
    if (sink == 1 || sink == 2) {
        std::FILE* const file = sink == 1 ? stdout : stderr;
        std::fprintf(file, "%s\n", text);
        std::fflush(file);
    } else {
        OutputDebugString(text);
        OutputDebugString("\r\n");
    }
    // Who reads along must not lose lines.
    Sleep(1);
}

}
