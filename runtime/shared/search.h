// What was looked for last, by the user or a script, and how far that has come. Scripts and the Find dialog share it,
// so each can go on with what the other began.
#pragma once

#include "base/model/requests.h"
#include "base/value/value.h"

#include <string>
#include <vector>

namespace runtime {

// Numbers, not references, so that an old search keeps no book open.
struct SearchPosition {
    int page = 0;             // index
    PageSearch::Place field;  // none: the top of the page
    int offset = 0;

    friend bool operator==(const SearchPosition&, const SearchPosition&) = default;
};

struct SearchProgress {
    VALUE book = noValue;  // only compared
    SearchPosition origin;
    SearchPosition next;    // behind the last match
    SearchPosition reader;  // as the last run has left him
    bool wrapped = false;
};

struct SearchState {
    bool noRepeat = true;  // nothing to repeat yet, or a new search is being defined
    bool withBackground = true, recordsOnly = false, thisPageOnly = false;
    bool wholeWord = false, matchCase = false;
    std::string pattern;
    std::vector<uint32_t> recordIds;  // with recordsOnly; empty: all record fields
    bool selects = true;              // the last run did, and didn't only locate
    SearchProgress progress = {};
};

}
