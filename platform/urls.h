// URLs taken apart, put together, made canonical and compared. Nothing here goes online.
#pragma once

#include "platform/types.h"

#include <optional>

namespace platform {

// Escapes in URLs.
constexpr uint32_t ICU_ESCAPE = 0x80000000, ICU_DECODE = 0x10000000, ICU_NO_ENCODE = 0x20000000;

struct URL_COMPONENTS {
    std::string scheme{}, host{};
    uint16_t port = 0;
    std::string userName{}, password{};
    std::string path{};       // from the first "/"
    std::string extraInfo{};  // from "?" or "#"
};

#pragma GCC visibility push(default)

// "/" behind a bare host and for "\", no "." and ".."; unsafe characters are escaped unless told otherwise.
std::optional<std::string> InternetCanonicalizeUrl(std::string_view url, uint32_t flags);
// Without a port, that of the scheme. Name and password are decoded only here, with ICU_DECODE.
std::optional<URL_COMPONENTS> InternetCrackUrl(std::string_view url, uint32_t flags);
// Leaves out port 0 and that of the scheme.
std::optional<std::string> InternetCreateUrl(const URL_COMPONENTS& parts, uint32_t flags);
// Canonical.
std::optional<std::string> InternetCombineUrl(std::string_view base, std::string_view relative, uint32_t flags);
// To compare it by, not to ask by: the same for all URLs that ask a server for the same thing.
std::string UrlInOneSpelling(std::string_view url);

#pragma GCC visibility pop

}
