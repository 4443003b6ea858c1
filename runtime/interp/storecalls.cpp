// Properties and messages of objects in the store, with its failures as script
// errors.

#include "runtime/interp/storecalls.h"

#include "base/store/store.h"
#include "runtime/interp/environment.h"

using namespace interp;

namespace {

// Passes requests to the store and turns its status into script errors. The three entry points
// differ only in the store function they hand to callStore and in whether the call sets something.
// An object is turned into its reference for the store, while errors name it as the script gave
// it.
template<class Function>
int callStore(Function function, ARG* out, VALUE object, auto number, ARG first, ARG second, bool sets)
{
    STATUS status = 0;
    *out = function(&status, environment.instance, storeReference(object), number, first, second);
    if (status == 0)
        return 1;
    // A bad value blames the object only when setting; otherwise it is raised by its number.
    // Status::Failed adds no error here, so the caller sees just the 0.
    if (status == Status::NotSupported)
        raiseError(SeverityValue, ScriptError::PropertyNotSupported, object);
    else if (status == Status::BadValue && sets)
        raiseError(SeverityValue, ScriptError::CannotSetProperty, object);
    else if (status != Status::Failed)
        raiseError(SeverityNumber, Status(status));
    return 0;
}

}

int ZaCdbGetVALUEex(ARG* out, VALUE object, Property property, ARG first, ARG second)
{
    return callStore(CdbGetVALUEex, out, object, property, first, second, false);
}

int ZaCdbSetVALUEex(ARG* out, VALUE object, Property property, ARG first, ARG second)
{
    return callStore(CdbSetVALUEex, out, object, property, first, second, true);
}

int ZaCdbSendVALUEex(ARG* out, VALUE object, StoreMessage message, ARG first, ARG second)
{
    return callStore(CdbSendVALUEex, out, object, message, first, second, false);
}

namespace interp {

VALUE storeReference(VALUE object)
{
    const KIND kind = kindOf(object);
    // Only these three kinds are looked up in the heap; the parameter is a copy, so the caller's
    // value stays.
    if (kind == KindBook || kind == KindLayer || kind == KindGraphic)
        HeapValueToCdbValue(environment.heap, object, &object);
    return object;
}

}
