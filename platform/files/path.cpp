// From drive paths to real ones and back.
//
// A drive path is first made absolute ("C:\Books\a.vlk"), then walked part by
// part on the disk, unless it exists just as it is written and has no mark.

#include "platform/inner/path.h"

#include "platform/file.h"
#include "platform/inner/drive.h"
#include "platform/inner/filenames.h"
#include "platform/inner/wide.h"
#include "platform/separators.h"
#include "platform/text.h"

#include <dirent.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <mutex>
#include <optional>

namespace platform {
namespace {

constexpr bool isSeparator(char c) { return c == '\\' || c == '/'; }

// Changes ASCII letters only; bytes of other characters pass unchanged.
constexpr char upperLetter(char c) { return c >= 'a' && c <= 'z' ? char(c - 32) : c; }

constexpr bool isDriveLetter(char c) { return upperLetter(c) >= 'A' && upperLetter(c) <= 'Z'; }

std::string lowerAscii(std::string_view text)
{
    std::string lower(text);
    for (char& c : lower)
        if (c >= 'A' && c <= 'Z')
            c = char(c + 32);
    return lower;
}

// Doesn't follow links, so a link that leads nowhere exists too.
bool exists(const std::string& nativePath)
{
    struct stat state;
    return lstat(nativePath.c_str(), &state) == 0;
}

// Each drive has a current folder ("\Books", "" for its root).
struct CurrentFolders {
    // Guards the drive and the folders. read doesn't take it, so its callers must hold it, except
    // for the constructor, which nobody else can reach yet.
    std::mutex lock;
    char drive = 'C';
    std::string folders[26];

    CurrentFolders() { read(); }

