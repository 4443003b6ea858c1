// Start and end of a program.

#include "platform/process.h"

#include "platform/inner/made.h"
#include "platform/inner/queue.h"

namespace platform {

// Runs the entry between the start and end of Qt and the modules, undone in reverse order.
// Arguments are joined with blanks, without quotes, and the program's own name is left out.
int PlatformRun(int argc, char** argv, int (*entry)(HMODULE instance, const char* commandLine, int show))
{
    std::string line;
    for (int i = 1; i < argc; i++)
        line += (line.empty() ? "" : " ") + std::string(argv[i]);
    StartQt(argc, argv);
    AttachModules();
    const int code = entry(0, line.c_str(), 1);
    DetachModules();
    EndQt();
    return code;
}

}
