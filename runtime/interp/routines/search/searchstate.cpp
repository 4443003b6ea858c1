// What was looked for last. It lasts until the reader ends.

#include "runtime/interp/search.h"

SEARCHSTATE interp::searchState;
