// Calls of the object store before it has been initialised.

#include "base/store/store.h"

#include "base/value/handlers.h"
#include "base/value/references.h"

namespace {

// Sets the status and hands back the answer, so that a stub is a single return. The default int is
// needed: the {} of the parameter gives the compiler nothing to deduce Answer from, and calls
// without an answer get 0.
template<class Answer = int> Answer notInitialised(STATUS* status, Answer answer = {})
{
    *status = STATUS(Status::NotInitialised);
    return answer;
}

}

VALUE CdbRefVALUE(VALUE)
{
    return noValue;
}

void CdbDerefVALUE(VALUE) {}

VALUE CdbParentVALUE(STATUS* status, VALUE)
{
    return notInitialised(status, noValue);
}

ARG CdbGetVALUEex(STATUS* status, uint16_t, VALUE, Property, ARG, ARG)
{
    return notInitialised(status);
}

ARG CdbSetVALUEex(STATUS* status, uint16_t, VALUE, Property, ARG, ARG)
{
    return notInitialised(status);
}

ARG CdbSendVALUEex(STATUS* status, uint16_t, VALUE, StoreMessage, ARG, ARG)
{
    return notInitialised(status);
}

int CdbScriptSearch(STATUS* status, uint16_t, MSGPACKET*)
{
    return notInitialised(status);
}

int OBJECTname(ENVPACKET* packet, VALUE* out, VALUE, uint16_t)
{
    *out = noValue;
    // No status is passed here, so the packet carries the error.
    CDBsetPLErr(packet, SeverityNumber, uint16_t(Status::NotInitialised));
    return 0;
}
