// The search for a text from page to page. Scripts and the Find dialog share its state, so
// each can go on with what the other began.
#pragma once

#include "runtime/shared/state.h"

namespace runtime {

enum class SearchResult { Found = 0, NotFound = 1, Failed = 3, Stopped = 4 };

#pragma GCC visibility push(default)

// One of the settings.
inline constexpr SearchState& searchState = state.search;
// Set by the caller of SearchRun; nobody starts another meanwhile.
extern bool isSearching;

// The next run starts from the current viewer's page and focus.
void SearchBegin();
// With a dialog, the user is asked before the search goes on at the book's beginning.
SearchResult SearchRun(HWND dialog, bool select);
// The text of the last match has changed: the search goes on at this offset of it.
void continueSearchAt(uint16_t offset);

#pragma GCC visibility pop

}
