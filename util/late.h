// Functions of libraries that not every installation has, or that few need:
// multimedia, controls, the script compiler and editor. The first call loads the
// library; while it is missing the answer is the failing value of its row in
// late.def, and the next call tries again.
#pragma once

#include "util/dispatchresults.h"
#include "util/resultblocks.h"

namespace platform {
struct IDispatch;
struct IUnknown;
struct SAFEARRAY;
struct VARIANT;
}
struct COMPILECTX;
struct ExpandedText;
struct PropertyInfo;
struct SIMPLEDISPATCH;
namespace base {
struct ENVPACKET;
}
namespace pcode {
struct VariablesRecord;
}

#pragma GCC visibility push(default)

#define ENTRY(library, entry)
#define FORWARD(library, entry, name, result, missing, parameters, arguments) result name parameters;
#include "util/late.def"
#undef FORWARD
#undef ENTRY

// Whether controls can be used at all; loads their library.
int ACXStartup();
// A text object's characters in a new global block; 0 when that fails.
HGLOBAL ACXBSTRtoLPSTR(const char16_t* text);

// Lets go of libraries that were loaded so far: with 0 only the store.
void ShutdownW32to16(int all);

#pragma GCC visibility pop
