// How one property of the system is read and set. Each file of language/system/ has a table of its own topic.
#pragma once

#include "generated/scripterror.h"
#include "pcode/systemproperties.h"
#include "runtime/language/subject.h"

namespace runtime {

// The value has the form of the property's type: a number, a packed point or the word of a VALUE. A text is read as
// a VALUE and set by its address, which may be null. Failures are script errors.
struct SystemAccess {
    SystemProperty property;
    ARG (*get)(SystemProperty) = nullptr;
    void (*set)(SystemProperty, ARG) = nullptr;
};

std::span<const SystemAccess> stateProperties();
std::span<const SystemAccess> surroundingProperties();
std::span<const SystemAccess> localeProperties();
std::span<const SystemAccess> defaultProperties();
std::span<const SystemAccess> startupProperties();
std::span<const SystemAccess> printerProperties();

// One that is nothing but a variable: variable<[] { return &state.centered; }>(SysCentered).
template<auto place> constexpr SystemAccess variable(SystemProperty property)
{
    return {property, [](SystemProperty) { return ARG(*place()); },
            [](SystemProperty, ARG value) { *place() = std::decay_t<decltype(*place())>(value); }};
}

template<ARG value> ARG always(SystemProperty) { return value; }
template<auto error> void refuseToSet(SystemProperty, ARG) { raiseError(SeverityNumber, error); }
template<auto error> ARG refuseToGet(SystemProperty) { return raiseError(SeverityNumber, error), 0; }

inline bool isWithin(ARG value, ARG least, ARG most)
{
    if (value < least || value > most)
        raiseError(SeverityValue, ScriptError::ValueOutOfRange, integerValue(int32_t(value)));
    return value >= least && value <= most;
}

inline const char* textIn(ARG value) { return value ? pointerIn<const char>(value) : ""; }

}
