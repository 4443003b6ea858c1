// A spell-checking engine that answers what it was given.
#pragma once

#include "common/types.h"

#pragma GCC visibility push(default)

#define SPELL(name, result, missing, parameters, arguments) result SSCE_##name parameters;
#include "util/spelling.def"
#undef SPELL

#pragma GCC visibility pop
