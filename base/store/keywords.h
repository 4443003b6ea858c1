// Named constants, and words of a fixed vocabulary: the keyword types 128 to 197.
#pragma once

#include "base/value/typecodes.h"

namespace base {

constexpr VALUE keywordValue(TypeCode type, uint16_t number)
{
    return makeValue(KindKeyword, uint32_t{type} << 16 | number);
}
constexpr VALUE logicalValue(bool truth) { return keywordValue(TypeCode::Logical, truth); }

#pragma GCC visibility push(default)

int ValuenewCONST(ENVPACKET* packet, VALUE* out, uint16_t number);
int VALUEnewKEYWORD(ENVPACKET* packet, VALUE* out, uint16_t keywordType, uint16_t number);

#pragma GCC visibility pop

}
