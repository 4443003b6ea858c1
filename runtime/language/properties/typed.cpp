// The getters and setters as routines of compiled scripts, which pass a property as its number.
//
// Damaged code may name a property of another type, or one that scripts don't have. The store would take the
// script's number for an address then, so nothing passes that the compiler can't have made.

#include "pcode/accessors.h"
#include "pcode/propertyrows.h"
#include "pcode/routinecalls.h"
#include "runtime/machine/known.h"
#include "runtime/machine/properties.h"
#include "runtime/shared/environment.h"

namespace runtime {
namespace {

using namespace pcode;

bool isRoutineOf(Property property, Routine routine)
{
    const PropertyRow& row = rowOf(property);
    if (row.access == Access::None)
        return property == Property::ScriptOwner  // "forward" asks for it
            ? routine == Routine::PropGetValue
            : unsigned(property) - firstExtensionProperty < extensionPropertyCount;
    const Accessors by = accessorsOf(row.type);
    return routine == by.get || (routine == by.set && mayBeSet(row.access));
}

template<Routine routine, auto function> struct Numbered;
template<Routine routine, class R, class... Rest, R (*function)(Property, Rest...)> struct Numbered<routine, function> {
    static R call(uint16_t property, Rest... rest)
    {
        if (!isRoutineOf(Property(property), routine)) {
            raiseError(SeverityNumber, ScriptError::Internal);
            return R();
        }
        if constexpr (std::is_void_v<R>) {
            function(Property(property), rest...);
        } else {
            const uint64_t changes = bookChanges.all;
            const R answer = function(Property(property), rest...);
            learnProperty(rest..., Property(property), routine, calls::word(answer), changes);
            return answer;
        }
    }
};

}

#define PROPERTY_TYPE(Type) \
    BUILTIN(PropGet##Type, (Numbered<Routine::PropGet##Type, PropGet##Type>::call)) \
    BUILTIN(PropSet##Type, (Numbered<Routine::PropSet##Type, PropSet##Type>::call))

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

}
