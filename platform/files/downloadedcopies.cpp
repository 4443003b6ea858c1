// Where downloads leave their copies, and how others know one.

#include "platform/download.h"
#include "platform/inner/path.h"

#include <filesystem>

namespace platform {

std::string FolderOfCopies() { return FolderPath(Folder::RunTime) + "/internet"; }

bool IsDownloadedCopy(std::string_view path)
{
    std::error_code failed;
    const std::filesystem::path file = std::filesystem::canonical(NativePath(path), failed);
    const std::filesystem::path folder = std::filesystem::canonical(FolderOfCopies(), failed);
    return !failed && file.native().starts_with(folder.native() + "/");
}

}
