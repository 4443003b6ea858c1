// How an object looks: what a new one is made with (base/authoring/creation.h), and what a client is told of the one
// that is selected (selection.h). Each class takes what it has a use for. As it is made, it holds what a runtime starts
// with.
#pragma once

#include "base/model/fonts.h"

#include <string>

namespace base {

struct OBJATTRS {
    uint32_t id = 0;  // of a selected object

    uint16_t pattern = 254;
    uint16_t lineStyle = 4;
    int16_t vertexCount = 4;  // the sides of a new polygon
    bool transparent = false, useWindowsColors = false, drawDirect = false;
    COLORREF strokeColor = 0, fillColor = 0xFFFFFF;
    uint16_t lineEnds[2] = {0x0F00, 0x0F00};  // start and end: the size in the upper byte, the kind in the lower

    // Texts. Lengths are page units.
    FDESC font;
    int16_t leftIndent = 0, rightIndent = 0, firstIndent = 0;
    uint8_t alignment = 0, spacing = 0;
    bool decimalTabs = false;
    int16_t tabSpacing = 720;

    // Buttons and fields
    uint16_t face = 7;          // of a button: a push button
    uint16_t fieldType = 1902;  // wraps words
    uint16_t captionPosition = 0;
    uint16_t borderValue = 0;
    uint16_t creationKind = 1;  // with 1 here and as borderValue, a field starts with the text
    bool highlight = true, enabled = true, activated = true;
    std::string caption, text;

    // Pictures and paint objects
    uint32_t colorCount = 0;
    bool hasColorTable = false, runPacked = false;
    uint16_t mappingMode = 0;
    const void* bitmapInfo = nullptr;  // the header and the colours of a paint object's bitmap
};

}
