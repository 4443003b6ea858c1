// Small questions about paths and names that the object store asks.

#include "base/value/pathnames.h"

#include "common/characters.h"
#include "platform/separators.h"
#include "platform/text.h"

#include <cstring>
#include <string>

namespace base {

int ANSIlstrncmpi(const char* first, const char* second, size_t count)
{
    const auto cut = [&](const char* text) { return std::string(text, strnlen(text, count)); };
    return lstrcmpi(cut(second).c_str(), cut(first).c_str());
}

int PathIsURL(const char* path) { return std::strstr(path, "://") != nullptr; }

}
