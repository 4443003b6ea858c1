// The form in which books keep the text of scripts: a stream of bytes in which
// line ends, blanks, frequent words (compiler/sourcewords.def) and whatever stood
// in it before take one to three bytes. A 0 ends it.
//
//     0x01 to 0x7F    that character
//     0x80 + h, l     word h * 256 + l and a blank; the first 16 words have no l
//     0xA0 + h, l     the same without the blank
//     0xC0 + n, d     n + 3 bytes of the stream, from d + 3 bytes before this code
//     0xD0 + n, u16   n + 4 bytes of the stream, from so many bytes before this code
//     0xE0 + n        CR, LF and n blanks
//     0xF0 + n        n + 2 blanks
//     0xFF, c, n      n + 1 times the character c
//
// Words from 16 on have 0x90 and 0xB0 as their first byte. A stream that begins
// with 0xF8 is marked.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace compiler {

// Nothing: the stream would have more than 65535 bytes.
std::optional<std::vector<uint8_t>> CompressScript(std::string_view text, bool marked);

struct ExpandedScript {
    std::string text;
    bool marked = false;
};
// Reads up to the end of the stream. Nothing: it is damaged, or the text too long.
std::optional<ExpandedScript> ExpandScript(std::span<const uint8_t> stream);

}
