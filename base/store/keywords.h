// Named constants, and words of a fixed vocabulary: the keyword types 128 to 197.
#pragma once

#include "base/value/keywords.h"
#include "base/value/typecodes.h"

namespace base {

constexpr VALUE logicalValue(bool truth) { return makeKeyword(TypeCode::Logical, truth); }

#pragma GCC visibility push(default)

int ValuenewCONST(ENVPACKET* packet, VALUE* out, uint16_t number);
int VALUEnewKEYWORD(ENVPACKET* packet, VALUE* out, uint16_t keywordType, uint16_t number);

#pragma GCC visibility pop

}
