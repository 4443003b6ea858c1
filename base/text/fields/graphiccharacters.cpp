// Putting pictures into a text, and telling them from its characters.

#include "base/text/inner/inlinegraphics.h"

#include "base/model/stored.h"
#include "base/text/inner/editing.h"
#include "base/text/inner/snapshots.h"
#include "base/text/selection.h"
#include "common/guards.h"

namespace base {
namespace {

// Empty when there is none, or the selection isn't just one.
TextRange characterAt(const CurrentText& text, uint16_t position)
{
    // A range of one byte, cut off at the end of the text. A position at or past the end thus
    // gives an empty range.
    if (position != selectedCharacter)
        return unpackRange(text, MAKELONG(position, 1));
    const TextRange selected = selectionRange(text);
    return selected.length() == 1 ? selected : TextRange{selected.from, selected.from};
}

}

// Replaces the range by one character, which is either plain or stands for a picture. A hotword of
// 0 keeps the one that the place already has.
Status insertGraphicAt(StoredText& text, TextRange range, const RESREF& resource, uint16_t hotword)
{
    RunFormat format = formatForRange(text, range);
    if (hotword)
        format.hotword = hotword;
    // For a plain character the id is the character code itself. A code of 0 is refused below.
    char character = char(resource.id);
    if (resource.type != plainCharacter) {
        TRY_SET(format.graphic, wwNewInlineGraphic(text.holder(), resource));
        // A run has one slot for either a colour or a graphic, so the colour has to go.
        format.color.reset();
        character = graphicCharacter;
    } else if (character == 0) {
        return Status::BadValue;
    }
    // Set up after the early returns, so a resource that was refused doesn't cost a new layout.
    const AtExit stale([&] { text.markLayoutStale(); });
    return replaceFormatted(text, range, {&character, 1}, format);
}

Status insertGraphicCommand(CurrentText& text, const RESREF& resource, uint32_t packedRange)
{
    // Without the flag the other bits are a packed range, which is replaced directly, with no undo
    // step and no caret to move.
    if (!(packedRange & selectedRange))
        return insertGraphicAt(text, unpackRange(text, packedRange), resource);
    if (!text.isFocusField())
        return Status::Ok;
    endTyping(text);
    // Taken after typing has ended and before the text changes, so that undo brings back the
    // selected text.
    TRY(undoSnapshot(text, TextStep::InsertGraphic));
    const TextRange selected = selectionRange(text);
    TRY(insertGraphicAt(text, selected, resource));
    return showCaretAt(text, selected.from + 1);
}

Result<RESREF> charInfoAt(const CurrentText& text, uint16_t position)
{
    const TextRange character = characterAt(text, position);
    // The answer for plain text, with the character code as id. A graphic in the run overwrites it
    // below.
    RESREF resource{plainCharacter, text.textCharAt(character.from)};
    if (const RESSLOT* const graphic =
            character.isEmpty() ? nullptr : text.runGraphic(text.findRun(character.from).run()))
        ResMgrMakeRef(fileOfRecord(graphic), graphic->type, graphic->storedId, &resource);
    return resource;
}

Status setCharGraphic(CurrentText& text, const RESREF& resource, uint16_t position)
{
    const TextRange character = characterAt(text, position);
    // Nothing to replace counts as success: a position past the end, or a selection that isn't one
    // character.
    return character.isEmpty() ? Status::Ok : insertGraphicAt(text, character, resource);
}

bool usesResource(const StoredText& text, ResourceType type, uint16_t storedId)
{
    for (int run = 0; run < text.runCount(); run++)
        if (const RESSLOT* const graphic = text.runGraphic(run);
            graphic && graphic->type == type && graphic->storedId == storedId)
            return true;
    return false;
}

}
