// Between the values of scripts and plain data.
#pragma once

#include "base/value/typecodes.h"
#include "base/value/value.h"

#include <optional>
#include <span>
#include <string>
#include <vector>

namespace base {
struct RESREF;
}

namespace runtime {

constexpr VALUE integerValue(int32_t number) { return makeValue(KindInteger, uint32_t(number)); }

// New values; emptyValue with a script error when there is no room.
VALUE textValue(std::string_view text);
VALUE listValue(std::span<const VALUE> elements);
VALUE pointValue(POINT point);
VALUE longValue(int64_t number);
// For scripts, of a reference of which the caller keeps his count.
VALUE scriptValue(VALUE reference);
// emptyValue for none.
VALUE resourceValue(const RESREF& resource);

// Nothing: it can't be converted, and the script error says so.
std::optional<CDatum> datumOf(TypeCode type, VALUE value);
std::optional<std::string> asText(VALUE value);
std::optional<std::vector<VALUE>> elementsOf(VALUE list);

}
