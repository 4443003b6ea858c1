// Items of a whole text at once, and characters that take two bytes.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>
#include <vector>

namespace base {

// Where each item ends: at its comma, the last one at the end of the text.
void findItemEnds(std::string_view text, std::vector<uint16_t>& out);

// Characters of the system code page that begin another one.
struct LeadBytes {
    bool any = false;  // code page 1252 has none
    std::array<bool, 256> lead{};
};

// Read once from the platform layer.
LeadBytes& leadBytes();

}
