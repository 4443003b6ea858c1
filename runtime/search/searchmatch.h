// What the last search has found, for whoever wants to know where.
#pragma once

#include "base/model/requests.h"

namespace runtime {

struct SearchMatch {
    int page = 0;  // index
    PageSearch::Place field;
    int start = 0;  // in bytes
    int charactersBefore = 0, lastCharacter = 0;
    RECT place{};  // page units; empty unless it was shown
};

const SearchMatch& lastSearchMatch();

}
