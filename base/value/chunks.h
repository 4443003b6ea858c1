// Characters, items, lines and words of a text, counted from 1.
#pragma once

#include "common/types.h"

#include <string_view>

namespace base {

enum : uint16_t {
    ChunkCharacter = 0,
    ChunkItem = 1,  // up to a comma outside quotes
    ChunkLine = 2,
    ChunkWord = 3,
    ChunkByte = 5,
};

struct FoundChunk {
    uint16_t reserved = 0;
    uint16_t found = 0;  // chunks there are, from the first one wanted
    uint16_t start = 0;
    uint16_t length = 0;   // with the separators between them
    uint16_t missing = 0;  // items and lines that the text lacks before the first one
};

struct LastChunk {
    uint16_t reserved = 0;
    uint16_t count = 0;
    uint16_t lastStart = 0;
    uint16_t lastLength = 0;  // characters
};

#pragma GCC visibility push(default)

// Bytes of the chunk, or of the separator, with which the text begins.
uint16_t CdbCHUNKend(uint16_t type, const char* text, uint16_t length);
uint16_t CdbSkipSep(uint16_t type, const char* text, uint16_t length);

// 1: all from first to first + extra are there.
int CdbCHUNKfind(uint16_t type, uint16_t first, uint16_t extra, const char* text, uint16_t length, FoundChunk* out);
void CdbCHUNKlast(uint16_t type, const char* text, uint16_t length, LastChunk* out);
// What to delete so that one separator goes too: length << 16 | start.
uint32_t CdbCHUNKremove(uint16_t type, const char* text, uint16_t length, uint16_t start, uint16_t chunkLength);

#pragma GCC visibility pop

inline uint16_t chunkCount(uint16_t type, std::string_view text)
{
    LastChunk last;
    CdbCHUNKlast(type, text.data(), uint16_t(text.size()), &last);
    return last.count;
}

}
