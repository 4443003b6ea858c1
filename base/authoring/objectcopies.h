// Copying and deleting for scripts: by references, past the clipboard and the undo log. A copy carries what one
// through the clipboard would. Failures are script errors in the packet.
#pragma once

#include "base/model/arguments.h"

namespace base {

struct ENVPACKET;

#pragma GCC visibility push(default)

// An object onto a layer or into a group, moved by the offset; a viewer into a book; a page behind a page. Answers a
// counted reference of the copy, or noValue.
VALUE CdbCopyObjectVALUE(ENVPACKET* packet, int offset, CDBID instance, VALUE object, VALUE target);
// 0 without an error: the only page, a page on show, one of the last two members of a group.
int CdbDeleteObjectVALUE(ENVPACKET* packet, CDBID instance, VALUE object);
// Of the same class. The target keeps its id.
int CdbCopyObjectPropertiesVALUE(ENVPACKET* packet, CDBID instance, VALUE source, VALUE target);

#pragma GCC visibility pop

}
