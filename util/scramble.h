// Hides a text from a casual look; it is no protection against anybody who tries. Books
// store their passwords in this form. Letters and characters above "z" come back as they were.
#pragma once

#include <string>
#include <string_view>

#pragma GCC visibility push(default)

// The key is the setting "ScrambleKey": nine capital letters.
std::string ScramblePassword(std::string_view text);
std::string UnscramblePassword(std::string_view scrambled);

#pragma GCC visibility pop
