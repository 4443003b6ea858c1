// What to write instead of a line that doesn't compile, or that does something else than it seems to. "": who knows.
#pragma once

#include <map>
#include <string>
#include <vector>

namespace driving {

// What the texts call so, by names in small letters: "get" if one has "to get total", "=" if it is a variable.
using OwnNames = std::map<std::string, std::string>;

// The line in UTF-8, up to where the compiler gave up and from there on.
std::string adviceFor(const std::string& before, const std::string& behind, const OwnNames& own);
// What may be behind an error that the line has met when it ran.
std::vector<std::string> adviceForError(const std::string& error, const std::string& line);
// Of a line, and of the same without comments and what is quoted.
std::string trapIn(const std::string& code, const std::string& line, const OwnNames& own);

}
