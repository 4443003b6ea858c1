// Hooks as the input queue meets them.
#pragma once

#include "platform/inner/thread.h"

#include <optional>

namespace platform {

// Whether a hook of the thread keeps the key to itself.
bool callKeyboardHook(Queue& queue, int code, WPARAM key, LPARAM details);

// Recorded input that a program plays back. Real input waits meanwhile.
bool isPlaying();
// The next event; nothing while its time has not come.
std::optional<Input> nextPlayed(Queue& queue);
void playedTaken(Queue& queue);

}
