// Which routines compiled code calls for a property. The compiler chooses them here, and the
// runtime refuses all others: only damaged code calls those.
#pragma once

#include "pcode/routines.h"

namespace pcode {

// The routines for values of one form, of objects and of the system.
struct Accessors {
    Routine get, set, getSystem, setSystem;
};

constexpr Accessors accessorsOf(int valueType)
{
    using enum Routine;
    switch (valueType) {
    case -type::Bool:
        return {PropGetBool, PropSetBool, GetSysPropLogical, SetSysPropLogical};
    case -type::String:
        return {PropGetString, PropSetString, GetSysPropString, SetSysPropString};
    case -type::Point:
        return {PropGetPoint, PropSetPoint, GetSysPropPoint, SetSysPropPoint};
    case type::Rect:
        return {PropGetRect, PropSetRect, GetSysPropRect, SetSysPropRect};
    case type::Stack:
    case type::Style:
    case type::SelectableObjects:
    case type::LineEndStyles:
    case type::LineEndSizes:
        return {PropGetStack, PropSetStack, GetSysPropList, SetSysPropList};
    }
    if (valueType > 0)
        return {PropGetValue, PropSetValue, GetSysPropValue, SetSysPropValue};
    if (pcode::valueType(valueType).bytes == 2)
        return {PropGetWord, PropSetWord, GetSysPropWord, SetSysPropWord};
    return {PropGetDword, PropSetDword, GetSysPropDword, SetSysPropDword};
}

// The numbers that extensions give their properties.
constexpr unsigned firstExtensionProperty = 0x9000, extensionPropertyCount = 4096;

}
