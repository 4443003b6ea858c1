// What the compiler tells those who work on it. CompilerDebug chooses; setting
// DebugAUX of the user's profile says where it goes.
#pragma once

#include <cstdint>

namespace compiler {

enum TraceMask : uint16_t { TRACE_PARSER = 128 };

inline uint16_t debugMask = 0;

// Does nothing unless one of these bits was asked for.
[[gnu::format(printf, 2, 3)]] void compAnnotate(uint16_t mask, const char* format, ...);

}
