// Properties and messages of objects in the store, with its failures as script
// errors.

#include "runtime/interp/inner/storecalls.h"

#include "base/store/store.h"
#include "runtime/interp/inner/machine.h"

using namespace interp;

namespace {

constexpr STATUS refused = 54, notSupported = 127, reported = 255;

template<class Function>
int callStore(Function function, ARG* out, VALUE object, uint16_t number, ARG first, ARG second, bool sets)
{
    STATUS status = 0;
    *out = function(&status, environment.instance, storeReference(object), number, first, second);
    if (status == 0)
        return 1;
    if (status == notSupported)
        raiseError(SeverityValue, 8033, object);
    else if (status == refused && sets)
        raiseError(SeverityValue, 8034, object);
    else if (status != reported)
        raiseError(SeverityNumber, status);
    return 0;
}

}

int ZaCdbGetVALUEex(ARG* out, VALUE object, uint16_t property, ARG first, ARG second)
{
    return callStore(CdbGetVALUEex, out, object, property, first, second, false);
}

int ZaCdbSetVALUEex(ARG* out, VALUE object, uint16_t property, ARG first, ARG second)
{
    return callStore(CdbSetVALUEex, out, object, property, first, second, true);
}

int ZaCdbSendVALUEex(ARG* out, VALUE object, uint16_t message, ARG first, ARG second)
{
    return callStore(CdbSendVALUEex, out, object, message, first, second, false);
}

namespace interp {

VALUE storeReference(VALUE object)
{
    const KIND kind = kindOf(object);
    if (kind == KindBook || kind == KindLayer || kind == KindGraphic)
        HeapValueToCdbValue(environment.heap, object, &object);
    return object;
}

}
