// Work that may take for ever, or that must end well whatever becomes of this process.
#pragma once

#include <sys/types.h>

#include <functional>

namespace platform {

// Runs it in a copy of this process, which has half a minute, and ends with 0 if it answers true. Files can only be
// read there, but for the descriptor that is named. Nothing of Qt works, and a lock that another thread has held stays
// taken. -1 when there can be no copy.
pid_t startApart(const std::function<bool()>& work, int written = -1);

}
