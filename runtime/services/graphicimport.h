// Pictures from files.
#pragma once

#include "common/types.h"

struct GRAPHICIMPORT;

#pragma GCC visibility push(default)

// 0 when the record was filled.
int LoadGraphicFile(const char* path, GRAPHICIMPORT* import);

#pragma GCC visibility pop
