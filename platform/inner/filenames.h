// Names of files as the system's code page shows them.
#pragma once

#include "platform/types.h"

namespace platform {

#pragma GCC visibility push(default)

// Of a name, or of a native path part by part. Whatever letters it has, the file is found by what this answers.
std::string FileNameFromUtf8(std::string_view nativePath);

#pragma GCC visibility pop

// Whether a new file may have it in its name.
bool isInNames(char character);
// Native names, compared without regard to letter case, and with accents of either form.
bool sameName(std::string_view one, std::string_view other);
// "k3j2h1g0" in "ksiazka~k3j2h1g0.vlk"; nothing in a name that the code page holds.
std::string_view markIn(std::string_view shownName);
std::string markOf(std::string_view nativeName);

}
