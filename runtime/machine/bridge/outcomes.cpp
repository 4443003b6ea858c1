// How built-in routines tell a script that they have refused, or how they have ended.

#include "runtime/machine/routines.h"

#include "runtime/machine/errors.h"
#include "runtime/shared/needs.h"

namespace runtime {

VALUE valueOf(Outcome outcome)
{
    return outcome <= Outcome::Answered ? emptyValue : makeValue(KindConst, uint16_t(outcome));
}

void reportOutcome(Outcome outcome) { setSystemError(valueOf(outcome), uint16_t(outcome)); }

void setSystemError(VALUE error, uint16_t number)
{
    if (!VALUEcopy(&environment, &error, globalFrame, error))
        return;
    replaceKept(environment.sysError, error);
    environment.sysErrorNumber = number;
}

}
