// What to write instead of a line that doesn't compile, or that does something else than it seems to. "": who knows.
#pragma once

#include <string>

namespace driving {

// The line in UTF-8, up to where the compiler gave up and from there on.
std::string adviceFor(const std::string& before, const std::string& behind);
// Of a line without comments and what is quoted.
std::string trapIn(const std::string& code);

}
