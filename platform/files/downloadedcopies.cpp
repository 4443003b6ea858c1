// Where files really are, and which of them are copies that downloads have left.

#include "platform/download.h"
#include "platform/inner/path.h"
#include "platform/place.h"

#include <filesystem>

namespace platform {

std::string RealFolderOf(std::string_view path)
{
    std::error_code failed;
    return std::filesystem::canonical(NativePath(path), failed).parent_path().native();
}

std::string FolderOfCopies() { return FolderPath(Folder::RunTime) + "/internet"; }

bool IsDownloadedCopy(std::string_view path)
{
    std::error_code failed;
    const std::filesystem::path file = std::filesystem::canonical(NativePath(path), failed);
    const std::filesystem::path folder = std::filesystem::canonical(FolderOfCopies(), failed);
    return !failed && file.native().starts_with(folder.native() + "/");
}

}
