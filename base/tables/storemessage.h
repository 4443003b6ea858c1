// What records are asked to do, by name: storemessages.def has the row of each.
#pragma once

#include <cstdint>

namespace base {

enum class StoreMessage : uint16_t {
#define STOREMESSAGE(number, name) name = number,
#define UNSEENMESSAGE STOREMESSAGE
#include "base/tables/storemessages.def"
};

}
