// Characters of the system code page that take two bytes.
#pragma once

#include <array>
#include <cstdint>

namespace value {

struct LeadBytes {
    bool any = false;                   // code page 1252 has none
    std::array<bool, 256> lead{};
};

// Read once from the platform layer.
LeadBytes& leadBytes();

}
