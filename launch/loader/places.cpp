// Looks for installed versions: where the registry says, then beside the loader.

#include "launch/loader/inner/places.h"

#include "platform/file.h"
#include "platform/module.h"
#include "platform/separators.h"
#include "platform/settings.h"
#include "util/config.h"

namespace loader {

// Finds the folders and files of installed versions, and reads their settings. The path helpers at
// the top work on text alone; isFile is what asks the disk. FindLoadIni and
// FindCurrentVersionFolder build candidates with them, in order of preference, and take the first
// that exists.
std::string joinPath(std::string_view folder, std::string_view name)
{
    if (name.starts_with('\\'))
        name.remove_prefix(1);
    // An empty folder adds no separator, so the name stays relative.
    return std::string(folder) + (folder.empty() || EndsInSeparator(folder) ? "" : "\\") + std::string(name);
}

std::string withoutLastPart(std::string_view path)
{
    const size_t end = FindLastSeparator(path);
    // A colon is kept, a backslash isn't: "C:\A\B.EXE" gives "C:\A", but "C:B.EXE" gives "C:".
    return end == path.npos ? "" : std::string(path.substr(0, end + (path[end] == ':')));
}

bool isBareName(std::string_view name) { return FindLastSeparator(name) == name.npos; }

bool isFile(const std::string& path)
{
    const uint32_t attributes = GetFileAttributes(path);
    return attributes != INVALID_FILE_ATTRIBUTES && !(attributes & FILE_ATTRIBUTE_DIRECTORY);
}

std::string appPathsKey(std::string_view program)
{
    return joinPath(R"(HKEY_LOCAL_MACHINE\Software\Microsoft\Windows\CurrentVersion\App Paths)", program);
}

std::string FindLoadIni(HMODULE instance, const std::string& programKey)
{
    // The first folder with the file wins. An empty one is skipped, as the bare name would then be
    // looked for in the current folder.
    for (const std::string& folder :
         {withoutLastPart(RegDefault(programKey.c_str())), withoutLastPart(GetModuleFileName(instance)),
          joinPath(GetWindowsDirectory(), "bris\\runtime")})
        if (const std::string path = joinPath(folder, loadIniName); !folder.empty() && isFile(path))
            return path;
    // As a bare name, the profile functions look for it in the Windows folder.
    return loadIniName;
}

std::string FindCurrentVersionFolder(HMODULE instance)
{
    const std::string ownFolder = withoutLastPart(GetModuleFileName(instance));
    // Both places are tried for the first program before the second is considered.
    for (const char* program : {"VL90.EXE", "VL90RUN.EXE"})
        for (const std::string& path : {RegDefault(appPathsKey(program).c_str()), joinPath(ownFolder, program)})
            if (isFile(path))
                return withoutLastPart(path);
    return {};
}

std::string setting(const char* section, const std::string& key)
{
    char value[MAX_PATH + 1] = "";
    STATUS status = 0;
    GetConfigString(&status, section, key.c_str(), "", value, sizeof value, CONFIG_ALL, CONFIG_ALL, nullptr, nullptr);
    // A failure and a missing setting look the same to the caller: empty. The configuration must
    // be initialized before, as currentProgram does.
    return status == 0 ? value : "";
}

}
