// URLs as users and scripts may see them.
#pragma once

#include "platform/separators.h"
#include "platform/text.h"
#include "platform/urls.h"

// Without "name:password@".
inline std::string withoutLogin(std::string url)
{
    const size_t slashes = url.find("//");
    if (slashes == url.npos)
        return url;
    const size_t start = slashes + 2, mark = url.rfind('@', platform::FindSeparator(url, start, "/\\?#"));
    return mark == url.npos || mark < start ? url : url.erase(start, mark + 1 - start);
}

// "museum" or "museum:8080" for http, else with the scheme: "https://museum". Servers are told apart by it: whoever
// sits on the way can answer for any name that is asked in the clear.
inline std::string serverIn(std::string_view url)
{
    const std::optional<platform::URL_COMPONENTS> parts = platform::InternetCrackUrl(url, 0);
    // As a download takes it; it takes none that has no such parts.
    if (!parts)
        return std::string(url);
    const std::string server = *platform::InternetCreateUrl(
        {.scheme = parts->scheme, .host = platform::AsciiLower(parts->host), .port = parts->port}, 0);
    constexpr std::string_view plain = "http://";
    return server.substr(server.starts_with(plain) ? plain.size() : 0);
}
