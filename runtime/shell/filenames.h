// Parts of file names and of short texts.
#pragma once

#include <string>
#include <string_view>

struct PathParts {
    std::string folder;  // with the drive and the last separator
    std::string name;    // with the extension
};

#pragma GCC visibility push(default)

PathParts SplitPath(std::string_view path);

// Adds the extension (".vlk") to a name that has none.
std::string ChangeFileExtension(std::string_view name, std::string_view extension);

// Counted from 1; 0 when there is none.
size_t FindChar(std::string_view text, char character);
size_t FindQuote(std::string_view text);

// Whether the script editor's library is installed.
bool ScriptEditorAvailable();

#pragma GCC visibility pop
