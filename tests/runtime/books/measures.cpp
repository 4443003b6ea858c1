/*
 * Checks tables of examples for two conversions: typed text to page units, 1440 to the inch, and
 * page units back to text.
 */
#include "runtime/dialogs/measures.h"

#include <doctest/doctest.h>

using namespace runtime;
using enum MeasureUnit;

TEST_CASE("typed lengths are rounded to page units")
{
    // -1 stands for text that is refused. 1.5 inches are 1.5 * 1440 = 2160, while 0.0625 gives 86
    // and not 90, because it is first rounded to 0.06.
    const struct {
        std::string text;
        MeasureUnit unit;
        int pageUnits;
    } cases[] = {{"", Inches, 0},
                 {"+1.5", Inches, 2160},
                 {"0.0625x", Inches, 86},
                 {".003", Inches, 7},
                 {"23", Inches, -1},
                 {"1..", Inches, -1},
                 {"2.54", Centimetres, 1440},
                 {"-1", Inches, -1},
                 {"99999999999999999999999", Inches, -1}};
    for (const auto& c : cases) {
        CAPTURE(c.text);
        CHECK(ParseMeasure(c.text, c.unit).value_or(-1) == c.pageUnits);
    }
}

TEST_CASE("lengths are shown more coarsely in centimetres than in inches")
{
    CHECK(FormatMeasure(1440, Inches) == "1.0");
    // An inch is 2.54 centimetres, but is shown in the coarser step as 2.55.
    CHECK(FormatMeasure(1440, Centimetres) == "2.55");
    CHECK(FormatMeasure(100, Inches) == "0.07");
    CHECK(FormatMeasure(-360, Inches) == "-0.25");
}
