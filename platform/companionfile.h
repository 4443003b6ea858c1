// Files that are kept beside another for a while, as the way back of a save beside its book. In a
// folder that many use, anybody can put a file of that name there.
#pragma once

#include "platform/types.h"

#include <string>
#include <string_view>

namespace platform {

#pragma GCC visibility push(default)

// The path of the file itself, when links lead to it; else the same path.
std::string PathBehindLinks(std::string_view path);

// Whether the disk has an open file under other names, too. What lies beside those isn't found by this one.
bool HasOtherNames(HANDLE file);

// In a folder where all may leave files, and nobody removes those of others: whether somebody has left this one who is
// neither the user nor the folder's owner, and may not write the other either.
bool IsLeftByStranger(std::string_view path, std::string_view beside);

// Both answer INVALID_HANDLE_VALUE with the last error set.

// To read a plain file of the user's own, or of anybody who may write into the other as well; error 5 for any else.
HANDLE OpenCompanionFile(std::string_view path, HANDLE other);
// A new one, which those may read who may read the other; or one that was emptied. Error 80: there is a file.
HANDLE CreateCompanionFile(std::string_view path, HANDLE other);
// In a folder where nobody removes the files of others, it is emptied.
void RemoveCompanionFile(std::string_view path, HANDLE other);

#pragma GCC visibility pop

}
