// Drive letters, and what stands behind them.

#include "platform/inner/drive.h"

#include "platform/file.h"
#include "platform/inner/path.h"
#include "platform/inner/wide.h"

#include <QStorageInfo>

#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/sysmacros.h>

#include <fstream>
#include <optional>
#include <vector>

namespace platform {
namespace {

// Maps drive letters to folders and answers what a volume is, what it is called and how much room
// it has. C is fixed as the root of the file system, with an empty folder, so that it is a prefix
// of every native path; the other letters come from settings that are read once. Questions about a
// volume first turn the caller's path into a native one, and a path that leads nowhere ends them
// early.
const Drive rootDrive = {'C', "", 0};

// Settings read "D=/mnt/books" or "E=/media/disc,cdrom".
const std::vector<Drive>& settingDrives()
{
    static const std::vector<Drive> drives = [] {
        std::vector<Drive> list;
        for (char letter = 'A'; letter <= 'Z'; letter++) {
            std::string folder = letter == 'C' ? "" : LayerSetting("Drives", std::string(1, letter).c_str(), "");
            uint32_t type = 0;
            if (folder.ends_with(",cdrom"))
                type = DRIVE_CDROM;
            else if (folder.ends_with(",remote"))
                type = DRIVE_REMOTE;
            // Only the last comma goes, so a folder may have commas in its own name:
            // "/media/disc,cdrom" becomes "/media/disc".
            if (type)
                folder.resize(folder.rfind(','));
            // driveOf expects the separator right behind the folder, so none may be left at its
            // end. A lone "/" becomes empty and makes no drive.
            while (folder.ends_with('/'))
                folder.pop_back();
            if (folder.starts_with('/'))
                list.push_back({letter, folderInSettings(folder), type});
        }
        return list;
    }();
    return drives;
}

// Any path on the drive stands for it.
std::optional<std::string> rootOf(std::string_view path)
{
    const std::string full = GetFullPathName(path);
    if (full.empty())
        return std::nullopt;
    // "D:\books\a.vlk" is cut to "D:\", so the file itself needn't exist. A path without a drive
    // letter is kept whole and must exist.
    const std::string native = NativePath(full[1] == ':' ? full.substr(0, 3) : full);
    struct stat state;
    if (native.empty() || stat(native.c_str(), &state) != 0) {
        SetLastError(ERROR_PATH_NOT_FOUND);
        return std::nullopt;
    }
    return native;
}

bool isRemovable(const std::string& folder)
{
    struct stat state;
    if (stat(folder.c_str(), &state) != 0)
        return false;
    // For a partition 8:1 this is a link into the folder of its disk. The first mark is missing
    // there, and ".." from the link's target reaches the one of the disk. File systems without a
    // block device have neither and count as not removable.
    const std::string device =
        "/sys/dev/block/" + std::to_string(major(state.st_dev)) + ":" + std::to_string(minor(state.st_dev));
    // A partition has the mark on the disk that it is part of.
    for (const char* mark : {"/removable", "/../removable"})
        if (std::ifstream file(device + mark); file.is_open())
            return file.get() == '1';
    return false;
}

std::optional<struct statvfs> spaceOf(std::string_view path)
{
    // An empty path asks about the current folder.
    const std::string native = path.empty() ? NativePath(".") : NativePath(path);
    struct statvfs space;
    if (native.empty())
        return std::nullopt;
    if (statvfs(native.c_str(), &space) != 0) {
        SetLastError(ErrorOf(errno));
        return std::nullopt;
    }
    return space;
}

}

std::string folderInSettings(const std::string& folder)
{
    struct stat state;
    // The bytes are taken as they stand if they name something; only otherwise are they converted.
    return stat(folder.c_str(), &state) == 0 ? folder : Utf8(folder);
}

const Drive* findDrive(char letter)
{
    // Letters are compared exactly, and those in the list are capitals. The pointer stays valid,
    // for neither drive list changes once made.
    if (letter == rootDrive.letter)
        return &rootDrive;
    for (const Drive& drive : settingDrives())
        if (drive.letter == letter)
            return &drive;
    return nullptr;
}

const Drive& driveOf(std::string_view nativePath)
{
    const Drive* best = &rootDrive;
    for (const Drive& drive : settingDrives()) {
        const size_t length = drive.folder.size();
        // The longest folder wins, so a drive inside another's folder is found first. With D at
        // "/mnt/books", "/mnt/books/a" is on D but "/mnt/bookshelf" is not, because a separator or
        // the end must follow.
        if (length > best->folder.size() && nativePath.starts_with(drive.folder)
            && (nativePath.size() == length || nativePath[length] == '/'))
            best = &drive;
    }
    return *best;
}

uint32_t GetLogicalDrives()
{
    // Bit 0 is A, so C alone gives 4, and C with D gives 12.
    uint32_t drives = 1u << (rootDrive.letter - 'A');
    for (const Drive& drive : settingDrives())
        drives |= 1u << (drive.letter - 'A');
    return drives;
}

uint32_t GetDriveType(std::string_view root)
{
    const std::string full = GetFullPathName(root.empty() ? "." : root);
    const Drive* drive = !full.empty() && full[1] == ':' ? findDrive(full[0]) : nullptr;
    if (drive && drive->type)
        return drive->type;  // a disc drive is one without a disc, too
    const std::optional<std::string> folder = rootOf(root.empty() ? "." : root);
    if (!folder)
        return DRIVE_NO_ROOT_DIR;
    // Asked only after the folder was found, so a share that isn't there has no root rather than
    // being remote.
    if (full.starts_with("\\\\"))
        return DRIVE_REMOTE;

    const QByteArray system = QStorageInfo(QString::fromStdString(*folder)).fileSystemType();
    if (system == "iso9660" || system == "udf")
        return DRIVE_CDROM;
    // The prefixes also take in variants such as "nfs4" and "smb3".
    if (system.startsWith("nfs") || system == "cifs" || system.startsWith("smb") || system == "fuse.sshfs"
        || system == "fuse.rclone" || system == "fuse.gvfsd-fuse" || system == "fuse.davfs")
        return DRIVE_REMOTE;
    if (system == "tmpfs" || system == "ramfs")
        return DRIVE_RAMDISK;
    return isRemovable(*folder) ? DRIVE_REMOVABLE : DRIVE_FIXED;
}

bool GetVolumeInformation(std::string_view root, std::string* label, uint32_t* longestPart, std::string* fileSystem)
{
    const std::optional<std::string> folder = rootOf(root.empty() ? "." : root);
    if (!folder)
        return false;
    const QStorageInfo storage(QString::fromStdString(*folder));
    if (label)
        *label = Bytes(storage.name().toStdU16String());
    // A fixed answer; the file system isn't asked.
    if (longestPart)
        *longestPart = 255;
    if (fileSystem)
        *fileSystem = storage.fileSystemType().toStdString();
    return true;
}

bool GetDiskFreeSpace(std::string_view root, uint32_t* sectorsPerCluster, uint32_t* bytesPerSector,
                      uint32_t* freeClusters, uint32_t* clusters)
{
    const auto space = spaceOf(root);
    if (!space)
        return false;
    // Disks of any size fit: clusters grow until their number has 32 bits.
    constexpr uint32_t sectorBytes = 512;
    // At least one sector, or the sectors per cluster would come out as 0.
    uint64_t clusterBytes = std::max<uint64_t>(space->f_frsize, sectorBytes);
    const uint64_t total = uint64_t{space->f_blocks} * space->f_frsize;
    // 20 TiB in clusters of 4096 bytes would be 5368709120, too many for 32 bits. One doubling to
    // 8192 leaves 2684354560, with 16 sectors each.
    while (total / clusterBytes > UINT32_MAX)
        clusterBytes *= 2;
    *sectorsPerCluster = uint32_t(clusterBytes / sectorBytes);
    *bytesPerSector = sectorBytes;
    *freeClusters = uint32_t(uint64_t{space->f_bavail} * space->f_frsize / clusterBytes);
    *clusters = uint32_t(total / clusterBytes);
    return true;
}

bool GetDiskFreeSpaceEx(std::string_view folder, uint64_t* freeForUser, uint64_t* total, uint64_t* free)
{
    const auto space = spaceOf(folder);
    if (!space)
        return false;
    // f_bavail leaves out blocks that are reserved for the superuser, while f_bfree below counts
    // them, so this number may be the smaller one.
    if (freeForUser)
        *freeForUser = uint64_t{space->f_bavail} * space->f_frsize;
    if (total)
        *total = uint64_t{space->f_blocks} * space->f_frsize;
    if (free)
        *free = uint64_t{space->f_bfree} * space->f_frsize;
    return true;
}

}
