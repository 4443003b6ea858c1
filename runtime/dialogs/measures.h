// Lengths as the user reads and types them, with the decimal separator of his settings.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace runtime {

enum class MeasureUnit : bool { Inches, Centimetres };

#pragma GCC visibility push(default)

// Page units, to the nearest 0.005 of the unit. Nothing: it is no length, or one above 32767.
std::optional<int16_t> ParseMeasure(std::string_view text, MeasureUnit unit);
// To the nearest 0.005 inches or 0.05 centimetres.
std::string FormatMeasure(int pageUnits, MeasureUnit unit);

#pragma GCC visibility pop

}
