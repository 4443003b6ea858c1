// Paths as the user gets to see them: "/.../birds/heron.vlk", and the URL of a book that came from one.
#pragma once

#include "common/types.h"

#include <string>
#include <string_view>

namespace runtime {

#pragma GCC visibility push(default)

// Without blanks and quotes around it, in at most so many characters. The file's name is
// cut only when it is allowed to be. URLs and relative paths stay as long as they are.
std::string ShortenPathText(std::string_view text, size_t limit, bool mayCutName);
// To fit the control, in its font.
std::string EllipsizePathToControl(HWND control, std::string_view path, bool mayCutName);

#pragma GCC visibility pop

}
