// The only way from a drive path ("C:\Books\a.vlk") to a real one. DrivePath leads back.
#pragma once

#include "platform/file.h"

namespace platform {

enum class Folder { Program, Roaming, Local, Common, Windows, System, Temporary, Fonts, RunTime };

#pragma GCC visibility push(default)

// The last part may be missing. "" with the last error set when the path can't
// be named.
std::string NativePath(std::string_view drivePath);
// Native folder, without a separator at its end.
std::string FolderPath(Folder folder);

// "*" stands for any letters, "?" for one. Letter case counts.
bool MatchesPattern(std::u16string_view name, std::u16string_view pattern);

#pragma GCC visibility pop

}
