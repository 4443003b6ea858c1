// The first argument of the message ReplaceMatch.
#pragma once

#include <string_view>

namespace base {

struct Replacement {
    std::string_view text;  // takes the place of the selection
};

}
