// The text file beside a book into which its check writes what it finds.
#pragma once

#include "base/books/inner/walker.h"

namespace base {

// A new one with its head; the caller closes it. Cancelled: the user keeps the one that is there.
Result<HANDLE> CorruptionLogOpen(const ObjFileRecord& file);
Status CorruptionLogWrite(HANDLE log, std::string_view text);
// What the walk's context says about the record, which may be null.
Result<std::string> corruptionLine(OP record, const WALKCTX& finding);

}
