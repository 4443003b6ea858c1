// What clients ask about a part of a field's text, and how they ask. A range is packed: length << 16 | start, in
// bytes from 0. It is cut to the text. Ranges of a hotword count from its own first character.
//
//     Text, RichText              get: ENVPACKET*; set: text
//     TextRange                   get: ENVPACKET*, range; set: range, text
//     ChunkCount                  kind of chunk, range
//     ChunkPlace                  further chunks << 16 | the first, FoundChunk* that holds the kind and the range
//     DeleteRange (message)       range, kind of chunk
//     RangeFontFace, ...Size, ...Style    range, RangeFormat*
//     RangeColor                  range; set: range, colour
//     Graphic                     RESREF*, position or selectedCharacter
//     InsertGraphic (message)     RESREF*, the range that it replaces or selectedRange
//     MakeHotword (set)           range; answers the id
//     LineAtPoint                 x, y; answers character << 16 | text line, both from 1
//     SelectedTextlines (set)     uint32_t* of lines from 0, their number
//     Indents                     get: ENVPACKET*; set: the list, ENVPACKET*
//
// Of the focus:
//     CaretAndAnchor              caret << 16 | anchor
//     CaretLine                   text line from 1 << 16 | bytes before the caret in it
//     SelectionFormat, CaretFormat        as FontDescriptor in base/model/controls.h
//     SelectionRange, SelectionState      TextSelection*
//     SelectionHotwords           std::vector<uint32_t>*, which gets their ids
#pragma once

#include "base/model/fonts.h"

namespace base {

enum class ResourceType : uint16_t;

constexpr uint16_t selectedCharacter = 0xFFFF;
constexpr uint32_t selectedRange = 0x80000000;
// In the RESREF of the property Graphic: no picture, but the character whose code is the id.
constexpr ResourceType plainCharacter{21};

struct RangeFormat {
    enum Given : uint8_t { Face = 1, Size = 2, Style = 4 };

    uint8_t given = 0;  // what is set, or asked for
    FDESC font = {};
};

struct TextSelection {
    uint16_t start = 0, end = 0;
    uint16_t firstLine = 0, lastLine = 0;  // text lines, from 1
    bool hasHotwords = false;
};

}
