// What the routines that stand for functions of libraries share.
#pragma once

#include "runtime/interp/environment.h"

namespace interp {

// The answer of a function that was never called. No library gives it.
constexpr int16_t refusedByRuntime = -43;

// False: the script error says so.
inline bool mayCallLibraries()
{
    if (environment.secureMode)
        raiseError(SeverityNumber, ScriptError::PointerInSecureMode);
    return !environment.secureMode;
}

}
