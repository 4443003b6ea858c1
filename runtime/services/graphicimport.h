// Pictures from files. Bitmap files and placeable metafiles are read here, all others by the library that the
// section "Graphic Filters" of the settings names for their extension (filter/graphic/graphicfilter.h).
#pragma once

struct GRAPHICIMPORT;

#pragma GCC visibility push(default)

// 0 when the record was filled, else the number of a script error or a filter's own code.
int LoadGraphicFile(const char* path, GRAPHICIMPORT* import);
void FreeGraphicImport(GRAPHICIMPORT* import);

#pragma GCC visibility pop
