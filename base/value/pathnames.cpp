// Small questions about paths and names that the object store asks.

#include "base/value/pathnames.h"

#include "common/characters.h"
#include "platform/text.h"

#include <cstring>
#include <string>

using namespace platform;

namespace {

// Behind the next backslash; npos: there is none. The second byte of a double-byte character may look like one.
size_t behindBackslash(const std::string& path, size_t from)
{
    for (size_t at = from; at < path.size(); at += IsDBCSLeadByte(uint8_t(path[at])) ? 2 : 1)
        if (path[at] == '\\')
            return at + 1;
    return std::string::npos;
}

std::string shareOrRoot(const std::string& path)
{
    if (path.size() >= 2 && characterTable[uint8_t(path[0])].flags & CharacterInfo::Letter && path[1] == ':')
        return path.substr(0, 2) + '\\';
    const size_t share = path.starts_with("\\\\") ? behindBackslash(path, 2) : std::string::npos;
    if (share == std::string::npos)
        return {};
    const size_t end = behindBackslash(path, share);
    return end == std::string::npos ? path + '\\' : path.substr(0, end);
}

}

int ANSIlstrncmpi(const char* first, const char* second, size_t count)
{
    const auto cut = [&](const char* text) { return std::string(text, strnlen(text, count)); };
    return lstrcmpi(cut(second).c_str(), cut(first).c_str());
}

void PathCutToDirectory(char* path)
{
    char* end = path;
    for (char* at = path; *at; at += IsDBCSLeadByte(uint8_t(*at)) && at[1] ? 2 : 1)
        if (*at == '\\' || *at == ':')
            end = *at == ':' ? at + 1 : at;
    *end = 0;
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
