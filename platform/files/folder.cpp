// The folders that the system and its users have: where programs lie, where
// settings and temporary files go.

#include "platform/file.h"
#include "platform/inner/path.h"
#include "platform/inner/shared.h"
#include "platform/separators.h"

#include <dlfcn.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <mutex>

namespace platform {
namespace {

namespace fs = std::filesystem;

// A variable that isn't set and one that is empty look the same to the callers.
std::string variable(const char* name)
{
    const char* value = std::getenv(name);
    return value ? value : "";
}

// A variable of the desktop's; relative folders don't count.
std::string desktopFolder(const char* name, const std::string& otherwise)
{
    const std::string value = variable(name);
    return value.starts_with('/') ? value : otherwise;
}

// Returns the path even if the folder couldn't be made, so that a failure shows only when the
// folder is used. Slashes at the end go, since callers append "/" and compare paths as text; "/"
// itself stays.
std::string made(std::string path)
{
    while (path.size() > 1 && path.ends_with('/'))
        path.pop_back();
    std::error_code ignored;
    fs::create_directories(path, ignored);
    return path;
}

// Other users could put their own sockets and locks into a folder that they own.
std::string privateFolder(const std::string& path)
{
    made(fs::path(path).parent_path());
    // The result doesn't matter, as the folder may be there from before. What counts is the check
    // that follows.
    mkdir(path.c_str(), 0700);
    struct stat state;
    // lstat doesn't follow links, so a link is refused even if it leads to a folder of the user's
    // own. A folder of his with mode 0755 is narrowed to 0700, and only if that fails is it
    // refused.
    if (lstat(path.c_str(), &state) != 0 || !S_ISDIR(state.st_mode) || state.st_uid != getuid()
        || ((state.st_mode & 0077) != 0 && chmod(path.c_str(), 0700) != 0)) {
        SetLastError(ERROR_ACCESS_DENIED);
        return {};
    }
    return path;
}

// Some folders lie in others and ask FolderPath for them: System asks for Windows, and Windows for
// Local. This must never form a circle, since call_once would then wait for itself.
std::string findFolder(Folder folder)
{
    // One variable moves everything that belongs to the user.
    const std::string moved = variable("VELLUMIA_HOME");
    const std::string home = variable("HOME");
    switch (folder) {
    case Folder::Program: {
        Dl_info info;
        // Asks which loaded module holds FolderPath, so the answer is the folder of that module,
        // which needn't be that of the started program. canonical resolves links; if it fails, the
        // path is empty.
        if (dladdr(reinterpret_cast<const void*>(&FolderPath), &info) == 0)
            return {};
        std::error_code failed;
        return fs::canonical(info.dli_fname, failed).parent_path();
    }
    case Folder::Roaming:
        return made(moved.empty() ? desktopFolder("XDG_CONFIG_HOME", home + "/.config") : moved + "/config");
    case Folder::Local:
        return made(moved.empty() ? desktopFolder("XDG_DATA_HOME", home + "/.local/share") : moved + "/data");
    case Folder::Common: {
        // The variable lists several folders, and the first one counts: "/etc/a:/etc/b" gives
        // "/etc/a". Unlike the user's folders this one isn't made, so it may be missing.
        const std::string folders = desktopFolder("XDG_CONFIG_DIRS", "/etc/xdg");
        return folders.substr(0, folders.find(':'));
    }
    case Folder::Windows:
        return made(FolderPath(Folder::Local) + "/Vellumia/Windows");
    case Folder::System:
        return made(FolderPath(Folder::Windows) + "/System32");
    case Folder::Fonts:
        return made(FolderPath(Folder::Local) + "/fonts");
    case Folder::Temporary:
        return made(moved.empty() ? desktopFolder("TMPDIR", "/tmp") : moved + "/temporary");
    case Folder::RunTime:
        return privateFolder(NameOfRunTimeFolder());
    }
    return {};
}

std::string shownFolder(Folder folder)
{
    const std::string path = FolderPath(folder);
    return path.empty() ? path : DrivePath(path);
}

}

// Only works out the name and leaves making and checking the folder to
// FolderPath(Folder::RunTime).
std::string NameOfRunTimeFolder()
{
    if (const std::string moved = variable("VELLUMIA_HOME"); !moved.empty())
        return moved + "/run";
    const std::string session = desktopFolder("XDG_RUNTIME_DIR", "");
    // The temporary folder may be shared by all users, so the user's number keeps their folders
    // apart, as in "/tmp/vellumia-1000".
    return !session.empty() ? session + "/vellumia"
                            : FolderPath(Folder::Temporary) + "/vellumia-" + std::to_string(getuid());
}

// Found once for a process: paths are resolved often, and a folder that moved
// under way would part what belongs together.
std::string FolderPath(Folder folder)
{
    // RunTime has to stay the last of the enumeration, as it gives the size of both arrays.
    static std::string paths[size_t(Folder::RunTime) + 1];
    static std::once_flag found[size_t(Folder::RunTime) + 1];
    const size_t index = size_t(folder);
    // Each folder has a flag of its own, which lets findFolder ask for another one while it runs.
    // An empty answer is kept as well: a folder that wasn't found isn't looked for again.
    std::call_once(found[index], [&] { paths[index] = findFolder(folder); });
    return paths[index];
}

std::string GetTempPath()
{
    const std::string path = shownFolder(Folder::Temporary);
    // The root of a drive already ends in "\", and any other folder gets one, so callers can
    // append a name directly.
    return EndsInSeparator(path) ? path : path + "\\";
}

std::string GetSystemDirectory() { return shownFolder(Folder::System); }

std::string GetWindowsDirectory() { return shownFolder(Folder::Windows); }

std::string GetFontsDirectory() { return shownFolder(Folder::Fonts); }

std::string CreateTempDirectory(std::string_view prefix)
{
    std::string path = FolderPath(Folder::Temporary) + "/" + std::string(prefix) + "XXXXXX";
    // mkdtemp writes the name it chose over the six X in place and makes the folder for this user
    // alone.
    if (mkdtemp(path.data()))
        return DrivePath(path);
    SetLastError(ERROR_ACCESS_DENIED);
    return {};
}

std::string SHGetFolderPath(int folder)
{
    const Folder place = folder == CSIDL_APPDATA ? Folder::Roaming
        : folder == CSIDL_LOCAL_APPDATA          ? Folder::Local
                                                 : Folder::Common;
    // An unknown number was mapped to Common above and is turned away here, before that is used.
    if (folder != CSIDL_APPDATA && folder != CSIDL_LOCAL_APPDATA && folder != CSIDL_COMMON_APPDATA) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return {};
    }
    std::error_code failed;
    // The user's folders were made when they were first asked for, but may have failed or gone
    // since; the common one is never made.
    if (!fs::is_directory(FolderPath(place), failed)) {
        SetLastError(ERROR_FILE_NOT_FOUND);
        return {};
    }
    return shownFolder(place);
}

