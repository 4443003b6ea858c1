// What a book gets when it is made, beyond its records.
#pragma once

#include "common/types.h"

namespace base {

// One of the system's menu bars becomes a resource of the book, and its main viewer's. Nobody is told.
Status giveMenuBar(OP book, uint16_t bookEntry, uint16_t stockNumber);

}
