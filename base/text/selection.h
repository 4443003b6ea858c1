// What clients ask about a part of a field's text.
#pragma once

#include "base/classes/fonts.h"

// Second argument of RangeFontFace, RangeFontSize and RangeFontStyle. The first is the range: length << 16 | start.
struct RANGEFORMAT {
    enum Given : uint8_t { Face = 1, Size = 2, Style = 4 };

    uint8_t given = 0;  // what is set, or asked for
    FDESC font = {};
};

// First argument of the focus's property SelectionState. That of SelectionHotwords is a std::vector<uint32_t>,
// which gets their ids.
struct TEXTSELECTION {
    uint16_t start = 0, end = 0;
    uint16_t firstLine = 0, lastLine = 0;
    bool hasHotwords = false;
};
