// Searching and replacing in the current text.
#pragma once

#include "base/store/arguments.h"

struct REPLACEMENT;
struct SEARCHCTX;

namespace text {

// The answer to the message SearchField.
ARG wwSearchField(SEARCHCTX& search, int from);
// The message ReplaceMatch.
Status wwReplaceMatch(const REPLACEMENT& replacement);

}
