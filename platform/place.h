// Where files really are.
#pragma once

#include "platform/types.h"

namespace platform {

#pragma GCC visibility push(default)

// The native path of the file itself, whatever links lead there. "": there is no such file.
std::string RealPlaceOf(std::string_view path);
// The path that a link to a file stands for; any other path as it is. Links of folders stay in it.
std::string FileBehindLink(std::string_view path);
// The native folder in which a file lies, whatever links lead there. "": there is no such file.
std::string RealFolderOf(std::string_view path);

#pragma GCC visibility pop

}
