// A new text made of pieces.
#pragma once

#include "runtime/shared/environment.h"

#include <algorithm>

namespace runtime {

// emptyValue when it has no characters, and with a script error.
inline VALUE joinedText(std::initializer_list<std::string_view> pieces)
{
    size_t length = 0;
    for (const std::string_view piece : pieces)
        length += piece.size();
    VALUE joined;
    char* to = length ? reserveString(&environment, &joined, uint32_t(length)) : nullptr;
    if (!to)
        return emptyValue;
    for (const std::string_view piece : pieces)
        to = std::copy(piece.begin(), piece.end(), to);
    return joined;
}

}
