// A control for tests: the class "Test.Gauge", a bar with a caption. gauge.cpp begins with its members.
// "Test.Chart" is the same bar as the object of another program.
#pragma once

#include "tests/plugins/server.h"

constexpr platform::GUID gaugeClass = platform::GuidOfText("{5C0D7E10-63A1-4B52-9F0E-7A41C0DE0101}");
constexpr platform::GUID chartClass = platform::GuidOfText("{5C0D7E10-63A1-4B52-9F0E-7A41C0DE0111}");

#pragma GCC visibility push(default)

// Apart from the gauge, so that lists of classes stay short.
int32_t RegisterChart();
// Puts one on the clipboard. With a level below 0 it is only described there.
int32_t OfferChart(int32_t level);

#pragma GCC visibility pop
