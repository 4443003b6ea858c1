#pragma once

#include <string>

namespace start {

// The texts of a program are in the code page of its first book. Answers the command line in that.
std::string inPageOfBook(const std::string& commandLine);

}
