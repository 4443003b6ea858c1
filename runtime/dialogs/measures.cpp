// Between page units and texts, by way of thousandths of the user's unit.

#include "runtime/dialogs/measures.h"

#include "runtime/shared/environment.h"

namespace runtime {
namespace {

// Converts lengths in whole numbers: 144 page units are a tenth of an inch, which is 100
// thousandths of an inch or 254 of a centimetre.
constexpr int unitsPerTenthInch = 144, places = 3;

int thousandthsPerTenthInch(MeasureUnit unit) { return unit == MeasureUnit::Inches ? 100 : 254; }

// For numbers from 0 up: 1003 in steps of 5 becomes 1005.
int64_t rounded(int64_t number, int step) { return (number + step / 2) / step * step; }

char decimalSeparator()
{
    ENVPACKET& packet = environment;
    return packet.intl || (packet.heap && VALUELoadIntlPkt(&packet)) ? packet.intl->decimal[0] : '.';
}

}

// "1.25" in inches gives 125 with two decimals, is filled up to 1250, and becomes 1250 * 144 / 100
// = 1800 units. Empty text gives 0; a minus sign is refused.
std::optional<int16_t> ParseMeasure(std::string_view text, MeasureUnit unit)
{
    const char separator = decimalSeparator();
    int64_t number = 0;
    int decimals = -1;  // none before the separator
    for (const char c : text.substr(text.starts_with('+'))) {
        // What follows the third decimal is ignored, even if it is no digit.
        if (decimals == places)
            break;
        if (c == separator && decimals < 0) {
            decimals = 0;
            continue;
        }
        // Checked before the multiplication, so that a long row of digits cannot overflow 64 bits.
        if (c < '0' || c > '9' || number > INT32_MAX)
            return std::nullopt;
        number = number * 10 + (c - '0');
        decimals += decimals >= 0;
    }
    for (int place = std::max(decimals, 0); place < places; place++)
        number *= 10;
    const int64_t units = rounded(number, 5) * unitsPerTenthInch / thousandthsPerTenthInch(unit);
    return units <= INT16_MAX ? std::optional(int16_t(units)) : std::nullopt;
}

std::string FormatMeasure(int pageUnits, MeasureUnit unit)
{
    if (pageUnits == 0)
        return "0";
    const int64_t thousandths = rounded(std::abs(pageUnits) * thousandthsPerTenthInch(unit) / unitsPerTenthInch,
                                        unit == MeasureUnit::Inches ? 5 : 50);
    // The added 1000 keeps leading zeros: 50 becomes "1050", then "050", then "05". One digit
    // stays in any case, as in "2.0".
    std::string fraction = std::to_string(1000 + thousandths % 1000).substr(1);
    fraction.resize(std::max<size_t>(fraction.find_last_not_of('0') + 1, 1));
    return (pageUnits < 0 ? "-" : "") + std::to_string(thousandths / 1000) + decimalSeparator() + fraction;
}

}
