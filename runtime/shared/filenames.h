// Parts of file names and of short texts.
#pragma once

#include <string>
#include <string_view>

namespace runtime {

struct PathParts {
    std::string folder;  // with the drive and the last separator
    std::string name;    // with the extension
};

#pragma GCC visibility push(default)

PathParts SplitPath(std::string_view path);

// Adds the extension (".vlk") to a name that has none.
std::string ChangeFileExtension(std::string_view name, std::string_view extension);

#pragma GCC visibility pop

}
