// Texts on their way between the system code page and the libraries below.
#pragma once

#include "platform/types.h"

namespace platform {

#pragma GCC visibility push(default)

// Code page to UTF-16 and back: all 256 bytes survive; a character that has no
// byte becomes "?".
std::u16string Wide(std::string_view bytes);
std::string Bytes(std::u16string_view text);
std::string Utf8(std::string_view bytes);
std::string FromUtf8(std::string_view text);

// False for a page that texts can't have. What was converted before stays as it is.
bool UseCodePage(uint32_t number);
// The one that the desktop's language is written in.
uint32_t pageOfLanguage();

// A setting of the layer itself, from platform.ini.
std::string LayerSetting(const char* section, const char* key, const char* otherwise);

// The system's number for an errno.
uint32_t ErrorOf(int errnoValue);

#pragma GCC visibility pop

}
