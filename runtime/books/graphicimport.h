// Pictures from files. Bitmap files and placeable metafiles are read here, all others by the library that the
// section "Graphic Filters" of the settings names for their extension (filter/graphic/graphicfilter.h).
#pragma once

#include "common/types.h"

#include <string>
#include <vector>

namespace base {
struct GRAPHICIMPORT;
}

namespace runtime {

struct GraphicFilterEntry {
    std::string description;
    std::string pattern;  // "*.pcx"
    std::string library;  // none: read here, or a summary
};

#pragma GCC visibility push(default)

// As a file dialog lists them: at most 100 kinds of files, then all of these together, then all files.
std::vector<GraphicFilterEntry> BuildGraphicFilterTable();
void FreeGraphicImport(GRAPHICIMPORT* import);

#pragma GCC visibility pop

}
