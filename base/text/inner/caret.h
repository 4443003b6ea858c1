// The whole of a text that is worked on: its lines are broken here, and caret, selection and top line follow them.
// What a reader does to it with the mouse and the focus is declared below the class.
#pragma once

#include "base/model/focus.h"
#include "base/text/inner/lines.h"

namespace base {

enum class WithLayout : bool { No, Yes };

// Caret and selection exist only in the field with the focus; elsewhere what would change them does nothing.
class CurrentText : public TextLines {
public:
    // With layout, lines that are stale are broken again. The text is of no use when that fails.
    explicit CurrentText(OP record, WithLayout layout = WithLayout::No);

    explicit operator bool() const { return status_ == Status::Ok; }
    Status status() const { return status_; }

    // Laying out. A top line behind the end is lowered, and the caret placed again. Selected lines stay
    // selected until the text changes.

    // Breaks all lines again, and damages nothing. A single line that scrolls sideways keeps its first character.
    Status layoutLines();
    // Only when they are stale.
    Status ensureLayout();
    // After that many bytes have been removed and inserted at a position of a text whose lines were up to date:
    // breaks as few lines as it can, and damages those that have changed. Set the caret first.
    Status relayoutEdit(int position, int removed, int inserted);

    // Selection

    // It has the focus, in a window that is active.
    bool selectionShown() const;
    // caret << 16 | anchor. 0xFFFF is the end of the text; in both halves it drops the selection. Damages and scrolls.
    Status setSelection(uint32_t packed);
    // Into selectionStart and selectionEnd.
    void orderSelection();
    // Of a list: only these; damages. Answers the one that counts as the selected line, or -1.
    int selectLines(std::span<const uint32_t> lines);

    // Caret. All of these set its x, its target x and its line's top and height, and damage nothing.

    // Stays on the line when the caret lies there, at either end.
    void placeCaret(int line);
    // Between two lines it takes the upper one, unless it stands before the anchor.
    void caretLineFromPos();
    // Moves it, and scrolls when that line shows only in part.
    void caretFromPoint(int x, int y);
    // Makes the line of a list the caret line, with anchor and caret round it.
    void selectCaretLine(int line);
    // Works out what the client is told: caretPlace and caretSize.
    void caretRect();

    // Which lines show

    // The first that doesn't show whole, but not the top line; the number of lines when all do.
    int lastVisibleLine() const;
    // The least scrolling that shows the line whole.
    int topLineShowing(int line) const;
    // The end of the scroll range.
    int lastTopLine() const;

    // Scrolling damages what it changes, and places the caret again.

    // What lies outside the range, on either side, is its end.
    void setTopLine(int line);
    // False: nothing has moved.
    bool scrollLineDown();
    bool scrollLineUp();
    bool scrollPageDown();
    bool scrollPageUp();
    // Takes the caret along, but not the anchor.
    void scrollToStart();
    // For the keys, which put the caret where it belongs afterwards. False: they have nothing more to do.
    bool caretPageDown();
    bool caretPageUp();

    // Orders the selection, and brings the caret line into view; in a single line that scrolls sideways, the
    // caret. ToLine first takes caret and anchor out of what a field without wrap hides.
    enum class Clamp : bool { No, ToLine };
    void scrollToCaret(Clamp clamp = Clamp::No);
    // A single line that scrolls sideways shows its text from this character on.
    Status setFirstVisible(int position);
    // As selectCaretLine, and brings it into view with its frame. The selected lines stay.
    void moveFocusLine(int line);

private:
    bool isUpToDate() const;
    int firstVisible() const;
    void afterLayout(int caretLine);
    Status relayOutAll();

    void putCaret(int line, int x);
    bool holdsCaret(int line, const TEXTSELSTATE& selection) const;

    int lastLine() const { return lineCount() - 1; }
    bool endsAtBottom() const;
    int topLineEndingWith(int line) const;
    int lineBeforeHeight(int line, int height) const;
    int topLineForCaret(const TEXTSELSTATE& selection) const;
    bool moveTopLine(int line);
    bool scrollTo(int line);
    void moveCaret(int position, int line);
    void revealLastLine();
    void scrollToEnd();
    void scrollSidewaysTo(int caret);

    Status status_ = Status::Ok;
};

// The view is the author's: lists are plain text there.
bool isInEditState();

bool wwIsWordDelimiter(uint8_t byte);
int wordStart(const StoredText& text, int position);
int wordEnd(const StoredText& text, int position);

// The answer to MouseDown, MouseMove, MouseUp and DoubleClick: the top line in the upper half (0xFFFF: the
// same), and in the lower 1 for a press inside, or a DragEdge. Damages what changes.
uint32_t mouseMessage(CurrentText& text, StoreMessage message, POINT point, unsigned keys);
enum class DragEdge : uint16_t { Inside, Before, Behind };
// The answer to MouseTick: a step of the drag, or the repeat of the scroll bar.
uint32_t dragScrollStep(CurrentText& text, DragEdge edge);
// The answer to StoreMessage::FocusChange.
int focusChange(CurrentText& text, FocusChange kind, FocusLevel before, FocusLevel now);

}
