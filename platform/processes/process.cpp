// Start and end of a program.

#include "platform/process.h"

#include "platform/choose.h"
#include "platform/inner/made.h"
#include "platform/inner/path.h"
#include "platform/inner/program.h"
#include "platform/inner/queue.h"
#include "platform/inner/shared.h"
#include "platform/inner/tree.h"
#include "platform/module.h"

#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>

namespace platform {
namespace {

std::string commandLine;
uint32_t uiThread;

// As the program that started this one asked for.
int takeShowState()
{
    const char* value = std::getenv("VELLUMIA_SHOW");
    const int show = value ? std::atoi(value) : 1;
    unsetenv("VELLUMIA_SHOW");  // it isn't meant for programs started from here
    return show;
}

}

int PlatformRun(int argc, char** argv, int (*entry)(HMODULE instance, const char* commandLine, int show))
{
    uiThread = GetCurrentThreadId();
    const int show = takeShowState();
    std::signal(SIGCHLD, SIG_DFL);  // if whoever has started us ignores it, the kernel tells nobody how programs end
    // A file that may not grow any more is a full disk. Not ignored, as programs that we start would inherit that.
    std::signal(SIGXFSZ, [](int) {});
    StartQt(argc, argv);  // takes out what is for Qt
    commandLine = joinCommandLine(argc, argv);
    AttachModules();
    if (FolderPath(Folder::RunTime).empty())
        FatalAppExit("Vellumia can't start: the folder " + NameOfRunTimeFolder()
                     + " can't be made, or belongs to somebody else.");
    const int code = entry(GetModuleHandle(nullptr), commandLine.c_str(), show);
    DetachModules();
    EndQt();
    return code;
}

bool HasDisplay() { return desktopFrames(); }

void CallOnUiThread(const std::function<void()>& call)
{
    if (uiThread == 0 || uiThread == GetCurrentThreadId())
        call();
    else
        CallIn(uiThread, call);
}

void FatalAppExit(std::string_view text)
{
    try {
        MessageBox(0, std::string(text).c_str(), nullptr, MB_SYSTEMMODAL | MB_ICONHAND);
    } catch (...) {
        // A script error in some other window doesn't hold up the end.
    }
    std::fflush(nullptr);
    _exit(1);
}

}
