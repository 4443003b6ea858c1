// URLs as users and scripts may see them.
#pragma once

#include <string>

// Without "name:password@".
inline std::string withoutLogin(std::string url)
{
    const size_t slashes = url.find("//");
    if (slashes == url.npos)
        return url;
    const size_t start = slashes + 2, mark = url.rfind('@', url.find_first_of("/?#", start));
    return mark == url.npos || mark < start ? url : url.erase(start, mark + 1 - start);
}
