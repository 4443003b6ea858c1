// WaitForSingleObject for each kind of thing: empty when the handle is another's.
#pragma once

#include "platform/types.h"

#include <optional>

namespace platform {

std::optional<uint32_t> waitForProcess(HANDLE process, uint32_t milliseconds);
std::optional<uint32_t> waitForMutex(HANDLE mutex, uint32_t milliseconds);

}
