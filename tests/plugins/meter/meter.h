// An extension for tests: the class "Meter", whose objects have a block and huge data of their own.
#pragma once

#include "base/model/extension.h"

// Gets. Each fills a buffer of meterTextSize.
constexpr Property meterLabel{30000}, meterScale{30001};
constexpr uint32_t meterTextSize = 16;
// What a meter sends to scripts, with one integer.
constexpr uint16_t meterFull = 7;

#pragma GCC visibility push(default)

int VLXInit(STATUS* status, int version, CLASSDESC* desc);

#pragma GCC visibility pop
