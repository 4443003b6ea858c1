// Dates and times of files as scripts write them.

#include "util/inner/filetime.h"

#include <charconv>

namespace util {
namespace {

// Packs dates and times written by scripts into the 16-bit words of DOS. dosDateOf and dosTimeOf
// split the text with readThree, check each number with isWithin and shift the bits last, so that
// no number spills into its neighbour's bits. Malformed text gives nullopt.
bool readThree(std::string_view text, char separator, int (&numbers)[3])
{
    const char *at = text.data(), *const end = at + text.size();
    for (int& number : numbers) {
        if (&number != numbers && (at == end || *at++ != separator))
            return false;
        const auto [rest, error] = std::from_chars(at, end, number);
        if (error != std::errc())
            return false;
        at = rest;
    }
    // Anything left over makes the text invalid, as in "12:30:15pm".
    return at == end;
}

bool isWithin(int value, int lowest, int highest) { return value >= lowest && value <= highest; }

}

std::optional<uint16_t> dosDateOf(std::string_view text)
{
    int numbers[3];
    if (!readThree(text, '/', numbers))
        return std::nullopt;
    const auto [month, day, written] = numbers;
    // Years may count from 1900: 98 is 1998 and 120 is 2020.
    const int year = written < 200 ? written + 1900 : written;
    if (!isWithin(month, 1, 12) || !isWithin(day, 1, 31) || !isWithin(year, 1980, 2107))
        return std::nullopt;
    // 3/15/1998 gives 18 << 9 | 3 << 5 | 15, which is 9327.
    return uint16_t((year - 1980) << 9 | month << 5 | day);
}

std::optional<uint16_t> dosTimeOf(std::string_view text)
{
    int numbers[3];
    if (!readThree(text, ':', numbers))
        return std::nullopt;
    const auto [hours, minutes, seconds] = numbers;
    if (!isWithin(hours, 0, 23) || !isWithin(minutes, 0, 59) || !isWithin(seconds, 0, 59))
        return std::nullopt;
    // Seconds are kept in steps of two, so 59 is stored as 29 and reads back as 58.
    return uint16_t(hours << 11 | minutes << 5 | seconds / 2);
}

}
