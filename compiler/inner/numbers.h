// The parser's symbols keep properties, classes and routines as plain numbers, and so does the tree with the first two,
// beside those that only a book's extensions know.
#pragma once

#include "common/types.h"
#include "pcode/routines.h"
#include "pcode/systemproperties.h"

namespace compiler {

constexpr uint16_t numberOf(::Property property) { return uint16_t(property); }
constexpr uint16_t numberOf(::SystemProperty property) { return uint16_t(property); }
constexpr uint16_t numberOf(::ObjectClass objectClass) { return uint16_t(objectClass); }
constexpr uint16_t numberOf(pcode::Routine routine) { return uint16_t(routine); }

}
