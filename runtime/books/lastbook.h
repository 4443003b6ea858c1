// The book that the user had last: his next start and his dialogs for files begin there.
#pragma once

#include <string>

namespace runtime {

#pragma GCC visibility push(default)

// Its path. "": there is none, or it has gone since.
std::string lastBook();
// The main viewer shows a book that he has opened or saved by himself.
void noteLastBook();

#pragma GCC visibility pop

}
