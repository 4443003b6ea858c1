// What was looked for last. It lasts until the reader ends.

#include "runtime/search/search.h"

SearchState runtime::searchState;
