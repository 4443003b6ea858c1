// For what the user does in secure mode while scripts could make use of it.
#pragma once

#include "runtime/shared/environment.h"
#include "runtime/shared/visitsettings.h"

namespace runtime {

// In secure mode no script hears anything while this lives.
class UnheardInSecureMode {
    const SetForNow<uint32_t> unheard_{environment.suspendMessages,
                                       environment.secureMode ? 1u : environment.suspendMessages};
};

}
