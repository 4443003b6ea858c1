// The keyboard as the desktop has it this moment, for a thread that must know while the
// user-interface thread is too busy to note anything.
#pragma once

#include <cstdint>
#include <optional>

namespace platform {

// Nothing: there is no desktop, or it is none of the two Shift keys.
std::optional<bool> desktopHoldsKey(int key);

// Else a key that is held down would seem to be let go again and again.
void askForSingleReleases();

}
