// For the engine's own files: runs that come back from a stream.
#pragma once

#include "base/text/inner/storage.h"
#include "base/text/textstreams.h"

namespace base {

// Hotwords of the spare runs, which are in no text now, are used again where their ids come back. Inside a surrounding
// hotword all belongs to that.
Status readRuns(StoredText& text, XFERSTREAM* stream, int position, int count, HotwordIds ids,
                std::span<const TextRun> spare = {}, uint16_t surrounding = 0);

Status writeHotword(XFERSTREAM* stream, HotwordRecord& hotword);
// A hotword of the text that no run names yet, or one of a spare run: its near offset.
Result<uint16_t> readHotword(const StoredText& text, XFERSTREAM* stream, HotwordIds ids,
                             std::span<const TextRun> spare);
// Once the text has all that came, unless it came with its field.
void settleHotwords(const StoredText& text, const XFERSTREAM& stream);

}
