// Words of the vocabularies, for conversions.
#pragma once

#include "base/value/typecodes.h"

namespace base {

constexpr uint16_t firstKeywordType = TypeCode::Logical, lastKeywordType = TypeCode::TileStyle;

constexpr bool isKeywordType(uint16_t type) { return type >= firstKeywordType && type <= lastKeywordType; }
constexpr uint16_t keywordType(VALUE keyword) { return keyword.word >> 16 & 1023; }
constexpr uint16_t keywordNumber(VALUE keyword) { return uint16_t(keyword.word); }
constexpr VALUE makeKeyword(uint16_t type, uint16_t number)
{
    return makeValue(KindKeyword, uint32_t{type} << 16 | number);
}

// The error for what is no word of that vocabulary.
ScriptError keywordError(uint16_t keywordType);

}
