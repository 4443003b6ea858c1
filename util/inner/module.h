// This library as a module, and the files of the language libraries beside it.
#pragma once

#include "common/types.h"

namespace util {

HMODULE ownModule();
// With a separator at its end.
std::string ownFolder();

// "VL90enu1.DLL"; 1 is the library that everybody has, 2 the author's.
std::string languageFile(int number);

}
