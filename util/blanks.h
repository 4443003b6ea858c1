// File names as users type them.
#pragma once

#include <string>

#pragma GCC visibility push(default)

// Without the blanks around its last part; the folders before that keep theirs.
void StripOuterBlanks(std::string& path);

#pragma GCC visibility pop
