// How values get from one static type to another, and how constants are pushed.
// The types are rows of pcode/types.def; EmitContext::convert converts what
// lies on the stack.
#pragma once

#include "compiler/inner/literals.h"

namespace compiler {

// The type that can hold values of both.
int commonType(int a, int b);

// Pushes the constant as a value of the type. Raises ValueNotUsable when it
// can't be converted, NumberOutOfRange when an integer is.
void emitConstant(EmitContext& emitter, Literal& literal, int type);

// Object types other than points: of these the tree asks for references.
constexpr bool isObjectType(int id)
{
    return valueType(id).family == TypeClass::Object && id != type::Point && id != -type::Point;
}

// Those of which a variable holds nothing at first, and may again. The others begin with an empty list, 0, false or
// a point.
constexpr bool beginsAsNull(int id) { return isObjectType(id) && id != type::Stack && id != type::Array; }
// What a variable holds at first comes on the stack.
void pushFirstValue(EmitContext& emitter, int type);

// For the debugger: the native value of a variable as text, and any value with
// arrays described ("Fixed Long Array[3][4]"). emptyValue when that fails.
VALUE nativeCellText(ENVPACKET* packet, int type, const std::byte* cell);
VALUE shownText(ENVPACKET* packet, VALUE value);

}
