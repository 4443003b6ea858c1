// The properties of the running system, by name.
#pragma once

#include "pcode/types.h"

enum class SystemProperty : uint16_t {
#define SYSTEMPROPERTY(number, name, ...) name = number,
#include "pcode/systemproperties.def"
};

constexpr size_t systemPropertyCount = pcode::roomFor({
#define SYSTEMPROPERTY(number, ...) number,
#include "pcode/systemproperties.def"
});
