// Parts of paths. Nothing here looks at the disk.

#include "ext/cbt/cbt.h"

#include "platform/separators.h"
#include "util/scriptresults.h"

namespace {

constexpr int noPath = -20;

size_t startOfName(std::string_view path) { return FindLastSeparator(path) + 1; }

}

OSSTRING32 ShortFileName(const char* path)
{
    return orEmpty(path).empty() ? codeResult(noPath) : textResult(path + startOfName(path));
}

OSSTRING32 PathOfFile(const char* path)
{
    return orEmpty(path).empty() ? codeResult(0) : textResult({path, startOfName(path)});
}

OSSTRING32 EllipsizeFileName(const char* path, int longest)
{
    constexpr int usualLongest = 15, takenByPrefix = 8;
    if (!path)
        return codeResult(noPath);
    const std::string whole = path;
    const std::ptrdiff_t limit = longest ? longest : usualLongest;
    if (std::ssize(whole) <= limit)
        return textResult(whole);

    const std::string prefix = whole.substr(0, 3) + "...";
    for (size_t at = 0; (at = FindSeparator(whole, at)) != whole.npos; at++)
        if (const auto tail = std::ptrdiff_t(whole.size() - at - 1); tail > 0 && tail <= limit - takenByPrefix)
            return textResult(prefix + whole.substr(at));
    return textResult(prefix);
}
