// Small questions about paths and names that the object store asks.

#include "base/value/pathnames.h"

#include "common/characters.h"
#include "platform/separators.h"
#include "platform/text.h"

#include <cstring>
#include <string>

using namespace platform;

namespace {

std::string shareOrRoot(const std::string& path)
{
    if (path.size() >= 2 && characterTable[uint8_t(path[0])].flags & CharacterInfo::Letter && path[1] == ':')
        return path.substr(0, 2) + '\\';
    const size_t share = path.starts_with("\\\\") ? FindSeparator(path, 2, "\\") : path.npos;
    if (share == path.npos)
        return {};
    const size_t end = FindSeparator(path, share + 1, "\\");
    return end == path.npos ? path + '\\' : path.substr(0, end + 1);
}

}

int ANSIlstrncmpi(const char* first, const char* second, size_t count)
{
    const auto cut = [&](const char* text) { return std::string(text, strnlen(text, count)); };
    return lstrcmpi(cut(second).c_str(), cut(first).c_str());
}

void PathCutToDirectory(char* path)
{
    const size_t last = FindLastSeparator(path, "\\:");
    path[last == std::string_view::npos ? 0 : last + (path[last] == ':')] = 0;
}

int PathIsURL(const char* path) { return std::strstr(path, "://") != nullptr; }

int PathGetShareOrRoot(const char* path, char* buffer, size_t size)
{
    const std::string root = shareOrRoot(path);
    if (root.empty() || root.size() >= size)
        return 0;
    std::memcpy(buffer, root.c_str(), root.size() + 1);
    return 1;
}
