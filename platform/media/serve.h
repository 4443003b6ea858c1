// The process in which the media of strangers play.
#pragma once

namespace platform {

// It lies beside the libraries.
constexpr const char* playerProgram = "vlplayer";

#pragma GCC visibility push(default)

// All that it does, until the reader ends.
int ServePlayers();

#pragma GCC visibility pop

}
