// The one sound that plays without being a media.
#pragma once

#include <string>

enum class SoundOutcome { Played, NotPlayable, NoLibrary, WrongLibrary };
enum class SoundWait : bool { No, Yes };

#pragma GCC visibility push(default)

// Stops the sound before it; an empty path does only that. No messages are served while it waits.
SoundOutcome playSoundFile(const std::string& path, SoundWait wait);

#pragma GCC visibility pop
