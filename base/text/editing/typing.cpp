// Typing and deleting at the caret.
//
// What is typed next has the format of the character before the caret, unless a deletion or a
// command has left another one pending. That lasts for one character: the next finds it in the text.

#include "base/text/inner/editing.h"

#include "base/display/fontcache.h"
#include "base/store/focus.h"
#include "base/text/inner/formats.h"
#include "base/text/inner/hotwords.h"
#include "base/text/inner/lines.h"
#include "base/text/inner/painting.h"
#include "base/text/inner/scrolling.h"
#include "base/text/inner/snapshots.h"
#include "common/guards.h"
#include "platform/input.h"

#include <algorithm>

namespace text {

namespace {

void forgetPendingFormat()
{
    wwSetInsertFont(0);
    if (wwIsFocusField())
        wwSelection().hotwordCached = false;
}

void putCaret(int position) { wwSelection().anchor = wwSelection().caret = uint16_t(position); }

// No further than it must, so that the text doesn't jump under the user's fingers.
void followCaret()
{
    const int line = wwLineOfChar(wwSelection().caret);
    wwPlaceCaret(line);
    wwSetTopLine(wwTopLineShowing(line));
    wwScrollToCaret(Clamp::ToLine);
}

// Breaks and damages only the lines that change.
Status edit(TextRange range, std::string_view bytes, const RunFormat& format)
{
    // A script that hears of a hotword's end may have the lines broken half way.
    const bool scriptsMayRun = !wwHotwordsIn(range).empty();
    const TextRange selected = wwSelectedRange();
    wwDamageSelection(selected.from, selected.to, selected.from, selected.from);
    const int end = range.from + int(bytes.size());

    const Status changed = wwReplaceFormatted(range, bytes, format);
    if (changed != Status::Ok || scriptsMayRun) {
        wwMarkLayoutStale();
        wwDamageAll();
        return changed == Status::Ok ? wwShowCaretAt(end) : changed;
    }
    putCaret(end);
    TRY(wwRelayoutEdit(range.from, range.length(), int(bytes.size())));
    followCaret();
    return Status::Ok;
}

// Of the line that the range is part of, once the range is gone.
int widthAround(TextRange range)
{
    const int first = wwLineOfChar(range.from), last = wwLineOfChar(range.to);
    const int before = wwXOfChar(first, range.from) - wwLineLeft(first);
    return before + wwLine(last).used - (wwXOfChar(last, range.to) - wwLineLeft(last));
}

// Lines that don't wrap take no more than they can show.
bool wwCheckFit(std::string_view character, TextRange replaced, FontId font)
{
    const FieldRecord& field = wwField();
    if (character.ends_with('\n'))
        return !field.singleLine;
    if (field.singleLine ? field.scrollsSideways : !field.noWrap)
        return true;
    const FONTENTRY* const entry = GetFontEntry(wwFontSlot(font));
    const int width = entry ? FontEntryGetCharWidth(entry, character.data(), WidthSet::Screen) : 0;
    if (widthAround(replaced) + width <= wwLine(wwLineOfChar(replaced.from)).available)
        return true;
    MessageBeep(0);
    return false;
}

// A selection that lies within a hotword is typed over inside it, unless it is all of it.
uint16_t hotwordInPlaceOf(TextRange selected)
{
    if (wwRangeHotwordState(selected) == HotwordState::One) {
        const uint16_t hotword = wwFormatForRange(selected).hotword;
        if (const Result<TextRange> whole = wwHotwordRange(hotword); whole && whole->length() > selected.length())
            return hotword;
    }
    return selected.from > 0 ? wwFormatForRange({selected.from, selected.from}).hotword : 0;
}

RunFormat formatForTyping(TextRange selected)
{
    RunFormat format = wwFormatForRange(selected);
    if (!selected.isEmpty()) {
        format.hotword = hotwordInPlaceOf(selected);
        return format;
    }
    format.font = wwCurrentFont();
    format.hotword = wwCaretHotword();
    if (wwSelection().pendingColor || selected.from == 0)
        format.color = wwSelection().pendingColor;
    return format;
}

Status deleteCharacter(TextRange character)
{
    if (character.isEmpty())
        return Status::Ok;
    TRY(wwUndoSnapshot(TextStep::Typing));
    const RunFormat format = wwFormatForRange(character);
    TRY(wwClearRange(character));
    if (wwIsFocusField()) {
        wwSelection().hotword = format.hotword;
        wwSelection().hotwordCached = true;
    }
    return Status::Ok;
}

Status deleteSelection()
{
    TRY(wwUndoSnapshot(TextStep::Typing));
    return wwClearRange(wwSelectedRange());
}

}

TextRange wwSelectedRange()
{
    const uint32_t both = wwGetSelection();
    const auto inText = [](int position) { return std::min(position, wwTextLength()); };
    return {inText(std::min(LOWORD(both), HIWORD(both))), inText(std::max(LOWORD(both), HIWORD(both)))};
}

void wwEndTyping()
{
    wwUndoEndGroup();
    forgetPendingFormat();
}

Status wwTypeChar(std::string_view character)
{
    const auto first = uint8_t(character.front());
    if (first < ' ' && first != '\t' && first != '\n' && first != '\r')
        return Status::Ok;
    const std::string_view bytes = first == '\r' ? "\r\n" : character;

    TRY_SET(const bool fontAdded, wwAdoptInsertFont());
    const AtExit release([fontAdded, font = wwSelection().pendingFont] {
        // After a refusal it is still pending, and may be about to leave the book.
        wwStashInsertFont();
        if (fontAdded)
            BookFontRelease(font);
    });
    const TextRange selected = wwSelectedRange();
    const RunFormat format = formatForTyping(selected);
    if (!wwCheckFit(bytes, selected, format.font))
        return Status::Ok;

    TRY(wwUndoSnapshot(TextStep::Typing));
    TRY(edit(selected, bytes, format));
    forgetPendingFormat();
    return Status::Ok;
}

Status wwDeleteBack()
{
    const TextRange selected = wwSelectedRange();
    return selected.isEmpty() ? deleteCharacter({wwCharBefore(selected.from), selected.from}) : deleteSelection();
}

Status wwDeleteForward()
{
    const TextRange selected = wwSelectedRange();
    return selected.isEmpty() ? deleteCharacter({selected.from, wwCharAfter(selected.from)}) : deleteSelection();
}

Status wwClearRange(TextRange range)
{
    if (range.isEmpty())
        return Status::EmptySelection;
    const RunFormat format = wwFormatForRange(range);
    const FDESC font = wwGetFontDesc(format.font);
    TRY(edit(range, "", {}));
    forgetPendingFormat();
    if (wwIsFocusField()) {
        // Parked, for the book may have lost the font with these characters.
        wwSelection().parkedFont = font;
        wwSelection().fontParked = true;
        wwSelection().pendingColor = format.color;
    }
    return Status::Ok;
}

Status wwShowCaretAt(int position)
{
    if (!wwIsFocusField())
        return Status::Ok;
    putCaret(position);
    TRY(wwEnsureLayout());
    followCaret();
    return Status::Ok;
}

}
