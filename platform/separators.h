// Where the parts of a drive path end. The second byte of a letter may look like a separator, and is none.
#pragma once

#include "platform/types.h"

namespace platform {

#pragma GCC visibility push(default)

// Which signs the name of a file can't have, a path, and a pattern for names.
inline constexpr std::string_view notInNames = "\\/:*?\"<>|", notInPaths = notInNames.substr(3),
                                  notInPatterns = notInPaths.substr(2);

// Both answer npos when there is none.
size_t FindSeparator(std::string_view path, size_t from = 0, std::string_view separators = "\\/");
size_t FindLastSeparator(std::string_view path, std::string_view separators = "\\/:");
// The folder, with the separator behind it. "": the name has none.
std::string WithoutFileName(std::string_view path);
// As URLs and servers have them.
std::string WithSlashes(std::string path);

#pragma GCC visibility pop

inline bool EndsInSeparator(std::string_view path)
{
    return !path.empty() && FindLastSeparator(path, "\\/") == path.size() - 1;
}

}
