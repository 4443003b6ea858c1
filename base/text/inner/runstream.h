// For the engine's own files: runs that come back from a stream.
#pragma once

#include "base/text/inner/storage.h"
#include "base/text/textstreams.h"

struct XFERSTREAM;

namespace text {

Status readRuns(XFERSTREAM* stream, int position, int count, HotwordIds ids);

Status writeHotword(XFERSTREAM* stream, HotwordRecord& hotword);
// A hotword of the current text that no run names yet: its near offset.
Result<uint16_t> readHotword(XFERSTREAM* stream, HotwordIds ids);

}
