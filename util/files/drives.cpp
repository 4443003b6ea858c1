// Drives and their current folders as scripts ask for them.

#include "util/scriptfiles.h"

#include "platform/file.h"
#include "platform/module.h"
#include "util/inner/files.h"
#include "util/inner/module.h"
#include "util/scriptresults.h"

#include <algorithm>

using namespace util;

namespace {

constexpr size_t rootLength = 3;

// "D:"; empty when the text doesn't begin with a letter.
std::string driveIn(std::string_view text)
{
    const char letter = text.empty() ? '\0' : CharUpper(text[0]);
    return letter >= 'A' && letter <= 'Z' ? std::string{letter, ':'} : "";
}

// Of a drive that can be used.
FileCode findRoot(const char* drive, std::string* root)
{
    *root = driveIn(orEmpty(drive)) + '\\';
    return root->size() == rootLength ? checkDrive(*root) : FILE_NO_DRIVE;
}

OSSTRING32 letters(bool onlyCd)
{
    std::string list;
    const FileCode code = driveLetters(onlyCd, &list);
    return code == FILE_DONE ? textResult(list) : codeResult(code);
}

}

OSSTRING32 GetDriveList32() { return letters(false); }

OSSTRING32 GetCDDriveList32() { return letters(true); }

OSSTRING32 GetCurrentDrive32()
{
    const std::string drive = driveIn(GetCurrentDirectory());
    return drive.empty() ? codeResult(FILE_GENERAL) : textResult(drive.substr(0, 1));
}

int SetCurrentDrive32(const char* drive)
{
    const std::string name = driveIn(orEmpty(drive));
    if (name.empty())
        return FILE_NO_DRIVE;
    return SetCurrentDirectory(name) ? FILE_DONE : FILE_GENERAL;
}

OSSTRING32 GetCurrentDirectory32(const char* drive)
{
    const std::string name = driveIn(orEmpty(drive).empty() ? GetCurrentDirectory() : drive);
    const std::string folder = name.empty() ? "" : GetLongPathName(GetFullPathName(name));
    return folder.size() < rootLength ? codeResult(FILE_GENERAL) : textResult(folder.substr(rootLength));
}

int SetCurrentDirectory32(const char* name)
{
    return checkDrive(orEmpty(name)) == FILE_DONE && SetCurrentDirectory(name);
}

OSSTRING32 GetDriveKind32(const char* drive)
{
    const int kind = driveKindOf(drive);
    if (kind < 0)
        return codeResult(kind);
    const std::string name = LoadString(ownModule(), uint32_t(kind));
    return name.empty() ? codeResult(FILE_GENERAL) : textResult(name);
}

int driveKindOf(const char* drive)
{
    constexpr std::pair<uint32_t, DriveKind> kinds[] = {
        {DRIVE_UNKNOWN, DriveKind::Unknown}, {DRIVE_REMOVABLE, DriveKind::Removable}, {DRIVE_FIXED, DriveKind::Fixed},
        {DRIVE_REMOTE, DriveKind::Network},  {DRIVE_CDROM, DriveKind::CdRom},         {DRIVE_RAMDISK, DriveKind::Ram},
    };
    const std::string name = driveIn(orEmpty(drive));
    const uint32_t type = name.empty() ? DRIVE_NO_ROOT_DIR : GetDriveType(name + '\\');
    for (const auto& [known, kind] : kinds)
        if (type == known)
            return int(kind);
    return type == DRIVE_NO_ROOT_DIR ? FILE_NO_DRIVE : FILE_GENERAL;
}

int IsCDDrive32(const char* drive)
{
    std::string root;
    const FileCode code = findRoot(drive, &root);
    return code == FILE_DONE ? GetDriveType(root) == DRIVE_CDROM : int{code};
}

int IsDOSDrive32(const char* drive)
{
    std::string root;
    const FileCode code = findRoot(drive, &root);
    return code == FILE_DONE ? takesDosNamesOnly(root) : int{code};
}

OSSTRING32 GetVolumeName32(const char* drive)
{
    std::string root, label, fileSystem;
    uint32_t longestPart;
    if (const FileCode code = findRoot(drive, &root); code != FILE_DONE)
        return codeResult(code);
    return GetVolumeInformation(root, &label, &longestPart, &fileSystem) ? textResult(label)
                                                                         : codeResult(lastFileCode());
}

int32_t GetFreeDiskSpace32(const char* drive)
{
    std::string root;
    if (const FileCode code = findRoot(drive, &root); code != FILE_DONE)
        return code;
    uint32_t sectorsPerCluster, bytesPerSector, freeClusters, clusters;
    if (!GetDiskFreeSpace(root, &sectorsPerCluster, &bytesPerSector, &freeClusters, &clusters))
        return lastFileCode();
    return int32_t(std::clamp<uint64_t>(uint64_t{sectorsPerCluster} * bytesPerSector * freeClusters, 1, INT32_MAX));
}
