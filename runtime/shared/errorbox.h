// The box that tells why a script has failed.
#pragma once

#include <cstdint>
#include <string>

namespace runtime {

// While it is open no message reaches a script: what must not get lost has to wait.
inline bool errorBoxIsOpen = false;

// So far. Whoever runs scripts by himself, again and again, stops when they have shown one: else the reader
// would never get past them.
inline uint32_t errorBoxesShown = 0;

#pragma GCC visibility push(default)

// While it is open: the line, name and object of the handler that has failed, in words. Else "".
std::string PlaceOfError();

#pragma GCC visibility pop

}
