// The names of the registry's roots.

#include "ext/shared/registrypaths.h"

#include "platform/separators.h"
#include "platform/settings.h"
#include "platform/text.h"

namespace ext {
namespace {

constexpr std::pair<std::string_view, HKEY> roots[] = {
    {"HKEY_LOCAL_MACHINE", HKEY_LOCAL_MACHINE},
    {"HKEY_CLASSES_ROOT", HKEY_CLASSES_ROOT},
    {"HKEY_CURRENT_USER", HKEY_CURRENT_USER},
    {"HKEY_USERS", HKEY_USERS},
    {"HKEY_PERFORMANCE_DATA", HKEY_PERFORMANCE_DATA},
    {"HKEY_CURRENT_CONFIG", HKEY_CURRENT_CONFIG},
    {"HKEY_DYN_DATA", HKEY_DYN_DATA},
};

bool isGoodBelowRoot(std::string_view path)
{
    const size_t last = path.find_last_not_of(" \t\r\n\v\f");
    return last != path.npos && path[0] != '\\' && FindLastSeparator(path, "\\") != last;
}

}

std::optional<KeyPath> keyPathOf(std::string_view text)
{
    const size_t separator = text.find('\\');
    const std::string_view below = separator == text.npos ? "" : text.substr(separator + 1);
    if (separator != text.npos && !isGoodBelowRoot(below))
        return std::nullopt;
    for (const auto& [name, root] : roots)
        if (AsciiCompare(name, text.substr(0, separator)) == 0)
            return KeyPath{root, std::string(below)};
    return std::nullopt;
}

}
