// The texts of a program are in the code page of its first book.
#pragma once

#include <string>

namespace start {

// The command line in that page.
std::string inPageOfBook(const std::string& commandLine);

}
