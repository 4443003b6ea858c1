// Who uses a resource.
#pragma once

#include "base/model/arguments.h"

namespace base {

struct ENVPACKET;
struct RESREF;

#pragma GCC visibility push(default)

// A new list of everything in the book that does; emptyValue when there is no room for it.
VALUE CdbResourceUsedBy(VALUE resource, VALUE book, ENVPACKET* packet, CDBID instance);
// Objects that only undo keeps don't count.
bool hasResourceUsers(const RESREF& resource);

#pragma GCC visibility pop

}
