/*
 * Offers tests a few calls into a loaded library and records what happens to it. The detach count
 * and the help log belong to the caller, and only pointers to them are kept, so they must stay
 * valid while they are set.
 */
#include "tests/plugins/module/module.h"

#include "platform/module.h"
#include "platform/window.h"

using namespace platform;

namespace {
int attached = 0;
int* detached = nullptr;
std::string* helpCommands = nullptr;
}

void WatchDetach(int* count) { detached = count; }

int AttachCount() { return attached; }

double Halve(double number) { return number / 2; }

int Execute(platform::HWND viewer, const char* statements)
{
    return int(SendMessage(viewer, RegisterWindowMessage("VLM_EXECUTE"), 0, reinterpret_cast<LPARAM>(statements)));
}

void WatchHelp(std::string* commands) { helpCommands = commands; }

// Logs the command and its data: command 1 with data 5 adds "1:5 ". For start, data is an address
// that receives 77, and nothing follows the colon; for keyword, the second pointer at data is
// logged as text.
platform::HWND ViewHelp(platform::HWND, const char*, uint32_t command, intptr_t data)
{
    constexpr uint32_t keyword = 13, start = 28;
    if (!helpCommands)
        return 0;
    *helpCommands += std::to_string(command) + ":";
    if (command == start)
        *reinterpret_cast<uint32_t*>(data) = 77;
    else
        *helpCommands += command == keyword ? reinterpret_cast<const char**>(data)[1] : std::to_string(data);
    *helpCommands += " ";
    return 1;
}

int TestModuleEntry(platform::HMODULE, uint32_t reason)
{
    if (reason == platform::DLL_PROCESS_ATTACH)
        attached++;
    else if (reason == platform::DLL_PROCESS_DETACH && detached)
        ++*detached;
    return 1;
}
