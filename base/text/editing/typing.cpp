// Typing and deleting at the caret.
//
// What is typed next has the format of the character before the caret, unless a deletion or a
// command has left another one pending. That lasts for one character: the next finds it in the text.
// Behind a hotword it is no part of it, unless it mends its end.

#include "base/text/inner/editing.h"

#include "base/display/fontcache.h"
#include "base/text/inner/formats.h"
#include "base/text/inner/hotwords.h"
#include "base/text/inner/lines.h"
#include "base/text/inner/snapshots.h"
#include "common/guards.h"
#include "platform/input.h"
#include "platform/letters.h"
#include "platform/text.h"

#include <algorithm>

namespace base {
namespace {

void forgetPendingFormat(StoredText& text)
{
    setInsertFont(text, 0);
    if (text.isFocusField())
        text.selection().hotwordCached = false;
}

void putCaret(StoredText& text, int position) { text.selection().anchor = text.selection().caret = uint16_t(position); }

// No further than it must, so that the text doesn't jump under the user's fingers.
void followCaret(CurrentText& text)
{
    const int line = text.lineOfChar(text.selection().caret);
    text.placeCaret(line);
    text.setTopLine(text.topLineShowing(line));
    text.scrollToCaret(CurrentText::Clamp::ToLine);
}

// The letters that are typed next go on with it, and the marks that have just been deleted of it.
void rememberHotword(StoredText& text, uint16_t hotword, std::string deleted)
{
    if (!text.isFocusField())
        return;
    text.selection().hotword = hotword;
    text.selection().deletedOfHotword = std::move(deleted);
    text.selection().hotwordCached = true;
}

std::string deletedOf(const StoredText& text, uint16_t hotword)
{
    const bool goesOn = text.isFocusField() && text.selection().hotwordCached && text.selection().hotword == hotword;
    return goesOn ? text.selection().deletedOfHotword : "";
}

// Breaks and damages only the lines that change.
Status edit(CurrentText& text, TextRange range, std::string_view bytes, const RunFormat& format)
{
    // A script that hears of a hotword's end may have the lines broken half way.
    const bool scriptsMayRun = !hotwordsIn(text, range).empty();
    const TextRange selected = selectionRange(text);
    text.damageSelection(selected.from, selected.to, selected.from, selected.from);
    const int end = range.from + int(bytes.size());

    const Status changed = replaceFormatted(text, range, bytes, format);
    if (changed != Status::Ok || scriptsMayRun) {
        text.markLayoutStale();
        text.damageAll();
        return changed == Status::Ok ? showCaretAt(text, end) : changed;
    }
    putCaret(text, end);
    TRY(text.relayoutEdit(range.from, range.length(), int(bytes.size())));
    followCaret(text);
    return Status::Ok;
}

// Of the line that the range is part of, once the range is gone.
int widthAround(const TextLines& text, TextRange range)
{
    const int first = text.lineOfChar(range.from), last = text.lineOfChar(range.to);
    const int before = text.xOfChar(first, range.from) - text.lineLeft(first);
    return before + text.line(last).used - (text.xOfChar(last, range.to) - text.lineLeft(last));
}

// Lines that don't wrap take no more than they can show.
bool checkFit(const TextLines& text, std::string_view character, TextRange replaced, FontId font)
{
    const FieldRecord& field = text.field();
    if (character.ends_with('\n'))
        return !field.singleLine;
    if (field.singleLine ? field.scrollsSideways : !field.noWrap)
        return true;
    const FONTENTRY* const entry = GetFontEntry(text.fontSlot(font));
    const int width = entry ? FontEntryGetCharWidth(entry, character.data(), WidthSet::Screen) : 0;
    if (widthAround(text, replaced) + width <= text.line(text.lineOfChar(replaced.from)).available)
        return true;
    MessageBeep(0);
    return false;
}

RunFormat formatForTyping(const StoredText& text, TextRange selected, std::string_view character)
{
    RunFormat format = formatForRange(text, selected);
    format.hotword = hotwordInPlaceOf(text, selected);
    if (!selected.isEmpty())
        return format;
    format.font = currentFont(text);
    const TEXTSELSTATE& state = text.selection();
    const bool isLetter = IsDBCSLeadByte(uint8_t(character.front())) || CharacterOf(character.front()).flags;
    if (state.hotwordCached && (isLetter || state.deletedOfHotword.find(character) != std::string::npos))
        format.hotword = caretHotword(text);
    if (text.selection().pendingColor || selected.from == 0)
        format.color = text.selection().pendingColor;
    return format;
}

Status deleteNext(CurrentText& text, TextRange range)
{
    if (range.isEmpty())
        return Status::Ok;
    TRY(undoSnapshot(text, TextStep::Typing));
    return clearRange(text, range);
}

Status deleteSelection(CurrentText& text)
{
    TRY(undoSnapshot(text, TextStep::Typing));
    return clearRange(text, widenedSelection(text));
}

}

TextRange selectionRange(const CurrentText& text)
{
    const uint32_t both = text.getSelection();
    const auto inText = [&](int position) { return std::min(position, text.textLength()); };
    return {inText(std::min(LOWORD(both), HIWORD(both))), inText(std::max(LOWORD(both), HIWORD(both)))};
}

TextRange replacedSelection(const CurrentText& text)
{
    TextRange selected = selectionRange(text);
    if (!selected.isEmpty() && textOf(text, {selected.to - 1, selected.to + 1}) == "\r\n")
        selected.to--;
    return selected;
}

void endTyping(StoredText& text)
{
    wwUndoEndGroup();
    forgetPendingFormat(text);
}

Status typeChar(CurrentText& text, std::string_view character)
{
    const auto first = uint8_t(character.front());
    if ((first < ' ' || first == 0x7F) && first != '\t' && first != '\n' && first != '\r')
        return Status::Ok;
    const std::string_view bytes = first == '\r' ? "\r\n" : character;

    TRY_SET(const bool fontAdded, adoptInsertFont(text));
    const AtExit release([&text, fontAdded, font = text.selection().pendingFont] {
        // After a refusal it is still pending, and may be about to leave the book.
        stashInsertFont(text);
        if (fontAdded)
            BookFontRelease(font);
    });
    const TextRange selected = replacedSelection(text);
    const RunFormat format = formatForTyping(text, selected, bytes);
    if (!checkFit(text, bytes, selected, format.font))
        return Status::Ok;
    // Before the step of undo, which would take the place of the last one.
    if (text.textLength() - selected.length() + int(bytes.size()) > longestText)
        return Status::TextTooLong;

    if (bytes.ends_with('\n'))
        undoEndParagraph(text);
    TRY(undoSnapshot(text, TextStep::Typing));
    std::string deleted = deletedOf(text, format.hotword);
    TRY(edit(text, selected, bytes, format));
    forgetPendingFormat(text);
    rememberHotword(text, format.hotword, std::move(deleted));
    return Status::Ok;
}

Status deleteAtCaret(CurrentText& text, Towards side, Step step)
{
    const TextRange selected = selectionRange(text);
    if (!selected.isEmpty())
        return deleteSelection(text);
    const int other = stepFrom(text, selected.from, side, step);
    return deleteNext(text, {std::min(other, selected.from), std::max(other, selected.from)});
}

Status clearRange(CurrentText& text, TextRange range)
{
    if (range.isEmpty())
        return Status::EmptySelection;
    const RunFormat format = formatForRange(text, range);
    const FDESC font = text.getFontDesc(format.font);
    const uint16_t hotword = hotwordInPlaceOf(text, range);
    std::string deleted = deletedOf(text, hotword) + std::string(textOf(text, range));
    TRY(edit(text, range, "", {}));
    forgetPendingFormat(text);
    rememberHotword(text, hotword, std::move(deleted));
    if (text.isFocusField()) {
        // Parked, for the book may have lost the font with these characters.
        text.selection().parkedFont = font;
        text.selection().fontParked = true;
        text.selection().pendingColor = format.color;
    }
    return Status::Ok;
}

Status showCaretAt(CurrentText& text, int position)
{
    if (!text.isFocusField())
        return Status::Ok;
    putCaret(text, position);
    TRY(text.ensureLayout());
    followCaret(text);
    return Status::Ok;
}

}
