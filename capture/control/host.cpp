// The library's start: the program that has loaded it decides where its settings lie.

#include "capture/inner/worker.h"
#include "platform/choose.h"
#include "platform/file.h"
#include "platform/module.h"
#include "platform/separators.h"
#include "platform/settings.h"
#include "platform/text.h"
#include "util/config.h"

#include <thread>

namespace capture {
namespace {

struct Host {
    const char *program, *iniName, *author, *reader;
};
constexpr Host knownHosts[] = {
    {"VL89MAIN", "Mentavo.ini", "VL89.EXE", "VL89RUN.EXE"},
    {"VL89ATH", "Mentavo.ini", "VL89.EXE", "VL89RUN.EXE"},
    {"Mentavo90", "Mentavo90.ini", "VL90.EXE", "VL90RUN.EXE"},
};
constexpr const char* installers[] = {"regsvr32", "IsRegSpy", "SARegSpy"};

bool ownsSettings = false;

std::string folderOf(const std::string& path)
{
    return path.substr(0, std::min(FindLastSeparator(path, "\\/"), path.size()));
}

// Where the registry says that it is, else beside the module. "" when neither program is installed.
std::string FindProgramFolder(HMODULE module, const std::string& first, const std::string& second)
{
    const std::string paths = "HKEY_LOCAL_MACHINE\\Software\\Microsoft\\Windows\\CurrentVersion\\App Paths\\";
    for (const std::string& program : {first, second})
        for (const std::string& path :
             {RegDefault((paths + program).c_str()), folderOf(GetModuleFileName(module)) + "\\" + program})
            if (!(GetFileAttributes(path) & FILE_ATTRIBUTE_DIRECTORY))  // what is missing has all bits
                return folderOf(path);
    return "";
}

bool attach(HMODULE module)
{
    // The system's own programs, under whatever name, have their settings already.
    if (GetModuleHandle("VLRUN.DLL"))
        return true;
    const std::string path = GetModuleFileName(0), file = path.substr(path.find_last_of("\\/:") + 1);
    const auto isHost = [&](const char* name) { return AsciiCompare(file.substr(0, file.rfind('.')), name) == 0; };
    const Host* const host = std::ranges::find_if(knownHosts, isHost, &Host::program);
    const bool isKnown = host != std::end(knownHosts);
    const std::string installed =
        isKnown ? FindProgramFolder(module, host->author, host->reader) : GetCurrentDirectory();
    if (path.empty() || installed.empty())
        return false;
    if (!isKnown && std::ranges::none_of(installers, isHost))
        MessageBox(0, ("Unknown Executable: '" + file + "'").c_str(), "MimrecAnalyzer", MB_OK);
    STATUS ignored = 0;
    InitConfig(&ignored, 0, installed.c_str(), 0, folderOf(path).c_str(), isKnown ? host->iniName : nullptr);
    ownsSettings = true;
    return true;
}

// A worker that was aborted needs a moment to notice.
void detach()
{
    constexpr int longestWait = 1000;
    for (int waited = 0; LibraryUse::count > 0 && waited < longestWait; waited++)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    if (std::exchange(ownsSettings, false))
        ShutdownConfig();
}

}

}

int AnalyzerEntry(HMODULE module, uint32_t reason)
{
    if (reason == DLL_PROCESS_DETACH)
        capture::detach();
    return reason != DLL_PROCESS_ATTACH || capture::attach(module);
}
