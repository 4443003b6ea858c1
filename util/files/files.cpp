// Tests and operations that look at the disk.

#include "util/inner/files.h"

#include "platform/file.h"
#include "platform/module.h"
#include "platform/separators.h"
#include "util/inner/paths.h"

#include <algorithm>

namespace util {
namespace {

// Translates system errors into the file codes of scripts and builds the disk tests and operations
// on them. codeOfError looks an error up in the table of these ranges, and lastFileCode does so
// for the error of the call that has just failed. copyFile and moveFile both let findTarget check
// the two paths and work out the final name before the disk is changed. checkDrive and
// checkNameForVolume supply tests that apply to one path.
struct ErrorRange {
    // Both ends belong to the range, so a single number is written twice.
    uint16_t first, last;
    FileCode code;
};

// The first row that holds the error counts: single numbers stand before the
// ranges around them.
constexpr ErrorRange errorCodes[] = {
    {0, 0, FILE_DONE},
    {2, 2, FILE_NOT_FOUND},
    {3, 3, FILE_NO_PATH},
    {161, 161, FILE_NO_PATH},
    {267, 267, FILE_NO_PATH},
    {4, 4, FILE_TOO_MANY},
    {5, 5, FILE_DENIED},
    {6, 6, FILE_BAD_HANDLE},
    {25, 25, FILE_BAD_HANDLE},
    {27, 27, FILE_BAD_HANDLE},
    {34, 34, FILE_BAD_HANDLE},
    {36, 36, FILE_BAD_HANDLE},
    {38, 38, FILE_BAD_HANDLE},
    {110, 110, FILE_BAD_HANDLE},
    {114, 114, FILE_BAD_HANDLE},
    {130, 132, FILE_BAD_HANDLE},
    {8, 8, FILE_NO_MEMORY},
    {14, 14, FILE_NO_MEMORY},
    {84, 84, FILE_NO_MEMORY},
    {12, 12, FILE_LOCKED},
    {19, 19, FILE_LOCKED},
    {26, 26, FILE_LOCKED},
    {32, 33, FILE_LOCKED},
    {15, 15, FILE_BAD_DRIVE},
    {16, 16, FILE_CURRENT_FOLDER},
    {17, 17, FILE_OTHER_DEVICE},
    {21, 21, FILE_NOT_READY},
    {39, 39, FILE_DISK_FULL},
    {112, 112, FILE_DISK_FULL},
    {80, 80, FILE_EXISTS},
    {183, 183, FILE_EXISTS},
    {82, 82, FILE_NO_ENTRY},
    {87, 87, FILE_BAD_PARAMETER},
    {111, 111, FILE_LONG_NAME},
    {206, 206, FILE_LONG_NAME},
    {123, 123, FILE_BAD_NAME},
    {208, 208, FILE_BAD_NAME},
    {145, 145, FILE_NOT_EMPTY},
    {1, 1, FILE_BAD_REQUEST},
    {7, 7, FILE_BAD_REQUEST},
    {9, 11, FILE_BAD_REQUEST},
    {13, 13, FILE_BAD_REQUEST},
    {18, 18, FILE_BAD_REQUEST},
    {83, 83, FILE_BAD_REQUEST},
    {85, 85, FILE_BAD_REQUEST},
    {86, 86, FILE_NETWORK},
    {88, 88, FILE_NETWORK},
    {50, 72, FILE_NETWORK},
    {1200, 1248, FILE_NETWORK},
    {2202, 2202, FILE_NETWORK},
    {2250, 2250, FILE_NETWORK},
    {2401, 2404, FILE_NETWORK},
    {1300, 1395, FILE_SECURITY},
    {20, 31, FILE_BAD_REQUEST},
    {89, 89, FILE_BAD_REQUEST},
    {100, 109, FILE_BAD_REQUEST},
    {113, 113, FILE_BAD_REQUEST},
    {117, 129, FILE_BAD_REQUEST},
    {133, 487, FILE_BAD_REQUEST},
    {534, 536, FILE_BAD_REQUEST},
    {994, 1157, FILE_BAD_REQUEST},
    {1400, 1456, FILE_BAD_REQUEST},
    {1500, 1503, FILE_BAD_REQUEST},
    {1700, 1909, FILE_BAD_REQUEST},
    {2000, 2005, FILE_BAD_REQUEST},
    {3000, 3006, FILE_BAD_REQUEST},
    {6118, 6118, FILE_BAD_REQUEST},
};

// The drive letter in upper case, taken from the path if its second character is a colon and from
// the current folder if not. It is 0 when there is no letter, as with a current folder on a share.
char driveOf(std::string_view path)
{
    const std::string full = path.size() > 1 && path[1] == ':' ? std::string(path) : GetCurrentDirectory();
    const char letter = full.empty() ? 0 : char(full[0] & ~0x20);
    return letter >= 'A' && letter <= 'Z' ? letter : 0;
}

bool isFolder(std::string_view path)
{
    const uint32_t attributes = GetFileAttributes(path);
    // The invalid value has all bits set, so without the first test a missing path would pass for
    // a folder.
    return attributes != INVALID_FILE_ATTRIBUTES && attributes & FILE_ATTRIBUTE_DIRECTORY;
}

// Where a file goes that is copied or moved to a file or a folder.
FileCode findTarget(std::string_view from, std::string_view to, bool moves, std::string* target)
{
    if (from.empty())
        return FILE_NO_SOURCE;
    if (to.empty())
        return FILE_NO_TARGET;
    // The source is tested first, so its code wins when both drives are bad.
    for (const std::string_view path : {from, to})
        if (const FileCode code = checkDrive(path); code != FILE_DONE)
            return code;
    const uint32_t attributes = GetFileAttributes(from);
    const bool movesFolder = attributes != INVALID_FILE_ATTRIBUTES && attributes & FILE_ATTRIBUTE_DIRECTORY;
    // Folders can be moved but not copied; a copy reports a folder as a missing source.
    if (attributes == INVALID_FILE_ATTRIBUTES || (movesFolder && !moves))
        return FILE_NO_SOURCE;

    *target = to;
    const bool exists = GetFileAttributes(to) != INVALID_FILE_ATTRIBUTES;
    if (exists && SameFile(from, to))
        return FILE_SAME;
    // A folder isn't put into an existing one: moving "C:\a" to an existing "C:\b" ends here and
    // doesn't make "C:\b\a".
    if (exists && movesFolder)
        return FILE_EXISTS;
    // A file sent to a folder keeps its name: "C:\a.txt" to "D:\docs" goes to "D:\docs\a.txt".
    if (isFolder(to)) {
        *target = joined(to, fileNameOf(from));
        if (target->size() > MAX_PATH)
            return FILE_LONG_NAME;
        // The earlier test compared the file with the folder. This one catches a file sent to the
        // folder it already lies in.
        if (SameFile(from, *target))
            return FILE_SAME;
    }
    return checkNameForVolume(*target);
}

}

FileCode codeOfError(uint32_t error)
{
    // Error 21 meets its own row before the range 20 to 31, while 22 falls through to that range.
    // Error 90 is in no row and becomes FILE_GENERAL.
    for (const ErrorRange& row : errorCodes)
        if (error >= row.first && error <= row.last)
            return row.code;
    return FILE_GENERAL;
}

// Has to be called straight after the failed call, since another system call may replace the
// error.
FileCode lastFileCode() { return codeOfError(GetLastError()); }

FileCode checkDrive(std::string_view path)
{
    if (path.empty())
        return FILE_NO_PATH;
    // A share has no drive letter, so it passes here without a look at the network.
    if (path.starts_with("\\\\"))
        return FILE_DONE;
    const char drive = driveOf(path);
    // Bit 0 stands for A, so D is found by shifting three places. The shift binds tighter than the
    // &.
    if (!drive || !(GetLogicalDrives() >> (drive - 'A') & 1))
        return FILE_NO_DRIVE;
    const uint32_t type = GetDriveType(std::string{drive, ':', '\\'});
    return type == DRIVE_UNKNOWN || type == DRIVE_NO_ROOT_DIR ? FILE_GENERAL : FILE_DONE;
}

// Letters come in alphabetical order, one to a line. An empty list counts as a failure.
FileCode driveLetters(bool onlyCd, std::string* list)
{
    list->clear();
    for (char drive = 'A'; drive <= 'Z'; drive++) {
        const bool exists = GetLogicalDrives() >> (drive - 'A') & 1;
        if (exists && (!onlyCd || GetDriveType(std::string{drive, ':', '\\'}) == DRIVE_CDROM))
            list->append(list->empty() ? "" : "\r\n").push_back(drive);
    }
    return list->empty() ? FILE_GENERAL : FILE_DONE;
}

bool takesDosNamesOnly(std::string_view path)
{
    const char drive = driveOf(path);
    uint32_t longestPart = 0;
    std::string fileSystem;
    // FAT without long names reports 12 as the longest part, eight and three letters with a dot;
    // with long names it reports 255. A volume that can't be read counts as one that takes long
    // names.
    return drive && GetVolumeInformation(std::string{drive, ':', '\\'}, nullptr, &longestPart, &fileSystem)
        && fileSystem == "FAT" && longestPart < 13;
}

FileCode checkNameForVolume(std::string_view path)
{
    return takesDosNamesOnly(path) ? FileCode(checkDosName(path)) : FILE_DONE;
}

FileCode fileExists(std::string_view path)
{
    if (path.empty())
        return FILE_NO_PATH;
    // A URL counts as existing without being fetched.
    if (isUrl(path))
        return FILE_DONE;
    const uint32_t attributes = GetFileAttributes(path);
    if (attributes == INVALID_FILE_ATTRIBUTES)
        return lastFileCode();
    // A folder is reported as not found, so FILE_DONE for a local path means a file proper.
    return attributes & FILE_ATTRIBUTE_DIRECTORY ? FILE_NOT_FOUND : FILE_DONE;
}

FileCode longForm(std::string_view path, bool allParts, std::string* result)
{
    const std::string full = GetLongPathName(path);
    if (full.empty())
        return lastFileCode();
    // A separator at the end isn't part of a name.
    const std::string_view bare = path.substr(0, path.size() - EndsInSeparator(path)), end = path.substr(bare.size());
    // Without allParts just the last name is replaced and the folder stays as it was given:
    // "C:\PROGRA~1\LONGNA~1.TXT" may become "C:\PROGRA~1\Long name.txt".
    const std::string_view name = fileNameOf(bare);
    *result = allParts ? full : std::string(bare.substr(0, bare.size() - name.size())).append(fileNameOf(full));
    if (!EndsInSeparator(*result))
        result->append(end);
    return FILE_DONE;
}

FileCode shortForm(std::string_view path, bool allParts, std::string* result)
{
    *result = GetShortPathName(path);
    if (result->empty())
        return lastFileCode();
    // Here the folder is dropped altogether, where longForm keeps it.
    if (!allParts)
        *result = fileNameOf(*result);
    return FILE_DONE;
}

FileCode copyFile(std::string_view from, std::string_view to)
{
    std::string target;
    const FileCode code = findTarget(from, to, false, &target);
    if (code != FILE_DONE)
        return code;
    // The false lets the copy replace a file that is already at the target.
    return CopyFile(from, target, false) ? FILE_DONE : lastFileCode();
}

FileCode moveFile(std::string_view from, std::string_view to)
{
    std::string target;
    const FileCode code = findTarget(from, to, true, &target);
    if (code != FILE_DONE)
        return code;
    return MoveFile(from, target) ? FILE_DONE : lastFileCode();
}

// Searches in one of three ways: systemOrder wins over folders, given folders replace the usual
// places, and with neither the places below are tried in turn before the system's search.
std::string findFile(const char* folders, std::string_view name, bool systemOrder)
{
    if (systemOrder)
        return SearchPath(nullptr, name);
    if (folders)
        return SearchPath(folders, name);

    const std::string_view file = fileNameOf(name);
    const std::string windows = GetWindowsDirectory();
    // The folder written in the name comes first. The other places are searched for the bare file
    // name, so "C:\a\x.wav" may be found as "x.wav" in the Windows folder.
    const std::string places[] = {std::string(name.substr(0, name.size() - file.size())),
                                  GetCurrentDirectory(),
                                  windows,
                                  GetSystemDirectory(),
                                  windows + "\\Media",
                                  std::string(folderOf(GetModuleFileName(0)))};
    for (const std::string& place : places) {
        // After a bare drive joined would add a backslash and turn the drive's current folder into
        // its root: "C:x.wav" and "C:\x.wav" differ.
        const std::string path = place.ends_with(':') ? place + std::string(file) : joined(place, file);
        // A name without a folder makes the first place empty, and joined would then look in the
        // root.
        if (!place.empty() && fileExists(path) == FILE_DONE)
            return GetFullPathName(path);
    }
    // The system's own order ends with the PATH; what stands before it there has
    // been searched by now.
    return SearchPath(nullptr, file);
}

}
