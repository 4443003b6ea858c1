// The box that tells why a script has failed.
#pragma once

#include <cstdint>

namespace interp {

// While it is open no message reaches a script: what must not get lost has to wait.
inline bool errorBoxIsOpen = false;

// So far. Whoever runs scripts by himself, again and again, stops when they have shown one: else the reader
// would never get past them.
inline uint32_t errorBoxesShown = 0;

}
