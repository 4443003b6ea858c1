// The current text as rich text, for the property richText and the clipboard.
#pragma once

#include "base/text/inner/ranges.h"

#include <string>

namespace text {

// For the clipboard, with hotwords and pictures.
Result<std::string> wwFieldToRtf(TextRange range);
// The whole text, for scripts.
Result<VALUE> wwGetRichText(ENVPACKET* packet);
// In place of the range; answers the number of bytes that the text has got. The lines are stale afterwards.
Result<int> wwRtfToField(TextRange range, std::string_view richText);

}