    void read()
    {
        if (char* folder = getcwd(nullptr, 0)) {
            const std::string path = DrivePath(folder);
            std::free(folder);
            if (path.size() > 2 && path[1] == ':') {
                drive = path[0];
                // "C:\Books" is kept as "\Books" and the root "C:\" as "". The index needs a
                // capital letter.
                folders[drive - 'A'] = path.size() > 3 ? path.substr(2) : "";
            }
        }
    }
};

CurrentFolders& current()
{
    static CurrentFolders folders;
    return folders;
}

// "C:" or "\\server\share", and what follows it with "\" between the parts.
struct FullPath {
    // rest is empty or begins with "\" and has none at its end. An empty root means that the path
    // was refused and the last error is set.
    std::string root, rest;
    std::string text() const { return root + (rest.empty() ? "\\" : rest); }
};

// Works on the text without asking whether anything exists: splits off the drive or share, puts
// the current folder in front where the path is relative, and then resolves "." and "..".
FullPath fullPath(std::string_view path)
{
    if (path.empty() || path.find('\0') != path.npos) {
        SetLastError(ERROR_INVALID_NAME);
        return {};
    }
    // As people write it elsewhere.
    std::string inHome;
    if (const char* const home = std::getenv("HOME");
        home && *home == '/' && path[0] == '~' && (path.size() == 1 || isSeparator(path[1]))) {
        inHome = DrivePath(home) + std::string(path.substr(1));
        // path is only a view, so inHome is declared outside the condition to outlive it.
        path = inHome;
    }
    FullPath full;
    if (path.size() > 2 && isSeparator(path[0]) && isSeparator(path[1])) {
        // In "\\s\d\x" the separators after server and share are at 3 and 5. The root becomes
        // "\\s\d", and "\x" is left for the loop below.
        const size_t server = FindSeparator(path, 2);
        const size_t share = server == path.npos ? path.size() : std::min(FindSeparator(path, server + 1), path.size());
        if (server == path.npos || share == server + 1) {
            SetLastError(ERROR_BAD_NETPATH);
            return {};
        }
        full.root = "\\\\" + std::string(path.substr(2, server - 2)) + "\\"
            + std::string(path.substr(server + 1, share - server - 1));
        path.remove_prefix(share);
    } else {
        char drive = 0;
        if (path.size() > 1 && path[1] == ':' && isDriveLetter(path[0])) {
            drive = upperLetter(path[0]);
            path.remove_prefix(2);
        }
        // "D:a" starts from the current folder of D, "a" from that of the current drive, and "\a"
        // from the root of the current drive. Only "D:\a" needs no look at the shared state.
        if (drive == 0 || path.empty() || !isSeparator(path[0])) {
            CurrentFolders& folders = current();
            std::lock_guard hold(folders.lock);
            if (drive == 0)
                drive = folders.drive;
            if (path.empty() || !isSeparator(path[0]))
                full.rest = folders.folders[drive - 'A'];
        }
        full.root = {drive, ':'};
    }
    while (!path.empty()) {
        const size_t end = std::min(FindSeparator(path), path.size());
        const std::string_view part = path.substr(0, end);
        path.remove_prefix(std::min(end + 1, path.size()));
        // Cuts off the last part: "\Books\a" becomes "\Books", and that becomes "". At the root
        // ".." changes nothing, so no path climbs out of its drive or share.
        if (part == "..")
            full.rest.resize(full.rest.empty() ? 0 : FindLastSeparator(full.rest));
        else if (!part.empty() && part != ".")
            full.rest.append("\\").append(part);
    }
    // MAX_PATH counts the null at the end as well, so the text must stay shorter.
    if (full.text().size() >= MAX_PATH) {
        SetLastError(ERROR_FILENAME_EXCED_RANGE);
        return {};
    }
    return full;
}

// Native folder of a drive or share, without a separator at its end ("" for "/").
std::optional<std::string> rootFolder(const std::string& root)
{
    // The second character tells a drive ("C:") from a share ("\\server\share"). The root mustn't
    // be empty.
    if (root[1] == ':') {
        if (const Drive* drive = findDrive(root[0]))
            return drive->folder;
        SetLastError(ERROR_PATH_NOT_FOUND);
        return std::nullopt;
    }
    const std::string folder = LayerSetting("Shares", root.c_str(), "");
    if (folder.empty()) {
        SetLastError(ERROR_BAD_NETPATH);
        return std::nullopt;
    }
    // "/" becomes "", because the callers append parts that begin with "/".
    return folder == "/" ? "" : folderInSettings(folder);
}

// What stands in the program folder for "VLRUN.DLL" and "VLREAD.EXE".
std::string programFile(std::string_view name)
{
    // "VLRUN.DLL" gives "libvlrun.so" and "VLREAD.EXE" gives "vlread". Other names give nothing
    // and stand for themselves.
    const std::string lower = lowerAscii(name);
    if (lower.ends_with(".dll"))
        return "lib" + lower.substr(0, lower.size() - 4) + ".so";
    if (lower.ends_with(".exe"))
        return lower.substr(0, lower.size() - 4);
    return {};
}

// Of several the first in order, so that the answer doesn't depend on the file system.
template<class Matches> std::string findEntry(const std::string& folder, Matches matches)
{
    // Stays empty if nothing matches or the folder can't be read, which callers can't tell apart.
    std::string best;
    if (DIR* entries = opendir(folder.empty() ? "/" : folder.c_str())) {
        while (const dirent* entry = readdir(entries))
            if (matches(entry->d_name) && (best.empty() || best > entry->d_name))
                best = entry->d_name;
        closedir(entries);
    }
    return best;
}

// What the folder has by that name, or nothing.
std::string findPart(const std::string& folder, const std::string& part)
{
    // What is shown so comes before what is called so: a stranger may have made that one.
    if (mayHaveMark(part))
        if (std::string shown = findEntry(folder, [&](const char* entry) { return isShownAs(entry, part); });
            !shown.empty())
            return shown;
    if (exists(folder + "/" + part))
        return part;
    const std::string file = folder == FolderPath(Folder::Program) ? programFile(part) : "";
    if (!file.empty() && exists(folder + "/" + file))
        return file;
    // Last, as it reads the whole folder: a name that differs from the one asked for but counts as
    // the same.
    return findEntry(folder, [&](const char* entry) { return sameName(entry, part); });
}

// The last part may be missing.
std::string findPath(const FullPath& full)
{
    // fullPath has set the error already.
    if (full.root.empty())
        return {};
    const std::optional<std::string> root = rootFolder(full.root);
    if (!root)
        return {};
    if (full.rest.empty())
        return root->empty() ? "/" : *root;

    // Converted before the separators are replaced: in some code pages "\" is also the second byte
    // of a character, while in UTF-8 it stands only for itself.
    std::string rest = Utf8(full.rest);
    std::replace(rest.begin(), rest.end(), '\\', '/');
    if (std::string path = *root + rest; !mayHaveMark(rest) && exists(path))
        return path;

    std::string path = *root;
    // rest begins with "/", so the first part starts at 1.
    size_t start = 1;
    // Most names that are missing so far belong into a folder that exists just as it is written.
    const size_t name = rest.rfind('/');
    if (const std::string folder = rest.substr(0, name); !mayHaveMark(folder) && exists(path + folder)) {
        path += folder;
        start = name + 1;
    }
    // After the last part start is one beyond the size, which ends the loop.
    while (start <= rest.size()) {
        const size_t end = std::min(rest.find('/', start), rest.size());
        const std::string part = rest.substr(start, end - start);
        const bool last = end == rest.size();
        start = end + 1;

        std::string found = findPart(path, part);
        if (found.empty()) {
            // Only the last part may be missing, and only in a folder that exists; otherwise a
            // file couldn't be made there anyway.
            if (!last || !exists(path.empty() ? "/" : path)) {
                SetLastError(ERROR_PATH_NOT_FOUND);
                return {};
            }
            // Only names that are still missing are tested, so a file that exists stays within
            // reach whatever its name.
            if (!std::ranges::all_of(part, isInNames)) {
                SetLastError(ERROR_INVALID_NAME);
                return {};
            }
            found = mayHaveMark(part) ? nameShownAs(part) : "";
            if (found.empty())
                found = part;
        }
        // Takes the name as the disk has it, so the next part is looked for in the real folder.
        path += "/" + found;
    }
    return path;
}

}

// Steps over both bytes of a double-byte character, since the second may look like "\". So from
// must be where a character begins. A first byte at the very end leads past the size and gives
// npos.
size_t FindSeparator(std::string_view path, size_t from, std::string_view separators)
{
    while (from < path.size() && separators.find(path[from]) == separators.npos)
        from += IsDBCSLeadByte(uint8_t(path[from])) ? 2 : 1;
    return from < path.size() ? from : path.npos;
}

// Goes through from the front: from the back it couldn't tell a separator from the second byte of
// a character.
size_t FindLastSeparator(std::string_view path, std::string_view separators)
{
    size_t last = path.npos;
    for (size_t at = 0; (at = FindSeparator(path, at, separators)) != path.npos; at++)
        last = at;
    return last;
}

// Keeps the separator. Without one, npos + 1 is 0 and the result is empty.
std::string WithoutFileName(std::string_view path) { return std::string(path.substr(0, FindLastSeparator(path) + 1)); }

std::string WithSlashes(std::string path)
{
    // Needs no step forward, as the replaced character no longer matches.
    for (size_t at = 0; (at = FindSeparator(path, at, "\\")) != path.npos;)
        path[at] = '/';
    return path;
}

// The way back from programFile: in the program folder "libvlrun.so" is shown as "VLRUN.DLL".
// Names with capitals stay as they are, since programFile gives small letters only and wouldn't
// lead back to them.
std::string shownName(const std::string& folder, const std::string& entry)
{
    if (folder != FolderPath(Folder::Program) || entry != lowerAscii(entry))
        return entry;
    std::string name;
    if (entry.starts_with("lib") && entry.ends_with(".so")) {
        name = entry.substr(3, entry.size() - 6) + ".DLL";
    } else if (entry.find('.') == entry.npos) {
        struct stat state;
        const std::string path = folder + "/" + entry;
        // Folders and files that can't be run also lack an extension and keep their names.
        if (stat(path.c_str(), &state) != 0 || !S_ISREG(state.st_mode) || !(state.st_mode & 0111))
            return entry;
        name = entry + ".EXE";
    } else {
        return entry;
    }
    std::transform(name.begin(), name.end(), name.begin(), upperLetter);
    return name;
}

// Gives a path even if its last part doesn't exist yet, so a result is no proof of a file. An
// empty one means failure, with the last error set.
std::string NativePath(std::string_view drivePath)
{
    const std::string path = findPath(fullPath(drivePath));
    struct stat state;
    // A separator at the end says that this is a folder.
    if (!path.empty() && EndsInSeparator(drivePath) && (stat(path.c_str(), &state) != 0 || !S_ISDIR(state.st_mode))) {
        SetLastError(ERROR_PATH_NOT_FOUND);
        return {};
    }
    return path;
}

std::string DrivePath(std::string_view nativePath)
{
    if (nativePath.empty())
        return {};
    std::string path(nativePath);
    if (!path.starts_with('/')) {
        if (char* folder = getcwd(nullptr, 0)) {
            path = std::string(folder) + "/" + path;
            std::free(folder);
        }
    }
    // Only the last part can be a program file shown under another name. "/" has no last part and
    // is left alone.
    if (const size_t slash = path.rfind('/'); slash != path.npos && slash + 1 < path.size())
        path = path.substr(0, slash + 1) + shownName(path.substr(0, slash), path.substr(slash + 1));

    const Drive& drive = driveOf(path);
    // What follows the drive's folder is the path on that drive; if nothing does, it is the root.
    path = FileNameFromUtf8(path.substr(drive.folder.size()));
    std::replace(path.begin(), path.end(), '/', '\\');
    return std::string{drive.letter, ':'} + (path.empty() ? "\\" : path);
}

std::string GetFullPathName(std::string_view path)
{
    const FullPath full = fullPath(path);
    if (full.root.empty())
        return {};
    // A separator at the end says "folder" and stays.
    const bool folder = EndsInSeparator(path) && !full.rest.empty() && full.text().size() + 1 < MAX_PATH;
    return full.text() + (folder ? "\\" : "");
}

std::string GetLongPathName(std::string_view path)
{
    const std::string native = NativePath(path);
    if (native.empty())
        return {};
    // NativePath lets the last part be missing, but a name that isn't there has no letter case to
    // report.
    if (!exists(native)) {
        SetLastError(ERROR_FILE_NOT_FOUND);
        return {};
    }
    // Only the letter case is the disk's: drive, or share, and form stay the caller's.
    const FullPath full = fullPath(path);
    const std::optional<std::string> root = rootFolder(full.root);
    if (full.rest.empty() || !root)
        return full.text();
    const size_t slash = native.rfind('/');
    std::string rest = native.substr(0, slash + 1) + shownName(native.substr(0, slash), native.substr(slash + 1));
    // findPath began with this root's folder, so cutting off its length leaves the part below the
    // drive or share.
    rest = FileNameFromUtf8(rest.substr(root->size()));
    std::replace(rest.begin(), rest.end(), '/', '\\');
    return full.root + rest;
}

// No short names are made up: an existing path without spaces is returned as it came, and one with
// a space fails.
std::string GetShortPathName(std::string_view path)
{
    const std::string native = NativePath(path);
    if (native.empty())
        return {};
    if (!exists(native) || path.find(' ') != path.npos) {
        SetLastError(ERROR_FILE_NOT_FOUND);
        return {};
    }
    return std::string(path);
}

// Compares device and file number, so different spellings and links to one file count as the same.
// Two missing files don't, as stat fails for them.
bool SameFile(std::string_view one, std::string_view other)
{
    struct stat first, second;
    return stat(NativePath(one).c_str(), &first) == 0 && stat(NativePath(other).c_str(), &second) == 0
        && first.st_dev == second.st_dev && first.st_ino == second.st_ino;
}

// Brings the record in line with the process's own folder; the folders remembered for other drives
// stay.
void readCurrentFolders()
{
    CurrentFolders& folders = current();
    std::lock_guard hold(folders.lock);
    folders.read();
}

std::string GetCurrentDirectory()
{
    CurrentFolders& folders = current();
    std::lock_guard hold(folders.lock);
    const std::string& folder = folders.folders[folders.drive - 'A'];
    return std::string{folders.drive, ':'} + (folder.empty() ? "\\" : folder);
}

bool SetCurrentDirectory(std::string_view path)
{
    const std::string native = NativePath(path);
    if (native.empty())
        return false;
    struct stat state;
    if (stat(native.c_str(), &state) != 0 || !S_ISDIR(state.st_mode)) {
        // Something is there but isn't a folder that can be entered, which a link that leads
        // nowhere is too.
        SetLastError(exists(native) ? ERROR_DIRECTORY : ERROR_FILE_NOT_FOUND);
        return false;
    }
    // The native path doesn't tell which drive the caller meant, so his path is taken apart again.
    const FullPath full = fullPath(path);
    if (full.root[1] != ':') {  // a share has no drive to be current on
        SetLastError(ERROR_INVALID_PARAMETER);
        return false;
    }
    // Started programs and outside libraries look at the process's own folder.
    if (chdir(native.c_str()) != 0) {
        SetLastError(ErrorOf(errno));
        return false;
    }
    CurrentFolders& folders = current();
    // Locked only now, because fullPath may take the same lock, and one thread can't hold it
    // twice. The record changes only after chdir has succeeded, so both name the same folder.
    std::lock_guard hold(folders.lock);
    folders.drive = full.root[0];
    folders.folders[folders.drive - 'A'] = full.rest;
    return true;
}

}
