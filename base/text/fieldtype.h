// The values of Property::FieldType.
#pragma once

#include <cstdint>

namespace base {

// As scripts know them; the record has a flag for each trait.
enum class FieldType : uint16_t { WordWrap = 1902, NoWrap, SingleLineWrap, SingleSelect, MultiSelect };

}
