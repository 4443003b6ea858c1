// Where files really are, and which of them are copies that downloads have left.

#include "platform/companionfile.h"
#include "platform/download.h"
#include "platform/file.h"
#include "platform/inner/path.h"
#include "platform/place.h"

#include <filesystem>
#include <map>
#include <mutex>
#include <sys/stat.h>
#include <unistd.h>

namespace platform {
namespace {

// Resolves links in paths and keeps account of the files that downloads leave in a folder of this
// process. That folder is made on first use, and a map under a lock remembers the URL noted for
// each copy. The test for a copy looks at the folder above those of all processes, so it also
// accepts what another process has downloaded, and nothing outside is deleted.
std::string folderOfAllCopies() { return FolderPath(Folder::RunTime) + "/internet"; }

struct OwnFolder {
    OwnFolder()
    {
        mkdir(folderOfAllCopies().c_str(), S_IRWXU);
        mkdir(path.c_str(), S_IRWXU);
    }
    ~OwnFolder()
    {
        std::error_code ignored;
        std::filesystem::remove_all(path, ignored);
    }

    const std::string path = folderOfAllCopies() + '/' + std::to_string(getpid());
};

// Downloads run on two threads.
std::mutex placesLock;
std::map<std::string, std::string> places;

}

std::string RealPlaceOf(std::string_view path)
{
    // A path that can't be resolved gives "", and so RealFolderOf does too.
    std::error_code failed;
    return std::filesystem::canonical(NativePath(path), failed).native();
}

std::string FileBehindLink(std::string_view path)
{
    std::error_code failed;
    return std::filesystem::is_symlink(NativePath(path), failed) ? PathBehindLinks(path) : std::string(path);
}

std::string RealFolderOf(std::string_view path)
{
    return std::filesystem::path(RealPlaceOf(path)).parent_path().native();
}

std::string FolderForCopies()
{
    // Made once, and removed with its contents when the process exits normally.
    static const OwnFolder own;
    return own.path;
}

bool IsDownloadedCopy(std::string_view path)
{
    std::error_code failed;
    const std::filesystem::path file = std::filesystem::canonical(NativePath(path), failed);
    const std::filesystem::path folder = std::filesystem::canonical(folderOfAllCopies(), failed);
    // A missing file leaves an empty path, which matches nothing. A missing common folder has to
    // be caught by the error, or "/" would match every absolute path.
    return !failed && file.native().starts_with(folder.native() + "/");
}

std::string PlaceOfDownload(std::string_view copy)
{
    const std::lock_guard hold(placesLock);
    const auto found = places.find(NativePath(copy));
    return found == places.end() ? "" : found->second;
}

void NotePlaceOfDownload(std::string_view copy, const std::string& url)
{
    const std::lock_guard hold(placesLock);
    places[NativePath(copy)] = url;
}

void DropDownloadedCopy(std::string_view path)
{
    if (IsDownloadedCopy(path))
        unlink(NativePath(path).c_str());
}

bool LeavesRoomForOthers(std::string_view folder, uint64_t bytes)
{
    constexpr uint64_t enough = 64 << 20;
    uint64_t free = 0, total = 0;
    // A tenth of the disk must stay free, but no more than 64 MiB: 20 MiB of 200. When the space
    // can't be found out, the answer is yes.
    return !GetDiskFreeSpaceEx(folder, &free, &total, nullptr) || bytes + std::min(total / 10, enough) <= free;
}

}
