// Dates and times of files as scripts write them.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace util {

// "12/31/1999" and "23:59:58" in the form that DosDateTimeToFileTime takes; nothing
// for other texts. Years below 200 are counted from 1900.
std::optional<uint16_t> dosDateOf(std::string_view text);
std::optional<uint16_t> dosTimeOf(std::string_view text);

}
