// The parser's symbols and the tree keep properties and classes as plain numbers,
// beside those that only a book's extensions know.
#pragma once

#include "common/types.h"

namespace compiler {

constexpr uint16_t numberOf(::Property property) { return uint16_t(property); }
constexpr uint16_t numberOf(::ObjectClass objectClass) { return uint16_t(objectClass); }

}
