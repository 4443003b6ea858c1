// Parts of the current text, as scripts read and change them. What changes the text marks its lines stale,
// damages nothing, and after a failure has changed nothing.
#pragma once

#include "base/text/inner/storage.h"

struct CHUNKFOUND;
struct ENVPACKET;
struct RANGEFORMAT;

namespace text {

struct TextRange {
    int from = 0, to = 0;

    int length() const { return to - from; }
    bool isEmpty() const { return from == to; }
    uint32_t packed() const { return MAKELONG(from, length()); }
};

inline TextRange wwWholeText() { return {0, wwTextLength()}; }
// Of length << 16 | start, counted from the beginning of a part of the text and cut to that.
TextRange wwUnpackRange(uint32_t packed, TextRange within = wwWholeText());
std::string_view wwTextOf(TextRange range);
Result<VALUE> wwTextValue(ENVPACKET* packet, TextRange range);

// The plain characters that take the place of a range look like its first one; in an empty range, like
// the one before.
RunFormat wwFormatForRange(TextRange range);
// Leaves the lines alone. The format may be one that only the range has; its graphic is freed after a failure.
Status wwReplaceFormatted(TextRange range, std::string_view bytes, const RunFormat& format);
// In that format. A hotword doesn't outlive the whole text.
Status wwReplaceRange(TextRange range, std::string_view bytes);
Status wwSetRangeFormat(TextRange range, const RANGEFORMAT& format);

// The kinds are those of base/value/chunks.h.
int wwChunkCount(uint16_t kind, TextRange range);
// The arguments of Property::ChunkPlace.
bool wwChunkFind(uint32_t wanted, CHUNKFOUND& chunk, TextRange within = wwWholeText());
// With one of its separators.
Status wwChunkRemove(uint16_t kind, TextRange range);

// Text lines end with CR LF, wherever the field breaks them.
struct TextLinePlace {
    int line;   // from 1
    int start;  // of that line
};
TextLinePlace wwTextLineOf(int position);
// The answer to Property::LineAtPoint.
ARG wwTextLineAtPoint(POINT point);

// Characters that don't show: below the field, above it, and right of each line.
int wwTextOverflow();
int wwTextUnderflow();
Result<VALUE> wwTextRightOverflow(ENVPACKET* packet);

}
