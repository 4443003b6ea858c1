// Keys of the registry as scripts name them: "HKEY_CURRENT_USER\Software\Planets".
#pragma once

#include "common/types.h"

#include <optional>

#pragma GCC visibility push(default)

namespace ext {

struct KeyPath {
    HKEY root = 0;
    std::string below;  // empty: the root itself
};

// Nothing for an unknown root, and for a path below it that is empty, or begins or ends with a separator.
std::optional<KeyPath> keyPathOf(std::string_view text);

}

#pragma GCC visibility pop
