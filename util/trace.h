// Lines for whoever debugs the program; see OutputDebugString for where they go.
#pragma once

#include "common/types.h"
#include "platform/text.h"

template<class... Arguments> void VellumiaTrace(std::string_view format, const Arguments&... arguments)
{
    constexpr size_t longestLine = 255;
    OutputDebugString(Format(format, arguments...).substr(0, longestLine).c_str());
}
