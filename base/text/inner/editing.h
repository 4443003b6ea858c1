// What the user does to a text with keys and the clipboard. Outside the field with the focus nothing
// happens. Each function damages what it changes, and leaves the caret placed and in view.
#pragma once

#include "base/text/inner/caret.h"
#include "base/text/inner/ranges.h"
#include "platform/typedbeginning.h"

namespace base {

struct PASTEINFO;

enum class Towards : bool { Left, Right };
enum class Step : bool { Character, Word };

struct Modifiers {
    bool shift = false, control = false;

    Step step() const { return control ? Step::Word : Step::Character; }
};

// In order; empty outside the field with the focus.
TextRange selectionRange(const CurrentText& text);
// The same, with all of a paragraph's end of which it has a part, as a double click on an empty line selects it: for what
// takes the selection away.
TextRange widenedSelection(const CurrentText& text);
// Without that part: for what takes its place.
TextRange replacedSelection(const CurrentText& text);
// The next character takes the format of its place, and begins a new step of undo.
void endTyping(StoredText& text);

// The messages Character and KeyDown. The first half of a double-byte character waits for the second.
Status editKey(CurrentText& text, StoreMessage message, uint8_t code, Modifiers modifiers);
// The same for a list, outside the edit state.
void listKey(CurrentText& text, StoreMessage message, uint8_t code);
// Into the list or the combo box that has the focus.
extern TypedBeginning typedIntoList;

// One character of one or two bytes, in place of the selection. One that is refused changes nothing.
Status typeChar(CurrentText& text, std::string_view character);
// Backspace and Delete: the selection when there is one.
Status deleteAtCaret(CurrentText& text, Towards side, Step step);
// Without a step of undo. What is typed next looks like what was there. EmptySelection when nothing was.
Status clearRange(CurrentText& text, TextRange range);
// After a change: caret and anchor go there, and lines that are stale are broken.
Status showCaretAt(CurrentText& text, int position);

// A double-byte character and CR LF count as one. At the ends of the text they answer the position itself.
int charBefore(const StoredText& text, int position);
int charAfter(const StoredText& text, int position);
int stepFrom(const StoredText& text, int position, Towards side, Step step);

Status copySelection(const CurrentText& text);
Status cutSelection(CurrentText& text);
Status clearSelection(CurrentText& text);
// What the clipboard has from the field that has the focus, since it has it; 0: nothing.
extern HANDLE copiedFromFocus;
// The request may be null. After a failure text and selection are as they were.
Status pasteCommand(CurrentText& text, const PASTEINFO* request);

}
