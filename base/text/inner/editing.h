// What the user does to the current text with keys and the clipboard. Outside the field with the focus nothing
// happens. Each function damages what it changes, and leaves the caret placed and in view.
#pragma once

#include "base/text/inner/caret.h"
#include "base/text/inner/ranges.h"

struct PASTEINFO;

namespace text {

struct Modifiers {
    bool shift = false, control = false;
};

// In order; empty outside the field with the focus.
TextRange wwSelectedRange();
// The next character takes the format of its place, and begins a new step of undo.
void wwEndTyping();

// The messages Character and KeyDown. The first half of a double-byte character waits for the second.
Status wwEditKey(StoreMessage message, uint8_t code, Modifiers modifiers);
// The same for a list, outside the edit state.
void wwListKey(StoreMessage message, uint8_t code);

// One character of one or two bytes, in place of the selection. One that is refused changes nothing.
Status wwTypeChar(std::string_view character);
// Backspace and Delete: the selection when there is one.
Status wwDeleteBack();
Status wwDeleteForward();
// Without a step of undo. What is typed next looks like what was there. EmptySelection when nothing was.
Status wwClearRange(TextRange range);
// After a change: caret and anchor go there, and lines that are stale are broken.
Status wwShowCaretAt(int position);

// A double-byte character and CR LF count as one. At the ends of the text they answer the position itself.
int wwCharBefore(int position);
int wwCharAfter(int position);
enum class Direction : bool { Left, Right };
int wwWordBoundary(int position, Direction direction);

Status wwCopySelection();
Status wwCutSelection();
Status wwClearSelection();
// The request may be null. After a failure text and selection are as they were.
Status wwPasteCommand(const PASTEINFO* request);

}
