// Names of files for people.
#pragma once

#include "platform/types.h"

namespace platform {

#pragma GCC visibility push(default)

// As the desktop and its dialogs name the file: "/home/anna/mine.vlk" for "C:\home\anna\mine.vlk". What has no drive or
// share stays as it is.
std::string DesktopPath(std::string_view path);

#pragma GCC visibility pop

}
