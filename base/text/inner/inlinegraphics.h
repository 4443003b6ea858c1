// Pictures in the current text. Each is one character with a run of its own, which names a RESSLOT.
// Making, freeing and drawing one is declared in storage.h and painting.h; loading in ../records.h.
#pragma once

#include "base/display/resources.h"
#include "base/text/inner/ranges.h"

namespace text {

// In place of the range; a resource of the type plainCharacter is that character. The lines are stale afterwards.
Status wwInsertGraphicAt(TextRange range, const RESREF& resource);
// The message InsertGraphic.
Status wwInsertGraphicCommand(const RESREF& resource, uint32_t packedRange);
// The property Graphic.
Result<RESREF> wwCharInfoAt(uint16_t position);
Status wwSetCharGraphic(const RESREF& resource, uint16_t position);

bool wwUsesResource(ResourceType type, uint16_t storedId);

// For a TEXTBLOCK that has been copied or read from a file; it needn't be current.
void wwClearInlinePictures(OP block);

// The runs of any TEXTBLOCK; none when they are damaged.
std::span<TextRun> runsOfBlock(OP block);

}
