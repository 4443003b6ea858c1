// Beginning and ending a transfer stream (transfer.h). Its first four bytes are its length;
// then come the classes of the book that it was written in. Behind its end stands the code page of its texts.
// The bodies lie in base/authoring/transfer/.
#pragma once

#include "base/model/transfer.h"

namespace base {

#pragma GCC visibility push(default)

// For the current book. 0 without memory, and nothing is to be closed.
int XferOpenWrite(XFERSTREAM* stream);
// The block, which is the caller's from now on.
HGLOBAL XferCloseWrite(XFERSTREAM* stream);

// Into the current book. 0 for a block that is shorter than it says, or whose classes are damaged.
int XferOpenRead(XFERSTREAM* stream, HGLOBAL memory);
// The block stays whose it was.
void XferCloseRead(XFERSTREAM* stream);

#pragma GCC visibility pop

}
