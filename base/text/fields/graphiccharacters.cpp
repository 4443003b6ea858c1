// Putting pictures into the current text, and telling them from its characters.

#include "base/text/inner/inlinegraphics.h"

#include "base/store/stored.h"
#include "base/text/inner/editing.h"
#include "base/text/inner/lines.h"
#include "base/text/inner/snapshots.h"
#include "base/text/selection.h"
#include "common/guards.h"

namespace text {

namespace {

// Empty when there is none, or the selection isn't just one.
TextRange characterAt(uint16_t position)
{
    if (position != selectedCharacter)
        return wwUnpackRange(MAKELONG(position, 1));
    const TextRange selected = wwSelectedRange();
    return selected.length() == 1 ? selected : TextRange{selected.from, selected.from};
}

}

Status wwInsertGraphicAt(TextRange range, const RESREF& resource)
{
    RunFormat format = wwFormatForRange(range);
    char character = char(resource.id);
    if (resource.type != plainCharacter) {
        TRY_SET(format.graphic, wwNewInlineGraphic(wwHolder(), resource));
        format.color.reset();
        character = graphicCharacter;
    } else if (character == 0) {
        return Status::BadValue;
    }
    const AtExit stale(wwMarkLayoutStale);
    return wwReplaceFormatted(range, {&character, 1}, format);
}

Status wwInsertGraphicCommand(const RESREF& resource, uint32_t packedRange)
{
    if (!(packedRange & selectedRange))
        return wwInsertGraphicAt(wwUnpackRange(packedRange), resource);
    if (!wwIsFocusField())
        return Status::Ok;
    wwEndTyping();
    TRY(wwUndoSnapshot(TextStep::InsertGraphic));
    const TextRange selected = wwSelectedRange();
    TRY(wwInsertGraphicAt(selected, resource));
    return wwShowCaretAt(selected.from + 1);
}

Result<RESREF> wwCharInfoAt(uint16_t position)
{
    const TextRange character = characterAt(position);
    RESREF resource{plainCharacter, wwTextCharAt(character.from)};
    if (const RESSLOT* const graphic = character.isEmpty() ? nullptr : wwRunGraphic(wwFindRun(character.from).run()))
        TRY(ask(ResMgrMakeRef, fileOfRecord(graphic), graphic->type, graphic->storedId, &resource));
    return resource;
}

Status wwSetCharGraphic(const RESREF& resource, uint16_t position)
{
    const TextRange character = characterAt(position);
    return character.isEmpty() ? Status::Ok : wwInsertGraphicAt(character, resource);
}

bool wwUsesResource(ResourceType type, uint16_t storedId)
{
    for (int run = 0; run < wwRunCount(); run++)
        if (const RESSLOT* const graphic = wwRunGraphic(run);
            graphic && graphic->type == type && graphic->storedId == storedId)
            return true;
    return false;
}

}
