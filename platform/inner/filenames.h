// Names of files as the system's code page shows them.
#pragma once

#include "platform/types.h"

class QString;

namespace platform {

#pragma GCC visibility push(default)

// Of a name, or of a native path part by part. Whatever letters it has, the file is found by what this answers.
std::string FileNameFromUtf8(std::string_view nativePath);
// Whether a new file may have it in its name.
bool isInNames(char character);

#pragma GCC visibility pop

// The native name, if the one with a mark was made here. There need not be such a file (yet). "": unknown.
std::string nameShownAs(std::string_view shownName);

// A text as people read it: with the true names of files in place of marked ones.
QString WithTrueNames(std::string_view text);

// Native names, compared without regard to letter case, and with accents of either form.
bool sameName(std::string_view one, std::string_view other);
// Most names have none, also with "~" in them: then no folder has to be searched for what they stand for.
bool mayHaveMark(std::string_view shownName);
// Whether the name with a mark is what some code page shows of the native one. "ksiazka~k3j2h1g0.txt", which a script
// has made of "ksiazka~k3j2h1g0.vlk", is another file.
bool isShownAs(std::string_view nativeName, std::string_view shownName);

}
