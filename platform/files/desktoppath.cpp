// Only the drive is looked up: the path may be shortened, or its file be missing.

#include "platform/desktoppath.h"

#include "platform/inner/filenames.h"
#include "platform/inner/path.h"
#include "platform/separators.h"

namespace platform {

std::string DesktopPath(std::string_view path)
{
    size_t root = path.size() > 2 && path[1] == ':' && path[2] == '\\' ? 2 : 0;
    if (path.starts_with("\\\\"))
        root = std::min(FindSeparator(path, std::min(FindSeparator(path, 2), path.size() - 1) + 1), path.size());
    const std::string folder = root ? NativePath(std::string(path.substr(0, root)) + '\\') : "";
    if (folder.empty())
        return std::string(path);
    return (folder == "/" ? "" : FileNameFromUtf8(folder)) + WithSlashes(std::string(path.substr(root)));
}

}
