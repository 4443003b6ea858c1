// For those who are about to save a book, or to ask its user whether they shall.
#pragma once

#include "base/objfile/objfile.h"
#include "common/result.h"

// ObjGetFileState. A book that others were reading when it was opened isn't read-only any more once they have gone.
Result<uint16_t> ObjGetStateToSave(ObjFile file);
