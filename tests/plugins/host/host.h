// The other host of the library that hosts controls. It is the usual one, but for the messages of controls: a test gets
// those.
#pragma once

#include "util/extensionentries.h"

#include <functional>

// The count has 256 added for a message of the mouse.
using ControlMessageSpy = std::function<void(uint16_t message, uint16_t count, VARIANT* arguments)>;

#pragma GCC visibility push(default)

void SpyOnMessages(const ControlMessageSpy* spy);
int tellSpy(STATUS* status, OP, uint16_t, uint16_t message, uint16_t count, VARIANT* arguments, ARG);

#pragma GCC visibility pop
