// Paths made short enough to be shown.
#pragma once

#include "util/resultblocks.h"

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

#pragma GCC visibility push(default)

// For scripts: a text, or a negative code of util/paths.h in 16 bits.
OSSTRING32 GetEllipsisByCharCount32(int limit, const char* path, int keepFileName, int wholeFolders);
OSSTRING32 GetEllipsisByFont32(const char* face, int points, int bold, int italic, const char* path, int widthTwips,
                               int keepFileName, int wholeFolders);

#pragma GCC visibility pop
