// Who uses a resource.
#pragma once

#include "base/store/arguments.h"

struct ENVPACKET;

#pragma GCC visibility push(default)

// A new list of everything in the book that does; emptyValue when there is no room for it.
VALUE CdbResourceUsedBy(VALUE resource, VALUE book, ENVPACKET* packet, CDBID instance);

#pragma GCC visibility pop
