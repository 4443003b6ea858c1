// A whole text in a transfer stream: whose it is, its characters, and its runs with their
// fonts, pictures and hotwords. That of a record field is the current page's.
#pragma once

#include "common/result.h"
#include "common/types.h"

namespace base {

struct XFERSTREAM;

enum class WhichText : bool { Own, Items };
// What comes back by undo, or with its whole layer, is the same hotword to whoever knows its id.
enum class HotwordIds : bool { New, Kept };

#pragma GCC visibility push(default)

Status writeTextElement(XFERSTREAM* stream, OP field, WhichText which);
// Reading takes two steps. First the id of the record field, or noObjectId for any other text.
Result<uint32_t> readTextOwner(XFERSTREAM* stream);
// Then the rest, for a field whose text is empty.
Status readTextElement(XFERSTREAM* stream, OP field, WhichText which, HotwordIds ids);

#pragma GCC visibility pop

}
