// Parts of a text, as scripts read and change them. What changes the text marks its lines stale,
// damages nothing, and after a failure has changed nothing.
#pragma once

#include "base/text/inner/storage.h"

namespace base {

struct FoundChunk;
struct ENVPACKET;
struct RangeFormat;

struct TextRange {
    int from = 0, to = 0;

    int length() const { return to - from; }
    bool isEmpty() const { return from == to; }
    uint32_t packed() const { return MAKELONG(from, length()); }
};

inline TextRange wholeText(const StoredText& text) { return {0, text.textLength()}; }
// Of length << 16 | start, counted from the beginning of a part of the text and cut to that.
TextRange unpackRange(uint32_t packed, TextRange within);
inline TextRange unpackRange(const StoredText& text, uint32_t packed) { return unpackRange(packed, wholeText(text)); }
std::string_view textOf(const StoredText& text, TextRange range);
Result<VALUE> textValue(const StoredText& text, ENVPACKET* packet, TextRange range);

// The plain characters that take the place of a range look like its first one, and belong to its hotword. In an empty
// range they look like the one before, and belong to a hotword only between two of its letters.
RunFormat formatForRange(const StoredText& text, TextRange range);
// Leaves the lines alone. The format may be one that only the range has; its graphic is freed after a failure.
Status replaceFormatted(StoredText& text, TextRange range, std::string_view bytes, const RunFormat& format);
// In that format. A hotword doesn't outlive the whole text, unless the bytes are meant for it by name.
Status replaceRange(StoredText& text, TextRange range, std::string_view bytes, uint16_t hotword = 0);
Status setRangeFormat(StoredText& text, TextRange range, const RangeFormat& format);

// The kinds are those of base/value/chunks.h.
int chunkCount(const StoredText& text, uint16_t kind, TextRange range);
// The arguments of Property::ChunkPlace.
bool chunkFind(const StoredText& text, uint32_t wanted, FoundChunk& chunk, TextRange within);
// With one of its separators.
Status chunkRemove(StoredText& text, uint16_t kind, TextRange range);

// Text lines end with CR LF, wherever the field breaks them.
struct TextLinePlace {
    int line;   // from 1
    int start;  // of that line
};
TextLinePlace textLineOf(const StoredText& text, int position);
// The answer to Property::LineAtPoint.
ARG textLineAtPoint(const TextLines& text, POINT point);

// Characters that don't show: below the field, above it, and right of each line.
int textOverflow(const TextLines& text);
int textUnderflow(const TextLines& text);
Result<VALUE> textRightOverflow(const TextLines& text, ENVPACKET* packet);

}
