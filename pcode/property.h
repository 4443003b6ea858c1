// What the second handler of a class reads, and the third one sets: names and numbers alone. propertyrows.h has what
// else is known of each. Extensions bring numbers of their own: any value is legal.
#pragma once

#include <cstdint>

enum class Property : uint16_t {
#define PROPERTY(name, number, ...) name = number,
#define WORDPROPERTY PROPERTY
#define INNERPROPERTY PROPERTY
#include "pcode/properties.def"
};