std::string SearchPath(const char* folders, std::string_view name, std::string_view extension)
{
    std::string file(name);
    // Only a dot in the name itself counts, so "my.books\read" still gets the extension. Without a
    // separator, npos + 1 is 0 and the whole name is searched.
    if (file.find('.', FindLastSeparator(file) + 1) == file.npos)
        file += extension;

    const auto found = [](const std::string& path) {
        const uint32_t attributes = GetFileAttributes(path);
        return attributes != INVALID_FILE_ATTRIBUTES && !(attributes & FILE_ATTRIBUTE_DIRECTORY);
    };
    // A name with a folder in it isn't searched for: it is there or it isn't.
    if (FindLastSeparator(file) != file.npos)
        return found(file) ? GetFullPathName(file) : "";

    // Without a list, the program's folder comes first, then the current one, then the system's
    // and those in PATH. The first hit wins.
    const std::string list =
        folders ? folders : shownFolder(Folder::Program) + ";" + GetCurrentDirectory() + ";" + ProgramFolders();
    for (size_t start = 0; start < list.size();) {
        const size_t end = std::min(list.find(';', start), list.size());
        std::string path = list.substr(start, end - start);
        start = end + 1;
        if (path.empty())
            continue;
        path += (EndsInSeparator(path) ? "" : "\\") + file;
        if (found(path))
            return GetFullPathName(path);
    }
    SetLastError(ERROR_FILE_NOT_FOUND);
    return {};
}

// Turns PATH into a list as SearchPath reads it, with drive paths and ";" between them.
std::string ProgramFolders()
{
    std::string list = shownFolder(Folder::Program) + ";" + GetSystemDirectory() + ";" + GetWindowsDirectory();
    const std::string path = variable("PATH");
    for (size_t start = 0; start < path.size();) {
        const size_t end = std::min(path.find(':', start), path.size());
        // This also drops empty entries, whose first character is the next ":". Of
        // "/usr/bin::tools" only "/usr/bin" is left.
        if (path[start] == '/')  // others would count from the current folder
            list += ";" + DrivePath(path.substr(start, end - start));
        start = end + 1;
    }
    return list;
}

// Nothing is set; the caller is told that he got what he asked for.
uint32_t SetHandleCount(uint32_t count) { return count; }

}
