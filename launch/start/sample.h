// The sample book, for those who have read nothing here yet.
#pragma once

#include "common/types.h"

#include <string>

#pragma GCC visibility push(default)

// Gives the user a copy of his own, in which he may write, and answers its path. "": he has read one already, or has
// chosen a book with which the reader begins, or no sample lies beside the program.
std::string sampleForNewReader(HMODULE program);

#pragma GCC visibility pop
