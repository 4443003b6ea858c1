// Files in the folders of the system: temporary ones, and those that are looked for there.

#include "util/systemfolders.h"

#include "platform/companionfile.h"
#include "platform/file.h"
#include "platform/separators.h"
#include "util/inner/files.h"
#include "util/inner/paths.h"

using namespace util;

// Finds places for files and hands out their paths. The search for a named file tries the base
// path or the name as given, then falls back on the folder that GetSystemDirectoryOld derives; the
// search for a library prefers the folder of its base path to those of the program. Both turn
// their finds into long names. A path that is too long for the buffer is not cut.
int GetTemporaryFileName(const char* prefix, char* buffer, uint32_t size)
{
    const std::string folder = GetTempPath();
    std::string name = GetTempFileName(folder, prefix);
    const bool made = !folder.empty() && !name.empty();
    if (!made)
        name = folder + prefix + "0.TMP";
    if (name.size() < size) {
        CopyText(buffer, size, name);
        return made;
    }
    // The file is on the disk by now, and a caller who gets no name could not remove it.
    if (made)
        DeleteFile(name);
    CopyText(buffer, size, "");
    return 0;
}

uint32_t GetSystemDirectoryOld(char* buffer, uint32_t size)
{
    const std::string folder = GetSystemDirectory();
    if (folder.empty() || folder.size() >= MAX_PATH)
        return uint32_t(folder.size());
    const size_t parent = folder.rfind('\\');
    // With "C:\Windows\System32" the last separator is at 10, so the result has 10 + 8 = 18
    // characters and needs a size of 19 for the closing null.
    const bool fits = parent != folder.npos && parent + 8 < size;
    return CopyText(buffer, size, fits ? folder.substr(0, parent + 1) + "SYSTEM\\" : "");
}

int FileInWinPath(const char* name, const char* basePath, char* buffer)
{
    if (isUrl(name))
        return 0;
    std::string found;
    const size_t separator = FindSeparator(name, 0, "\\/:");
    if (separator == std::string_view::npos) {
        std::string place = basePath ? basePath : "";
        if (const size_t end = FindLastSeparator(place); end != place.npos && end > 0)
            place.resize(end + 1);
        if (!place.empty() && std::string_view("\\/:").find(place.back()) == std::string_view::npos)
            place += '\\';
        found = findFile(nullptr, place + name, false);
    } else if (fileExists(name) == FILE_DONE) {
        found = name;
    }
    if (found.empty()) {
        char folder[MAX_PATH];
        GetSystemDirectoryOld(folder, sizeof folder);
        found = GetFullPathName(folder + std::string(separator == std::string_view::npos ? name : name + separator));
        if (fileExists(found) != FILE_DONE)
            return 0;
    }
    found = GetLongPathName(found);
    // Tested after the change to the long name, which can be longer than what was found.
    if (found.empty() || found.size() >= MAX_PATH)
        return 0;
    CopyText(buffer, MAX_PATH, found);
    return 1;
}

std::string findLibraryFile(const std::string& name, const std::string& basePath)
{
    const std::string folder = WithoutFileName(basePath);
    const bool isBare = FindLastSeparator(name) == name.npos;
    std::string found = isBare && !folder.empty() ? SearchPath(nullptr, folder + name) : "";
    // A refused find is overwritten even when the second search yields nothing, so it never
    // becomes the result.
    if (found.empty() || IsLeftByStranger(found, basePath))
        found = SearchPath(ProgramFolders().c_str(), name);
    return found.empty() ? "" : GetLongPathName(found);
}
