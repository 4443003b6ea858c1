// URLs as users and scripts may see them.
#pragma once

#include "platform/separators.h"
#include "platform/text.h"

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

// "museum" or "museum:8080" for http, else with the scheme: "https://museum". Servers are told apart by it: whoever sits on the way
// can answer for any name that is asked in the clear.
inline std::string serverIn(std::string url)
{
    // As a download takes it, else the name of another server could stand behind it like one behind a login.
    url = platform::AsciiLower(withoutLogin(platform::WithSlashes(std::move(url))));
    const size_t slashes = url.find("//"), start = slashes == url.npos ? 0 : slashes + 2;
    std::string server = url.substr(0, url.find_first_of("/?#", start));
    for (const auto& [scheme, port] : {std::pair("http://", ":80"), {"https://", ":443"}})
        if (server.starts_with(scheme) && server.ends_with(port))
            server.erase(server.rfind(':'));
    return server.starts_with("http://") ? server.substr(start) : server;
}
