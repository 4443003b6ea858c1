#include "tests/plugins/module/module.h"

#include "platform/module.h"
#include "platform/window.h"

using namespace platform;

namespace {
int attached = 0;
int* detached = nullptr;
}

void WatchDetach(int* count) { detached = count; }

int AttachCount() { return attached; }

double Halve(double number) { return number / 2; }

int Execute(platform::HWND viewer, const char* statements)
{
    return int(SendMessage(viewer, RegisterWindowMessage("VLM_EXECUTE"), 0, reinterpret_cast<LPARAM>(statements)));
}

int TestModuleEntry(platform::HMODULE, uint32_t reason)
{
    if (reason == platform::DLL_PROCESS_ATTACH)
        attached++;
    else if (reason == platform::DLL_PROCESS_DETACH && detached)
        ++*detached;
    return 1;
}
