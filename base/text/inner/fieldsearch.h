// Searching and replacing in a text.
#pragma once

#include "base/model/arguments.h"
#include "base/text/inner/storage.h"

namespace base {

struct Replacement;
struct SEARCHCTX;

// The answer to the message SearchField.
ARG searchField(const StoredText& text, SEARCHCTX& search, int from);
// The message ReplaceMatch. The new text is selected; answers its end.
Result<int> replaceMatch(CurrentText& text, const Replacement& replacement);
// The same for the items of a combo box.
Result<ARG> replaceInItems(OP box, const SEARCHCTX& search);

}
