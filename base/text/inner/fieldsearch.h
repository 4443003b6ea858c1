// Searching and replacing in the current text.
#pragma once

#include "base/store/arguments.h"

struct REPLACEMENT;
struct SEARCHCTX;

namespace text {

// The answer to the message SearchField.
ARG wwSearchField(SEARCHCTX& search, int from);
// The message ReplaceMatch. The new text is selected; answers its end.
Result<int> wwReplaceMatch(const REPLACEMENT& replacement);
// The same for a combo box, which needn't be current.
Result<ARG> replaceInItems(OP box, const SEARCHCTX& search);

}
