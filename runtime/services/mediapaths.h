// Where the files of clips lie, and what is known of them.
#pragma once

#include "common/types.h"

struct CLIPRESOURCEQUERY;

#pragma GCC visibility push(default)

ARG ClipResourceQuery(CLIPRESOURCEQUERY* query);

#pragma GCC visibility pop
