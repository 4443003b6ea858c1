// Where files really are, and which of them are copies that downloads have left.

#include "platform/download.h"
#include "platform/inner/path.h"
#include "platform/place.h"

#include <filesystem>
#include <sys/stat.h>
#include <unistd.h>

namespace platform {

namespace {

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

}

std::string RealFolderOf(std::string_view path)
{
    std::error_code failed;
    return std::filesystem::canonical(NativePath(path), failed).parent_path().native();
}

std::string FolderForCopies()
{
    static const OwnFolder own;
    return own.path;
}

bool IsDownloadedCopy(std::string_view path)
{
    std::error_code failed;
    const std::filesystem::path file = std::filesystem::canonical(NativePath(path), failed);
    const std::filesystem::path folder = std::filesystem::canonical(folderOfAllCopies(), failed);
    return !failed && file.native().starts_with(folder.native() + "/");
}

void DropDownloadedCopy(std::string_view path)
{
    if (IsDownloadedCopy(path))
        unlink(NativePath(path).c_str());
}

}
