// The properties of the running system, by name.
#pragma once

#include <cstdint>

enum class SystemProperty : uint16_t {
#define SYSTEMPROPERTY(number, name, type, access) name = number,
#include "pcode/systemproperties.def"
};
