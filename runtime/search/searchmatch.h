// What the last search has found, for scripts that only want to know where.
#pragma once

#include "base/model/requests.h"

namespace runtime {

struct SearchMatch {
    int page = 0;  // index
    PageSearch::Place field;
    int start = 0;  // in bytes
    int charactersBefore = 0, lastCharacter = 0;
};

const SearchMatch& lastSearchMatch();

}
