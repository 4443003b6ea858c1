// Caret and selection of the current text, the mouse that sets them, and the selected lines of lists.
// Caret and selection exist only in the field with the focus; elsewhere what would change them does nothing.
#pragma once

#include "base/store/focus.h"
#include "base/text/inner/lines.h"

namespace text {

bool wwIsFocusField();
// The current instance's.
TEXTSELSTATE& wwSelection();
// It has the focus, in a window that is active.
bool wwSelectionShown();
// The view is the author's: lists are plain text there.
bool wwInEditState();
// A list, outside of that state.
bool wwActsAsList();

// caret << 16 | anchor; 0 without the focus.
uint32_t wwGetSelection();
// 0xFFFF is the end of the text; in both halves it drops the selection. Damages and scrolls.
Status wwSetSelection(uint32_t packed);
// Into selectionStart and selectionEnd.
void wwOrderSelection();

// Caret. All of these set its x, its target x and its line's top and height, and damage nothing.

// Stays on the line when the caret lies there, at either end. Answers its x.
int wwPlaceCaret(int line);
// Between two lines it takes the upper one, unless it stands before the anchor.
void wwCaretLineFromPos();
// These two leave its position alone.
void wwCaretAtLineStart(int line);
void wwCaretAtLineEnd(int line);
// Moves it, and scrolls when that line shows only in part.
void wwCaretFromPoint(int x, int y);
// Works out what the client is told: caretPlace and caretSize.
void wwCaretRect();

struct CharPlace {
    int x, position;
};
enum class Boundary : bool { Nearest, Before };
CharPlace wwCharFromX(int line, int x, Boundary boundary = Boundary::Nearest);
int wwXOfChar(int line, int position);
// The boundary that far left of a position of a single line, also before its first visible character.
int wwCharLeftOf(int position, int distance);

bool wwIsWordDelimiter(uint8_t byte);
int wwWordStart(int position);
int wwWordEnd(int position);

// The mouse

// The answer to MouseDown, MouseMove, MouseUp and DoubleClick: the top line in the upper half (0xFFFF: the
// same), and in the lower 1 for a press inside, or a DragEdge. Damages what changes.
uint32_t wwMouseMessage(StoreMessage message, POINT point, unsigned keys);
enum class DragEdge : uint16_t { Inside, Before, Behind };
// The answer to MouseTick: a step of the drag, or the repeat of the scroll bar.
uint32_t wwDragScrollStep(DragEdge edge);

// The answer to StoreMessage::FocusChange.
int wwFocusChange(FocusChange kind, FocusLevel before, FocusLevel now);

// Lists. Lines count from 0.

// These two damage nothing. No lines: all.
void wwSetLineSelected(int line, bool selected);
void wwClearSelectedLines(std::span<const uint32_t> lines = {});
// Only these; damages. Answers the one that counts as the selected line, or -1.
int wwSelectLines(std::span<const uint32_t> lines);
// Makes it the caret line, with anchor and caret round it. Damages nothing.
void wwSelectCaretLine(int line);
// The same, and brings it into view with its frame. The selected lines stay.
void wwMoveFocusLine(int line);
VALUE wwSelectedLinesToStack(STATUS* status, ENVPACKET* packet);
// -1: none.
int wwFirstSelectedLine();
// The next that begins so, round the end; else the given one.
int wwFindLineByChar(uint8_t character, int from);

}
