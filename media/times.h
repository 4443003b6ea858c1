// Times of media as numbers and as texts. A time of several fields ("1:02:03") has the first in its lowest byte;
// the milliseconds of MSMS take the upper two.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// These numbers are stored in books.
enum class TimeFormat : uint16_t { None, Milliseconds, HMS, MSF, TMSF, Frames, HMSF, MS, MSMS };

constexpr uint32_t noMediaTime = 0xFFFFFFFF;
// Where a play is to begin: at the position, more exactly than a format can tell it.
constexpr uint32_t presentMediaTime = 0xFFFFFFFE;

#pragma GCC visibility push(default)

// What can't be read is noMediaTime or None; what can't be written is empty.
uint32_t mpParseTimeString(std::string_view text, TimeFormat format);
std::string mpFormatTimeString(uint32_t time, TimeFormat format);
TimeFormat mpParseTimeFormatString(std::string_view name);
std::string mpFormatTimeFormatString(TimeFormat format);

#pragma GCC visibility pop
