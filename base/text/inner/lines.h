// The lines of the current text. Lengths are page units; x and y count from the page's corner.
//
// A layout always goes to the end of the text: a layer holds no more than 64 KB, whose lines are
// broken sooner than one of them is drawn, and the scroll bar needs their number. So a table that isn't
// stale has every line. A text that ends with a line feed has an empty last line.
#pragma once

#include "base/text/inner/storage.h"

struct ENVPACKET;

namespace text {

enum Alignments : uint8_t { ALIGN_LEFT, ALIGN_RIGHT, ALIGN_CENTER, ALIGN_JUSTIFIED };
enum Borders : uint8_t {
    BORDER_RECTANGLE,
    BORDER_NONE,
    BORDER_SCROLLING,
    BORDER_SHADOWED,
    BORDER_RAISED,
    BORDER_INSET
};

struct TextLine {
    int first = 0;
    int end = 0;  // behind its line break; the next line's first, unless the rest of the paragraph is hidden
    int available = 0;
    int used = 0;  // with the blanks at its end
    int ascent = 0, descent = 0;
    bool hasTab = false;
    bool brokenInWord = false;
    bool endsParagraph = false;
    bool overhangs = false;
    bool tooNarrow = false;  // for its first character
    bool selected = false;   // in a list

    int height() const { return ascent + descent; }
};

// From the record's bounds and border, as they are now.
RECT wwTextRect();
inline int wwTextWidth() { return wwTextRect().right - wwTextRect().left; }
inline int wwTextHeight() { return wwTextRect().bottom - wwTextRect().top; }
// Of a combo box's button, in the look of the current book.
SIZE wwDropButtonSize();

// Laying out. A top line behind the end is lowered, and the caret placed again. Selected lines stay
// selected until the text changes.

void wwMarkLayoutStale();
// Breaks all lines again, and damages nothing. A single line that scrolls sideways keeps its first character.
Status wwLayoutLines();
// Only when they are stale, and not while the printer's fonts are in use.
Status wwEnsureLayout();
// After that many bytes have been removed and inserted at a position of a text whose lines were up to date:
// breaks as few lines as it can, and damages those that have changed. Set the caret first.
Status wwRelayoutEdit(int position, int removed, int inserted);
// Needs no current text. The record is stale afterwards.
void wwFreeLineTable(OP record);

// Lines. Without a table there is one empty line, and any number outside the table reads like that one.

int wwLineCount();
TextLine wwLine(int line);
// Where the next one begins; after the last, the length of the text.
int wwNextLineStart(int line);
// Before its CR LF or LF.
int wwLineTextEnd(int line);
// A position between two lines belongs to the lower one.
int wwLineOfChar(int position);
// An empty line in the record's font and spacing.
TextLine wwDefaultLineMetrics();

int wwLineIndent(int line);
Alignments wwLineAlignment(int line);
int wwTrailingBlankWidth(int line);
int wwLineFreeSpace(int line);
int wwLineAlignOffset(int line);
// Where its first character begins.
int wwLineLeft(int line);
// -1 above the top line, 0 behind the last.
int wwLineTop(int line);
// Of the lines [from, to).
int wwLinesHeight(int from, int to);
// The first from the top line whose bottom lies below y; the number of lines when there is none.
int wwLineAtY(int y);

// In either order; cut to the text rectangle.
RECT wwLinesRect(int firstLine, int lastLine);
RECT wwRangeRect(int from, int to);

// Paragraphs

PARAGRAPHFORMAT wwGetParaFormat();
void wwSetParaFormat(const PARAGRAPHFORMAT& format);
VALUE wwIndentsToStack(STATUS* status, ENVPACKET* packet);
// False, with a script error, unless they are three numbers.
bool wwIndentsFromStack(ENVPACKET* packet, VALUE indents);
// The starts of the runs, from 1.
VALUE wwLineStartsToStack(STATUS* status, ENVPACKET* packet);

}
