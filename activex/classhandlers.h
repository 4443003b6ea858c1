// The handlers in the rows of this library's classes. The store's control objects answer first, so these
// are only reached when those fall back; the object is then a plain one of an extension.
#pragma once

#include "base/model/classes.h"

namespace activex {

struct VLXOleSite {
    static ARG SendProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second);
    static ARG GetProc(STATUS* status, OP record, Property property, ARG first, ARG second);
    static ARG SetProc(STATUS* status, OP record, Property property, ARG first, ARG second);
};

struct VLXOCXSite {
    static ARG SendProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second);
    static ARG GetProc(STATUS*, OP, Property, ARG, ARG) { return 0; }
    static constexpr auto& SetProc = GetProc;
};

}
