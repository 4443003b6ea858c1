// Pictures in a text. Each is one character with a run of its own, which names a RESSLOT.
// Making, freeing and drawing one is declared in storage.h and painting.h; loading in base/model/textrecords.h.
#pragma once

#include "base/model/resources.h"
#include "base/text/inner/ranges.h"

namespace base {

// In place of the range; a resource of the type plainCharacter is that character. The lines are stale afterwards. The
// hotword is one that gets it by name.
Status insertGraphicAt(StoredText& text, TextRange range, const RESREF& resource, uint16_t hotword = 0);
// The message InsertGraphic.
Status insertGraphicCommand(CurrentText& text, const RESREF& resource, uint32_t packedRange);
// The property Graphic.
Result<RESREF> charInfoAt(const CurrentText& text, uint16_t position);
Status setCharGraphic(CurrentText& text, const RESREF& resource, uint16_t position);

bool usesResource(const StoredText& text, ResourceType type, uint16_t storedId);

// For a TEXTBLOCK that has been copied or read from a file.
void wwClearInlinePictures(OP block);

// The runs of any TEXTBLOCK; none when they are damaged.
std::span<TextRun> runsOfBlock(OP block);

}
