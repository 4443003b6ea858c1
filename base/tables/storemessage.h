// What records are asked to do, by name: storemessages.def has the row of each.
#pragma once

#include <cstdint>

namespace base {

enum class StoreMessage : uint16_t {
#define MESSAGE(number, name) name = number,
#define UNSEEN MESSAGE
#include "base/tables/storemessages.def"
};

}
