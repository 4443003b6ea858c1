// Texts on their way to a server and back.
#pragma once

#include "platform/urls.h"

#include <vector>

namespace platform::internet {

#pragma GCC visibility push(default)

// Blanks, control characters and bytes above 126 as %XX, and so the further ones.
std::string escaped(std::string_view text, std::string_view further = {});
// %00 stays: it would end the text.
std::string decoded(std::string_view text);
bool isUtf8(std::string_view text);
// A name in the system code page as servers and browsers write it, and back. What isn't theirs stays as it is.
std::string nameForServer(std::string_view name);
std::string nameFromServer(std::string_view name);
bool hasLineEnd(std::string_view text);
// The pieces between any of the separators, without empty ones.
std::vector<std::string_view> piecesOf(std::string_view text, std::string_view separators);
std::string_view trimmed(std::string_view text);

#pragma GCC visibility pop

}
