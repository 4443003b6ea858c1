// The class of a record: the word in front of it. classes.def has the row of each. Those above LastBuiltIn are given
// out by a book's class table.
#pragma once

#include <cstdint>

namespace base {

enum class ObjectClass : uint16_t {
#define CLASS(number, name, ...) name = number,
#define RECORD CLASS
#define WORD CLASS
#include "base/tables/classes.def"
    LastBuiltIn = 57,
    // The records of a class table.
    ClassTable = 58,
    ClassEntry = 59,
};

}
