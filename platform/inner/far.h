// The door through which other processes send messages.
#pragma once

#include <cstdint>

namespace platform {

// Called when the process first has a window that others may find.
void listenToOthers();
// Removes what a process left that is gone.
void forgetListener(int64_t process);

}
