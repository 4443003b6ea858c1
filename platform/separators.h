// Where the parts of a drive path end. The second byte of a letter may look like a separator, and is none.
#pragma once

#include "platform/types.h"

namespace platform {

#pragma GCC visibility push(default)

size_t FindLastSeparator(std::string_view path, std::string_view separators = "\\/:");

#pragma GCC visibility pop

inline bool EndsInSeparator(std::string_view path)
{
    return !path.empty() && FindLastSeparator(path, "\\/") == path.size() - 1;
}

}
