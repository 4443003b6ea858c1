// The getters and setters as routines of compiled scripts, which pass a property as its number.

#include "pcode/routinecalls.h"
#include "runtime/interp/properties.h"

namespace {

// Gives compiled scripts a getter and a setter for each listed type of value. PROPERTY_TYPE enters
// both as routines, and Numbered wraps each so that the property arrives as a plain number and the
// other arguments pass through unchanged.
template<auto function> struct Numbered;
// Fits only functions whose first parameter is a Property; for others Numbered has no definition
// and the build stops.
template<class R, class... Rest, R (*function)(Property, Rest...)> struct Numbered<function> {
    static R call(uint16_t property, Rest... rest) { return function(Property(property), rest...); }
};

}

#define PROPERTY_TYPE(Type) \
    BUILTIN(PropGet##Type, Numbered<PropGet##Type>::call) \
    BUILTIN(PropSet##Type, Numbered<PropSet##Type>::call)

PROPERTY_TYPE(Bool)
PROPERTY_TYPE(Word)
PROPERTY_TYPE(Rect)
PROPERTY_TYPE(String)
PROPERTY_TYPE(Stack)
PROPERTY_TYPE(Dword)
PROPERTY_TYPE(Point)
PROPERTY_TYPE(Value)
PROPERTY_TYPE(NumberText)
PROPERTY_TYPE(Resource)
PROPERTY_TYPE(Int)
PROPERTY_TYPE(Long)
PROPERTY_TYPE(Real)
PROPERTY_TYPE(ValueSlot)
PROPERTY_TYPE(Raw)
PROPERTY_TYPE(Color)
