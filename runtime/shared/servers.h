// What scripts know of where they are from.
#pragma once

#include "common/types.h"

#include <string>

namespace runtime {

#pragma GCC visibility push(default)

// The URL of the folder from which the names of the running script count. "": it is of a file.
std::string folderOfScript();
// Whether scripts may know and change what belongs to this book: a guest's only what is at home (home.h). They may name
// others, and go there.
bool mayScriptAsk(VALUE object);
// What the reader was started with. A login is none of a guest's business.
std::string commandLineForScripts();
// For titles. "": none of a guest's that has a server for its home.
std::string serverForTitle();

#pragma GCC visibility pop

}
