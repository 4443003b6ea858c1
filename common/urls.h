// URLs as users and scripts may see them.
#pragma once

#include "platform/text.h"

#include <algorithm>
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

// "name" or "name:port", by which servers are told apart.
inline std::string serverIn(std::string url)
{
    // As a download takes it, else the name of another server could stand behind it like one behind a login.
    std::ranges::replace(url, '\\', '/');
    url = withoutLogin(url);
    const size_t start = url.find("//") == url.npos ? 0 : url.find("//") + 2;
    return platform::AsciiLower(url.substr(start, url.find_first_of("/?#", start) - start));
}
