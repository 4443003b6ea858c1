// The clipboard.
#pragma once

#include "platform/window.h"

namespace platform {

constexpr uint16_t CF_TEXT = 1, CF_BITMAP = 2, CF_METAFILEPICT = 3, CF_DIB = 8;

// The same number, from 0xC000 on, for all processes of the user that give this name.
inline uint32_t RegisterClipboardFormat(const char* name) { return RegisterWindowMessage(name); }

#pragma GCC visibility push(default)

// "" for the formats that have a constant.
std::string GetClipboardFormatName(uint32_t format);
bool IsClipboardFormatAvailable(uint32_t format);
// The one that follows, in the order of preference; the first for 0, and 0 behind the last.
uint32_t EnumClipboardFormats(uint32_t format);

#pragma GCC visibility pop

}
