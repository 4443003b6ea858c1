// Spell checking by an outside engine ("SSCE5532.DLL"), whose functions take the
// same arguments. Without it each answers the failing value of its row.
#pragma once

#include "common/types.h"

#pragma GCC visibility push(default)

#define SPELL(name, result, missing, parameters, arguments) result Spell##name parameters;
#include "util/spelling.def"
#undef SPELL

#pragma GCC visibility pop
