// The top of every chain of classes. A class has three handlers, for messages, gets
// and sets. Each answers its own numbers and calls its parent's handler for the
// rest; here a message that nobody knows ends with 0, a property with NotSupported.
//
// Read next: properties.h for what a class tells about its properties, walk.h for
// the one message that every class must answer, userproperties.h.
// The bodies lie in base/books/shared/.
#pragma once

#include "base/objfile/objfile.h"
#include "common/result.h"

namespace base {

struct RebindRequest;

// Second argument of Property::CheckedValue, whose answer is the value as an integer, or
// noValue when the property can't have it.
struct PropertyValueCheck {
    Property property{};
    VALUE value;
};

#pragma GCC visibility push(default)

// They count the records of each class, and answer what can be asked about its properties.
ARG RootMsgProc(STATUS* status, OP object, StoreMessage message, ARG first, ARG second);
ARG RootGetProp(STATUS* status, OP object, Property property, ARG first, ARG second);
ARG RootSetProp(STATUS* status, OP object, Property property, ARG first, ARG second);

// For classes that scripts never meet.
ARG RootDefaultMsgProc(STATUS* status, OP object, StoreMessage message, ARG first, ARG second);
ARG RootDefaultGetProp(STATUS* status, OP object, Property property, ARG first, ARG second);
ARG RootDefaultSetProp(STATUS* status, OP object, Property property, ARG first, ARG second);

Result<void> RootAddClassUse(OP object);
Result<void> RootReleaseClass(OP object);
// Gives the copy the number that the object's class has in the copy's book.
Result<void> RootRebindClass(OP object, const RebindRequest* rebind);

#pragma GCC visibility pop

}
