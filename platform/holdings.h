// For tests that look for leaks which the sanitizer can't see: in tables of handles, and in the address region.
#pragma once

#include <map>
#include <string>

namespace platform {

#pragma GCC visibility push(default)

// How many the process holds now, by the name of their kind: "pens", "global blocks" ...
std::map<std::string, size_t> TestHoldings();

#pragma GCC visibility pop

}
