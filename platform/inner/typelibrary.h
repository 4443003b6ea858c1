// A type library as it lies in memory.
#pragma once

#include "platform/dispatch.h"

#include <deque>

namespace platform {

// A HREFTYPE is a place in `types`. Those that every library knows stand first, and aren't listed to callers.
struct TypeLibraryData {
    TLIBATTR attributes;
    std::deque<TYPEATTR> types;
    size_t builtInCount = 0;
    std::deque<TYPEDESC> pointedTo;
};

// False: the text isn't one.
bool readTypeText(std::string_view text, TypeLibraryData& library);

}
