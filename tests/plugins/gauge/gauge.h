// A control for tests: the class "Test.Gauge", a bar with a caption. gauge.cpp begins with its members.
#pragma once

#include "tests/plugins/server.h"

constexpr platform::GUID gaugeClass = platform::GuidOfText("{5C0D7E10-63A1-4B52-9F0E-7A41C0DE0101}");
