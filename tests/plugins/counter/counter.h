// An automation object for tests: the class "Test.Counter". counter.cpp begins with its members.
#pragma once

#include "tests/plugins/server.h"

constexpr platform::GUID counterClass = platform::GuidOfText("{5C0D7E10-63A1-4B52-9F0E-7A41C0DE0001}");
