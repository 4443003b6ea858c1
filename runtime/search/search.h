// The search for a text from page to page. Scripts and the Find dialog share its state, so
// each can go on with what the other began.
#pragma once

#include "common/types.h"

#include <string>
#include <vector>

namespace runtime {

// What is looked for. The engine keeps its place in the book to itself.
struct SearchState {
    bool noRepeat = true;  // nothing to repeat yet, or a new search is being defined
    bool withBackground = true, recordsOnly = false, thisPageOnly = false;
    bool wholeWord = false, matchCase = false;
    std::string pattern;
    std::string server;               // whose scripts search; "": the user, and those that he trusts
    std::vector<uint32_t> recordIds;  // with recordsOnly; empty: all record fields
    bool selects = true;              // the last run did, and didn't only locate
    bool running = false;             // set by the caller of SearchRun; nobody starts another meanwhile
};

enum class SearchResult { Found = 0, NotFound = 1, Failed = 3, Stopped = 4 };

#pragma GCC visibility push(default)

extern SearchState searchState;

// Each server has a search of its own, which neither repeats the user's nor changes it. Nobody turns while one runs.
void turnToSearchOf(const std::string& server);
// The next run starts from the current viewer's page and focus.
void SearchBegin();
// With a dialog, the user is asked before the search goes on at the book's beginning.
SearchResult SearchRun(HWND dialog, bool select);
// The text of the last match has changed: the search goes on at this offset of it.
void continueSearchAt(uint16_t offset);

#pragma GCC visibility pop

}
