// Value functions that have no body fail with a script error.
#pragma once

#include "base/value/errors.h"

namespace missing {
inline void fail(ENVPACKET* packet)
{
    if (packet)
        CDBsetPLErr(packet, SeverityNumber, ScriptError::NotSupported);
}
}

#include "common/missing.h"
