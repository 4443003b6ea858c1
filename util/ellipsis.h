// Paths made short enough to be shown.
#pragma once

#include <cstddef>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

namespace util {

struct EllipsisStyle {
    bool keepFileName = false;
    bool wholeFolders = false;
};

// How much room a text takes, in the unit of the limit.
using TextMeasure = std::function<size_t(std::string_view text)>;

#pragma GCC visibility push(default)

// Nothing when the path can't be shortened: it is a URL or relative, or no part
// of it fits.
std::optional<std::string> shortenedPath(std::string_view path, size_t limit, EllipsisStyle style,
                                         const TextMeasure& measure);

#pragma GCC visibility pop

}
