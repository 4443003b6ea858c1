// What was looked for last. It lasts until the reader ends.

#include "runtime/search/search.h"

namespace runtime {

SearchState searchState;

}
